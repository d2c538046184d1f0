// Some files make GDAL write others while it reads them. A map service keeps what it loads in a folder that its file
// names, a virtual table runs any SQL, and an MRF file may keep what it reads of another raster. All of them open by
// their contents, so that a picture from a stranger could be one. They are read only where somebody named the file, or
// the service, for what it is. A map service that a virtual raster refers to is read, and nothing of it is kept.
#pragma once

#include <string>

#include "platform/runtime/NotCopied.h"

namespace tovi {

void GuardWritingFormats();  // once, after GDAL knows its formats

// While one lives, this thread opens a dataset that somebody named. What that refers to in turn was not named.
class NamedDataset : NotCopied {
 public:
  explicit NamedDataset(const std::string& name);
  ~NamedDataset();

 private:
  const std::string* const m_outer;
};

}  // namespace tovi
