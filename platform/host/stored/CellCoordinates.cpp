/*
 * Reads the longitudes and latitudes of an array's cells from two other arrays of the same file.
 * Open must succeed before Read, since it opens both arrays, checks their sizes against the grid
 * and settles whether they are vectors along the axes or hold a position for each cell. Read takes
 * a range of rows and handles the two layouts differently.
 */
#include "platform/host/stored/CellCoordinates.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// Coordinates beyond these mark cells without a position.
constexpr double farthestLongitude = 360, farthestLatitude = 90;

void UnwrapLongitudes(std::vector<double>& longitudes) {
  constexpr double wholeCircle = 360, halfCircle = 180;
  double turns = 0, last = std::nan("");
  for (double& longitude : longitudes) {
    // Comparisons with NaN are false, so neither the first number nor a gap counts as a jump.
    // `last` keeps the number from before the shift and survives gaps, so a jump across a gap is
    // still found.
    if (std::fabs(longitude - last) > halfCircle) turns += longitude < last ? wholeCircle : -wholeCircle;
    if (!std::isnan(longitude)) last = longitude;
    longitude += turns;
  }
  // Without a jump the numbers stay as they are, even if they start at 350.
  if (turns == 0 || std::isnan(longitudes.front())) return;
  // Brings the first number into the range from -180 to below 180. For 359, 0, 1 the loop has made
  // 359, 360, 361; floor(539 / 360) is 1, so 360 is taken off.
  const double fullTurns = wholeCircle * std::floor((longitudes.front() + halfCircle) / wholeCircle);
  for (double& longitude : longitudes) longitude -= fullTurns;
}

HRESULT CellCoordinateReader::CoordinateArray::Open(const String& path, const std::string& array) {
  RETURN_IF_FAILED(CubeFile::Open(path, {.array = array}, file));
  if (!SliceOf(*file, {path, array, {}}, slice)) return E_GEOLOCATION;
  isVector = file->Array(0).yAxis == file->Array(0).axisCount;  // there is no y axis
  return S_OK;
}

HRESULT CellCoordinateReader::CoordinateArray::Read(std::int32_t firstRow, std::int32_t rows,
                                                    std::vector<double>& out) const {
  const std::int32_t columns = file->Array(0).grid.columns;
  const auto block = PixelBlock::Create(columns, rows, /*bands=*/1, rstF64);
  RETURN_IF_FAILED(file->Read({&slice, 1}, /*band=*/0, {0, firstRow, columns, rows}, /*missing=*/0, *block,
                              /*bandOfBlock=*/0, /*column=*/0, /*row=*/0));
  out.resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
  LoadPixelsOrNaN(*block, /*band=*/0, /*first=*/0, static_cast<std::int64_t>(out.size()), out.data());
  for (double& degrees : out)
    if (!(std::fabs(degrees) <= farthest)) degrees = std::nan("");
  return S_OK;
}

String WhyNoCoordinates(const CubeArray& array) {
  const String name = FromUtf8(array.path.substr(array.path.rfind('/') + 1));
  if (array.movingCoordinates.empty()) return u"No array of the file has longitudes and latitudes for " + name + u".";
  return u"The cells of " + name + u" do not stay where they are: " + Join(array.movingCoordinates, u", ") +
         u" differ from slice to slice. Only grids that stay in place are shown.";
}

HRESULT CellCoordinateReader::Open(const String& file, const CubeArray& array) {
  if (array.longitudes.empty() || array.latitudes.empty())
    return ChainError(E_GEOLOCATION, file, {}, WhyNoCoordinates(array));
  m_columns = array.grid.columns;
  m_rows = array.grid.rows;
  m_longitudes.farthest = farthestLongitude;
  m_latitudes.farthest = farthestLatitude;
  RETURN_IF_FAILED(m_longitudes.Open(file, array.longitudes));
  RETURN_IF_FAILED(m_latitudes.Open(file, array.latitudes));
  const Grid &x = m_longitudes.file->Array(0).grid, &y = m_latitudes.file->Array(0).grid;
  // A vector is stored as a grid of one row, so the number of latitudes is in y.columns and must
  // equal the rows of the array.
  const bool fits = HasAxisCoordinates()
                        ? x.columns == m_columns && y.columns == m_rows
                        : x.columns == m_columns && y.columns == m_columns && x.rows == m_rows && y.rows == m_rows;
  // A vector paired with a full array is refused.
  return fits && m_latitudes.isVector == HasAxisCoordinates() ? S_OK : E_GEOLOCATION;
}

std::int32_t CellCoordinateReader::RowsOfChunk() const {
  // Read fetches both vectors whole, whatever rows are asked for, so larger chunks save nothing
  // within a call.
  if (HasAxisCoordinates()) return 1;
  return std::max({m_longitudes.file->Array(0).blockHeight, m_latitudes.file->Array(0).blockHeight, 1});
}

HRESULT CellCoordinateReader::Read(std::int32_t firstRow, std::int32_t rows, CellCoordinates& out) const {
  out.columns = m_columns;
  out.rows = rows;
  out.hasAxisCoordinates = HasAxisCoordinates();
  if (!out.hasAxisCoordinates) {
    RETURN_IF_FAILED(m_longitudes.Read(firstRow, rows, out.longitudes));
    RETURN_IF_FAILED(m_latitudes.Read(firstRow, rows, out.latitudes));
    return S_OK;
  }
  std::vector<double> latitudes;
  RETURN_IF_FAILED(m_longitudes.Read(/*firstRow=*/0, /*rows=*/1, out.longitudes));
  UnwrapLongitudes(out.longitudes);
  RETURN_IF_FAILED(m_latitudes.Read(/*firstRow=*/0, /*rows=*/1, latitudes));
  // Cuts the wanted rows out of the whole vector, so firstRow + rows must not exceed m_rows. Rows
  // in `out` count from firstRow: with firstRow 10, its row 0 is row 10 of the array.
  out.latitudes.assign(latitudes.begin() + firstRow, latitudes.begin() + firstRow + rows);
  return S_OK;
}

}  // namespace tovi
