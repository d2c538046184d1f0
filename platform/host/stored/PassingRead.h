// While it lives, GDAL keeps no unpacked tiles of what this thread reads. Whoever goes through hundreds of files, and
// takes whole tiles, comes back to none of them, and fresh memory for each takes as long as unpacking it.
#pragma once

namespace tovi {

class PassingRead {
 public:
  PassingRead() noexcept { ++s_count; }
  ~PassingRead() { --s_count; }
  PassingRead(const PassingRead&) = delete;
  PassingRead& operator=(const PassingRead&) = delete;

  static bool IsUnderWay() noexcept { return s_count > 0; }

 private:
  static inline thread_local int s_count = 0;
};

}  // namespace tovi
