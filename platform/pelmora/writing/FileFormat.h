// What GDAL's file formats can hold, and how they store it.
#pragma once

#include <cpl_string.h>

#include <filesystem>

#include "platform/pelmora/writing/Saving.h"

namespace tovi {

class FileFormat {
 public:
  // The one of this name, or without a name that of files with the target's extension.
  FileFormat(TextView name, const std::filesystem::path& target);

  const std::string& Driver() const { return m_driver; }  // empty when GDAL writes no such files
  bool Is(std::string_view driver) const { return m_driver == driver; }
  bool IsPicture() const;       // bytes for people to look at
  bool IsPictureOfMap() const;  // in tiles or on a page
  bool HasAlpha() const;
  bool IsText() const;  // whose numbers other programs read without what lies beside them
  bool KnowsNaN() const;
  bool HasHeaderInText() const;
  // Few formats tell signed bytes from others, and take their numbers for positive ones.
  bool TakesSignedBytes() const;
  // Whether files show a colormap's colours for pixels of a type.
  bool KeepsColours(rstPixelType type) const;

 private:
  std::string m_driver;
};

// GDAL's options for the file of plain pixels, and for the one that it is converted to. A TIFF file in the usual tiles
// is the plain one itself, and has no others.
struct StorageOptions {
  StorageOptions(const Raster& raster, rstPixelType type, const FileFormat& format, bool hasColormap,
                 const SaveOptions& options);

  CPLStringList plain, converted;
  bool isJpeg;  // which stores only bytes, and alters them
};

}  // namespace tovi
