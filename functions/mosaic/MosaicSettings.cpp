/*
 * Saves and loads the mosaic's settings with one routine for both directions, so names and order
 * of the fields cannot drift apart. Later fields depend on the archive's version, and a setting
 * that an older version lacks keeps the value it had before the call.
 */
#include "functions/mosaic/MosaicSettings.h"

namespace tovi {

// VARIANT_BOOL represents true as -1, hence the local copy; any nonzero value that comes back
// counts as true.
static void PersistFlag(Archive& archive, const char16_t* name, bool& value) {
  VARIANT_BOOL flag = ToVariantBool(value);
  archive.Flag(name, flag);
  value = flag != VARIANT_FALSE;
}

// For example, "3;7,9" becomes "3,7,9"; spaces and empty entries stay.
void MosaicSettings::PutLockRasterIds(TextView list) {
  lockRasterIds = list;
  std::ranges::replace(lockRasterIds, u';', u',');
}

void MosaicSettings::Persist(Archive& archive) {
  archive(u"WhereClause", whereClause);
  archive(u"RasterFieldName", rasterFieldName);
  archive(u"MinPSFieldName", minPSFieldName);
  archive(u"MaxPSFieldName", maxPSFieldName);
  archive(u"LevelFieldName", levelFieldName);
  archive(u"LODInfos", lodInfos);
  archive(u"MaxCellSizeX", maxCellSizeX);
  archive(u"MaxCellSizeY", maxCellSizeY);
  PersistFlag(archive, u"StoredFlag", storedFlag);
  archive(u"FootprintSymbol", footprintSymbol);
  archive(u"MosaicMethod", method);
  archive(u"OrderField", orderFieldName);
  archive(u"OrderBaseValue", orderBaseValue);
  archive(u"LockFieldName", lockFieldName);
  archive(u"LockRasterIDs", lockRasterIds);
  archive(u"Viewpoint", viewpoint);
  PersistFlag(archive, u"Ascending", isAscending);
  // With seamlines this is blend, whatever `operatorType` holds.
  rstMosaicOperatorType type = Operator();
  archive(u"MosaicOperator", type);
  // Saving must not overwrite the operator that applies again once the method is no longer
  // seamline.
  if (archive.reads) operatorType = type;
  archive(u"ExtraWhereClause", extraWhereClause);
  archive(u"LowPSFieldName", lowPSFieldName);

  // Documents without a version have all fields. Two versions of streams have an unused object here.
  const std::int16_t version = archive.version == 0 ? newestVersion : archive.version;
  ComPtr<IUnknown> unused;
  std::int16_t unusedFlag = 0;
  // Version 3, for example, has this flag and the unused object, but no clip geometry.
  if (version >= 2) PersistFlag(archive, u"ClipToFootprint", clipsToFootprint);
  if (version == 3 || version == 4) archive(u"Reserved", unused);
  if (version >= 4) archive(u"ClipGeometry", clipGeometry);
  if (version >= 6) archive(u"FilterDefinition", filterDefinition);
  if (version >= 7) PersistFlag(archive, u"ClipToBoundary", clipsToBoundary);
  if (version >= 8) PersistFlag(archive, u"SameSpatialReference", itemsShareReference);
  if (version >= 9) PersistFlag(archive, u"CheckHoles", checksHoles);
  if (version == 10 && archive.form == Archive::Stream) archive(u"Reserved", unusedFlag);
}

}  // namespace tovi
