// While an object of this class exists, GDAL does not cache unpacked tiles that this thread reads. If hundreds of files
// are read in turn, no tile is needed again before GDAL's cache has dropped it, and allocating memory for each tile
// takes as long as unpacking it.
#pragma once

#include <cstdint>

namespace tovi {

class UncachedRead {
 public:
  // Has no effect if the thread's share of the cache has room for all `bytes` that will be read.
  explicit UncachedRead(std::int64_t bytes);
  ~UncachedRead() { s_isUnderWay = m_before; }
  UncachedRead(const UncachedRead&) = delete;
  UncachedRead& operator=(const UncachedRead&) = delete;

  // If true, the code that reads a file removes its tiles from GDAL's cache afterwards.
  static bool IsUnderWay() noexcept { return s_isUnderWay; }

 private:
  static inline thread_local bool s_isUnderWay = false;
  const bool m_before = s_isUnderWay;
};

}  // namespace tovi
