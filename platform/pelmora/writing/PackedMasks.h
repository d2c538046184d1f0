// The validity of a block that is written, kept until it is known how the file will tell what is invalid.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

class PackedMasks {
 public:
  PackedMasks() = default;
  explicit PackedMasks(const PixelBlock& block);

  bool IsEmpty() const { return m_packed.empty(); }
  bool Differ() const { return m_differ; }                      // from band to band
  void Restore(PixelBlock& block) const;                        // of the same size
  std::vector<std::uint8_t> Common(std::int64_t pixels) const;  // the bits of what is valid in all bands

 private:
  std::vector<std::uint8_t> Unpack() const;

  std::vector<std::uint8_t> m_packed;  // one mask where all bands have the same
  std::size_t m_bytes = 0;             // unpacked
  bool m_differ = false;
};

}  // namespace tovi
