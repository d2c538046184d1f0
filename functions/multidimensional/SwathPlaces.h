// Where the cells of a large swath lie, without holding them all in memory.
#pragma once

#include "functions/multidimensional/SwathGrid.h"
#include "platform/parallel/KeptParts.h"

namespace tovi {

class SwathPlaces {
 public:
  // Slices and variables with the same coordinates share what is in use: it is measured once. E_GEOLOCATION when the
  // file does not tell them.
  static HRESULT Open(const String& file, const CubeArray& array, std::shared_ptr<const SwathPlaces>& out);

  std::int32_t Columns() const { return m_reader.Columns(); }
  std::int32_t Rows() const { return m_reader.Rows(); }
  // An uneven grid, whose columns and rows are straight. Some files state the places of all its cells none the less.
  bool HasVectors() const { return m_vectors || m_reader.HasVectors(); }
  const SwathMeasures& Measures() const { return m_measures; }

  // The cells that may lie in a box, or between whose neighbours some of it may lie, whichever way around the globe:
  // part by part, and in the order of the swath.
  std::vector<SwathWindow> Near(const WKSEnvelope& box) const;
  HRESULT Read(const SwathWindow& window, std::shared_ptr<const CellPlaces>& out) const;
  HRESULT ReadAll(CellPlaces& out) const { return ReadRows(0, Rows(), out); }
  // What slices and variables share that find the same pixels among these cells.
  const KeptParts& Lookups() const { return m_lookups; }

 private:
  HRESULT Survey();
  HRESULT Measure(SwathMeasuring& measuring);
  HRESULT ReadRows(std::int32_t first, std::int32_t count, CellPlaces& out) const;
  void AddExtents(const CellPlaces& part);

  CellPlaceReader m_reader;
  std::optional<CellPlaces> m_vectors;  // where the file has both for each cell, but one would do
  SwathMeasures m_measures;
  std::int32_t m_rowsOfPart = 0;       // a multiple of a tile's
  std::vector<WKSEnvelope> m_extents;  // of tiles of cells, row by row; without a place: empty
  KeptParts m_parts, m_lookups;
};

}  // namespace tovi
