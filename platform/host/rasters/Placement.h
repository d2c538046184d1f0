// Where the pixels of a raster lie on its dataset. Places are in native cells, (0, 0) the upper left corner of the
// first.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Coordinates a hair below a cell's border belong to it: they come from sums that are a few bits off.
inline constexpr double hair = 1e-6;

// Places of the centres of a window's pixels; NaN where there is none.
struct Places {
  // On an upright grid x depends on the column alone and y on the row alone, and each is kept once. Otherwise there is
  // one of each for every pixel, row by row.
  bool isUpright = false;
  std::int32_t width = 0;
  std::vector<double> x, y;

  double X(std::int32_t column, std::int32_t row) const { return x[isUpright ? Index(column, 0) : Index(column, row)]; }
  double Y(std::int32_t column, std::int32_t row) const { return y[isUpright ? Index(row, 0) : Index(column, row)]; }
  std::size_t Index(std::int32_t column, std::int32_t row) const {
    return static_cast<std::size_t>(std::int64_t{row} * width + column);
  }
};

// A pixel has one place, whatever window it is asked for with.
class Placement {
 public:
  Placement(const RasterView& view, const Grid& native);

  bool IsUpright() const { return m_isUpright; }
  HRESULT Window(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height, Places& out) const;
  // Native columns and rows that one cell of the raster covers, where these are fewest in a part of it. (1, 1) where
  // the part has no place.
  PointPair CellSize(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height) const;
  // The same for the whole raster, along the axis where they are fewer.
  double Coarseness() const;

 private:
  class CurvedWindow;
  // Positions on the raster (column, row; whole numbers are centres) to places, in place.
  HRESULT Exact(std::span<WKSPoint> points) const;
  void FindLongitudes();

  const Grid &m_grid, &m_native;
  IGeodataXform* m_transform = nullptr;  // when it moves pixels
  ComPtr<ISpatialReference> m_mapSide;   // the reference in which the dataset, or its transform, wants points
  bool m_projects = false, m_isUpright = false;
  // The dataset's longitudes, when those of the raster may be a full turn away from them.
  double m_west = noCoordinate, m_east = noCoordinate, m_fullTurn = 0;
  double m_tolerance = 1.0 / 64;  // of a native cell
  std::int32_t m_largestPatch = 128;
};

}  // namespace tovi
