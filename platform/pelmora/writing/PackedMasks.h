// The validity masks of a written block, compressed until it is known how the file will store them.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

class PackedMasks {
 public:
  PackedMasks() = default;
  explicit PackedMasks(const PixelBlock& block);

  bool IsEmpty() const { return m_packed.empty(); }
  bool Differ() const { return m_differ; }                      // between bands
  void Restore(PixelBlock& block) const;                        // which must have the same size
  std::vector<std::uint8_t> Common(std::int64_t pixels) const;  // the bits of pixels that are valid in all bands

 private:
  std::vector<std::uint8_t> Unpack() const;

  std::vector<std::uint8_t> m_packed;  // a single mask if all bands have the same
  std::size_t m_bytes = 0;             // size after decompression
  bool m_differ = false;
};

}  // namespace tovi
