// From cells that lie anywhere on the globe to an even grid of longitudes and latitudes.
#pragma once

#include "platform/host/stored/CellPlaces.h"
#include "platform/pelmora/kernels/PointGridding.h"

namespace tovi {

constexpr double wholeCircle = 360, halfCircle = 180, highest = 90;  // degrees; the last is a pole's latitude

struct SwathMeasures {
  WKSEnvelope extent;  // of the cells' centres; empty when none has a place
  PointPair spacing;   // a typical one; 0 where neighbours do not differ
  double widest = 0;   // spacing, by which a search around a pixel finds a cell
};
SwathMeasures Measure(const CellPlaces& places);
// Whether there are cells on all sides of a pole, near it or far away.
bool SurroundsPole(const CellPlaces& places);

// Cells with their values, ready for any block of a grid. Longitudes run around the globe, so what lies at one end of a
// grid is near what lies at the other.
class SwathPoints {
 public:
  // `values` row by row, with NaN where a cell has none.
  SwathPoints(const CellPlaces& places, const std::vector<double>& values) : m_places(places), m_values(values) {}

  // In the order of the cells. Those near one end of the extent come once more beyond the other.
  std::vector<ScatteredPoint> AroundExtent(const WKSEnvelope& extent, double margin) const;
  // With longitudes that do not jump inside the swath, whichever meridian it crosses.
  std::vector<ScatteredPoint> InOnePiece() const;
  std::vector<ScatteredPoint> All() const;

 private:
  template <class Take>
  void ForEach(const Take& take) const;

  const CellPlaces& m_places;
  const std::vector<double>& m_values;
};

// Each pixel takes its value from the four neighbouring cells that it lies between, by where it does. Where a swath
// covers a place twice, the later cells decide. Without a value of all four there is none.
HRESULT GridSwathCells(const CellPlaces& places, const std::vector<double>& values, const BlockPlace& place,
                       PixelBlock& block);

}  // namespace tovi
