#include "platform/toolkit/loops/Neighbourhood.h"

#include <bit>

#include "platform/host/geometry/Projecting.h"
#include "platform/parallel/Threads.h"

namespace tovi {

constexpr std::uint32_t allCells = 0x1FF;

// Returns the sum of the middle cell, with weight 2, and its two neighbours. If some are missing, it is scaled to the
// full weight of 4.
static double Side(const Window& z, const IncompleteWindow& gap, Cell first, Cell middle, Cell last) {
  double sum = 0, weight = 0;
  for (const auto& [cell, share] : {std::pair{first, 1.0}, {middle, 2.0}, {last, 1.0}}) {
    if (!gap.Has(cell)) continue;
    sum += share * z[cell];
    weight += share;
  }
  return sum * 4 / weight;
}

// Finds the valid pixels next to gaps in a row of a block. `in` is the mask of the block with a border of one cell.
// Pixels without a valid elevation become invalid.
static void FindGaps(const BitMask& in, std::int32_t row, BitMask out, std::vector<IncompleteWindow>& gaps) {
  gaps.clear();
  const std::int32_t stride = in.GetWidth(), width = out.GetWidth();
  const std::int64_t above = std::int64_t{row} * stride, here = above + stride, below = here + stride;
  if (in.AllValid(above, 3 * std::int64_t{stride})) return;
  std::uint32_t valid = 0;  // it moves to the right with the window: the new column becomes the cells NE, E and SE
  for (std::int32_t column = 0; column < stride; ++column) {
    constexpr std::uint32_t leftColumns = 1 << NW | 1 << N | 1 << W | 1 << Centre | 1 << SW | 1 << S;
    valid = (valid >> 1 & leftColumns) | std::uint32_t{in.IsValid(above + column)} << NE |
            std::uint32_t{in.IsValid(here + column)} << E | std::uint32_t{in.IsValid(below + column)} << SE;
    const std::int32_t pixel = column - 2;  // whose window ends with this column
    if (pixel < 0 || valid == allCells) continue;
    if (valid >> Centre & 1) gaps.push_back({pixel, valid});
    else out.SetInvalid(std::int64_t{row} * width + pixel);
  }
}

std::optional<SurfaceGradient> SurfaceGradient::OfIncomplete(const Window& z, const IncompleteWindow& gap) {
  if (std::popcount(gap.validCells) < 8) return std::nullopt;
  return SurfaceGradient{Side(z, gap, NE, E, SE) - Side(z, gap, NW, W, SW),
                         Side(z, gap, SW, S, SE) - Side(z, gap, NW, N, NE)};
}

HRESULT detail::MapSurfaceRows(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                               FunctionRef<void(const SurfaceRow&)> compute) {
  if (out.Bands() != 1) return S_FALSE;
  if (!IsReal(input.PixelType()) || !HasPlainNumbers(out) || out.Type() < rstU8) return E_NOTIMPL;
  ComPtr<PixelBlock> in;
  // Interpolated integers would form terraces if they were rounded, so they keep their fractions.
  RETURN_IF_FAILED(input.ReadNewBlock(request, out, /*bands=*/1, input.TypeWithFractions(request), in, /*border=*/1));
  const BitMask around = in->Mask(0);
  BitMask mask = out.Mask(0);
  if (!around.AnyValid()) {
    mask.SetAllInvalid();
    return S_FALSE;
  }
  mask.SetAllValid();
  const bool allValid = around.AllValid();
  const std::int32_t width = out.Width(), stride = width + 2;
  const MapStretch stretch(request.grid.reference);
  return ParallelRows(out, [&](std::int32_t first, std::int32_t end) {
    // Each row of the input is loaded once, and used for three rows of the output.
    std::vector<double> lastRows(3 * static_cast<std::size_t>(stride)), results(static_cast<std::size_t>(width));
    std::vector<IncompleteWindow> gaps;
    const auto line = [&](std::int32_t row) { return lastRows.data() + std::int64_t{row % 3} * stride; };
    const auto load = [&](std::int32_t row) { LoadPixels(*in, 0, std::int64_t{row} * stride, stride, line(row)); };
    load(first);
    load(first + 1);
    for (std::int32_t row = first; row < end; ++row) {
      load(row + 2);
      if (!allValid) FindGaps(around, row, mask, gaps);
      compute({line(row), line(row + 1), line(row + 2), row, width, stretch.At(request.Y(row)), gaps, results.data(),
               mask});
      StorePixels(results.data(), out, /*band=*/0, std::int64_t{row} * width, width, rule);
    }
    return S_OK;
  });
}

template <class T>
HRESULT detail::MapWindowRows(const Operand& operand, const Request& request, PixelBlock& out, Border border,
                              const Store& rule, WindowRow<T> compute) {
  ComPtr<PixelBlock> owned;
  const PixelBlock* in = nullptr;
  RETURN_IF_FAILED(ReadOperand(operand, request, out, out.Bands(), border, owned, in));
  const std::int32_t width = out.Width();
  const std::int64_t stride = in->Width();
  const auto values = std::make_unique_for_overwrite<T[]>(static_cast<std::size_t>(in->Count()));
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    const std::int32_t from = operand.usesFirstBand ? 0 : band;
    LoadPixelsOrNaN(*in, from, /*first=*/0, in->Count(), values.get());
    BitMask mask = out.Mask(band);
    if (operand.passesInvalidAsNaN) mask.SetAllValid();
    else mask.Copy(in->Mask(from), /*column=*/0, /*row=*/0, border.left, border.above, width, out.Height());
    RETURN_IF_FAILED(ParallelRows(out, [&](std::int32_t first, std::int32_t end) -> HRESULT {
      std::vector<T> results(static_cast<std::size_t>(width)), flags(results.size());
      for (std::int32_t row = first; row < end; ++row) {
        if (IsCancelled()) return E_CANCELLED;
        const CellsAround<T> cells{values.get() + (row + border.above) * stride + border.left, stride};
        const std::int64_t start = std::int64_t{row} * width;
        if (const T* isValid = compute(cells, {band, 0, row}, results.data(), flags.data()))
          MaskZeros(isValid, start, width, mask);
        StorePixels(results.data(), out, band, start, width, rule);
      }
      return S_OK;
    }));
  }
  return S_OK;
}
template HRESULT detail::MapWindowRows(const Operand&, const Request&, PixelBlock&, Border, const Store&,
                                       WindowRow<double>);
template HRESULT detail::MapWindowRows(const Operand&, const Request&, PixelBlock&, Border, const Store&,
                                       WindowRow<float>);

}  // namespace tovi
