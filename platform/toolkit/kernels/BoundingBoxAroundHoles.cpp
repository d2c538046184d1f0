#include "platform/toolkit/kernels/BoundingBoxAroundHoles.h"

namespace tovi {

BoundingBoxAroundHoles::BoundingBoxAroundHoles(const PixelBlock& block, Bands bands)
    : m_usedMasks(bands),
      m_bandCount(block.Bands()),
      m_columns(block.Width()),
      m_rows(block.Height()),
      m_holes(None()) {}

HRESULT BoundingBoxAroundHoles::Compute(const PixelBlock* block, std::int32_t lastColumn, std::int32_t lastRow) {
  if (!block) return E_POINTER;
  if (block->Bands() != m_bandCount || block->Width() != m_columns || block->Height() != m_rows) return E_INVALIDARG;
  const Box window{0, std::min(lastColumn, m_columns - 1), 0, std::min(lastRow, m_rows - 1)};
  const std::int32_t masks = m_usedMasks == FirstBand ? std::min(m_bandCount, 1) : m_bandCount;
  std::vector<const std::uint8_t*> bits;
  for (std::int32_t band = 0; band < masks; ++band) bits.push_back(block->Mask(band).GetBits());
  const auto validAt = [&](std::int64_t byte) {
    int valid = 0xFF;
    for (const std::uint8_t* const mask : bits) valid &= mask[byte];
    return valid;
  };
  const auto isWordValid = [&](std::int64_t byte) {
    return std::ranges::all_of(bits, [&](const std::uint8_t* mask) {
      std::uint64_t word;
      std::memcpy(&word, mask + byte, sizeof word);
      return !~word;
    });
  };
  const bool wasSearched = window == m_searched && m_holes != None();
  if (wasSearched && std::all_of(m_decidingBytes.begin(), m_decidingBytes.end(),
                                 [&](const DecidingByte& e) { return validAt(e.byte) == e.valid; }))
    return S_OK;
  const Box area = wasSearched ? m_holes : window;
  m_searched = window;
  m_holes = None();

  for (std::int32_t row = area.firstRow; row <= area.lastRow; ++row) {
    const std::int64_t start = std::int64_t{row} * m_columns;
    // Pixels of a row in the same byte of the masks are tested together.
    for (std::int32_t column = area.firstColumn, end; column <= area.lastColumn; column = end + 1) {
      // In this row, holes within the box do not change it: continues in the byte of the first pixel beyond it.
      if (row == m_holes.lastRow && column >= m_holes.firstColumn) {
        const std::int32_t next = m_holes.lastColumn + 1;
        column = std::max(column, next - static_cast<std::int32_t>((start + next) & 7));
        if (column > area.lastColumn) break;
      }
      const std::int64_t pixel = start + column;
      const auto inByte = static_cast<std::int32_t>(pixel & 7);
      constexpr std::int32_t otherPixelsOfWord = 63;
      if (inByte == 0 && column + otherPixelsOfWord <= area.lastColumn && isWordValid(pixel >> 3)) {
        end = column + otherPixelsOfWord;
        continue;
      }
      end = std::min(column + 7 - inByte, area.lastColumn);
      const int bitsOfPixels = 0xFF >> inByte & 0xFF << (7 - inByte - (end - column));
      const DecidingByte edge{pixel >> 3, validAt(pixel >> 3)};
      if ((edge.valid & bitsOfPixels) == bitsOfPixels) continue;
      if (column < m_holes.firstColumn) {
        m_holes.firstColumn = column;
        m_decidingBytes[Left] = edge;
      }
      if (end > m_holes.lastColumn) {
        m_holes.lastColumn = end;
        m_decidingBytes[Right] = edge;
      }
      if (row < m_holes.firstRow) {
        m_holes.firstRow = row;
        m_decidingBytes[Top] = edge;
      }
      if (row > m_holes.lastRow) {
        m_holes.lastRow = row;
        m_decidingBytes[Bottom] = edge;
      }
    }
  }
  return m_holes == None() ? S_FALSE : S_OK;
}

}  // namespace tovi
