// Readers of external data, each as a function of bytes. A new one needs a line in Readers.cpp, a name in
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

// Loads the library, and disables all file formats: documents may refer to datasets, but this does not test how GDAL
// reads them.
void SetUp();

}  // namespace tovi::fuzz
