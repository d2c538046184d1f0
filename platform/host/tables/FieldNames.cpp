#include "platform/host/tables/FieldNames.h"

#include "platform/host/tables/Numbers.h"
#include "platform/runtime/Similar.h"
#include "platform/vorlish/Names.h"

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

std::optional<PointColumns> PointColumnsOf(std::span<const Field> fields) {
  return FindPointColumns(ListOf(fields, [](const Field& field) { return ToUtf8(field.name); }));
}

ComPtr<IMapPoint> PointOf(const PointColumns& columns, FunctionRef<Variant(int)> valueAt,
                          ISpatialReference* reference) {
  const auto coordinate = [&](int column, int hemisphere, TextView letter, TextView word) {
    const std::optional<double> number = NumberIn(valueAt(column));
    const String side = number && hemisphere >= 0 ? To<String>(valueAt(hemisphere)) : String();
    const bool isNegative = EqualNoCase(Trim(side), letter) || EqualNoCase(Trim(side), word);
    return isNegative ? -std::fabs(*number) : number;
  };
  const std::optional<double> x = coordinate(columns.x, columns.eastOrWest, u"W", u"West");
  const std::optional<double> y = coordinate(columns.y, columns.northOrSouth, u"S", u"South");
  return x && y ? MakePoint(*x, *y, reference) : nullptr;
}

bool IsFieldOfTimes(TextView name) { return EqualNoCase(name, c_name_StdTime) || EqualNoCase(name, u"StdTime_Max"); }

}  // namespace tovi
