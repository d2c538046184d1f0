/*
 * Finds a box around the invalid pixels of a block, judged by the first band or by all bands
 * together. It reads the masks byte by byte, so the box can reach up to seven columns beyond the
 * holes on either side. A repeated call with the same window searches only the box that the last
 * one found.
 */
#include "platform/pelmora/BoundingBoxAroundHoles.h"

#include <algorithm>

namespace tovi {

BoundingBoxAroundHoles::BoundingBoxAroundHoles(const PixelBlock& block, Bands bands)
    : m_mode(bands), m_bandCount(block.Bands()), m_columns(block.Width()), m_rows(block.Height()), m_holes(None()) {}

HRESULT BoundingBoxAroundHoles::Compute(const PixelBlock* block, std::int32_t lastColumn, std::int32_t lastRow) {
  if (!block) return E_POINTER;
  if (block->Bands() != m_bandCount || block->Width() != m_columns || block->Height() != m_rows) return E_INVALIDARG;
  const Box window{0, std::min(lastColumn, m_columns - 1), 0, std::min(lastRow, m_rows - 1)};
  // This relies on pixels only turning valid between calls: a new hole outside the former box
  // would go unseen. If the last search found none, the whole window is searched again.
  const bool isKnown = window == m_searched && m_holes != None();
  const Box area = isKnown ? m_holes : window;
  m_searched = window;
  m_holes = None();

  const std::int32_t masks = m_mode == FirstBand ? std::min(m_bandCount, 1) : m_bandCount;
  for (std::int32_t row = area.firstRow; row <= area.lastRow; ++row) {
    // The pixels of a row that lie in one byte of the masks are looked at together.
    for (std::int32_t column = area.firstColumn, end; column <= area.lastColumn; column = end + 1) {
      const std::int64_t pixel = std::int64_t{row} * m_columns + column;
      const auto inByte = static_cast<std::int32_t>(pixel & 7);
      end = std::min(column + 7 - inByte, area.lastColumn);
      // The first pixel of a byte has its highest bit. With inByte = 3 and end = column + 1, this
      // is 0x1F & 0x7F8 = 0x18.
      const int wanted = 0xFF >> inByte & 0xFF << (7 - inByte - (end - column));
      int valid = wanted;
      for (std::int32_t band = 0; band < masks; ++band) valid &= block->Mask(band).GetBits()[pixel >> 3];
      if (valid == wanted) continue;
      m_holes = {std::min(m_holes.firstColumn, column), std::max(m_holes.lastColumn, end),
                 std::min(m_holes.firstRow, row), row};
    }
  }
  return m_holes == None() ? S_FALSE : S_OK;
}

}  // namespace tovi
