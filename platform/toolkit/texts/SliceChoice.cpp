/*
 * Turns choices like StdTime=2014-05-15 into the slices that a raster's view shows. Variables can
 * be chosen at two moments: OpenChosenVariables limits what files show before they are opened, and
 * ChooseSlices restricts the finished output. The second step therefore accepts an output without
 * slices if the first one has already done the whole job. Each choice is checked against the cube
 * as soon as it is applied, so that an error can name it and list values that exist.
 */
#include "platform/toolkit/texts/SliceChoice.h"

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/stored/CubeFile.h"
#include "platform/runtime/ShellText.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::texts {

// Returns the names of the values if they are groups of images, like one for each sensor; else an empty list.
static std::vector<String> GroupNames(const CubeDimension& dimension) {
  return ElementsOf(ObjectOf<IStringArray>(dimension.properties.Get(u"Labels")).Get());
}

// Lists the dimension's values. If there are many, lists only the first three and the last one.
static std::string ValuesOf(const CubeDimension& dimension) {
  constexpr std::size_t mostShown = 10, first = 3;
  const std::size_t count = dimension.values.size();
  std::vector<std::string> values;
  // With 11 values this lists those at 0, 1 and 2, then "…" once at i = 3, then the one at 10.
  // With 10 values it lists them all.
  for (std::size_t i = 0; i < count; ++i)
    if (count <= mostShown || i < first || i + 1 == count) values.push_back(ShownValue(dimension, dimension.values[i]));
    else if (i == first) values.push_back("…");
  return JoinNames(values);
}

// Returns the value that a text means on a dimension; throws if it means none.
static DimensionValue ValueOf(const CubeDimension& dimension, const Assignment& chosen, const std::string& file) {
  const String text = FromUtf8(chosen.text);
  DimensionValue value{};
  const char* const kind = dimension.IsTime() ? "time" : GroupNames(dimension).empty() ? "number" : "group";
  if (Failed(ParseDimensionValue(dimension, text, value))) {
    // For "1991/2020" this is 4, so the range gets "1991" and "2020". Without a slash it is npos,
    // and both substr calls return the whole text, but then the message does not use the range.
    const std::size_t middle = chosen.text.find('/');  // "1991/2020"
    const std::string range = "'[{\"dimension\": \"" + chosen.name + "\", \"values\": [[\"" +
                              chosen.text.substr(0, middle) + "\", \"" + chosen.text.substr(middle + 1) + "\"]]}]'";
    ThrowError(chosen.name + ": " + chosen.text + " is no " + kind + ". " +
               (middle != std::string::npos && dimension.IsTime()
                    ? "For a range of times, use: render MultidimensionalFilter Raster=" + QuoteForShell(file) +
                          " Filter=" + range + " -o chosen.nc"
                    : "There are " + ValuesOf(dimension) + "."));
  }
  return dimension.Within(value);
}

static std::vector<std::string> VariablesOf(const CubeInfo& cube) {
  return ListOf(cube.variables, [](const CubeVariable& variable) { return ToUtf8(variable.name); });
}

static bool IsVariable(const Assignment& chosen) { return EqualNoCase(FromUtf8(chosen.name), c_name_Variable); }

// Returns pointers into cube.variables, so the cube must outlive the result and its list must not
// change meanwhile. Without a choice of a variable the result is all of them, so that a choice
// like a time applies to each variable that has the dimension.
static std::vector<const CubeVariable*> FindVariables(const std::vector<Assignment>& choices, const CubeInfo& cube) {
  std::vector<const CubeVariable*> chosen;
  for (const Assignment& choice : choices) {
    if (!IsVariable(choice)) continue;
    const String name = FromUtf8(choice.text);
    const auto found = std::ranges::find_if(cube.variables, [&](const CubeVariable& variable) {
      // Letter case is ignored only if cube.Find does not know the name as written. Otherwise a
      // variable whose name differs only in case could be taken instead, if it comes first.
      return cube.Find(name) ? variable.name == name : EqualNoCase(variable.name, name);
    });
    if (found == cube.variables.end())
      ThrowError(choice.name + ": There is no " + choice.text + ", but " + JoinNames(VariablesOf(cube)) + ".");
    chosen.push_back(&*found);
  }
  if (chosen.empty())
    for (const CubeVariable& variable : cube.variables) chosen.push_back(&variable);
  return chosen;
}

// Returns whether the chain has read only the chosen variables, so that the output needs no choice.
static bool SawOnlyChosenVariables(const std::vector<Assignment>& choices, const std::vector<String>& openedFiles) {
  // A choice of anything else, like a time, needs slices in the output, so it rules this out.
  return std::ranges::all_of(choices, IsVariable) &&
         std::ranges::any_of(openedFiles, [](const String& file) { return !ChosenVariables(file).empty(); });
}

std::string ShownValue(const CubeDimension& dimension, const DimensionValue& value) {
  const std::vector<String> names = GroupNames(dimension);
  // A value that is not in the list gets the place values.size(). Unless there are more names than
  // values, this is past the names, and the value is shown as a number or a time.
  const auto place = std::ranges::find(dimension.values, value) - dimension.values.begin();
  if (place < std::ssize(names)) return ToUtf8(names[static_cast<std::size_t>(place)]);
  if (RECURRING(value.start)) return ToUtf8(NumberToText(value.end));  // like 3 for every March
  const auto text = [&](double number) {
    if (!dimension.IsTime()) return ToUtf8(NumberToText(number));
    return ToUtf8(DateToText(dimension, number));
  };
  // A value whose start and end are both 5 is shown as "5", one from 0 to 10 as "0 to 10".
  return value.start == value.end ? text(value.start) : text(value.start) + " to " + text(value.end);
}

void OpenChosenVariables(const std::vector<Assignment>& choices, RasterOpenOptions& options) {
  String names;
  // Choices of the variables a and b give "a,b". Without such a choice the option is not set at
  // all.
  for (const Assignment& choice : choices)
    if (IsVariable(choice)) names += (names.empty() ? u"" : u",") + FromUtf8(choice.text);
  if (!names.empty()) options.SetOption(u"Variables", names);
}

// Builds a definition of entries, each with a variable and perhaps a dimension with its values,
// and narrows it choice by choice. Only the last line changes the raster, so its view keeps its
// slices if a choice throws.
void ChooseSlices(const std::vector<Assignment>& choices, const std::vector<String>& openedFiles, Raster& raster) {
  if (choices.empty()) return;
  const ComPtr<MultidimensionalInfo> info = raster.Slices();
  if (!info && SawOnlyChosenVariables(choices, openedFiles)) return;
  if (!info)
    ThrowError("The output has no slices to select. To select slices of the input, use MultidimensionalFilter.");
  const std::vector<const CubeVariable*> variables = FindVariables(choices, info->cube);
  SliceDefinition definition;
  // An entry without a dimension stands for the whole variable, so choosing just a variable
  // already restricts the raster.
  for (const CubeVariable* variable : variables) definition.entries.push_back({.variable = variable->name});
  for (const Assignment& choice : choices) {
    if (IsVariable(choice)) continue;
    const String name = FromUtf8(choice.name);
    std::set<std::string> dimensionNames;
    std::string example;
    const CubeDimension* known = nullptr;
    // The names and the example are gathered from all these variables on the way, for the error
    // below that no variable has the dimension.
    for (const CubeVariable* variable : variables) {
      for (const CubeDimension& dimension : variable->dimensions)
        if (dimensionNames.insert(ToUtf8(dimension.name)).second && example.empty())
          example = ToUtf8(dimension.name) + "=" + ShownValue(dimension, dimension.values.back());
      const CubeDimension* const dimension = variable->Find(name);
      if (!dimension) continue;
      known = dimension;
      const DimensionValue value = ValueOf(*dimension, choice, openedFiles.empty() ? "in.nc" : ToUtf8(openedFiles[0]));
      // Several values of one dimension are alternatives.
      const auto isSame = [&](const SliceDefinition::Entry& entry) {
        return entry.variable == variable->name && entry.dimension == dimension->name;
      };
      // For one variable T, StdTime=a makes the entry {T, StdTime, {a}}, and a later StdTime=b
      // extends it to {a, b}. A second entry is made only for another variable or dimension.
      const auto entry = std::ranges::find_if(definition.entries, isSame);
      if (entry != definition.entries.end()) entry->values.push_back(value);
      else definition.entries.push_back({variable->name, dimension->name, {value}});
    }
    if (!known)
      ThrowError("There is no dimension " + choice.name + ", but " +
                 JoinNames({dimensionNames.begin(), dimensionNames.end()}) + ", as in --slice " + example + ".");
    // Variables without the dimension have no slice there.
    std::erase_if(definition.entries, [&](const auto& entry) { return !info->cube.Find(entry.variable)->Find(name); });
    // Checked after every choice and not once at the end, so that the error can name the choice
    // that left nothing.
    const CubeInfo remaining = Subset(info->cube, definition, Matching::Strict);
    if (definition.entries.empty() || remaining.variables.empty())
      ThrowError(choice.name + ": No slice is at " + choice.text + ". There are " + ValuesOf(*known) + ".");
    std::erase_if(definition.entries, [&](const auto& entry) { return !remaining.Find(entry.variable); });
  }
  // Resolved against the full cube of the raster, not against what remained after the last choice.
  raster.view.slices = Resolve(info->cube, definition);
}

}  // namespace tovi::texts
