// Reads the tags of a TIFF file that GDAL does not provide, or only together with others that take long to find.
#pragma once

#include <vector>

#include "platform/host/gdal/FileBytes.h"

namespace tovi {

class TiffTags {
 public:
  // Reads the tags of the first image; none if the file is not a TIFF. `path` is a GDAL path.
  explicit TiffTags(const std::string& path);

  bool Has(std::uint16_t tag) const { return Find(tag) != nullptr; }
  std::string Text(std::uint16_t tag) const;
  // Returns the numbers with ", " between them.
  std::string WholeNumbers(std::uint16_t tag) const;
  // Returns the bytes as in the file; "" for more than about a million values.
  std::string Bytes(std::uint16_t tag) const;
  bool IsBigEndian() const { return m_isBigEndian; }

 private:
  struct Entry {
    std::uint16_t tag;
    std::uint32_t type;
    std::uint64_t count, place;  // number of the values, and their position in the file
  };

  std::uint64_t Number(const char* bytes, std::size_t size) const;
  const Entry* Find(std::uint16_t tag) const;

  const FileBytes m_file;
  bool m_isBigEndian = false;
  std::vector<Entry> m_entries;
};

}  // namespace tovi
