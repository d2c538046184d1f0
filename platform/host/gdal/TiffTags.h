// The tags of a TIFF file that GDAL does not hand out, or only together with what takes it long to find.
#pragma once

#include <vector>

#include "platform/host/gdal/FileBytes.h"

namespace tovi {

class TiffTags {
 public:
  // Of the file's first image; none for what is no TIFF file. The path is one of GDAL's.
  explicit TiffTags(const std::string& path);

  bool Has(std::uint16_t tag) const { return Find(tag) != nullptr; }
  std::string Text(std::uint16_t tag) const;
  // With ", " between them.
  std::string WholeNumbers(std::uint16_t tag) const;
  // As they are in the file; "" for more than 64 kB.
  std::string Bytes(std::uint16_t tag) const;
  bool IsBigEndian() const { return m_isBigEndian; }

 private:
  struct Entry {
    std::uint16_t tag;
    std::uint32_t type;
    std::uint64_t count, place;  // of the values in the file
  };

  std::uint64_t Number(const char* bytes, std::size_t size) const;
  const Entry* Find(std::uint16_t tag) const;

  const FileBytes m_file;
  bool m_isBigEndian = false;
  std::vector<Entry> m_entries;
};

}  // namespace tovi
