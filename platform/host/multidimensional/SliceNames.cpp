/*
 * Builds the sentences that tell users which variable or dimension a raster lacks and which names
 * it has instead. An empty text means that there is nothing to report, so callers test for that.
 * NoSuchSlices applies the two checks to the entries of a definition and stops at the first
 * message.
 */
#include "platform/host/multidimensional/SliceNames.h"

namespace tovi {

String JoinNames(const std::vector<String>& names) {
  String list;
  for (std::size_t i = 0; i < names.size(); ++i)
    list += (i == 0 ? u"" : i + 1 == names.size() ? u" and " : u", ") + names[i];
  return list;
}

static String NoSuch(const char16_t* kind, TextView name, const std::vector<String>& others) {
  return u"There is no " + String(kind) + u" " + String(name) + (others.empty() ? u"" : u", but " + JoinNames(others)) +
         u".";
}

String NoSuchVariable(const CubeInfo& cube, TextView name) {
  // The names that address every variable can't be missing.
  if (IsAnyVariable(name) || cube.Find(name)) return {};
  return NoSuch(u"variable", name, ListOf(cube.variables, &CubeVariable::name));
}

String NoSuchDimension(const CubeInfo& cube, TextView name) {
  std::vector<String> names;
  for (const CubeVariable& variable : cube.variables) {
    // One variable with the dimension is enough, whichever variable the definition names.
    if (name.empty() || variable.Find(name)) return {};
    for (const CubeDimension& dimension : variable.dimensions)
      if (std::ranges::find(names, dimension.name) == names.end()) names.push_back(dimension.name);
  }
  return NoSuch(u"dimension", name, names);
}

String NoSuchSlices(const CubeInfo& cube, const SliceDefinition& definition) {
  for (const SliceDefinition::Entry& entry : definition.entries) {
    // With a single variable, its name isn't compared, so the check goes on with the dimension.
    if (String reason = NoSuchVariable(cube, entry.variable); !reason.empty() && cube.variables.size() > 1)
      return reason;
    if (String reason = NoSuchDimension(cube, entry.dimension); !reason.empty()) return reason;
  }
  return {};
}

String DescribeJoinedDimensions(const CubeInfo& cube) {
  for (const CubeVariable& variable : cube.variables) {
    std::vector<String> names;
    String choice;
    for (const CubeDimension& dimension : variable.dimensions) {
      // A dimension with one value has nothing to combine.
      if (dimension.values.size() < 2) continue;
      names.push_back(dimension.name);
      // Each further dimension overwrites the choice, so the message suggests one on the last of
      // them, like depth=10.
      choice = dimension.name + u'=' + NumberToText(PositionOf(dimension.values.front()));
    }
    if (names.size() > 1)
      return FormatString(u"Slices along %s are combined. To use only some, first run Identity with --slice %s.",
                          JoinNames(names), choice);
  }
  return {};
}

}  // namespace tovi
