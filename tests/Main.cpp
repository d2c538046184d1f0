// The main function of each test program. It loads the library before the first test, like a host.
#include <cstdlib>
#include <iostream>

#include "tests/Support.h"

namespace tovi::test {

std::string SourceFile(const std::string& name) { return SOURCE_FOLDER "/" + name; }
std::string BuiltFile(const std::string& name) { return BUILD_FOLDER "/" + name; }

}  // namespace tovi::test

int main(int count, char** words) {
  ::testing::InitGoogleTest(&count, words);
  if (tovi::Failed(tovi::LoadClassLibrary(tovi::test::BuiltFile("libquarnel.so")))) {
    std::cerr << tovi::ToUtf8(tovi::ErrorText()) << '\n';
    return 1;
  }
  return RUN_ALL_TESTS();
}
