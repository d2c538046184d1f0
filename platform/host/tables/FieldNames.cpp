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

}  // namespace tovi
