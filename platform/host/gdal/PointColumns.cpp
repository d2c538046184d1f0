#include "platform/host/gdal/PointColumns.h"

#include <cpl_string.h>
#include <ogr_feature.h>

#include <algorithm>
#include <string_view>
#include <vector>

namespace tovi {
namespace {

// What the columns of coordinates are called, without blanks, "_" and the like.
struct Coordinates {
  std::string_view x, y;
  bool areDegrees = false;
};
// The first pair counts of which a text has both.
constexpr Coordinates known[] = {
    {" x ", " y "},
    {" lon long lng longitude decimallongitude londd longdd longitudedd gpslongitude ",
     " lat latitude decimallatitude latdd latitudedd gpslatitude ", true},
    {" pointx xcoord coordx xcoordinate coordinatex utmx xmp xmp100m xmp1km xmp10km ",
     " pointy ycoord coordy ycoordinate coordinatey utmy ymp ymp100m ymp1km ymp10km "},
    {" easting eastings east utmeasting rechtswert ", " northing northings north utmnorthing hochwert "},
    {" ostwert ", " nordwert "},
    {" länge ", " breite ", true}};  // last, as these may be the sizes of things

// The first column that has one of the names; -1 when there is none.
int FindColumn(std::span<const std::string> columns, std::string_view names) {
  const auto found = std::ranges::find_if(columns, [&](const std::string& name) {
    std::string letters = CPLString(name).tolower();
    std::erase_if(letters, [](char c) { return c == ' ' || c == '_' || c == '-' || c == '.' || c == '/'; });
    return names.find(' ' + letters + ' ') != names.npos;
  });
  return found == columns.end() ? -1 : static_cast<int>(found - columns.begin());
}

// The only column whose first or last word is one of the names; -1 when there is none, or there are several.
int FindWord(std::span<const std::string> columns, std::string_view names) {
  int found = -1;
  for (int i = 0; i < static_cast<int>(columns.size()); ++i) {
    const CPLStringList words(CSLTokenizeString2(CPLString(columns[i]).tolower().c_str(), " _-./@()[]:", 0));
    const auto isName = [&](int word) { return names.find(' ' + std::string(words[word]) + ' ') != names.npos; };
    if (words.empty() || !(isName(0) || isName(words.size() - 1))) continue;
    if (found >= 0) return -1;
    found = i;
  }
  return found;
}

// Called "EW", "LON_EW" or "Longitude Direction".
int FindHemisphere(std::span<const std::string> columns, std::string_view coordinates, const char* letters) {
  std::string names = std::string(" ") + letters + ' ';
  const CPLStringList stated(CSLTokenizeString(std::string(coordinates).c_str()));
  for (int i = 0; i < stated.size(); ++i)
    for (const char* const word : {letters, "hem", "hemisphere", "dir", "direction", "ref"})
      names.append(stated[i]).append(word) += ' ';
  return FindColumn(columns, names);
}

}  // namespace

std::optional<PointColumns> FindPointColumns(std::span<const std::string> names) {
  for (const Coordinates& columns : known) {
    PointColumns found{FindColumn(names, columns.x), FindColumn(names, columns.y), columns.areDegrees};
    if (found.x < 0 || found.y < 0) continue;
    if (found.areDegrees) found.eastOrWest = FindHemisphere(names, columns.x, "ew");
    if (found.areDegrees) found.northOrSouth = FindHemisphere(names, columns.y, "ns");
    return found;
  }
  // Like "stop_lat" or "Latitude (WGS84)".
  const PointColumns degrees{FindWord(names, known[1].x), FindWord(names, known[1].y), true};
  return degrees.x < 0 || degrees.y < 0 ? std::nullopt : std::optional(degrees);
}

std::optional<PointColumns> FindPointColumns(const OGRFeatureDefn& table) {
  std::vector<std::string> names;
  for (int i = 0; i < table.GetFieldCount(); ++i) names.emplace_back(table.GetFieldDefn(i)->GetNameRef());
  return FindPointColumns(names);
}

}  // namespace tovi
