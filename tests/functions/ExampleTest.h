// Base of the tests that use the examples of functions, in a folder with their files.
#pragma once

#include <filesystem>

#include "apps/render/Source.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/toolkit/texts/NamedFunctions.h"
#include "tests/functions/Examples.h"

namespace tovi::test {

inline std::vector<render::Assignment> AssignmentsOf(const Example& example) {
  std::vector<render::Assignment> assignments;
  for (const std::string argument : example.arguments) {
    const std::size_t equal = argument.find('=');
    assignments.push_back({argument.substr(0, equal), argument.substr(equal + 1)});
  }
  return assignments;
}

// Returns the assignments without one argument, whatever name it was given by.
inline std::vector<render::Assignment> Without(const std::string& function, std::vector<render::Assignment> assignments,
                                               const ArgumentRow& row) {
  const auto found = render::FindFunction(function);
  std::erase_if(assignments, [&](const render::Assignment& given) {
    const ArgumentRow* named = found->Row(FromUtf8(given.name));
    return named && View(named->name) == View(row.name);
  });
  return assignments;
}
inline std::vector<render::Assignment> AssignmentsWithout(const Example& example, const ArgumentRow& row) {
  return Without(example.function, AssignmentsOf(example), row);
}

// Returns the values that users can choose.
inline std::vector<std::string> ChoicesOf(const ArgumentRow& row) {
  std::vector<std::string> choices;
  for (const Choice& choice : row.choices) choices.push_back(ToUtf8(choice.name));
  for (const char16_t* text : row.texts) choices.push_back(ToUtf8(text));
  return row.kind == ArgumentKind::Boolean ? std::vector<std::string>{"true", "false"} : choices;
}

// Binds the function like `render` with these arguments.
inline ComPtr<BasicRasterDataset> OnCommandLine(const std::string& function,
                                                const std::vector<render::Assignment>& assignments) {
  return render::OpenSource({.function = function, .assignments = assignments});
}

class ExampleTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    s_before = std::filesystem::current_path();
    s_folder = ToNative(GenerateFileName(TempFolder(), u"examples-", /*extension=*/{}));
    std::filesystem::create_directory(s_folder);
    std::filesystem::current_path(s_folder);
    WriteExampleInputs();
    // Many calls cause warnings, which would hide the messages of failures.
    ServerLogger::SetSink([](TextView) {});
  }
  static void TearDownTestSuite() {
    ServerLogger::SetSink(nullptr);
    std::filesystem::current_path(s_before);
    std::filesystem::remove_all(s_folder);
  }

  static ComPtr<BasicRasterDataset> BindExample(const Example& example) {
    return OnCommandLine(example.function, AssignmentsOf(example));
  }

 private:
  static inline std::filesystem::path s_before, s_folder;
};

}  // namespace tovi::test
