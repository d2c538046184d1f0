// Helpers for a Read that computes a formula from a pixel and its neighbours: MapNeighbourhoods for a surface and eight
// neighbours, MapWindows for rectangles of any size and any number of bands.
#pragma once

#include "platform/toolkit/loops/Maps.h"

namespace tovi {

// A pixel and its neighbours, in row-major order.
enum Cell : std::size_t { NW, N, NE, W, Centre, E, SW, S, SE };
using Window = std::array<double, 9>;

// A valid pixel with at least one invalid neighbour.
struct IncompleteWindow {
  std::int32_t column;
  std::uint32_t validCells;  // bit i is set if cell i of the window is valid

  bool Has(Cell cell) const { return validCells >> cell & 1; }
};

// The gradient of a surface by Horn's method: how much it rises to the east and to the south, over a distance of 8
// cells.
struct SurfaceGradient {
  double x, y;

  static SurfaceGradient Of(const Window& z) {
    const double east = z[E] + z[NE] + z[E] + z[SE], west = z[W] + z[NW] + z[W] + z[SW];
    const double south = z[S] + z[SW] + z[S] + z[SE], north = z[N] + z[NW] + z[N] + z[NE];
    return {east - west, south - north};
  }
  // Corrects for maps that show the cells larger than they are on the ground.
  SurfaceGradient Stretched(const NumberPair& stretch) const { return {x * stretch.x, y * stretch.y}; }
  // If one cell is missing, its sides are computed from their other cells. Empty if more are missing.
  static std::optional<SurfaceGradient> OfIncomplete(const Window& z, const IncompleteWindow& gap);
};

// The curvature of a surface, from differences between cells. Missing cells get the value of the centre.
struct SurfaceCurvature {
  double x, y;             // half of the second differences
  double mixedDifference;  // the mixed difference over two cells in both directions, which is 4 times that of one cell
  double east, north;      // how much the surface rises in these directions, over two cells

  static SurfaceCurvature Of(const Window& z) {
    return {(z[W] + z[E]) * 0.5 - z[Centre], (z[N] + z[S]) * 0.5 - z[Centre], z[NE] - z[NW] + z[SW] - z[SE],
            z[E] - z[W], z[N] - z[S]};
  }
  static std::optional<SurfaceCurvature> OfIncomplete(Window z, const IncompleteWindow& gap) {
    for (std::size_t cell = NW; cell <= SE; ++cell)
      if (!gap.Has(static_cast<Cell>(cell))) z[cell] = z[Centre];
    return Of(z);
  }
  SurfaceCurvature Stretched(const NumberPair& stretch) const {
    return {x * stretch.x * stretch.x, y * stretch.y * stretch.y, mixedDifference * stretch.x * stretch.y,
            east * stretch.x, north * stretch.y};
  }
};

// The cells around a pixel, up to the size of the border. Invalid cells, and those outside the raster, are NaN.
template <class T>
struct CellsAround {
  const T* centre;
  std::int64_t stride;

  T operator()(std::int32_t right, std::int32_t down) const { return centre[down * stride + right]; }
};

namespace detail {

// A row of the block, and three rows of elevations that begin one cell to the left of it.
struct SurfaceRow {
  const double *above, *here, *below;
  std::int32_t row, width;
  NumberPair stretch;
  std::span<const IncompleteWindow> gaps;
  double* results;
  BitMask mask;  // of the block

  Window At(std::int32_t i) const {
    return {above[i],    above[i + 1], above[i + 2], here[i],     here[i + 1],
            here[i + 2], below[i],     below[i + 1], below[i + 2]};
  }
};
HRESULT MapSurfaceRows(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                       FunctionRef<void(const SurfaceRow&)> compute);

template <class Surface, class Formula>
ALSO_FOR_AVX2 void MapFullWindows(const SurfaceRow& line, const Formula& formula, double* __restrict results) {
  const NumberPair stretch = line.stretch;
  for (std::int32_t i = 0; i < line.width; ++i) results[i] = formula(Surface::Of(line.At(i)).Stretched(stretch));
}

// Computes the results of the row that begins at `at`. Returns their validity flags, or null if all are valid.
template <class T>
using WindowRow = FunctionRef<const T*(CellsAround<T> first, At at, T* results, T* isValid)>;
template <class T>
HRESULT MapWindowRows(const Operand& operand, const Request& request, PixelBlock& out, Border border, const Store& rule,
                      WindowRow<T> compute);

template <class Shape, class T, class Formula>
[[gnu::flatten]] ALSO_FOR_AVX2 void MapCells(const Formula& __restrict formula, CellsAround<T> cells, At at,
                                             std::int32_t width, T* __restrict results, T* __restrict isValid) {
  for (std::int32_t i = 0; i < width; ++i)
    Shape::Put(formula(CellsAround<T>{cells.centre + i, cells.stride}, At{at.band, i, at.row}), results + i, 0,
               isValid + i);
}

}  // namespace detail

// Fills a block of one band with `formula(surface)`, which has to divide by the cell size. Surface::Of computes the
// surface from a complete window; Surface::OfIncomplete does so next to a missing cell, or returns nothing, which makes
// the pixel invalid. S_FALSE if there is nothing to compute: no elevation is valid, or the block has several bands and
// is not changed.
template <class Surface, class Formula>
HRESULT MapNeighbourhoods(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                          const Formula& formula) {
  return detail::MapSurfaceRows(input, request, out, rule, [&](const detail::SurfaceRow& line) {
    detail::MapFullWindows<Surface>(line, formula, line.results);
    BitMask mask = line.mask;
    for (const IncompleteWindow& gap : line.gaps) {
      if (const auto surface = Surface::OfIncomplete(line.At(gap.column), gap))
        line.results[gap.column] = formula(surface->Stretched(line.stretch));
      else mask.SetInvalid(std::int64_t{line.row} * line.width + gap.column);
    }
  });
}

// Band by band, formula(CellsAround, At) returns a number or ValidIf(…, number). Pixels whose own cell is invalid stay
// invalid, unless the operand is InvalidAsNaN. The formula has to handle other missing cells (a sum with one is NaN,
// which Store::NaN::Invalid makes invalid). An operand that is a block must include the border.
template <class T = double, class Formula>
HRESULT MapWindows(const Operand& operand, const Request& request, PixelBlock& out, Border border, const Store& rule,
                   const Formula& formula) {
  using Shape = detail::ResultShape<std::invoke_result_t<const Formula&, CellsAround<T>, At>>;
  static_assert(Shape::outputs == 1);
  const auto row = [&](CellsAround<T> first, At at, T* results, T* isValid) -> const T* {
    detail::MapCells<Shape>(formula, first, at, out.Width(), results, isValid);
    return Shape::decidesValidity ? isValid : nullptr;
  };
  return detail::MapWindowRows<T>(operand, request, out, border, rule, row);
}

}  // namespace tovi
