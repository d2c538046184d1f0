// Maps the pixels of a raster to positions on its dataset. Positions are in native cells; (0, 0) is the upper left
// corner of the first one.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Tolerance in cells: a coordinate just below a cell's border counts as on it, since sums are off by a few bits.
inline constexpr double cellTolerance = 1e-6;

// Positions of the centres of a window's pixels; NaN if a pixel has none, for example outside a projection.
struct Places {
  // On an axis-aligned grid, x depends only on the column and y only on the row, so each is stored once. On others,
  // both are stored for every pixel, row by row.
  bool isAxisAligned = false;
  std::int32_t width = 0;
  std::vector<double> x, y;

  double X(std::int32_t column, std::int32_t row) const {
    return x[isAxisAligned ? Index(column, 0) : Index(column, row)];
  }
  double Y(std::int32_t column, std::int32_t row) const {
    return y[isAxisAligned ? Index(row, 0) : Index(column, row)];
  }
  std::size_t Index(std::int32_t column, std::int32_t row) const {
    return static_cast<std::size_t>(std::int64_t{row} * width + column);
  }
};

// Whether a grid shows a dataset in degrees that lies a full turn further east or west.
bool NeedsLongitudeShift(const Grid& grid, const Grid& native);

// The position of a pixel does not depend on the window in which it is requested.
class Placement {
 public:
  Placement(const RasterView& view, const Grid& native);

  bool IsAxisAligned() const { return m_isAxisAligned; }
  // Finds the positions of all pixels in a window of the raster.
  HRESULT Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height, Places& out) const;
  // Returns how many native columns and rows the smallest pixel in the window covers; (1, 1) if no pixel has a
  // position.
  NumberPair CellSize(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height) const;
  // Returns how many native cells a pixel of the raster covers, along the axis with fewer cells.
  double CellsPerPixel() const;

 private:
  class CurvedWindow;
  // Transforms positions on the raster (column, row; whole numbers are centres) to native ones, in place.
  HRESULT TransformExactly(std::span<WKSPoint> points) const;
  void FindDatasetLongitudes();

  const Grid &m_grid, &m_native;
  IGeodataXform* m_transform = nullptr;           // null unless it moves pixels
  ComPtr<ISpatialReference> m_expectedReference;  // of the positions that the dataset or its transform accepts
  bool m_needsProjecting = false, m_isAxisAligned = false;
  // Longitudes of the dataset, if those of the raster may differ from them by a full turn.
  double m_datasetWest = noCoordinate, m_datasetEast = noCoordinate, m_fullTurn = 0;
  double m_interpolationTolerance = 1.0 / 64;  // in native cells
  std::int32_t m_largestPatch = 128;           // in pixels; see CurvedWindow
};

}  // namespace tovi
