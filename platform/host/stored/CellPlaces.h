// Where the cells of variables lie that have no even grid: those of a satellite's swath, or of a curved model grid.
#pragma once

#include <cmath>

#include "platform/host/stored/CubeFile.h"

namespace tovi {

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

// Those of an array of the file. E_GEOLOCATION when the file does not tell them. Slices share what is in use: it is
// read once.
HRESULT ReadCellPlaces(const String& file, const CubeArray& array, std::shared_ptr<const CellPlaces>& out);

}  // namespace tovi
