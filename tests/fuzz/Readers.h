// The readers of data from outside, each as a function over bytes. A new one gets a line in Readers.cpp, a name in
// CMakeLists.txt, and seeds in the folder corpus/<name>.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tovi::fuzz {

struct Reader {
  const char* name;
  void (*read)(std::string_view bytes);
};
std::span<const Reader> Readers();
const Reader& FindReader(std::string_view name);

// Loads the library, and forbids all file formats: a document may name datasets, and what GDAL makes of those is
// another matter.
void SetUp();

}  // namespace tovi::fuzz
