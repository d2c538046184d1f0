// A template's text and its values, as texts, become a raster or an explanation.
#include "platform/pelmora/texts/OpenTemplate.h"

#include "platform/host/multidimensional/SourceTime.h"
#include "platform/pelmora/writing/CubeWriter.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

constexpr const char* sum = R"({"rasterFunction": "Arithmetic", "rasterFunctionArguments":
    {"Raster": "$Image", "Raster2": "$Number", "Operation": "$Operation", "Colour": 1}})";

struct OpenTemplateTest : FolderTest {
  // The first pixel as a text, or the error.
  static std::string Open(const TemplateCall& call, std::vector<String>& warnings) {
    ComPtr<Raster> raster;
    if (Failed(OpenTemplate(call, raster, warnings))) return ToUtf8(ErrorText());
    return ToUtf8(NumberToText(*Read(raster)[0]));
  }
};

TEST_F(OpenTemplateTest, ValuesAreReadByTheirArgumentsAndMistakesExplained) {
  const std::string image = ToUtf8(Store(u"seven.tif", {.columns = 1, .rows = 1, .type = rstS16, .bands = {{7}}}));
  const struct {
    std::vector<texts::Assignment> values;
    const char* answer;
  } cases[] = {
      {{{"Image", image}, {"Number", "30"}, {"Operation", "Difference"}}, "-23"},
      {{{"Image", image}, {"Number", "30"}, {"Operation", "1"}}, "37"},
      {{{"Image", image}, {"Number", "30"}, {"Operaton", "1"}}, "The template has no variable Operaton."},
      {{{"Image", image}, {"Number", "30"}, {"Operation", "Plus"}}, "Operation: "},
      {{{"Image", image}, {"Number", "30"}, {"number", "31"}}, "number is given twice."},
      {{{"Image", "none.tif"}, {"Number", "30"}, {"Operation", "1"}}, "none.tif: There is no such file."},
  };
  for (const auto& c : cases) {
    std::vector<String> warnings;
    const std::string answer = Open({sum, c.values}, warnings);
    EXPECT_NE(answer.find(c.answer), std::string::npos) << answer << " for " << c.answer;
    ASSERT_FALSE(warnings.empty());
    EXPECT_NE(warnings[0].find(u"Arithmetic has no argument Colour."), String::npos) << ToUtf8(warnings[0]);
  }
}

TEST_F(OpenTemplateTest, WhatIsNoTemplateIsSaid) {
  std::vector<String> warnings;
  for (const char* text : {"", "Slop", "[]", "/dev/zero"})
    EXPECT_NE(Open({text, {}}, warnings).find("is no template, and no file that holds one."), std::string::npos)
        << text;
}

TEST_F(OpenTemplateTest, ATimeThatTheCubeLacksIsAnError) {
  const auto day = [](double value) { return MakeRaster({.columns = 2, .rows = 2, .bands = {Values(4, value)}}); };
  const String file = PathOf(u"days.nc");
  const ComPtr<Raster> cube = MakeCube({day(3), day(4)});
  ASSERT_EQ(SaveCube(*cube, file), S_OK) << ToUtf8(ErrorText());
  constexpr const char* same = R"({"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "$Raster"}})";
  const CubeDimension& time = cube->Slices()->cube.variables[0].dimensions[0];
  const std::string second = ToUtf8(TimeToText(time, time.values[1].start));
  std::vector<String> warnings;
  EXPECT_EQ(Open({same, {{"Raster", ToUtf8(file)}}, {{"StdTime", second}}}, warnings), "4");
  const std::string answer = Open({same, {{"Raster", ToUtf8(file)}}, {{"StdTime", "1850-01-01"}}}, warnings);
  EXPECT_NE(answer.find("StdTime: No slice is at 1850-01-01."), std::string::npos) << answer;
}

}  // namespace
}  // namespace tovi::test
