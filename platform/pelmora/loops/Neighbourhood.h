// A Read that is a formula of a pixel and the cells around it: MapNeighbourhoods for a surface and its eight
// neighbours, MapWindows for any rectangle in any number of bands.
#pragma once

#include "platform/pelmora/loops/Maps.h"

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
  // Where the map shows the cells larger than they are on the ground.
  Rise On(const PointPair& stretch) const { return {x * stretch.x, y * stretch.y}; }
  // With one cell missing, its sides are made of the cells that they have. More say too little.
  static std::optional<Rise> Around(const Window& z, const Gap& gap);
};

// How a surface bends across a pixel, by differences between the cells. Missing ones are level with the pixel itself.
struct Bend {
  double x, y, across;  // half of the second differences
  double east, north;   // over two cells

  static Bend Of(const Window& z) {
    return {(z[W] + z[E]) * 0.5 - z[Centre], (z[N] + z[S]) * 0.5 - z[Centre], z[NE] - z[NW] + z[SW] - z[SE],
            z[E] - z[W], z[N] - z[S]};
  }
  static std::optional<Bend> Around(Window z, const Gap& gap) {
    for (std::size_t cell = NW; cell <= SE; ++cell)
      if (!gap.Has(static_cast<Cell>(cell))) z[cell] = z[Centre];
    return Of(z);
  }
  Bend On(const PointPair& stretch) const {
    return {x * stretch.x * stretch.x, y * stretch.y * stretch.y, across * stretch.x * stretch.y, east * stretch.x,
            north * stretch.y};
  }
};

// The cells around a pixel, as far as the border reaches. Invalid cells, and those outside the raster, are NaN.
template <class T>
struct CellsAround {
  const T* centre;
  std::int64_t stride;

  T operator()(std::int32_t right, std::int32_t down) const { return centre[down * stride + right]; }
};

namespace detail {

// A row of the block, and three rows of elevations whose first pixels are one cell to the left of it.
struct SurfaceRow {
  const double *above, *here, *below;
  std::int32_t row, width;
  PointPair stretch;
  std::span<const Gap> gaps;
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
FOR_WIDE_VECTORS void MapFullWindows(const SurfaceRow& line, const Formula& formula, double* __restrict results) {
  const PointPair stretch = line.stretch;
  for (std::int32_t i = 0; i < line.width; ++i) results[i] = formula(Surface::Of(line.At(i)).On(stretch));
}

// Computes the results of the row that begins at `at` and answers their flags of validity, or null when all are valid.
template <class T>
using WindowRow = FunctionRef<const T*(CellsAround<T> first, At at, T* results, T* isValid)>;
template <class T>
HRESULT MapWindowRows(const Operand& operand, const Request& request, PixelBlock& out, Border border, const Store& rule,
                      WindowRow<T> compute);

template <class Shape, class T, class Formula>
[[gnu::flatten]] FOR_WIDE_VECTORS void MapCells(const Formula& __restrict formula, CellsAround<T> cells, At at,
                                                std::int32_t width, T* __restrict results, T* __restrict isValid) {
  for (std::int32_t i = 0; i < width; ++i)
    Shape::Put(formula(CellsAround<T>{cells.centre + i, cells.stride}, At{at.band, i, at.row}), results + i, 0,
               isValid + i);
}

}  // namespace detail

// Fills a block of one band with `formula(surface)`, which divides by the size of the map's cells. Surface::Of takes
// what it needs out of a full window; Surface::Around does it beside a gap, or gives nothing, and the pixel is invalid.
// S_FALSE when there is nothing to compute: no elevation is valid, or the block has several bands and stays as it is.
template <class Surface, class Formula>
HRESULT MapNeighbourhoods(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                          const Formula& formula) {
  return detail::MapSurfaceRows(input, request, out, rule, [&](const detail::SurfaceRow& line) {
    detail::MapFullWindows<Surface>(line, formula, line.results);
    BitMask mask = line.mask;
    for (const Gap& gap : line.gaps) {
      if (const auto surface = Surface::Around(line.At(gap.column), gap))
        line.results[gap.column] = formula(surface->On(line.stretch));
      else mask.SetInvalid(std::int64_t{line.row} * line.width + gap.column);
    }
  });
}

// Band by band, formula(CellsAround, At) gives a number or ValidIf(…, number). A pixel whose own cell is invalid stays
// so, unless the operand is WithGaps; what other missing cells mean is the formula's business (a sum over them is NaN,
// which Store::NaN::Invalid takes away). An operand that is a block includes the border.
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
