// OpenTemplate opens a template with the texts that a user gives as values, or explains what is wrong with them.
#include "platform/toolkit/texts/OpenTemplate.h"

#include <cpl_conv.h>
#include <gdal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <thread>

#include "platform/host/geometry/SpatialReference.h"
#include "platform/host/multidimensional/SourceTime.h"
#include "platform/python/PythonModules.h"
#include "platform/toolkit/texts/UserErrors.h"
#include "platform/toolkit/writing/CubeWriter.h"
#include "tests/Cubes.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Arithmetic has no argument Colour, which causes a warning.
constexpr const char* arithmetic = R"({"rasterFunction": "Arithmetic", "rasterFunctionArguments":
    {"Raster": "$Image", "Raster2": "$Number", "Operation": "$Operation", "Colour": 1}})";

constexpr const char* identity = R"({"rasterFunction": "Identity", "rasterFunctionArguments": {"Raster": "$Raster"}})";

struct OpenTemplateTest : FolderTest {
  // Returns the first pixel as text, or the error.
  static std::string Open(const TemplateCall& call, std::vector<String>& warnings) {
    ComPtr<Raster> raster;
    if (Failed(OpenTemplate(call, raster, warnings))) return ToUtf8(ErrorText());
    return ToUtf8(NumberToText(*Read(raster)[0]));
  }
};

TEST_F(OpenTemplateTest, ConvertsValuesForTheirArgumentsAndExplainsMistakes) {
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
    const std::string answer = Open({arithmetic, c.values}, warnings);
    EXPECT_NE(answer.find(c.answer), std::string::npos) << answer << " for " << c.answer;
    ASSERT_FALSE(warnings.empty());
    EXPECT_NE(warnings[0].find(u"Arithmetic has no argument Colour."), String::npos) << ToUtf8(warnings[0]);
  }
}

TEST_F(OpenTemplateTest, OpensARasterWithoutAFunction) {
  const std::string image = ToUtf8(Store(u"seven.tif", {.columns = 1, .rows = 1, .type = rstS16, .bands = {{7}}}));
  std::vector<String> warnings;
  EXPECT_EQ(Open({image}, warnings), "7");
  EXPECT_NE(Open({image, {{"Number", "30"}}}, warnings).find("has no variables"), std::string::npos);
  ComPtr<Raster> raster;
  ASSERT_EQ(OpenTemplate({.text = image, .pixelType = rstF64}, raster, warnings), S_OK);
  EXPECT_EQ(raster->view.pixelType, rstF64);
}

TEST_F(OpenTemplateTest, ExplainsThatATextIsNeitherARasterNorATemplate) {
  std::vector<String> warnings;
  for (const auto& [text, answer] : std::map<std::string, std::string>{{"", "no template"},
                                                                       {"{}", "no template"},
                                                                       {"Slop", "no such file"},
                                                                       {"[]", "no such file"},
                                                                       {"/dev/zero", "a device"}})
    EXPECT_NE(Open({text}, warnings).find(answer), std::string::npos) << text;
}

TEST_F(OpenTemplateTest, OpensTheSliceAtATimeAndFailsIfThereIsNone) {
  const auto day = [](double value) { return MakeRaster({.columns = 2, .rows = 2, .bands = {Values(4, value)}}); };
  const String file = PathOf(u"days.nc");
  const ComPtr<Raster> cube = MakeCube({day(3), day(4)});
  ASSERT_EQ(SaveCube(*cube, file), S_OK) << ToUtf8(ErrorText());
  const CubeDimension& time = cube->Slices()->cube.variables[0].dimensions[0];
  const std::string second = ToUtf8(TimeToText(time, time.values[1].start));
  std::vector<String> warnings;
  EXPECT_EQ(Open({identity, {{"Raster", ToUtf8(file)}}, {{"StdTime", second}}}, warnings), "4");
  const std::string answer = Open({identity, {{"Raster", ToUtf8(file)}}, {{"StdTime", "1850-01-01"}}}, warnings);
  EXPECT_NE(answer.find("StdTime: No slice is at 1850-01-01."), std::string::npos) << answer;
}

TEST_F(OpenTemplateTest, KeepsTheHostsErrorHandlerAndSettingsOfGdal) {
  static int errorsOfHost = 0;
  const auto countError = [](CPLErr, CPLErrorNum, const char*) { ++errorsOfHost; };
  const CPLErrorHandler before = CPLSetErrorHandler(countError);
  const GIntBig cache = GDALGetCacheMax64();
  GDALSetCacheMax64(900 << 20);
  CPLSetConfigOption("GDAL_NUM_THREADS", "4");  // messages of GDAL's threads must not reach the host either
  Values shades;
  for (std::int64_t i = 0; i < 256 * 256; ++i) shades.emplace_back(static_cast<double>(i * i % 251));
  const ComPtr<Raster> source = MakeRaster({.columns = 256, .rows = 256, .type = rstU8, .bands = {shades}});
  for (const TextView name : {u"photo.jpg", u"tiles.tif"}) {
    const String photo = PathOf(name);
    EXPECT_EQ(SaveRaster(*source, photo, {.compression = Compression::Jpeg, .tiles = TileSize{64, 64}}), S_OK);
    std::fstream file(ToNative(photo), std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(std::filesystem::file_size(ToNative(photo)) / 2));
    file.write("\xFF\xD9", 2);  // an early end-of-image marker
    file.close();
    ComPtr<Raster> raster;
    std::vector<String> warnings;
    ASSERT_EQ(OpenTemplate({identity, {{"Raster", ToUtf8(photo)}}}, raster, warnings), S_OK) << ToUtf8(ErrorText());
    EXPECT_TRUE(Failed(raster->Read(0, 0, *PixelBlock::Create(256, 256, 1, rstU8))));
    const std::string error = texts::LibraryError();
    EXPECT_NE(error.find("remature end"), std::string::npos) << error;
    EXPECT_EQ(error.find('\n'), std::string::npos) << error;  // functions that only pass it on add nothing
  }
  EXPECT_EQ(errorsOfHost, 0);
  EXPECT_EQ(GDALOpen("/none.tif", GA_ReadOnly), nullptr);
  EXPECT_EQ(errorsOfHost, 1);
  EXPECT_EQ(GDALGetCacheMax64(), 900 << 20);
  EXPECT_EQ(CPLGetConfigOption("GDAL_DISABLE_READDIR_ON_OPEN", nullptr), nullptr);
  EXPECT_STREQ(CPLGetConfigOption("GDAL_NUM_THREADS", nullptr), "4");
  CPLSetConfigOption("GDAL_NUM_THREADS", nullptr);
  GDALSetCacheMax64(cache);
  CPLSetErrorHandler(before);
}

TEST_F(OpenTemplateTest, AProcessCanEndWhileAThreadStillReads) {
  const std::string file = ToUtf8(Store(u"one.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{7}}}));
  const auto end = [&] {
    static ComPtr<Raster> raster;
    static std::atomic<int> reads{0};
    static std::atomic<bool> isOver{false};
    std::vector<String> warnings;
    if (Failed(OpenTemplate({identity, {{"Raster", file}}}, raster, warnings))) return;
    static struct Reader {
      ~Reader() {
        isOver = true;
        thread.join();
      }
      std::thread thread{[] {
        for (const auto block = PixelBlock::Create(1, 1, 1, rstU8); !isOver; ++reads) (void)raster->Read(0, 0, *block);
      }};
    } reader;
    while (reads < 1000) std::this_thread::yield();
    std::exit(0);  // NOLINT(concurrency-mt-unsafe)
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(end(), ::testing::ExitedWithCode(0), "");
}

TEST_F(OpenTemplateTest, AVariableCanSelectThePythonModule) {
  constexpr std::string_view module = R"(
class Times:
    def parameter_info(self):
        return [{"Name": "Raster", "DataType": "Raster"}, {"Name": "Factor", "DataType": "Numeric"}]
    def configuration(self, arguments):
        self.factor = arguments["Factor"]
        return {}
    def update_pixels(self, inputs, top_left, properties, configuration, output):
        output.pixels[0][:] = self.factor * inputs["Raster"].pixels[0]
)";
  ASSERT_EQ(WriteFile(PathOf(u"Times.py"), module), S_OK);
  ASSERT_EQ(TrustPythonFolder(PathOf(u"")), S_OK);
  const std::string image = ToUtf8(Store(u"seven.tif", {.columns = 1, .rows = 1, .type = rstU8, .bands = {{7}}}));
  const TemplateCall call{R"({"rasterFunction": "PythonAdapter", "rasterFunctionArguments":
      {"PythonModule": "$Module", "Raster": "$Image", "Factor": 3}})",
                          {{"Module", ToUtf8(PathOf(u"Times.py"))}, {"Image", image}}};
  const auto endWithRaster = [&] {
    static ComPtr<Raster> raster;  // destroyed after Python has ended, because it exists longer
    std::vector<String> warnings;
    std::exit(Failed(OpenTemplate(call, raster, warnings)));  // NOLINT(concurrency-mt-unsafe)
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(endWithRaster(), ::testing::ExitedWithCode(0), "");
  std::vector<String> warnings;
  EXPECT_EQ(Open(call, warnings), "21");
  EXPECT_TRUE(warnings.empty());
}

TEST_F(OpenTemplateTest, AForkedProcessAndItsParentReadCorrectPixels) {
  constexpr int columns = 4096, rows = 64;
  Values numbers;
  for (int i = 0; i < columns * rows; ++i) numbers.emplace_back(i / columns);
  const String file = Store(u"rows.tif", {.columns = columns, .rows = rows, .type = rstU8, .bands = {numbers}});
  ComPtr<Raster> raster;
  std::vector<String> warnings;
  ASSERT_EQ(OpenTemplate({identity, {{"Raster", ToUtf8(file)}}}, raster, warnings), S_OK) << ToUtf8(ErrorText());
  const auto countWrong = [&] {
    int wrong = 0;
    for (int i = 0; i < 20 * rows; ++i) {
      const auto block = PixelBlock::Create(columns, 1, 1, rstU8);
      wrong += Failed(raster->Read(0, i % rows, *block)) || block->Pixels(0)[columns / 2] != i % rows;
    }
    return wrong;
  };
  EXPECT_EQ(countWrong(), 0);
  const pid_t child = fork();
  if (child == 0) _exit(countWrong() > 0);
  EXPECT_EQ(countWrong(), 0);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace tovi::test
