// Positions of cells that are not on a regular grid, like those of a satellite's swath or of a curved model grid.
#pragma once

#include "platform/host/stored/CubeFile.h"

namespace tovi {

// This value for the argument InterpolationMethod means that the raster which reads the swath sets the method.
inline constexpr std::int32_t methodOfReader = -1;

// The positions of the cells in all rows or in some.
struct CellCoordinates {
  std::int32_t columns = 0, rows = 0;
  bool hasAxisCoordinates = false;            // one longitude per column and one latitude per row
  std::vector<double> longitudes, latitudes;  // otherwise both for each cell, row by row; in degrees, NaN if unknown

  double Longitude(std::int32_t column, std::int32_t row) const {
    return longitudes[hasAxisCoordinates ? static_cast<std::size_t>(column) : Index(column, row)];
  }
  double Latitude(std::int32_t column, std::int32_t row) const {
    return latitudes[hasAxisCoordinates ? static_cast<std::size_t>(row) : Index(column, row)];
  }
  std::size_t Index(std::int32_t column, std::int32_t row) const {
    return static_cast<std::size_t>(row) * static_cast<std::size_t>(columns) + static_cast<std::size_t>(column);
  }
};

// Makes longitudes along one side of a map continuous: 359, 0, 1 becomes -1, 0, 1.
void UnwrapLongitudes(std::vector<double>& longitudes);

// Returns a message that explains why an array has no longitudes and latitudes.
String WhyNoCoordinates(const CubeArray& array);

// Reads positions by whole rows. Thread-safe.
class CellCoordinateReader {
 public:
  // Opens the coordinates of an array. E_GEOLOCATION if the file has none.
  HRESULT Open(const String& file, const CubeArray& array);
  HRESULT Read(std::int32_t firstRow, std::int32_t rows, CellCoordinates& out) const;

  std::int32_t Columns() const { return m_columns; }
  std::int32_t Rows() const { return m_rows; }
  bool HasAxisCoordinates() const { return m_longitudes.isVector; }
  std::int32_t RowsOfChunk() const;  // number of rows that cost as much to read as one; at least 1

 private:
  struct CoordinateArray {                      // the array of longitudes or of latitudes
    std::shared_ptr<const CubeFile> file = {};  // opened with this array alone, so it is Array(0)
    Slice slice = {};
    bool isVector = false;
    double farthest = 0;  // numbers beyond ±farthest mark cells without a position

    HRESULT Open(const String& path, const std::string& array);
    HRESULT Read(std::int32_t firstRow, std::int32_t rows, std::vector<double>& out) const;
  };

  std::int32_t m_columns = 0, m_rows = 0;
  CoordinateArray m_longitudes, m_latitudes;
};

}  // namespace tovi
