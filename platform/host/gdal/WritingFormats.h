// Some formats make GDAL write files while it reads them: a map service caches tiles in a folder that its file names, a
// virtual table runs any SQL, and an MRF file may cache another raster. GDAL detects them all by their contents, so an
// image from a stranger could be one. They are only read if the user has named the file or service, with an extension
// or prefix of the format. A map service that a VRT refers to is read without caching.
#pragma once

#include <string>

#include "platform/runtime/NotCopied.h"

namespace tovi {

void GuardWritingFormats();  // call this once, after GDALAllRegister

// Put this around opening a dataset that the user has named. The datasets that it refers to do not count as named.
class DatasetNamedByUser : NotCopied {
 public:
  explicit DatasetNamedByUser(const std::string& name);
  ~DatasetNamedByUser();

 private:
  const std::string* const m_outer;
};

}  // namespace tovi
