// Reads every file of the fuzzers' corpus once, as a test that does not need Clang. It fails after a crash or a
// sanitizer's report.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/fuzz/Readers.h"

int main(int count, char** words) {
  if (count != 2) {
    std::fprintf(stderr, "replay CORPUS\n");
    return 2;
  }
  tovi::fuzz::SetUp();
  int files = 0;
  for (const tovi::fuzz::Reader& reader : tovi::fuzz::Readers()) {
    for (const auto& entry : std::filesystem::directory_iterator(std::filesystem::path(words[1]) / reader.name)) {
      std::ifstream file(entry.path(), std::ios::binary);
      reader.read(std::string(std::istreambuf_iterator<char>(file), {}));
      ++files;
    }
  }
  std::printf("%d documents read\n", files);
  return files > 0 ? 0 : 1;
}
