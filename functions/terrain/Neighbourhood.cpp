/*
 * Does the parts of the neighbourhood loop that do not depend on the formula. MapNeighbourhoods
 * first calls ReadAround, which may end the work early, then FindGaps for each row if the mask has
 * invalid cells, and lastly the surface's Around for each gap found.
 */
#include "functions/terrain/Neighbourhood.h"

#include <bit>

namespace tovi {
namespace {

constexpr std::uint32_t allCells = 0x1FF;

// Twice the middle cell and its two neighbours, brought to the full weight of 4.
double Side(const Window& z, const Gap& gap, Cell first, Cell middle, Cell last) {
  // With the first cell missing, a middle of 10 and a last of 13 give (20 + 13) × 4 / 3 = 44, the
  // same scale as a full side. The weight cannot be 0, as Around lets at most one cell be missing.
  double sum = 0, weight = 0;
  if (gap.Has(first)) sum += z[first], weight += 1;
  if (gap.Has(middle)) sum += 2 * z[middle], weight += 2;
  if (gap.Has(last)) sum += z[last], weight += 1;
  return sum * 4 / weight;
}

}  // namespace

std::optional<Rise> Rise::Around(const Window& z, const Gap& gap) {
  if (std::popcount(gap.valid) < 8) return std::nullopt;
  // A missing corner belongs to two sides and is left out of both.
  return Rise{Side(z, gap, NE, E, SE) - Side(z, gap, NW, W, SW), Side(z, gap, SW, S, SE) - Side(z, gap, NW, N, NE)};
}

HRESULT ReadAround(const Input& input, const Request& request, PixelBlock& out, ComPtr<PixelBlock>& in) {
  if (out.Bands() != 1) return S_FALSE;
  if (!IsReal(input.PixelType()) || !IsReal(out.Type()) || out.Type() < rstU8) return E_NOTIMPL;
  RETURN_IF_FAILED(input.Read(request, out, 1, input.PixelType(), in, 1));
  if (in->Mask(0).AnyValid()) return S_OK;
  // The caller returns at once on S_FALSE, so the mask has to be finished here.
  out.Mask(0).SetAllInvalid();
  return S_FALSE;
}

void FindGaps(const BitMask& in, std::int32_t row, BitMask out, std::vector<Gap>& gaps) {
  gaps.clear();
  const std::int32_t stride = in.GetWidth(), width = out.GetWidth();
  // `in` starts one row above the block, so its row `row` lies above the pixels of that row. The
  // offsets are 64-bit, as a product of row and stride may exceed 32 bits.
  const std::int64_t above = std::int64_t{row} * stride, here = above + stride, below = here + stride;
  if (in.AllValid(above, 3 * std::int64_t{stride})) return;
  std::uint32_t valid = 0;  // moves to the right with the window: the new column comes in as cells NE, E and SE
  for (std::int32_t column = 0; column < stride; ++column) {
    constexpr std::uint32_t leftColumns = 1 << NW | 1 << N | 1 << W | 1 << Centre | 1 << SW | 1 << S;
    // Shifting by one moves each cell to its left neighbour, such as E to Centre. It also moves W
    // to NE and SW to E, across the ends of the window's rows; `leftColumns` clears these.
    valid = (valid >> 1 & leftColumns) | std::uint32_t{in.IsValid(above + column)} << NE |
            std::uint32_t{in.IsValid(here + column)} << E | std::uint32_t{in.IsValid(below + column)} << SE;
    // The window now ends at `column`, so its centre is one cell back, and the border takes off
    // another. The first two columns only fill the window.
    const std::int32_t pixel = column - 2;
    if (pixel < 0 || valid == allCells) continue;
    if (valid >> Centre & 1) gaps.push_back({pixel, valid});
    else out.SetInvalid(std::int64_t{row} * width + pixel);
  }
}

}  // namespace tovi
