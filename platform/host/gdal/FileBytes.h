// Reads bytes at any position of a file, which is given by its GDAL name.
#pragma once

#include <cpl_vsi.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>

namespace tovi {

class FileBytes {
 public:
  explicit FileBytes(const std::string& file) : m_file(VSIFOpenL(file.c_str(), "rb")) {
    if (!m_file) return;
    VSIFSeekL(m_file.get(), 0, SEEK_END);
    m_size = VSIFTellL(m_file.get());
  }

  bool IsOpen() const { return m_file != nullptr; }
  std::uint64_t Size() const { return m_size; }  // 0 if the file cannot be opened
  // Returns "" if any of the bytes are beyond the end.
  std::string At(std::uint64_t place, std::size_t count) const {
    std::string bytes(count, '\0');
    if (!m_file || VSIFSeekL(m_file.get(), place, SEEK_SET) != 0 ||
        VSIFReadL(bytes.data(), 1, count, m_file.get()) != count)
      return {};
    return bytes;
  }
  // Returns up to `most` bytes from the start.
  std::string First(std::uint64_t most) const { return At(0, std::min(most, m_size)); }

 private:
  struct Close {
    void operator()(VSILFILE* file) const { VSIFCloseL(file); }
  };
  std::unique_ptr<VSILFILE, Close> m_file;
  std::uint64_t m_size = 0;
};

}  // namespace tovi
