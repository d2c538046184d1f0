// Values of every function's arguments: a value of the wrong type causes an error that names the argument, and the
// command line and templates accept the same forms. The documentation of an argument must be correct.
#include <algorithm>
#include <fstream>
#include <functional>
#include <set>

#include "apps/render/Inputs.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/arguments/ArgumentValues.h"
#include "platform/toolkit/texts/NamedFunctions.h"
#include "tests/functions/ExampleTest.h"

namespace tovi::test {
namespace {

using render::Assignment;

// Each test below runs once for every example, and GetParam() gives the function's name with the
// arguments that make it work. A test changes or drops one argument and keeps the others, so a
// different result can be traced to that argument.
class ArgumentsOf : public ExampleTest, public ::testing::WithParamInterface<Example> {
 protected:
  // Lives as long as the fixture. Googletest creates a new fixture for each test and example, so
  // the limit is in place before the test body starts and ends after it.
  const ThreadLimit m_limit{1};
};

// The function's name becomes the last part of the test's name. Googletest accepts only letters,
// digits and underscores there and no duplicates, so two examples for the same function would stop
// the run.
INSTANTIATE_TEST_SUITE_P(, ArgumentsOf, ::testing::ValuesIn(AllExamples()),
                         [](const auto& example) { return std::string(example.param.function); });

// Converts the text to a JSON value. JSON stays as it is.
std::string AsJson(const ArgumentRow* row, const std::string& text) {
  const String wide = FromUtf8(text);
  double number = 0;
  // Four forms pass unchanged: an object, a list, a number and the two truth values. "3" stays the
  // number 3 and "[3, 1]" stays a list, whereas "abc" and text that only begins like JSON go on to
  // be quoted.
  const bool isJson = ParseJSONObject(wide) || Succeeded(MakeJSONArray()->Parse(wide.c_str())) ||
                      ParseNumber(wide, number) || text == "true" || text == "false";
  if (isJson) return text;
  // In a template, a text with band numbers counts from 1.
  if (row && row->kind == ArgumentKind::LongArray && !NumbersOf(Variant(wide)).empty()) {
    // The text "3 1" becomes [3, 1]. The words are copied as written, so a fraction stays a
    // fraction and the argument itself has to refuse it. The list is empty only before the first
    // word, which therefore gets the bracket, while later words get a comma.
    std::string list;
    for (const String& word : Split(wide, u" ,")) list += (list.empty() ? "[" : ", ") + ToUtf8(word);
    return list + "]";
  }
  std::string quoted = "\"";
  // Without the backslashes, a quote in the text would end the JSON string early and break the
  // whole template instead of the one argument. Control characters such as line breaks are not
  // escaped, so examples must not contain them.
  for (const char c : text) quoted += c == '"' || c == '\\' ? std::string{'\\', c} : std::string{c};
  return quoted + '"';
}

// Returns the members without braces, because the two template forms put them into different
// objects: Raster=heights.tif and Gamma=2 become "Raster": "heights.tif", "Gamma": 2. The function
// must exist, since the result of the search is used unchecked. An argument without a row is still
// written, but then a list of numbers is treated like any other text.
std::string MembersOf(const std::string& function, const std::vector<Assignment>& assignments) {
  const auto found = render::FindFunction(function);
  std::string members;
  for (const Assignment& given : assignments) {
    const ArgumentRow* row = found->Row(FromUtf8(given.name));
    // Names are converted without a row, so that the rule for lists of numbers cannot apply to
    // them.
    members += (members.empty() ? "" : ", ") + AsJson(/*row=*/nullptr, given.name) + ": " + AsJson(row, given.text);
  }
  return members;
}

ComPtr<BasicRasterDataset> InTemplate(const std::string& function, const std::vector<Assignment>& assignments) {
  // The stream is a temporary object, so the file is written and closed at the end of this
  // statement, before the next one opens it. Each call overwrites the same file in the working
  // directory, so tests that share this directory must not run at the same time.
  std::ofstream("template.json") << R"({"rasterFunction": ")" << function << R"(", "rasterFunctionArguments": {)"
                                 << MembersOf(function, assignments) << "}}";
  return render::OpenSource({.function = "template.json"});
}

// Binds the function with the JSON that the library itself writes.
ComPtr<BasicRasterDataset> InFullTemplate(const std::string& function, const std::vector<Assignment>& assignments) {
  const std::string members = MembersOf(function, assignments);
  // The type of the arguments is taken from the arguments object and not built from the function's
  // name, so the two names need not resemble each other.
  const std::string arguments = ToUtf8(render::FindFunction(function)->arguments->About().name);
  // In this form, "Stretch" is written as "StretchFunction", and the arguments follow a member
  // with their own type. The comma after that type depends on whether there are members, since
  // JSON allows none before a closing brace.
  std::ofstream("template.json") << R"({"type": "RasterFunctionTemplate", "function": {"type": ")" << function
                                 << R"(Function"}, "arguments": {"type": ")" << arguments << '"'
                                 << (members.empty() ? "" : ", ") << members << "}}";
  return render::OpenSource({.function = "template.json"});
}

// Arguments that have two names are given by the second one.
std::vector<Assignment> ByOtherNames(const std::string& function, std::vector<Assignment> assignments) {
  const auto found = render::FindFunction(function);
  // The name changes only if a search for the alias leads back to the same row. If the alias is
  // also the name of another argument, the value would otherwise go to that one. Values and order
  // stay as they are.
  for (Assignment& given : assignments)
    if (const ArgumentRow* row = found->Row(FromUtf8(given.name)); row && row->alias)
      if (found->Row(row->alias) == row) given.name = ToUtf8(row->alias);
  return assignments;
}

TEST_P(ArgumentsOf, ReadTheSameInATemplate) {
  const std::vector<Assignment> assignments = AssignmentsOf(GetParam());
  const std::vector<Assignment> renamed = ByOtherNames(GetParam().function, assignments);
  const auto expected = OnCommandLine(GetParam().function, assignments);
  // Both functions must have the same signature as the command line's, as the list holds plain
  // function pointers. The result of the command line is the reference for up to four reads: two
  // template forms, each with the first and the second names.
  for (const auto open : {InTemplate, InFullTemplate}) {
    for (const auto* given : {&assignments, &renamed}) {
      ComPtr<BasicRasterDataset> actual;
      ASSERT_NO_THROW(actual = open(GetParam().function, *given));
      ExpectSamePixels(actual->FullRaster(), expected->FullRaster());
      // If no name was changed, the second list equals the first, and another pass would only
      // repeat the comparison. Comparing the names is enough, because renaming leaves the values
      // alone.
      if (std::ranges::equal(assignments, renamed, {}, &Assignment::name, &Assignment::name)) break;
    }
  }
}

TEST_P(ArgumentsOf, ReadWhatTheyWrite) {
  const auto dataset = OnCommandLine(GetParam().function, AssignmentsOf(GetParam()));
  ComPtr<IUnknown> arguments;
  // These are the arguments as the function holds them after binding, not the texts of the
  // example.
  dataset.Query<IFunctionRasterDataset>()->get_Arguments(&arguments);
  const auto written = arguments.Query<BasicFunctionArguments>();
  ComPtr<IJSONObject> json;
  ASSERT_EQ(written->ToJSON(&json), S_OK);
  // The JSON goes into a new arguments object. The test checks that it is accepted, not that each
  // value comes back the same.
  EXPECT_EQ(render::FindFunction(GetParam().function)->arguments->FromJSON(json, /*mapper=*/nullptr), S_OK)
      << ToUtf8(ErrorText());
}

// Returns texts that are not valid for the argument. None if it takes any text.
std::vector<std::string> WrongTexts(const ArgumentRow& row) {
  // JSON that is cut off. The command line passes it on as it is. In a template it is written as a
  // quoted string, so the template can still be parsed and the error comes from the argument.
  const std::string broken = R"({"a": [1, )";
  switch (row.kind) {
    case ArgumentKind::Raster:
      // Two rasters in a list are too many for an argument that takes one. Rows that skip the user
      // checks are tested with a list that names a missing file instead.
      return {"/nowhere.tif", broken, row.skipsUserChecks ? R"(["/nowhere.tif"])" : R"(["heights.tif", "depths.tif"])"};
    case ArgumentKind::Rasters: return {R"(["/nowhere.tif"])", "[true]", broken};
    case ArgumentKind::Long:
    case ArgumentKind::Short:
    case ArgumentKind::Double: {
      std::vector<std::string> texts{"abc", "[1, 2]"};
      // A fraction is wrong only for the two whole-number kinds. The two texts before it are wrong
      // for all three kinds.
      if (row.kind != ArgumentKind::Double) texts.emplace_back("1.5");
      // Choices and ranges are not tested for these rows, so they return before any such text is
      // added.
      if (row.skipsUserChecks) return texts;
      // No argument may have 4711 among its choices, or this text would be valid and the test
      // would report that it is accepted. The text below the range starts from the lower one of
      // limit and default: with a limit of 0 and a default of -1 it is -2, because -1 must stay
      // valid.
      if (!row.choices.empty()) texts.emplace_back("4711");
      // The default may be outside the range if it means "not set".
      if (std::isfinite(row.low) && !row.raisesToLowest)
        texts.push_back(ToUtf8(NumberToText(std::min(row.low, row.fallback) - 1)));
      // The limit itself is allowed, so the text is one above it. An infinite limit has nothing
      // beyond it and adds no text.
      if (std::isfinite(row.high)) texts.push_back(ToUtf8(NumberToText(row.high + 1)));
      return texts;
    }
    case ArgumentKind::Boolean: return {"perhaps", "7"};
    case ArgumentKind::Text: return row.texts.empty() ? std::vector<std::string>() : std::vector<std::string>{"abc"};
    case ArgumentKind::DoubleArray: return {"1 x", R"(["x"])"};
    // Both notations have the same fault, a fraction among whole numbers, so the plain and the
    // JSON form are both read by the strict rule.
    case ArgumentKind::LongArray: return {"1 2.5", "[1, 2.5]"};
    case ArgumentKind::StringArray: return {"[{}]"};
    case ArgumentKind::Geometry: return {"/nowhere.gpkg", "tones.csv", broken, R"({"a": 1})"};
    case ArgumentKind::Envelope: return {"1 2 3", R"({"xmin": 1})"};
    case ArgumentKind::Point: return {"10", R"({"x": 1})"};
    case ArgumentKind::SpatialReference: return {"EPSG:0", R"({"a": 1})"};
    case ArgumentKind::Table:
      if (row.columns.empty()) return {"/nowhere.csv", broken};
      return {"/nowhere.csv", broken, "areas.geojson"};  // a file without the required columns
    case ArgumentKind::Filter: return {broken, R"({"a": 1})"};
    case ArgumentKind::Colormap: return {"no colours", broken, "[7]"};
    case ArgumentKind::File: return {"/nowhere.json"};
    case ArgumentKind::OutputPath: return {};
    case ArgumentKind::Object:
    case ArgumentKind::RasterInfo:
    case ArgumentKind::Function:
    case ArgumentKind::Statistics:
    case ArgumentKind::Transforms: return {broken, "7"};
  }
  // The switch has no default case, so a compiler can warn about a kind that is not handled. Such
  // a kind would end up here and be tested with no texts at all, which passes silently.
  return {};
}

// The error must name the argument, or only a missing file.
void ExpectRefusal(const ArgumentRow& row, const std::function<void()>& open) {
  const std::string name = ToUtf8(row.name);
  try {
    // The message is searched for the argument's name, so text left from an earlier refusal must
    // not get into it.
    ClearErrors();
    open();
    ADD_FAILURE() << "The value is accepted.";
  } catch (const std::runtime_error& refusal) {
    const std::string told = refusal.what();
    EXPECT_TRUE(told.find(name) != std::string::npos || told.ends_with(": There is no such file.")) << told;
  }
}

TEST_P(ArgumentsOf, RefuseInvalidValues) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  for (const ArgumentRow* row : found->Rows()) {
    for (const std::string& text : WrongTexts(*row)) {
      // The argument is removed from the example before the wrong value is added. It is then given
      // once, and it is the only thing that differs from a call that works.
      std::vector<Assignment> assignments = AssignmentsWithout(GetParam(), *row);
      assignments.push_back({ToUtf8(row->name), text});
      SCOPED_TRACE(ToUtf8(row->name) + "=" + text);
      const std::pair<const char*, decltype(&OnCommandLine)> forms[] = {
          {"on the command line", OnCommandLine}, {"in a template", InTemplate}, {"in full JSON", InFullTemplate}};
      for (const auto& form : forms) {
        SCOPED_TRACE(form.first);
        ExpectRefusal(*row, [&] { form.second(function, assignments); });
      }
    }
  }
}

TEST_P(ArgumentsOf, TakeAreasFromFilesAsFromJson) {
  const auto square = [](int left, int top) {
    // Coordinates grow to the right and upwards, so the bottom is the top minus 50. The ring
    // starts at the top left, runs clockwise and repeats its first point to close: square(500020,
    // 5199980) reaches to 500070 and down to 5199930.
    const std::string x = std::to_string(left), right = std::to_string(left + 50), y = std::to_string(top),
                      bottom = std::to_string(top - 50);
    return R"({"spatialReference": {"wkid": 32633}, "rings": [[[)" + x + ", " + y + "], [" + right + ", " + y + "], [" +
           right + ", " + bottom + "], [" + x + ", " + bottom + "], [" + x + ", " + y + "]]]}";
  };
  // These two squares must describe the same areas as areas.geojson. Whoever changes the file has
  // to change the numbers here, or the comparison below fails.
  const std::string json = "[" + square(500020, 5199980) + ", " + square(500060, 5199990) + "]";
  const std::string function = GetParam().function;
  for (const ArgumentRow* row : render::FindFunction(function)->Rows()) {
    if (row->kind != ArgumentKind::Geometry) continue;
    SCOPED_TRACE(ToUtf8(row->name));
    const std::vector<Assignment> others = AssignmentsWithout(GetParam(), *row);
    const auto with = [&](const std::string& area) {
      std::vector<Assignment> assignments = others;
      assignments.push_back({ToUtf8(row->name), area});
      return OnCommandLine(function, assignments)->FullRaster();
    };
    const ComPtr<Raster> fromFile = with("areas.geojson");
    ExpectSamePixels(fromFile, with(json));
    // A list with one file name must mean the same as the bare name.
    ExpectSamePixels(fromFile, with(R"(["areas.geojson"])"));
  }
}

// Looks for the function's own warning that the argument has no effect with the other arguments.
// It depends on the wording "<name> does nothing": if the warning is reworded, this returns false
// and the caller goes on comparing.
bool DoesNothing(const ArgumentRow& row, const ComPtr<BasicRasterDataset>& output) {
  ComPtr<IRasterFunction> function;
  output.Query<IFunctionRasterDataset>()->get_Function(&function);
  return std::ranges::any_of(function.Query<BasicFunction>()->Warnings(), [&](const String& warning) {
    return warning.find(String(row.name) + u" does nothing") != String::npos;
  });
}

// A single number applies to all bands. Otherwise, there must be as many numbers as bands.
TEST_P(ArgumentsOf, ApplyTheNumbersOfOneBandToAll) {
  const std::string function = GetParam().function;
  for (const ArgumentRow* row : render::FindFunction(function)->Rows()) {
    if (row->numbersPerBand == 0) continue;
    SCOPED_TRACE(ToUtf8(row->name));
    const auto with = [&](int bands) {
      std::string numbers;
      // Each band gets the same numbers, beginning with 2. With two numbers per band, one band
      // gives "2 3 " and two bands give "2 3 2 3 ". The output must therefore not depend on
      // whether the numbers are given once or for each band.
      for (int i = 0; i < bands * row->numbersPerBand; ++i)
        numbers += std::to_string(2 + i % row->numbersPerBand) + " ";
      std::vector<Assignment> assignments = AssignmentsWithout(GetParam(), *row);
      assignments.push_back({ToUtf8(row->name), numbers});
      return OnCommandLine(function, assignments);
    };
    ComPtr<BasicRasterDataset> forAll;
    std::vector<int> taken;
    for (int bands = 1; bands < 8; ++bands) {
      try {
        const ComPtr<BasicRasterDataset> each = with(bands);
        // If the example does not use the argument, any count of numbers would be accepted and the
        // comparison would prove nothing. The first warning ends the loop.
        if (DoesNothing(*row, each)) break;
        taken.push_back(bands);
        if (!forAll) forAll = each;
        ExpectSamePixels(each->FullRaster(), forAll->FullRaster());
      } catch (const std::runtime_error& refusal) {
        EXPECT_NE(std::string(refusal.what()).find(ToUtf8(row->name)), std::string::npos) << refusal.what();
      }
    }
    if (!taken.empty()) EXPECT_EQ(taken.front(), 1);
    // Of the counts from 1 to 7, only two may be accepted: one, and the number of bands of the
    // example's raster. For a raster with one band they are the same. A third means that a wrong
    // count is not refused.
    EXPECT_LE(taken.size(), 2) << "accepts other numbers of values";
  }
}

// ---- documentation of arguments

// The summary must fit into a line of `render --list`, together with the function's name.
TEST_P(ArgumentsOf, HaveADescription) {
  const auto found = render::FindFunction(GetParam().function);
  // The length is counted in UTF-16 units and includes the full stop.
  constexpr std::size_t longest = 71;
  const String summary = FromUtf8(found->Summary());
  EXPECT_TRUE(summary.ends_with(u'.') && summary.size() <= longest) << found->Summary() << ": .help = u\"…\"";
  std::set<std::pair<String, std::array<std::int32_t, 8>>> sentences;  // with the choices for which they apply
  for (const ArgumentRow* row : found->Rows()) {
    if (row->hasNoEffect) continue;
    const String sentence(View(HelpOf(*row)));
    EXPECT_TRUE(sentence.ends_with(u'.')) << ToUtf8(row->name) << " needs a sentence: .help = u\"…\"";
    // Two arguments may share a sentence if they apply to different choices, since the choices are
    // part of the key. The same sentence with the same choices is a copy that was not adapted.
    EXPECT_TRUE(sentences.emplace(sentence, row->onlyWith.values).second)
        << ToUtf8(row->name) << " has the help of another argument";
  }
}

TEST_P(ArgumentsOf, AreRequiredAsDocumented) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  for (const ArgumentRow* row : found->Rows()) {
    if (row->need == Need::Depends) continue;
    SCOPED_TRACE("without " + ToUtf8(row->name));
    const std::vector<Assignment> others = AssignmentsWithout(GetParam(), *row);
    // A required argument must be missed by name. An optional one is tested only if the example
    // gives it, as the remaining assignments would otherwise be the example itself.
    if (IsNeeded(*row)) ExpectRefusal(*row, [&] { OnCommandLine(function, others); });
    else if (others.size() < GetParam().arguments.size()) EXPECT_NO_THROW(OnCommandLine(function, others));
  }
}

TEST_P(ArgumentsOf, HaveTheDocumentedDefaults) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  for (const ArgumentRow* row : found->Rows()) {
    const std::string value = ToUtf8(DefaultOf(*row));
    if (value.empty()) continue;
    SCOPED_TRACE(ToUtf8(row->name) + "=" + value);
    std::vector<Assignment> assignments = AssignmentsWithout(GetParam(), *row);
    ComPtr<BasicRasterDataset> expected, actual;
    try {
      // The first call leaves the argument out, so the function uses its real default. The second
      // call states the documented one. The pixels differ if the documentation is wrong.
      expected = OnCommandLine(function, assignments);
    } catch (const std::runtime_error&) {
      continue;  // the example needs another value
    }
    assignments.push_back({ToUtf8(row->name), value});
    ASSERT_NO_THROW(actual = OnCommandLine(function, assignments));
    ExpectSamePixels(actual->FullRaster(), expected->FullRaster());
  }
}

// If a file declares whether its heights are above the geoid, the argument for this is not needed.
TEST_P(ArgumentsOf, UseTheVerticalDatumThatTheDemDeclares) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  const ArgumentRow *const dem = found->Row(u"DEM"), *const correctsGeoid = found->Row(u"CorrectGeoid");
  // Functions without this argument pass here. Those that have it must also have a DEM, which is
  // used below without a check.
  if (!correctsGeoid) return;
  const auto apply = [&](const char* heights, const char* isAboveSea) {
    std::vector<Assignment> assignments = Without(function, AssignmentsWithout(GetParam(), *correctsGeoid), *dem);
    assignments.push_back({"DEM", heights});
    if (isAboveSea) assignments.push_back({"CorrectGeoid", isAboveSea});
    return OnCommandLine(function, assignments);
  };
  const auto warns = [](BasicRasterDataset& output) {
    std::string warnings;
    // Collects the messages for as long as it exists, so it must be created before the warnings
    // are shown. The string is declared first and therefore outlives the listener that writes to
    // it.
    const render::WarningListener listener([&](const std::string& message) { warnings += message; });
    render::ShowWarnings(output);
    return warnings.find("CorrectGeoid=true") != std::string::npos;
  };
  const auto undeclared = apply("ground.tif", /*isAboveSea=*/nullptr),
             declared = apply("above-sea.tif", /*isAboveSea=*/nullptr);
  EXPECT_TRUE(warns(*undeclared));
  EXPECT_FALSE(warns(*declared));
  EXPECT_FALSE(warns(*apply("ground.tif", "false")));
  // An undeclared file is treated like "false", and a declared one like "true". The second
  // comparison uses different files, so ground.tif and above-sea.tif must contain the same
  // heights.
  ExpectSamePixels(undeclared->FullRaster(), apply("ground.tif", "false")->FullRaster());
  ExpectSamePixels(declared->FullRaster(), apply("ground.tif", "true")->FullRaster());
}

TEST_P(ArgumentsOf, AcceptTheDocumentedJson) {
  const std::string function = GetParam().function;
  const auto found = render::FindFunction(function);
  for (const ArgumentRow* row : found->Rows()) {
    SCOPED_TRACE(ToUtf8(row->name));
    const char16_t* form = JsonExampleOf(*row);
    // An argument without an example is accepted unless it is an object, whose members a user
    // could not guess.
    if (!form) {
      EXPECT_NE(row->kind, ArgumentKind::Object) << "It needs an example: .form = uR\"({…})\"";
      continue;
    }
    std::vector<Assignment> assignments = AssignmentsWithout(GetParam(), *row);
    assignments.push_back({ToUtf8(row->name), ToUtf8(form)});
    try {
      OnCommandLine(function, assignments);
    } catch (const std::exception& error) {  // it may need another argument
      const std::string reason = error.what();
      // The example may fail only because a different argument is missing. A message that contains
      // this argument's name before a colon means that the documented JSON itself was refused.
      EXPECT_TRUE(reason.find(": It is missing.") != std::string::npos &&
                  reason.find(ToUtf8(row->name) + ": ") == std::string::npos)
          << reason;
    }
  }
}

// ---- what users write

using WhatPeopleWrite = ExampleTest;

TEST_F(WhatPeopleWrite, IsRefusedIfItIsNotUnderstood) {
  struct Wrong {
    const char* function;
    std::vector<Assignment> assignments;
    const char* named;  // in the message
  };
  const Assignment heights{"Raster", "heights.tif"}, areas{"FeatureClass", "areas.geojson"};
  const Assignment minimumMaximum{"StretchType", "5"};
  // The last text of each case must appear in the message. Misspelt members must not be skipped
  // silently: "CellSize" or "where" would otherwise leave a default in force, and the user would
  // get a raster that ignores the request.
  const Wrong cases[] = {
      {"Stretch", {heights, minimumMaximum, {"Statistics", R"([{"minimum": 0, "max": 9}])"}}, "minimum"},
      {"Stretch", {heights, minimumMaximum, {"Gamma", "1,,2"}}, "Gamma"},
      {"Constant", {{"Constant", "3"}, {"RasterInfo", R"({"CellSize": 20})"}}, "CellSize"},
      {"Constant", {{"Constant", "3"}, {"RasterInfo", R"({"dx": -20, "dy": 20})"}}, "RasterInfo"},
      {"RasterCollection",
       {{"RasterCollection", "seasons.nc"}, {"AggregationDefinition", R"({"dimensionName": "StdTime"})"}},
       "dimensionName"},
      {"RasterizeFeatureClass", {heights, areas, {"QueryFilter", R"({"where": "class = 2"})"}}, "where"},
      {"Recast", {heights, {"Arguments", "[1]"}}, "Arguments"},
      {"Resample", {heights, {"OutputCellsize", "-20 -20"}}, "OutputCellsize"},
      {"Clip",
       {heights, {"Extent", R"({"xmin": 0, "ymin": 0, "xmax": 9, "ymax": 9, "spatialReference": {"wkidd": 4326}})"}},
       "Extent"},
      {"RasterizeFeatureClass", {areas, {"RasterInfo", "nowhere.tif"}}, "nowhere.tif"},
      {"InterpolateIrregularData",
       {{"PointFeatureClass", "points.csv"}, {"ValueField", "value"}, {"SelectionFilter", "value >"}},
       "SelectionFilter"},
      {"MultidimensionalRaster", {{"Raster", "seasons.nc"}, {"SpatialReference", "junk"}}, "SpatialReference"},
  };
  for (const Wrong& wrong : cases) {
    for (const auto open : {OnCommandLine, InTemplate, InFullTemplate}) {
      ClearErrors();
      try {
        open(wrong.function, wrong.assignments);
        ADD_FAILURE() << wrong.function << " accepts " << wrong.named;
      } catch (const std::runtime_error& refusal) {
        EXPECT_NE(std::string(refusal.what()).find(wrong.named), std::string::npos) << refusal.what();
      }
    }
  }
}

TEST_F(WhatPeopleWrite, IsNotClampedToTheDocumentedRange) {
  EXPECT_THROW(OnCommandLine("Contour", {{"DEM", "heights.tif"}, {"SigmaGaussian", "-1"}}), std::runtime_error);
}

// Returns the values that remain if a filter selects features.
std::set<double> Chosen(const std::string& function, std::vector<Assignment> assignments, const Assignment& filter) {
  assignments.push_back(filter);
  std::set<double> numbers;
  // Missing pixels are left out and equal ones count once, so the result does not depend on the
  // size of the areas.
  for (const auto& pixel : Read(OnCommandLine(function, assignments)->FullRaster()))
    if (pixel) numbers.insert(*pixel);
  return numbers;
}

TEST_F(WhatPeopleWrite, ChoosesFeaturesByAClauseOrAFilter) {
  const std::vector<Assignment> rasterized{
      {"Raster", "classes.tif"}, {"FeatureClass", "areas.geojson"}, {"ClassIndexField", "class"}};
  const std::vector<Assignment> interpolated{{"PointFeatureClass", "points.csv"},
                                             {"ValueField", "value"},
                                             {"InterpolationMethod", "Nearest"},
                                             {"RasterInfo", "heights.tif"}};
  // The clause and the JSON filter must select the same features. Pixels outside them must be
  // missing, since a background of 0 would turn the expected set {2} into {0, 2}.
  for (const char* filter : {"class = 2", R"({"whereClause": "class = 2"})"})
    EXPECT_EQ(Chosen("RasterizeFeatureClass", rasterized, {"QueryFilter", filter}), std::set{2.0}) << filter;
  for (const char* filter : {"value = 3", R"({"whereClause": "value = 3"})"})
    EXPECT_EQ(Chosen("InterpolateIrregularData", interpolated, {"SelectionFilter", filter}), std::set{3.0}) << filter;
}

TEST_F(WhatPeopleWrite, CanHaveInfiniteLimits) {
  // The four numbers are two ranges, up to 5 and from 5, which become 1 and 2. JSON has no number
  // for infinity, so the list contains it as a string.
  for (const char* ranges : {"-inf 5 5 Infinity", R"(["-Infinity", 5, 5, "Infinity"])"}) {
    const auto raster = OnCommandLine(
        "Remap",
        {{"Raster", "heights.tif"}, {"InputRanges", ranges}, {"OutputValues", "1 2"}, {"AllowUnmatched", "0"}});
    for (const auto& pixel : Read(raster->FullRaster())) EXPECT_TRUE(!pixel || *pixel == 1 || *pixel == 2) << ranges;
  }
}

TEST_F(WhatPeopleWrite, CanBeANumberThatMeansTheSameAsADocumentedOne) {
  const Assignment classes{"Raster", "classes.tif"};
  // The test checks that these values are accepted when the function is bound. It compares no
  // pixels.
  const std::pair<const char*, std::vector<Assignment>> cases[] = {
      {"RegionPixelCount", {classes, {"MaxRegionSize", "20"}, {"PixelNeighborhood", "2"}}},  // four, like 0
      // No limit, like -1.
      {"SegmentMeanShift", {{"Raster", "colours.tif"}, {"MaxNumPixelsPerSegment", "0"}}},
      {"SegmentMeanShift", {{"Raster", "colours.tif"}, {"MaxNumPixelsPerSegment", "1"}}}};
  for (const auto& [function, assignments] : cases)
    for (const auto open : {OnCommandLine, InTemplate, InFullTemplate}) EXPECT_NO_THROW(open(function, assignments));
}

// Some functions accept a list of numbers instead of a text, or one number instead of a list of texts.
TEST_F(WhatPeopleWrite, CanBeAListInsteadOfATextOrTheReverse) {
  const struct {
    const char* function;
    std::vector<Assignment> others;
    const char *name, *documented, *equivalent;
  } cases[] = {
      {"BandArithmetic", {{"Raster", "colours.tif"}, {"Method", "NDVI"}}, "BandIndexes", "3 1", "[3, 1]"},
      {"Mask", {{"Raster", "classes.tif"}}, "NoDataValues", R"(["2"])", "2"},
  };
  // The command line is left out because a value is always text there. In a template, 2 is written
  // as a number and ["2"] as a list with a string, so the argument receives different types.
  for (const auto& c : cases)
    for (const auto open : {InTemplate, InFullTemplate}) {
      const auto read = [&](const char* text) {
        std::vector<Assignment> call = c.others;
        call.push_back({c.name, text});
        return open(c.function, call);
      };
      ExpectSamePixels(read(c.equivalent)->FullRaster(), read(c.documented)->FullRaster());
    }
}

using DescriptionsOfRasters = ExampleTest;

TEST_F(DescriptionsOfRasters, CanBeReplacedByARaster) {
  const std::pair<const char*, std::vector<Assignment>> cases[] = {
      {"Arithmetic", {{"Raster", "1"}, {"Raster2", "2"}, {"RasterInfo", "heights.tif"}}},
      {"Constant", {{"Constant", "3"}, {"RasterInfo", "heights.tif"}}},
      {"RasterizeFeatureClass", {{"FeatureClass", "areas.geojson"}, {"RasterInfo", "heights.tif"}}}};
  for (const auto& [function, assignments] : cases) {
    // None of these calls has an input raster with pixels of its own, so the 11 columns and 10
    // rows can only come from heights.tif.
    const Grid grid = OnCommandLine(function, assignments)->FullRaster()->view.grid;
    EXPECT_EQ(std::pair(grid.columns, grid.rows), std::pair(11, 10)) << function;
  }
}

}  // namespace
}  // namespace tovi::test
