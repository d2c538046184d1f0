// The cells of a raster.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// Cells over an extent, the first one at the upper left.
struct Grid {
  WKSEnvelope extent;
  std::int32_t columns = 0, rows = 0;
  ComPtr<ISpatialReference> reference;

  double CellWidth() const { return columns > 0 ? extent.Width() / columns : 0; }
  double CellHeight() const { return rows > 0 ? extent.Height() / rows : 0; }
  // Whether both have as many cells at the same places; references are not compared.
  bool HasCellsOf(const Grid& other) const {
    return columns == other.columns && rows == other.rows && extent == other.extent;
  }
};
// Columns and rows are truncated (side / cell + rounding), at least 1; the upper left corner stays.
Grid SnapGrid(const WKSEnvelope& extent, double cellWidth, double cellHeight, ISpatialReference* reference,
              double rounding);

// The same, but E_CELL_SIZE where the cells are too many to count.
HRESULT CutIntoCells(const WKSEnvelope& extent, PointPair cell, ISpatialReference* reference, double rounding,
                     Grid& out);
inline constexpr TextView tooManyCells = u"The cells are too small: the output would have too many columns or rows.";

}  // namespace tovi
