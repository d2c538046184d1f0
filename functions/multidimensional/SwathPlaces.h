// Coordinates of the cells of a large swath. They are read in parts, so that not all are in memory.
#pragma once

#include "functions/multidimensional/SwathGrid.h"
#include "platform/parallel/PartCache.h"

namespace tovi {

class SwathPlaces {
 public:
  // Slices and variables with the same coordinates share one object while it is in use, so that the swath is measured
  // once. Returns E_GEOLOCATION if the file does not state the coordinates.
  static HRESULT Open(const String& file, const CubeArray& array, std::shared_ptr<const SwathPlaces>& out);

  std::int32_t Columns() const { return m_coordinateReader.Columns(); }
  std::int32_t Rows() const { return m_coordinateReader.Rows(); }
  // Returns whether all cells of a column have the same longitude, and all cells of a row the same latitude. Some files
  // store the coordinates of all cells even then.
  bool HasAxisCoordinates() const { return m_axisCoordinates || m_coordinateReader.HasAxisCoordinates(); }
  const SwathGeometry& Measures() const { return m_measures; }  // extent and distances of the cells

  // Returns the cells that may be in the box, and cells that may have a part of the box between them and their
  // neighbours. Longitudes may differ by whole turns. The windows are in the order of the swath.
  std::vector<SwathWindow> FindCells(const WKSEnvelope& box) const;
  HRESULT Read(const SwathWindow& window, std::shared_ptr<const CellCoordinates>& out) const;
  HRESULT ReadAll(CellCoordinates& out) const { return ReadRows(/*first=*/0, Rows(), out); }
  // SwathLookup objects that slices and variables share.
  const PartCache& Lookups() const { return m_lookups; }

 private:
  HRESULT MeasureCells();
  HRESULT MeasureParts(SwathMeasuring& measuring);
  HRESULT ReadRows(std::int32_t first, std::int32_t count, CellCoordinates& out) const;
  void AddExtents(const CellCoordinates& part);

  CellCoordinateReader m_coordinateReader;
  std::optional<CellCoordinates> m_axisCoordinates;  // if the file states the places of all cells of a rectilinear grid
  SwathGeometry m_measures;
  std::int32_t m_rowsOfPart = 0;           // a multiple of the rows of a tile
  std::vector<WKSEnvelope> m_tileExtents;  // one per tile, row by row; empty for a tile without coordinates
  PartCache m_cachedParts, m_lookups;
};

}  // namespace tovi
