#include "functions/mosaic/ItemFields.h"

#include "platform/host/rasters/RasterCatalog.h"

namespace tovi {
ItemFields::ItemFields(const Fields& fields, const MosaicSettings& settings) {
  const auto find = [&](TextView name, TextView defaultName) {
    return fields.IndexOf(name.empty() ? defaultName : name);
  };
  raster = FindRasterField(fields, settings.rasterFieldName);
  identifier = fields.IndexOf(toviFieldOID);
  shape = fields.IndexOf(toviFieldGeometry);
  minPS = find(settings.minPSFieldName, u"MinPS");
  maxPS = find(settings.maxPSFieldName, u"MaxPS");
  lowPS = find(settings.lowPSFieldName, u"LowPS");
  level = settings.levelFieldName.empty() ? -1 : fields.IndexOf(settings.levelFieldName);
  category = FindCategoryField(fields);
  candidate = fields.IndexOf(u"Candidate");
  zOrder = fields.IndexOf(u"ZOrder");
  sOrder = fields.IndexOf(u"SOrder");
  sLevelPS = fields.IndexOf(u"SLevelPS");
  order = settings.orderFieldName.empty() ? -1 : fields.IndexOf(settings.orderFieldName);
  lock = settings.lockFieldName.empty() ? -1 : fields.IndexOf(settings.lockFieldName);
  if (lock < 0) lock = identifier;
  centerX = fields.IndexOf(u"CenterX");
  centerY = fields.IndexOf(u"CenterY");
  centerZ = fields.IndexOf(u"CenterZ");
  nadirX = fields.IndexOf(u"NadirX");
  nadirY = fields.IndexOf(u"NadirY");
}

std::int32_t IntegerOrDefault(IRow& row, std::int32_t field, std::int32_t otherwise) {
  Variant value;
  if (field >= 0 && row.get_Value(field, &value) == S_OK && !IsEmpty(value)) To(value, otherwise);
  return otherwise;
}

}  // namespace tovi
