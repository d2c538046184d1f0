// Where the cells of variables lie that have no even grid: those of a satellite's swath, or of a curved model grid.
#pragma once

#include "platform/host/stored/CubeFile.h"

namespace tovi {

// In place of a method by which pixels between such cells are made: like those of any other file, as the reader wants.
inline constexpr std::int32_t methodOfReader = -1;

// Those of all rows or of some.
struct CellPlaces {
  std::int32_t columns = 0, rows = 0;
  bool hasVectors = false;                    // one longitude for each column and one latitude for each row
  std::vector<double> longitudes, latitudes;  // else both for each cell, row by row; degrees, NaN where there is none

  double Longitude(std::int32_t column, std::int32_t row) const {
    return longitudes[hasVectors ? static_cast<std::size_t>(column) : Index(column, row)];
  }
  double Latitude(std::int32_t column, std::int32_t row) const {
    return latitudes[hasVectors ? static_cast<std::size_t>(row) : Index(column, row)];
  }
  std::size_t Index(std::int32_t column, std::int32_t row) const {
    return static_cast<std::size_t>(row) * static_cast<std::size_t>(columns) + static_cast<std::size_t>(column);
  }
};

// Along one side of a map. Where longitudes leave the circle and begin anew, as 359, 0, 1 do, they run on instead, and
// the first one is between -180 and 180.
void Unwrap(std::vector<double>& longitudes);

// Why no longitudes and latitudes are known for an array.
String WhyNoPlaces(const CubeArray& array);

// Reads them by whole rows, from any thread.
class CellPlaceReader {
 public:
  // For an array of the file. E_GEOLOCATION when the file does not tell them.
  HRESULT Open(const String& file, const CubeArray& array);
  HRESULT Read(std::int32_t firstRow, std::int32_t rows, CellPlaces& out) const;

  std::int32_t Columns() const { return m_columns; }
  std::int32_t Rows() const { return m_rows; }
  bool HasVectors() const { return m_longitudes.isVector; }
  std::int32_t RowsOfChunk() const;  // so many are read at the cost of one; at least 1

 private:
  struct Degrees {
    std::shared_ptr<const CubeFile> file = {};
    Slice slice = {};
    bool isVector = false;
    double farthest = 0;

    HRESULT Open(const String& path, const std::string& array);
    HRESULT Read(std::int32_t firstRow, std::int32_t rows, std::vector<double>& out) const;
  };

  std::int32_t m_columns = 0, m_rows = 0;
  Degrees m_longitudes, m_latitudes;
};

}  // namespace tovi
