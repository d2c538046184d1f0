// From cells that lie anywhere on the globe to an even grid of longitudes and latitudes.
#pragma once

#include <cmath>
#include <limits>
#include <span>

#include "platform/host/stored/CellPlaces.h"
#include "platform/pelmora/kernels/PointGridding.h"

namespace tovi {

constexpr double wholeCircle = 360, halfCircle = 180, highest = 90;  // degrees; the last is a pole's latitude
// The short way from one longitude to another.
inline double TurnBetween(double from, double to) { return std::remainder(to - from, wholeCircle); }

struct SwathMeasures {
  WKSEnvelope extent;  // of the cells' centres; empty when none has a place
  PointPair spacing;   // a typical one; 0 where neighbours do not differ
  double widest = 0;   // spacing, by which a search around a pixel finds a cell
};

// Sees the cells part by part.
class SwathMeasuring {
 public:
  explicit SwathMeasuring(std::int32_t rows) : m_hasRows(rows > 1) {}
  // In order; each part ends with the row that the next one begins with. Vectors come in one part.
  void Add(const CellPlaces& part);
  SwathMeasures Result() const;

 private:
  // Differences of coordinates between neighbours. Equal ones tell nothing.
  struct Differences {
    double smallest = std::numeric_limits<double>::max(), largest = 0;
    void Add(double difference);
    double Typical() const { return largest > 0 ? (smallest + largest) * 0.5 : 0; }
  };
  void AddVectors(const CellPlaces& places);
  void AddCells(const CellPlaces& part);

  const bool m_hasRows;
  bool m_isFirst = true, m_hasVectors = false, m_isRectilinear = false;
  std::pair<double, double> m_longitudes{infinite, -infinite}, m_latitudes{infinite, -infinite};  // the range
  Differences m_across, m_down;                                                                   // of each
  SwathMeasures m_ofVectors;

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
  std::shared_ptr<const std::vector<double>> values;  // alike, with NaN where a cell has none
};

// The points of the cells that lie in a box, in their order. Longitudes run around the globe, so what lies at one end
// of the extent is near what lies at the other: cells near one end come once more beyond the other, up to a margin.
std::vector<ScatteredPoint> PointsIn(const WKSEnvelope& box, std::span<const SwathCells> cells,
                                     const WKSEnvelope& extent, double margin);

// Those of a whole swath.
std::vector<ScatteredPoint> PointsOf(const CellPlaces& places, const std::vector<double>& values);
// With longitudes that do not jump inside the swath, whichever meridian it crosses.
std::vector<ScatteredPoint> InOnePiece(std::vector<ScatteredPoint> points);

// Each pixel takes its value from the four neighbouring cells that it lies between, by where it does. Where a swath
// covers a place twice, the later cells decide. Without a value of all four there is none.
HRESULT GridSwathCells(std::span<const SwathCells> cells, const BlockPlace& place, PixelBlock& block);

}  // namespace tovi
