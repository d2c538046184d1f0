// The capabilities of GDAL's file formats, and their storage options.
#pragma once

#include <cpl_string.h>

#include <filesystem>

#include "platform/toolkit/writing/Saving.h"

namespace tovi {

class FileFormat {
 public:
  // Finds the format by name, or by the target's extension if the name is empty.
  FileFormat(TextView name, const std::filesystem::path& target);

  const std::string& Driver() const { return m_driver; }  // empty if GDAL cannot write the format
  bool Is(std::string_view driver) const { return m_driver == driver; }
  bool IsPicture() const;       // bytes for display
  bool IsPictureOfMap() const;  // in tiles or on a page
  bool HasAlpha() const;
  bool StoresNumbersAsText() const;  // programs read the numbers without the sidecar file, so they miss its scale
  bool SupportsNaN() const;
  bool HasHeaderInText() const;  // which rounds the NoData value
  // Without support for signed bytes, negative values are read as positive ones.
  bool SupportsSignedBytes() const;
  // Whether files can show pixels of this type in the colours of a colormap.
  bool SupportsColormap(rstPixelType type) const;

 private:
  std::string m_driver;
};

// Pixels are first written to a plain TIFF file (PlainPixels.h), which GDAL then converts. These are GDAL's options for
// both files. A TIFF file with the default tiles is the plain file itself, so `forConvertedFile` is empty.
struct StorageOptions {
  StorageOptions(const Raster& raster, rstPixelType type, const FileFormat& format, bool hasColormap,
                 const SaveOptions& options);

  CPLStringList forPlainFile, forConvertedFile;
  bool isJpeg;  // it only stores bytes, with losses
};

}  // namespace tovi
