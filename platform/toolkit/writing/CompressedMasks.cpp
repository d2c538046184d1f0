#include "platform/toolkit/writing/CompressedMasks.h"

namespace tovi {

static bool IsSame(const BitMask& a, const BitMask& b) {
  const std::int64_t whole = a.Count() / 8;
  if (std::memcmp(a.GetBits(), b.GetBits(), static_cast<std::size_t>(whole)) != 0) return false;
  for (std::int64_t i = whole * 8; i < a.Count(); ++i)
    if (a.IsValid(i) != b.IsValid(i)) return false;
  return true;
}

// Run-length encoding: each run of equal bytes is stored as its length and the byte, unless this needs more space.
CompressedMasks::CompressedMasks(const PixelBlock& block) {
  for (std::int32_t band = 1; band < block.Bands(); ++band)
    m_differBetweenBands = m_differBetweenBands || !IsSame(block.Mask(0), block.Mask(band));
  const std::size_t bytes = MaskBytes(block.Count());
  std::vector<std::uint8_t> bits;
  for (std::int32_t band = 0; band < (m_differBetweenBands ? block.Bands() : 1); ++band)
    bits.insert(bits.end(), block.Mask(band).GetBits(), block.Mask(band).GetBits() + bytes);
  m_decompressedBytes = bits.size();
  constexpr std::ptrdiff_t longestRun = 255;
  for (auto next = bits.begin(); next != bits.end() && m_compressed.size() < m_decompressedBytes;) {
    const auto most = next + std::min(longestRun, bits.end() - next);
    const auto end = std::find_if(next, most, [value = *next](std::uint8_t byte) { return byte != value; });
    m_compressed.push_back(static_cast<std::uint8_t>(end - next));
    m_compressed.push_back(*next);
    next = end;
  }
  if (m_compressed.size() >= m_decompressedBytes) m_compressed = std::move(bits);
}

std::vector<std::uint8_t> CompressedMasks::Decompress() const {
  if (m_compressed.size() == m_decompressedBytes) return m_compressed;
  std::vector<std::uint8_t> bits;
  bits.reserve(m_decompressedBytes);
  for (std::size_t i = 0; i < m_compressed.size(); i += 2)
    bits.insert(bits.end(), m_compressed[i], m_compressed[i + 1]);
  return bits;
}

void CompressedMasks::Restore(PixelBlock& block) const {
  const std::size_t bytes = MaskBytes(block.Count());
  const std::vector<std::uint8_t> bits = Decompress();
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    std::memcpy(block.Mask(band).GetBits(),
                bits.data() + (m_differBetweenBands ? bytes * static_cast<std::size_t>(band) : 0), bytes);
}

std::vector<std::uint8_t> CompressedMasks::ValidInAllBands(std::int64_t pixels) const {
  const auto bytes = static_cast<std::ptrdiff_t>(MaskBytes(pixels));
  std::vector<std::uint8_t> bits = Decompress();
  for (auto mask = bits.begin() + bytes; mask != bits.end(); mask += bytes)
    std::transform(mask, mask + bytes, bits.begin(), bits.begin(), std::bit_and<std::uint8_t>());
  bits.resize(static_cast<std::size_t>(bytes));
  return bits;
}

}  // namespace tovi
