// Resamples cells anywhere on the globe to a regular grid of longitudes and latitudes.
#pragma once

#include <numbers>

#include "platform/host/stored/CellCoordinates.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/toolkit/kernels/PointGridding.h"

namespace tovi {

constexpr double wholeCircle = 360, halfCircle = 180, poleLatitude = 90;  // in degrees
constexpr double radians = std::numbers::pi / halfCircle;                 // in a degree
// Returns the difference between two longitudes, along the shorter arc.
inline double LongitudeDifference(double from, double to) { return std::remainder(to - from, wholeCircle); }

struct SwathGeometry {
  WKSEnvelope extent;  // of the cells' centres; exceeds 180 if they cross the date line; empty if none has coordinates
  NumberPair spacing;  // typical distance of neighbours; 0 if they are at the same place
  double usualDistance = 0;                                          // of neighbours: hardly any are farther apart
  double maximumDistance = std::numeric_limits<double>::infinity();  // cells farther apart than this are not neighbours
  // A row whose left half is adjacent to its right half, like at the Arctic seam of ocean models; -1 for none.
  std::int32_t foldedRow = -1;
  bool isClosedAroundGlobe = false;  // the last column is next to the first
  bool isRectilinear = false;        // columns are meridians, and rows parallels
};

// Polar stereographic projection, which preserves the shapes of small areas.
inline WKSPoint ToPolarPlane(const WKSPoint& place, double fromPole) {
  const double distance = std::tan(fromPole * radians / 2);
  return {distance * std::cos(place.x * radians), distance * std::sin(place.x * radians)};
}

// Measures the cells, part by part.
class SwathMeasuring {
 public:
  SwathMeasuring(std::int32_t columns, std::int32_t rows);
  // Parts must come in order; each ends with the row with which the next one begins. Cells with axis coordinates
  // come in one part.
  void Add(const CellCoordinates& part);
  SwathGeometry Result();
  // Returns one longitude for each column and one latitude for each row, for cells on meridians and parallels.
  CellCoordinates AxisCoordinates() const;

 private:
  void AddAxisCoordinates(const CellCoordinates& places);
  void AddCells(const CellCoordinates& part);

  const std::int32_t m_rows;
  const std::uint64_t m_sampleInterval;  // only one cell in so many is measured
  std::int32_t m_nextRow = 0;            // first row of the next part
  bool m_hasAxisCoordinates = false;
  std::pair<double, double> m_longitudeRange{infinite, -infinite}, m_latitudeRange{infinite, -infinite};
  double m_firstEast = infinite, m_lastWest = -infinite;  // the range in longitudes from 0 to 360
  SwathGeometry m_measures;

  // Distances of neighbours in a row and in a column, in degrees on the ground.
  std::vector<double> m_distancesAcross, m_distancesDown;
  // Differences of longitude between neighbours in a row, and of latitude between those in a column.
  std::vector<double> m_longitudeSteps, m_latitudeSteps;
  std::vector<double> m_columnLongitudes, m_rowLatitudes;  // of the first cell with coordinates in each
  NumberPair m_largestDeviation{0, 0};                     // of any cell from that of its column and row

  static constexpr double infinite = std::numeric_limits<double>::infinity();
};

// Returns whether there are cells on all sides of a pole, at any distance.
bool SurroundsPole(const CellCoordinates& places);

// Some rows and ranges of columns in a part of a swath. A part consists of whole rows.
struct SwathWindow {
  std::int32_t firstRow = 0, rows = 0;  // of the part; its last row also begins the next one
  std::int32_t top = 0, bottom = 0;     // counted from the part's first row
  std::vector<std::pair<std::int32_t, std::int32_t>> columns = {};
};
// Some whole rows of a swath, with the coordinates and the values of their cells.
struct SwathPart {
  SwathWindow window;
  std::shared_ptr<const CellCoordinates> places;  // of the part
  // Values of the part, with NaN for missing ones. If null, the numbers of the cells are their values.
  std::shared_ptr<const std::vector<double>> values;

  // Numbers the cells row by row through the whole swath.
  std::int64_t NumberOf(std::int32_t column, std::int32_t row) const {
    return (std::int64_t{window.firstRow} + row) * places->columns + column;
  }
  double Value(std::int32_t column, std::int32_t row) const {
    return values ? (*values)[places->Index(column, row)] : static_cast<double>(NumberOf(column, row));
  }
};

// Returns the centres of a rectilinear grid's cells in a box, in their order. Longitudes wrap around, so cells near one
// end of the extent are repeated beyond the other end, up to the margin. Cells without a value are left out or, with
// `hasGaps`, have NaN.
std::vector<ScatteredPoint> PointsIn(const WKSEnvelope& box, std::span<const SwathPart> parts,
                                     const WKSEnvelope& extent, double margin, bool hasGaps = false);
// Returns all cells that have coordinates and a value.
std::vector<ScatteredPoint> PointsOf(const CellCoordinates& places, const std::vector<double>& values);
// Makes longitudes continuous inside the swath, whichever meridian it crosses.
std::vector<ScatteredPoint> MakeLongitudesContinuous(std::vector<ScatteredPoint> points);

// Position of a pixel between four neighbouring cells: from 0 at the first one to 1 at the next column and row.
struct PositionBetweenCells {
  std::int32_t column, row;  // the pixel's, in the block
  double across, down;

  double Blend(double upperLeft, double upperRight, double lowerLeft, double lowerRight) const {
    return (upperLeft * (1 - across) + upperRight * across) * (1 - down) +
           (lowerLeft * (1 - across) + lowerRight * across) * down;
  }
};
// Finds the pixels between cells in some rows of a block, in the order of the cells. Ignores cells without a value.
// `onPixel` also gets the values of the four cells.
HRESULT FindBetweenCells(std::span<const SwathPart> parts, const SwathGeometry& measures, const BlockPlace& place,
                         std::int32_t width, std::int32_t top, std::int32_t bottom,
                         FunctionRef<void(const PositionBetweenCells&, const std::array<double, 4>& values)> onPixel);

// Stores values in some rows of a block. NaN means that a pixel has no value.
void StoreRows(const std::vector<double>& values, std::int32_t top, PixelBlock& block);

// Bilinear interpolation: each pixel gets its value from the four neighbouring cells around it. If a swath covers a
// place twice, the later cells are used. Pixels without a value of all four cells are not changed.
HRESULT GridSwathCells(std::span<const SwathPart> parts, const SwathGeometry& measures, const BlockPlace& place,
                       PixelBlock& block);

}  // namespace tovi
