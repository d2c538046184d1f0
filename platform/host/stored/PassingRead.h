// While it lives, GDAL keeps no unpacked tiles of what this thread reads. Whoever goes through hundreds of files comes
// back to none of them before GDAL's cache has dropped it, and fresh memory for each tile takes as long as unpacking
// it.
#pragma once

#include <cstdint>

namespace tovi {

class PassingRead {
 public:
  // Without effect where the thread's share of the cache has room for all that is read, in so many bytes.
  explicit PassingRead(std::int64_t bytes);
  ~PassingRead() { s_isUnderWay = m_before; }
  PassingRead(const PassingRead&) = delete;
  PassingRead& operator=(const PassingRead&) = delete;

  static bool IsUnderWay() noexcept { return s_isUnderWay; }

 private:
  static inline thread_local bool s_isUnderWay = false;
  const bool m_before = s_isUnderWay;
};

}  // namespace tovi
