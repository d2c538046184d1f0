// The tags of a TIFF file that GDAL does not hand out, or only together with what takes it long to find.
#pragma once

#include <cpl_vsi.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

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
  struct Close {
    void operator()(VSILFILE* file) const { VSIFCloseL(file); }
  };

  std::string BytesAt(std::uint64_t place, std::uint64_t count) const;
  std::uint64_t Number(const char* bytes, int size) const;
  const Entry* Find(std::uint16_t tag) const;

  std::unique_ptr<VSILFILE, Close> m_file;
  bool m_isBigEndian = false;
  std::vector<Entry> m_entries;
};

}  // namespace tovi
