#include "platform/host/tables/FieldNames.h"

#include "platform/runtime/Similar.h"

namespace tovi {

String NoSuchField(IClass& table, TextView name, TextView problem) {
  const auto fields = Ask(&table, &IClass::get_Fields).Query<Fields>();
  if (name.empty() || !fields) return {};
  std::vector<String> names;
  for (const Field& field : fields->List())
    if (field.type != toviFieldGeometry) names.push_back(field.name);
  const String meant = MostSimilar(name, names);
  return FormatString(problem, name) + (meant.empty() ? String() : FormatString(u" Did you mean %s?", meant)) +
         FormatString(u" There are %s.", names.empty() ? u"none" : Join(names, u", "));
}

std::optional<PointColumns> FindPointColumns(const Fields& fields) {
  static constexpr struct {
    TextView x, y, z;
    bool areDegrees;
  } known[] = {{u"X", u"Y", u"Z", false},
               {u"Lon", u"Lat", {}, true},
               {u"Longitude", u"Latitude", {}, true},
               {u"decimalLongitude", u"decimalLatitude", {}, true},  // observations of species (Darwin Core)
               {u"stop_lon", u"stop_lat", {}, true},                 // stops of public transport (GTFS)
               {u"POINT_X", u"POINT_Y", u"POINT_Z", false},
               {u"Easting", u"Northing", {}, false},
               {u"field_1", u"field_2", u"field_3", false}};
  for (const auto& [x, y, z, areDegrees] : known)
    if (const PointColumns found{fields.IndexOf(x), fields.IndexOf(y), fields.IndexOf(z), areDegrees};
        found.x >= 0 && found.y >= 0)
      return found;
  return std::nullopt;
}

}  // namespace tovi
