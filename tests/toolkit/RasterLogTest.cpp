/*
 * Checks where a process writes its log and what the lines look like. Log makes the three kinds of
 * logging calls in a child process, which is controlled by the environment and by files in a
 * temporary folder, then reads the file that the child left there. The cases vary the variable and
 * the switch file, and expect either the three lines or no file.
 */
#include "platform/toolkit/log/RasterLog.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace tovi::test {
namespace {

namespace fs = std::filesystem;

// A process decides only once whether it logs, so each case needs its own process.
class RasterLogTest : public ::testing::Test {
 protected:
  void SetUp() override {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    char name[] = "/tmp/raster-log-XXXXXX";
    // In the threadsafe style, the child process runs the test again from its start, SetUp
    // included. It inherits this variable, and so shares the folder of its parent instead of
    // making another one.
    if (!std::getenv("RASTER_LOG_TEST_FOLDER")) setenv("RASTER_LOG_TEST_FOLDER", mkdtemp(name), 1);
    folder = std::getenv("RASTER_LOG_TEST_FOLDER");
  }
  void TearDown() override {
    fs::remove_all(folder);
    unsetenv("RASTER_LOG_TEST_FOLDER");
  }
  void WriteSwitch(const std::string& text) { std::ofstream(folder / "enable_log.txt") << text; }

  // Returns the log of a process with this value of RASTER_LOG_FILE. The file is <name>_<process number>.<extension>.
  std::string Log(const char* variable, const std::string& name, const std::string& extension) {
    EXPECT_EXIT(
        {
          setenv("TMPDIR", folder.c_str(), 1);
          unsetenv("RASTER_LOG_FILE");
          if (variable) setenv("RASTER_LOG_FILE", variable, 1);
          RasterLogMessage("one");
          RasterLogLazyMessage([] { return std::string("two"); });
          RasterLogWrite("three", "place");
          std::exit(0);
        },
        ::testing::ExitedWithCode(0), "");
    // The process number of the child is not known here, so the file is found by the start of its
    // name.
    for (const auto& file : fs::directory_iterator(folder))
      if (file.path().stem().string().starts_with(name + "_") && file.path().extension() == extension) {
        std::ifstream stream(file.path());
        std::string text{std::istreambuf_iterator<char>(stream), {}};
        // A later call in the same test must not find this log again.
        fs::remove(file.path());
        return text;
      }
    return "no file";
  }

  fs::path folder;
};

constexpr const char* unset = nullptr;

void ExpectLines(const std::string& log) {
  EXPECT_TRUE(::testing::internal::RE::FullMatch(log, R"(\[....-..-.. ..:..:..]: one
\[....-..-.. ..:..:..]: two
\[....-..-.. ..:..:..]\[place]: three
)")) << log;
}

TEST_F(RasterLogTest, IsOffByDefault) { EXPECT_EQ(Log(unset, "raster_log", ".log"), "no file"); }
TEST_F(RasterLogTest, TheVariableNamesTheFile) { ExpectLines(Log((folder / "my.txt").c_str(), "my", ".txt")); }
TEST_F(RasterLogTest, TheSwitchFileMayNameTheLogFile) {
  WriteSwitch("");
  ExpectLines(Log(unset, "raster_log", ".log"));
  // The line end must not become part of the name, or no file would start with "other_".
  WriteSwitch((folder / "other").string() + "\r\n");
  ExpectLines(Log(unset, "other", ""));
}
TEST_F(RasterLogTest, ALinkIsNoSwitchFile) {
  // If the link were followed, the log would be named after "target".
  std::ofstream(folder / "notes") << (folder / "target").string();
  std::error_code exists;  // the link exists already when the child process runs this
  fs::create_symlink(folder / "notes", folder / "enable_log.txt", exists);
  EXPECT_EQ(Log(unset, "target", ""), "no file");
}

}  // namespace
}  // namespace tovi::test
