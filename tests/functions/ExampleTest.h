// Tests on the examples of functions, in a folder that has their files.
#pragma once

#include <filesystem>

#include "apps/render/Source.h"
#include "platform/runtime/Files.h"
#include "tests/functions/Examples.h"

namespace tovi::test {

class ExampleTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    s_before = std::filesystem::current_path();
    s_folder = ToNative(GenerateFileName(TempFolder(), u"examples-", {}));
    std::filesystem::create_directory(s_folder);
    std::filesystem::current_path(s_folder);
    WriteExampleInputs();
  }
  static void TearDownTestSuite() {
    std::filesystem::current_path(s_before);
    std::filesystem::remove_all(s_folder);
  }

  static ComPtr<BasicRasterDataset> BindExample(const Example& example) {
    render::Settings settings{.function = example.function};
    for (const std::string argument : example.arguments) {
      const std::size_t equal = argument.find('=');
      settings.assignments.push_back({argument.substr(0, equal), argument.substr(equal + 1)});
    }
    return render::OpenSource(settings);
  }

 private:
  static inline std::filesystem::path s_before, s_folder;
};

}  // namespace tovi::test
