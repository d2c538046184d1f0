// One loop for the functions of a pixel and the eight cells around it.
#pragma once

#include <array>
#include <optional>

#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/parallel/Threads.h"

namespace tovi {

// A pixel and the cells around it, row by row from the upper left.
enum Cell : std::size_t { NW, N, NE, W, Centre, E, SW, S, SE };
using Window = std::array<double, 9>;

// A valid pixel with invalid cells around it.
struct Gap {
  std::int32_t column;
  std::uint32_t valid;  // bit i: cell i of the window

  bool Has(Cell cell) const { return valid >> cell & 1; }
};

// How a surface rises across a pixel, by Horn's sums: to the east and to the south, 8 cells wide.
struct Rise {
  double x, y;

  static Rise Of(const Window& z) {
    const double east = z[E] + z[NE] + z[E] + z[SE], west = z[W] + z[NW] + z[W] + z[SW];
    const double south = z[S] + z[SW] + z[S] + z[SE], north = z[N] + z[NW] + z[N] + z[NE];
    return {east - west, south - north};
  }
  // With one cell missing, its sides are made of the cells that they have. More say too little.
  static std::optional<Rise> Around(const Window& z, const Gap& gap);
};

// The input under a block and one cell around it, in the input's own type. S_FALSE when there is nothing to compute:
// the block has other bands than the function's one and stays as it is, or no elevation is valid and no pixel becomes
// so.
HRESULT ReadAround(const Input& input, const Request& request, PixelBlock& out, ComPtr<PixelBlock>& in);

// Finds the gaps in a row of a block, `in` being the mask under it and one cell around. Pixels without an elevation of
// their own become invalid.
void FindGaps(const BitMask& in, std::int32_t row, BitMask out, std::vector<Gap>& gaps);

// Three rows of elevations, of which the first pixels are one cell to the left of the first window.
struct Rows {
  const double *above, *here, *below;

  Window At(std::int32_t i) const {
    return {above[i],    above[i + 1], above[i + 2], here[i],     here[i + 1],
            here[i + 2], below[i],     below[i + 1], below[i + 2]};
  }
};

template <class Surface, class Formula>
FOR_WIDE_VECTORS void MapRow(const Rows& rows, std::int32_t count, std::int32_t row, const Formula& formula,
                             double* __restrict results) {
  for (std::int32_t i = 0; i < count; ++i) results[i] = formula(Surface::Of(rows.At(i)), row);
}

// Fills the block with `formula(surface, row of the block)`. Surface::Of takes what the formula needs out of a full
// window; Surface::Around does it beside a gap, or gives nothing, and the pixel is invalid.
template <class Surface, class Formula>
HRESULT MapNeighbourhoods(const Input& input, const Request& request, PixelBlock& out, Formula&& formula) {
  ComPtr<PixelBlock> in;
  if (const HRESULT result = ReadAround(input, request, out, in); result != S_OK) return result;
  const BitMask around = in->Mask(0);
  BitMask mask = out.Mask(0);
  mask.SetAllValid();
  const bool allValid = around.AllValid();
  const std::int32_t width = out.Width(), height = out.Height(), stride = width + 2;
  constexpr std::int32_t step = 8;  // rows that fill whole bytes of the mask, which threads cannot share
  ParallelRows((height + step - 1) / step, [&](std::int32_t firstStep, std::int32_t endStep) {
    const std::int32_t first = firstStep * step, end = std::min(endStep * step, height);
    // Each row of the input is loaded once and stays for the three rows that see it.
    std::vector<double> ring(3 * static_cast<std::size_t>(stride)), results(static_cast<std::size_t>(width));
    std::vector<Gap> gaps;
    const auto line = [&](std::int32_t row) { return ring.data() + row % 3 * stride; };
    const auto load = [&](std::int32_t row) { LoadPixels(*in, 0, std::int64_t{row} * stride, stride, line(row)); };
    load(first), load(first + 1);
    for (std::int32_t row = first; row < end; ++row) {
      load(row + 2);
      const Rows rows{line(row), line(row + 1), line(row + 2)};
      MapRow<Surface>(rows, width, row, formula, results.data());
      const std::int64_t start = std::int64_t{row} * width;
      if (!allValid) {
        FindGaps(around, row, mask, gaps);
        for (const Gap& gap : gaps) {
          if (const auto surface = Surface::Around(rows.At(gap.column), gap))
            results[gap.column] = formula(*surface, row);
          else mask.SetInvalid(start + gap.column);
        }
      }
      StorePixels(results.data(), out, 0, start, width, Store::RoundWrap);
    }
  });
  return S_OK;
}

}  // namespace tovi
