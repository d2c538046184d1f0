#include "apps/render/Listing.h"

#include <cstdio>
#include <filesystem>
#include <sstream>

#include "platform/toolkit/arguments/IdleArguments.h"
#include "platform/toolkit/catalogs/Vectorization.h"
#include "platform/toolkit/texts/NamedFunctions.h"
#include "platform/toolkit/texts/TemplatesWithTexts.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::render {

using namespace texts;

// Counts letters of UTF-8: all bytes except those that continue a letter.
static std::size_t WidthOf(const std::string& text) {
  return static_cast<std::size_t>(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
}

// Prints lines of up to 80 letters. `hangingIndent` applies to all lines after the first.
static void PrintWrapped(std::size_t indent, std::size_t hangingIndent, const std::string& text) {
  constexpr std::size_t maximumWidth = 80;
  std::string line(indent, ' '), word;
  bool isFirstWord = true;
  for (std::istringstream words(text); words >> word; isFirstWord = false) {
    if (!isFirstWord && WidthOf(line) + 1 + WidthOf(word) > maximumWidth) {
      std::puts(line.c_str());
      line.assign(hangingIndent, ' ');
      isFirstWord = true;
    }
    line += (isFirstWord ? "" : " ") + word;
  }
  std::puts(line.c_str());
}

static std::string LabelOf(const Choice& choice) {
  return ToUtf8(choice.name) + " (" + std::to_string(choice.value) + ")";
}

// Prints "SlopeType: one of Degrees (1), PercentRise (2); default Degrees", and below it the help of the argument.
// Choices that need an explanation get lines of their own.
static void PrintArgument(const ArgumentRow& row, const std::string& name, const String& fallback,
                          const std::vector<String>& names = {}, const String& additionalHelp = {}) {
  constexpr std::size_t indent = 2, indentOfHelp = 6, indentOfContinuation = 10;
  const auto isExplained = [](const Choice& choice) { return choice.help != nullptr; };
  const bool areExplained = std::ranges::any_of(row.choices, isExplained);
  std::string text = name + ": " + (areExplained ? "one of the following" : ToUtf8(DescribeAcceptedValues(row)));
  if (!fallback.empty()) text += "; default " + ToUtf8(fallback);
  for (const String& other : names)
    if (ToUtf8(other) != name) text += "; also called " + ToUtf8(other);
  PrintWrapped(indent, indentOfContinuation, text);
  String help = HelpOf(row);
  if (row.numbersPerBand == 1) help += u" One number applies to all bands.";
  if (row.numbersPerBand > 1) help += u" The numbers of one band apply to all.";
  PrintWrapped(indentOfHelp, indentOfHelp, ToUtf8(help + (additionalHelp.empty() ? u"" : u" " + additionalHelp)));
  if (!areExplained) return;
  std::vector<std::string> unexplained;
  for (const Choice& choice : row.choices) {
    if (isExplained(choice))
      PrintWrapped(indentOfHelp, indentOfContinuation, LabelOf(choice) + ": " + ToUtf8(choice.help));
    else unexplained.push_back(LabelOf(choice));
  }
  if (!unexplained.empty()) PrintWrapped(indentOfHelp, indentOfContinuation, JoinNames(unexplained));
}

// Returns an example of the argument's value for a command.
static std::string SampleOf(const ArgumentRow& row) {
  if (!row.choices.empty()) return ToUtf8(row.choices.front().name);
  switch (row.kind) {
    case ArgumentKind::Raster:
    case ArgumentKind::RasterInfo: return "in.tif";
    case ArgumentKind::Rasters: return "'[\"a.tif\", \"b.tif\"]'";
    case ArgumentKind::Geometry:
    case ArgumentKind::Table: return "shapes.gpkg";
    case ArgumentKind::SpatialReference: return "EPSG:3857";
    default: return "…";
  }
}

static void ListVariables(IRasterFunctionTemplate& functionTemplate) {
  const auto defaults = DefaultsOfVariables(functionTemplate);
  std::puts("A template of functions with these variables:");
  for (const auto& [name, rows] : RowsOfVariables(functionTemplate)) {  // described by the first argument set to it
    if (rows.empty()) std::printf("  %s\n", ToUtf8(name).c_str());
    else
      PrintArgument(*rows.front(), ToUtf8(name),
                    defaults.contains(name) ? defaults.at(name) : DefaultOf(*rows.front()));
  }
}

void ListFunctions() {
  for (const NamedFunction& each : AllFunctions()) std::printf("%-28s %s\n", each.name.c_str(), each.Summary().c_str());
}

void ListArguments(const std::string& function) {
  if (std::filesystem::is_regular_file(function)) return ListVariables(*LoadTemplate(function));
  const NamedFunction found = RequireFunction(function);
  std::vector<const ArgumentRow*> rows = found.Rows();
  std::erase_if(rows, [](const ArgumentRow* row) { return row->hasNoEffect; });
  std::string example = "render " + found.name;
  const std::span<const ArgumentRow> ownRows = declaredRows(found.function, *found.arguments);
  const ArgumentRow* const oftenNeeded = FindMissing(Need::Depends, *found.arguments, ownRows);
  for (const ArgumentRow* row : rows)
    if (IsNeeded(*row) || row == oftenNeeded) example += " " + ToUtf8(row->name) + "=" + SampleOf(*row);
  PrintWrapped(/*indent=*/0, /*hangingIndent=*/0, found.Help());
  std::printf("\n    %s -o out.tif\n", example.c_str());
  if (found.function.Query<IVectorizationFunction>()) std::printf("    %s -o out.gpkg  # features\n", example.c_str());
  const auto additionalHelp = [&](const ArgumentRow& row) {
    const String dependence = DependenceOf(row, found.Row(View(row.onlyWith.name)));
    if (row.kind != ArgumentKind::RasterInfo) return dependence;
    return (found.name == "RasterInfo" ? u"Its properties are " + MembersOfRasterInfo() + u"."
                                       : String(u"render RasterInfo --help lists its properties.")) +
           (dependence.empty() ? u"" : u" " + dependence);
  };
  const auto print = [&](const char* heading, auto&& belongs) {
    if (std::ranges::none_of(rows, belongs)) return;
    std::printf("\n%s:\n", heading);
    for (const ArgumentRow* row : rows)
      if (belongs(row)) PrintArgument(*row, ToUtf8(row->name), DefaultOf(*row), NamesOf(*row), additionalHelp(*row));
  };
  const auto mayBeNeeded = [](const ArgumentRow* row) {
    return row->need == Need::Depends || row->need == Need::IfEffective;
  };
  print("Required", [](const ArgumentRow* row) { return IsNeeded(*row); });
  print("Sometimes required", mayBeNeeded);
  print("Optional", [&](const ArgumentRow* row) { return !IsNeeded(*row) && !mayBeNeeded(row); });
}

}  // namespace tovi::render
