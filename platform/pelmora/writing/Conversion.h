// From plain pixels to the many formats that GDAL knows.
#pragma once

#include "platform/pelmora/writing/RasterDescription.h"
#include "platform/pelmora/writing/WrittenPixels.h"

namespace tovi {

// GDAL's translation of plain pixels into a file of another format.
class Translation {
 public:
  Translation(const FileFormat& format, const CPLStringList& storage);

  void Add(std::initializer_list<const char*> words);  // options of gdal_translate
  void AddAlpha(int band);                             // of what is invalid
  // `complete` adds what GDAL leaves out.
  void Run(const PlainPixels& from, const std::filesystem::path& file, FunctionRef<void(GDALDataset&)> complete) const;

 private:
  CPLStringList m_words;
  bool m_isChecked;  // libraries below some drivers open files on their own
};

// Makes the file with what describes its values. False when the format does not keep all pixels of this type, or not
// which are invalid. Pictures never do.
bool ConvertPixels(WrittenPixels& pixels, const RasterDescription& description, const CPLStringList& storage,
                   const std::filesystem::path& file);

}  // namespace tovi
