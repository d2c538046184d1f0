#include "platform/host/gdal/TextPoints.h"

#include <ogrsf_frmts.h>

#include <algorithm>

#include "platform/host/gdal/GdalSetup.h"

namespace tovi {
namespace {

// What the columns of coordinates are called, without blanks, "_" and the like.
struct Coordinates {
  std::string_view x, y;
  bool areDegrees = false;  // whatever the text says of their reference
};
// The first pair counts of which a text has both.
constexpr Coordinates known[] = {
    {" x ", " y "},
    {" lon long lng longitude decimallongitude londd longdd longitudedd gpslongitude ",
     " lat latitude decimallatitude latdd latitudedd gpslatitude ", true},
    {" pointx xcoord coordx xcoordinate coordinatex utmx ", " pointy ycoord coordy ycoordinate coordinatey utmy "},
    {" easting eastings utmeasting ", " northing northings utmnorthing "}};

// The first column that has one of the names; null when there is none.
const char* FindColumn(const OGRFeatureDefn& definition, std::string_view names) {
  for (int i = 0; i < definition.GetFieldCount(); ++i) {
    const char* const name = definition.GetFieldDefn(i)->GetNameRef();
    std::string letters = CPLString(name).tolower();
    std::erase_if(letters, [](char c) { return c == ' ' || c == '_' || c == '-' || c == '.'; });
    if (names.find(' ' + letters + ' ') != names.npos) return name;
  }
  return nullptr;
}

}  // namespace

GDALDatasetUniquePtr OpenWithPoints(const std::string& name, unsigned kinds) {
  CPLStringList options;
  options.AddString(writesNothingBeside);
  const auto open = [&] {
    return GDALDatasetUniquePtr(GDALDataset::Open(name.c_str(), kinds, nullptr, options.List()));
  };
  GDALDatasetUniquePtr file = open();
  if (!file || !EQUAL(file->GetDriverName(), "CSV")) return file;

  std::string x, y;  // lists, as a folder of texts has several tables
  std::vector<int> inDegrees;
  for (int i = 0; i < file->GetLayerCount(); ++i) {
    const OGRFeatureDefn& definition = *file->GetLayer(i)->GetLayerDefn();
    if (definition.GetGeomFieldCount() > 0) continue;
    const auto pair = std::ranges::find_if(known, [&](const Coordinates& columns) {
      return FindColumn(definition, columns.x) && FindColumn(definition, columns.y);
    });
    if (pair == std::end(known)) continue;
    x += (x.empty() ? "" : ",") + std::string(FindColumn(definition, pair->x));
    y += (y.empty() ? "" : ",") + std::string(FindColumn(definition, pair->y));
    if (pair->areDegrees) inDegrees.push_back(i);
  }
  if (x.empty()) return file;
  options.SetNameValue("@X_POSSIBLE_NAMES", x.c_str());
  options.SetNameValue("@Y_POSSIBLE_NAMES", y.c_str());
  file = open();
  for (const int i : inDegrees) {
    OGRLayer* const layer = file ? file->GetLayer(i) : nullptr;
    if (!layer || layer->GetLayerDefn()->GetGeomFieldCount() != 1 || layer->GetSpatialRef()) continue;
    auto* const degrees = new OGRSpatialReference;
    degrees->SetWellKnownGeogCS("WGS84");
    degrees->SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    layer->GetLayerDefn()->GetGeomFieldDefn(0)->SetSpatialRef(degrees);
    degrees->Release();
  }
  return file;
}

}  // namespace tovi
