// The cells of a raster.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// An extent that is divided into cells; the first one is at the upper left.
struct Grid {
  WKSEnvelope extent;
  std::int32_t columns = 0, rows = 0;
  ComPtr<ISpatialReference> reference;

  double CellWidth() const { return columns > 0 ? extent.Width() / columns : 0; }
  double CellHeight() const { return rows > 0 ? extent.Height() / rows : 0; }
  // Whether both have the same cells. Spatial references are not compared.
  bool HasCellsOf(const Grid& other) const {
    return columns == other.columns && rows == other.rows && extent == other.extent;
  }
};
// Divides an extent into floor(side / cell + rounding) columns and rows, at least 1. Keeps its upper left corner.
Grid SnapGrid(const WKSEnvelope& extent, double cellWidth, double cellHeight, ISpatialReference* reference,
              double rounding);

// Like SnapGrid, but returns E_CELL_SIZE if there would be too many columns or rows.
HRESULT CutIntoCells(const WKSEnvelope& extent, NumberPair cell, ISpatialReference* reference, double rounding,
                     Grid& out);
inline constexpr TextView tooManyCells = u"The cells are too small: the output would have too many columns or rows.";

}  // namespace tovi
