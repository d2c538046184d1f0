// The validity masks of a written block, compressed until it is known how the file will store them.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

class CompressedMasks {
 public:
  CompressedMasks() = default;
  explicit CompressedMasks(const PixelBlock& block);

  bool IsEmpty() const { return m_compressed.empty(); }
  bool DifferBetweenBands() const { return m_differBetweenBands; }
  void Restore(PixelBlock& block) const;                                 // writes them into a block of the same size
  std::vector<std::uint8_t> ValidInAllBands(std::int64_t pixels) const;  // `pixels`: size of the block

 private:
  std::vector<std::uint8_t> Decompress() const;

  std::vector<std::uint8_t> m_compressed;  // a single mask if all bands have the same
  std::size_t m_decompressedBytes = 0;
  bool m_differBetweenBands = false;
};

}  // namespace tovi
