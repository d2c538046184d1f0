// Converts plain pixels, which are in a temporary TIFF file, to the other formats of GDAL.
#pragma once

#include "platform/toolkit/writing/RasterDescription.h"
#include "platform/toolkit/writing/WrittenPixels.h"

namespace tovi {

// Translates plain pixels to a file in another format with GDAL.
class Translation {
 public:
  Translation(const FileFormat& format, const CPLStringList& creationOptions);

  void Add(std::initializer_list<const char*> words);  // options of gdal_translate
  void AddAlpha(int band);                             // writes the mask as this band
  // `addMetadata` writes the metadata that GDAL does not copy.
  void Run(const PlainPixels& from, const std::filesystem::path& file,
           FunctionRef<void(GDALDataset&)> addMetadata) const;

 private:
  CPLStringList m_words;
  // Written through CheckedPath, which reports failed writes; false for drivers whose libraries open files themselves.
  bool m_usesCheckedPath;
};

// Creates the file, with a description of its values. False if the format does not preserve all pixels of this type, or
// their validity. `Picture` writes the formats for display, like PNG.
bool ConvertPixels(WrittenPixels& pixels, const RasterDescription& description, const CPLStringList& creationOptions,
                   const std::filesystem::path& file);

}  // namespace tovi
