// Masks of land and sea on coarse grids.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi::SAROceanUtil {

template <class T>
struct TwoDimStorage {
  std::vector<T> data;  // row by row
  std::int64_t width = 0, height = 0;

  TwoDimStorage() = default;
  TwoDimStorage(std::int64_t columns, std::int64_t rows, T fill)
      : data(static_cast<std::size_t>(columns * rows), fill), width(columns), height(rows) {}

  T& At(std::int64_t column, std::int64_t row) { return data[static_cast<std::size_t>(row * width + column)]; }
  T At(std::int64_t column, std::int64_t row) const { return data[static_cast<std::size_t>(row * width + column)]; }
};
using MaskCells = TwoDimStorage<std::uint8_t>;

namespace MaskUtilities {

// Finds patches, connected cells with the same value, and gives those with fewer cells the value of their largest
// neighbour. Cells are connected if they share a side.
HRESULT EnforceMinPatchSize(MaskCells& cells, std::int32_t minimumCells);
// Returns the outlines of all cells with this value, in columns and rows: (0, 0) is the upper left corner of the first
// cell, and y is the row. Null if there are none.
HRESULT buildIndexSpacePolygons(const MaskCells& cells, std::uint8_t value, ComPtr<IGeometry>& out);

}  // namespace MaskUtilities
}  // namespace tovi::SAROceanUtil
