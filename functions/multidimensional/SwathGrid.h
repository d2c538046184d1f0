// From cells that lie anywhere on the globe to an even grid of longitudes and latitudes.
#pragma once

#include <numbers>

#include "platform/host/stored/CellPlaces.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/pelmora/kernels/PointGridding.h"

namespace tovi {

constexpr double wholeCircle = 360, halfCircle = 180, highest = 90;  // degrees; the last is a pole's latitude
constexpr double radians = std::numbers::pi / halfCircle;            // in a degree
// The short way from one longitude to another.
inline double TurnBetween(double from, double to) { return std::remainder(to - from, wholeCircle); }

struct SwathMeasures {
  WKSEnvelope extent;  // of the cells' centres, beyond 180 where they cross the date line; empty when none has a place
  PointPair spacing;   // a typical one; 0 where neighbours do not differ
  double widest = 0;   // usual distance of neighbours: hardly any lie farther apart
  double farthest =
      std::numeric_limits<double>::infinity();  // cells with more than this between them are no neighbours
  // One whose left half lies beside its right half, as where ocean models close over the Arctic; -1 for none.
  std::int32_t foldedRow = -1;
  bool isClosed = false;       // around the globe: the last column lies beside the first
  bool isRectilinear = false;  // columns are meridians, and rows parallels
};

// On the plane that touches a pole, by the stereographic projection, which keeps the shapes of small areas.
inline WKSPoint ToPolarPlane(const WKSPoint& place, double fromPole) {
  const double distance = std::tan(fromPole * radians / 2);
  return {distance * std::cos(place.x * radians), distance * std::sin(place.x * radians)};
}

// Sees the cells part by part.
class SwathMeasuring {
 public:
  SwathMeasuring(std::int32_t columns, std::int32_t rows);
  // In order; each part ends with the row that the next one begins with. Vectors come in one part.
  void Add(const CellPlaces& part);
  SwathMeasures Result();
  // One longitude for each column and one latitude for each row, of cells that lie on meridians and parallels.
  CellPlaces Vectors() const;

 private:
  void AddVectors(const CellPlaces& places);
  void AddCells(const CellPlaces& part);

  const std::int32_t m_rows;
  const std::uint64_t m_cellsOfSample;  // one of so many is measured
  std::int32_t m_row = 0;               // the next part's first one
  bool m_hasVectors = false;
  std::pair<double, double> m_longitudes{infinite, -infinite}, m_latitudes{infinite, -infinite};  // the range
  double m_firstEast = infinite, m_lastWest = -infinite;  // the range from Greenwich to Greenwich, over the date line
  SwathMeasures m_measures;

  // Between neighbours in a row and in a column: degrees on the ground, and of longitude or latitude.
  std::vector<double> m_across, m_down, m_turns, m_climbs;
  // How far columns stray from their first longitude, and rows from their latitude.
  std::vector<double> m_ofColumns, m_ofRows;
  PointPair m_bend{0, 0};

  static constexpr double infinite = std::numeric_limits<double>::infinity();
};

// Whether there are cells on all sides of a pole, near it or far away.
bool SurroundsPole(const CellPlaces& places);

// Cells of a part of whole rows: those of some rows and, among these, of some ranges of columns.
struct SwathWindow {
  std::int32_t firstRow = 0, rows = 0;  // of the part; its last row also begins the next one
  std::int32_t top = 0, bottom = 0;     // counted from the part's first row
  std::vector<std::pair<std::int32_t, std::int32_t>> columns = {};
};
struct SwathCells {
  SwathWindow window;
  std::shared_ptr<const CellPlaces> places;           // of the part
  std::shared_ptr<const std::vector<double>> values;  // alike, with NaN where a cell has none; null: their numbers

  // Cells are counted row by row through the whole swath.
  std::int64_t NumberOf(std::int32_t column, std::int32_t row) const {
    return (std::int64_t{window.firstRow} + row) * places->columns + column;
  }
  double Value(std::int32_t column, std::int32_t row) const {
    return values ? (*values)[places->Index(column, row)] : static_cast<double>(NumberOf(column, row));
  }
};

// The points of an uneven grid's cells that lie in a box, in their order. Longitudes run around the globe, so what lies
// at one end of the extent is near what lies at the other: cells near one end come once more beyond the other, up to a
// margin. Those without a value are left out, or have NaN.
std::vector<ScatteredPoint> PointsIn(const WKSEnvelope& box, std::span<const SwathCells> cells,
                                     const WKSEnvelope& extent, double margin, bool hasGaps = false);
// Those of a whole swath.
std::vector<ScatteredPoint> PointsOf(const CellPlaces& places, const std::vector<double>& values);
// With longitudes that do not jump inside the swath, whichever meridian it crosses.
std::vector<ScatteredPoint> InOnePiece(std::vector<ScatteredPoint> points);

// Where a pixel lies between four neighbouring cells: from 0 at the first one to 1 at the next column and row.
struct PlaceBetweenCells {
  std::int32_t column, row;  // the pixel's, in the block
  double across, down;

  double Blend(double upperLeft, double upperRight, double lowerLeft, double lowerRight) const {
    return (upperLeft * (1 - across) + upperRight * across) * (1 - down) +
           (lowerLeft * (1 - across) + lowerRight * across) * down;
  }
};
// Finds those of some rows of a block, in the order of the cells. Cells without a value are no neighbours. `take` also
// gets the values of the four.
HRESULT FindBetweenCells(std::span<const SwathCells> cells, const SwathMeasures& measures, const BlockPlace& place,
                         std::int32_t width, std::int32_t top, std::int32_t bottom,
                         FunctionRef<void(const PlaceBetweenCells&, const std::array<double, 4>& values)> take);

// Puts values into some rows of a block, with NaN for pixels without one.
void StoreRows(const std::vector<double>& values, std::int32_t top, PixelBlock& block);

// Each pixel takes its value from the four neighbouring cells that it lies between, by where it does. Where a swath
// covers a place twice, the later cells decide. Without a value of all four it stays as it is.
HRESULT GridSwathCells(std::span<const SwathCells> cells, const SwathMeasures& measures, const BlockPlace& place,
                       PixelBlock& block);

}  // namespace tovi
