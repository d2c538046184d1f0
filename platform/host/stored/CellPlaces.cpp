/*
 * Reads the positions of all cells of an array at once and shares them between callers that need
 * them at the same time. ReadCellPlaces finds the entry for its key and, under the lock of that
 * entry, returns the places still in use or reads them from the file. The entries do not keep the
 * places alive, so they are read again once the last caller has let go.
 */
#include "platform/host/stored/CellPlaces.h"

#include <map>
#include <mutex>

#include "platform/host/pixels/PixelRows.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr double farthestLongitude = 360, farthestLatitude = 90;  // what lies beyond stands for "nowhere"

// Of each cell, or of a vector in one row.
HRESULT ReadDegrees(const String& path, const std::string& array, double farthest, bool& isVector,
                    std::vector<double>& out) {
  std::shared_ptr<const CubeFile> file;
  Slice slice;
  RETURN_IF_FAILED(CubeFile::Open(path, {.array = array}, file));
  if (!SliceOf(*file, {path, array, {}}, slice)) return E_GEOLOCATION;
  const Grid& grid = file->Array(0).grid;
  // An axis number equal to the number of axes means that the array has no y axis and is a vector.
  isVector = file->Array(0).yAxis == file->Array(0).axisCount;
  const auto block = PixelBlock::Create(grid.columns, grid.rows, 1, rstF64);
  RETURN_IF_FAILED(file->Read({&slice, 1}, 0, {0, 0, grid.columns, grid.rows}, 0, *block, 0, 0, 0));
  out.resize(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows));
  LoadPixelsOrNaN(*block, 0, 0, static_cast<std::int64_t>(out.size()), out.data());
  for (double& degrees : out)
    if (!(std::fabs(degrees) <= farthest)) degrees = std::nan("");
  return S_OK;
}

// Some products have means of coordinates. Of cells on the date line these come out on the other side of the globe.
void DropFalseMeans(CellPlaces& places) {
  constexpr double aside = 90;
  const auto distance = [](double a, double b) { return std::fabs(std::remainder(a - b, 360)); };
  std::vector<double>& x = places.longitudes;
  for (std::int32_t row = 0; row < places.rows; ++row)
    for (std::int32_t column = 1; column + 1 < places.columns; ++column) {
      const std::size_t i = places.Index(column, row);
      // A cell is dropped if it is far from both neighbours while these are close to each other:
      // in 179, 0, -179 the distances are 179, 179 and 2, so the 0 becomes NaN. Comparisons with
      // NaN are false, so the cell after a dropped one is kept.
      if (distance(x[i - 1], x[i]) > aside && distance(x[i], x[i + 1]) > aside && distance(x[i - 1], x[i + 1]) < aside)
        x[i] = std::nan("");
    }
}

HRESULT ReadAnew(const String& file, const CubeArray& array, CellPlaces& out) {
  out.columns = array.grid.columns;
  out.rows = array.grid.rows;
  bool areRows = false;
  RETURN_IF_FAILED(ReadDegrees(file, array.longitudes, farthestLongitude, out.hasVectors, out.longitudes));
  RETURN_IF_FAILED(ReadDegrees(file, array.latitudes, farthestLatitude, areRows, out.latitudes));
  const auto columns = static_cast<std::size_t>(out.columns), rows = static_cast<std::size_t>(out.rows);
  const bool fits = out.hasVectors ? out.longitudes.size() == columns && out.latitudes.size() == rows
                                   : out.longitudes.size() == columns * rows && out.latitudes.size() == columns * rows;
  if (!fits || areRows != out.hasVectors) return E_GEOLOCATION;
  // Vectors must not get here, because DropFalseMeans indexes one longitude for each cell of the
  // grid.
  if (!out.hasVectors) DropFalseMeans(out);
  return S_OK;
}

// What somebody still uses.
struct Shared {
  // Guards `places` and is held while the file is read.
  std::mutex mutex;
  std::weak_ptr<const CellPlaces> places;
};

std::shared_ptr<Shared> SharedFor(const String& key) {
  static std::mutex mutex;
  static std::map<String, std::shared_ptr<Shared>> all;
  const std::lock_guard lock(mutex);
  // Removes entries that nobody uses and whose places are gone, so the map does not grow with
  // every file. A use count of 1 is the map's own reference, and no other can be added while the
  // outer mutex is held.
  std::erase_if(all, [](const auto& entry) {
    if (entry.second.use_count() > 1) return false;
    const std::lock_guard alone(entry.second->mutex);  // sees what its last user wrote
    return entry.second->places.expired();
  });
  std::shared_ptr<Shared>& found = all[key];
  if (!found) found = std::make_shared<Shared>();
  return found;
}

}  // namespace

HRESULT ReadCellPlaces(const String& file, const CubeArray& array, std::shared_ptr<const CellPlaces>& out) {
  out = nullptr;
  if (array.longitudes.empty() || array.latitudes.empty())
    return ChainError(E_GEOLOCATION, file, {},
                      u"No array of the file tells longitudes and latitudes for " + FromUtf8(array.path) + u".");
  double changed = 0;  // a file that was written anew has other places
  if (Failed(GetTimeStamp(file, changed))) changed = 0;
  const String key = file + u"|" + NumberToText(changed) + u"|" + FromUtf8(array.longitudes);
  const std::shared_ptr<Shared> shared = SharedFor(key);
  // Callers with the same key wait here and then find the finished places, while other keys can be
  // read in parallel. The lock is declared after `shared`, so it is released before the entry can
  // be destroyed.
  const std::lock_guard lock(shared->mutex);
  out = shared->places.lock();
  if (out) return S_OK;
  const auto fresh = std::make_shared<CellPlaces>();
  RETURN_IF_FAILED(ReadAnew(file, array, *fresh));
  // Reached only after a complete read. A failure leaves the entry without places and `out` null,
  // and the next call tries again.
  shared->places = out = fresh;
  return S_OK;
}

}  // namespace tovi
