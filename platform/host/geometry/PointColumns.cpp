/*
 * Picks the coordinate columns of a table by comparing its column names with a fixed list of
 * pairs, which also supplies the text of the error message, so a pair added to the list is both
 * recognised and reported.
 */
#include "platform/host/geometry/PointColumns.h"

namespace tovi {

// The order is the priority: a table with X, Y, Lon and Lat yields X and Y, not degrees.
constexpr struct {
  TextView x, y;
  bool areDegrees = false;
} knownPairs[] = {{u"X", u"Y"},
                  {u"Lon", u"Lat", true},
                  {u"Long", u"Lat", true},
                  {u"Lng", u"Lat", true},
                  {u"Longitude", u"Latitude", true},
                  {u"decimalLongitude", u"decimalLatitude", true},  // observations of species (Darwin Core)
                  {u"stop_lon", u"stop_lat", true},                 // stops of public transport (GTFS)
                  {u"POINT_X", u"POINT_Y"},
                  {u"X_Coord", u"Y_Coord"},
                  {u"Easting", u"Northing"},
                  {u"Eastings", u"Northings"},
                  {u"Rechtswert", u"Hochwert"}};

static String WithoutSeparators(TextView name) {
  String letters(name);
  std::erase_if(letters, [](char16_t c) { return c == u' ' || c == u'_' || c == u'-'; });
  return letters;
}

std::optional<PointColumns> FindPointColumns(std::span<const String> names) {
  const auto find = [&](TextView wanted) {
    const auto isWanted = [&](const String& name) {
      // Both sides lose their separators, so the entry stop_lon also matches a column StopLon.
      return EqualNoCase(WithoutSeparators(name), WithoutSeparators(wanted));
    };
    // Of several matching columns, the leftmost counts.
    const auto found = std::ranges::find_if(names, isWanted);
    return found == names.end() ? -1 : static_cast<int>(found - names.begin());
  };
  // Pairs are not mixed: Lon with Latitude matches none. Z is optional and stays -1 if absent.
  for (const auto& [x, y, areDegrees] : knownPairs)
    if (const PointColumns found{find(x), find(y), find(u"Z"), areDegrees}; found.x >= 0 && found.y >= 0) return found;
  // GDAL gives these names to columns without a name.
  const PointColumns unnamed{find(u"field_1"), find(u"field_2"), find(u"field_3")};
  // Two columns suffice here too, and areDegrees stays false.
  return unnamed.x < 0 || unnamed.y < 0 ? std::nullopt : std::optional(unnamed);
}

String NoPointColumns() {
  return u"The table has no points. It needs two columns with one of these pairs of names: " +
         Join(knownPairs, u", ", [](const auto& pair) { return String(pair.x) + u" and " + String(pair.y); }) + u".";
}

}  // namespace tovi
