#include "platform/host/gdal/TextPoints.h"

#include <ogrsf_frmts.h>

#include <map>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/PointColumns.h"

namespace tovi {

GDALDatasetUniquePtr OpenWithPoints(const std::string& name, unsigned kinds) {
  CPLStringList options;
  options.AddString(writesNothingBeside);
  const auto open = [&] {
    return GDALDatasetUniquePtr(GDALDataset::Open(name.c_str(), kinds, nullptr, options.List()));
  };
  GDALDatasetUniquePtr file = open();
  if (!file || !EQUAL(file->GetDriverName(), "CSV")) return file;

  std::string x, y;  // lists, as a folder of texts has several tables
  std::map<int, PointColumns> columnsOf;
  for (int i = 0; i < file->GetLayerCount(); ++i) {
    const OGRFeatureDefn& definition = *file->GetLayer(i)->GetLayerDefn();
    if (definition.GetGeomFieldCount() > 0) continue;
    const std::optional<PointColumns> columns = FindPointColumns(definition);
    if (!columns) continue;
    x += (x.empty() ? "" : ",") + std::string(definition.GetFieldDefn(columns->x)->GetNameRef());
    y += (y.empty() ? "" : ",") + std::string(definition.GetFieldDefn(columns->y)->GetNameRef());
    columnsOf.emplace(i, *columns);
  }
  if (x.empty()) return file;
  options.SetNameValue("@X_POSSIBLE_NAMES", x.c_str());
  options.SetNameValue("@Y_POSSIBLE_NAMES", y.c_str());
  file = open();
  for (const auto& [i, columns] : columnsOf) {
    OGRLayer* const layer = file ? file->GetLayer(i) : nullptr;
    if (!layer || layer->GetLayerDefn()->GetGeomFieldCount() != 1) continue;
    // GDAL takes these for numbers from now on, "-" for 0 and "638,100" for 638.1.
    for (const int column : {columns.x, columns.y}) layer->GetLayerDefn()->GetFieldDefn(column)->SetType(OFTString);
    if (!columns.areDegrees || layer->GetSpatialRef()) continue;
    auto* const degrees = new OGRSpatialReference;
    degrees->SetWellKnownGeogCS("WGS84");
    degrees->SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    layer->GetLayerDefn()->GetGeomFieldDefn(0)->SetSpatialRef(degrees);
    degrees->Release();
  }
  return file;
}

}  // namespace tovi
