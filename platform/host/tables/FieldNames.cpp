/*
 * Finds out what a column is for, and which column a user may have meant. A declared use goes
 * first, then a list of known names. Searching by name translates the name to a use and returns
 * the first column that shares it.
 */
#include "platform/host/tables/FieldNames.h"

#include <gdal_rat.h>

#include "platform/runtime/Similar.h"

namespace tovi {

String NoSuchField(IClass& table, TextView name, TextView problem) {
  const auto fields = CallGetter(&table, &IClass::get_Fields).Query<Fields>();
  if (name.empty() || !fields) return {};
  std::vector<String> names;
  for (const Field& field : fields->List())
    if (field.type != toviFieldGeometry) names.push_back(field.name);
  const String meant = MostSimilar(name, names);
  return FormatString(problem, name) + (meant.empty() ? String() : FormatString(u" Did you mean %s?", meant)) +
         FormatString(u" There are %s.", names.empty() ? u"none" : Join(names, u", "));
}

std::int32_t UsageOf(const Field& field) {
  constexpr struct {
    TextView name;
    GDALRATFieldUsage use;
  } known[] = {{u"Value", GFU_MinMax},    {u"Count", GFU_PixelCount}, {u"ClassName", GFU_Name},
               {u"Class_Name", GFU_Name}, {u"Name", GFU_Name},        {u"Red", GFU_Red},
               {u"Green", GFU_Green},     {u"Blue", GFU_Blue},        {u"Alpha", GFU_Alpha}};
  if (field.use != GFU_Generic) return field.use;
  for (const auto& [name, use] : known)
    if (EqualNoCase(field.name, name)) return use;
  return GFU_Generic;
}

std::int32_t FindFieldUsedAs(ITable& table, TextView name) {
  // The name should be in the list above; another counts as GFU_Generic and finds the first column
  // without a special use.
  const std::int32_t use = UsageOf({.name = String(name)});
  ComPtr<IFields> fields;
  Field field;
  if (Failed(table.get_Fields(&fields))) return -1;
  // The loop relies on get_Field to return something other than S_OK past the last field.
  for (std::int32_t index = 0; fields->get_Field(index, &field) == S_OK; ++index)
    if (UsageOf(field) == use) return index;
  return -1;
}

}  // namespace tovi
