#include "functions/multidimensional/SwathPlaces.h"

#include "platform/parallel/Threads.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr std::int32_t tileSize = 64;  // width and height of a tile, in cells
constexpr std::int32_t TilesOf(std::int32_t cells) { return (cells + tileSize - 1) / tileSize; }

// The places of one swath, as long as they are in use.
struct SharedPlaces {
  std::mutex mutex;
  std::weak_ptr<const SwathPlaces> places;
};

std::shared_ptr<SharedPlaces> FindShared(const String& key) {
  static std::mutex mutex;
  static std::map<String, std::shared_ptr<SharedPlaces>> all;
  const std::lock_guard lock(mutex);
  std::erase_if(all, [](const auto& entry) {
    if (entry.second.use_count() > 1) return false;
    const std::lock_guard userLock(entry.second->mutex);  // sees `places` as another thread has set it
    return entry.second->places.expired();
  });
  std::shared_ptr<SharedPlaces>& found = all[key];
  if (!found) found = std::make_shared<SharedPlaces>();
  return found;
}

// If neighbouring cells lie on both sides of the date line, their extent is almost the whole globe, and every longitude
// counts as inside.
bool Overlaps(const WKSEnvelope& cells, const WKSEnvelope& box) {
  if (!(cells.ymin <= box.ymax && cells.ymax >= box.ymin)) return false;
  if (cells.xmax - cells.xmin > halfCircle) return true;
  return std::ranges::any_of(std::initializer_list<double>{0, wholeCircle, -wholeCircle}, [&](double turn) {
    return cells.xmin + turn <= box.xmax && cells.xmax + turn >= box.xmin;
  });
}

}  // namespace

HRESULT SwathPlaces::Open(const String& file, const CubeArray& array, std::shared_ptr<const SwathPlaces>& out) {
  out = nullptr;
  String version;  // an overwritten file may have other coordinates
  GetFileVersion(file, version);
  const String key = file + u"|" + version + u"|" + FromUtf8(array.longitudes);
  const std::shared_ptr<SharedPlaces> shared = FindShared(key);
  const std::lock_guard lock(shared->mutex);
  out = shared->places.lock();
  if (out) return S_OK;
  const auto newPlaces = std::make_shared<SwathPlaces>();
  RETURN_IF_FAILED(newPlaces->m_coordinateReader.Open(file, array));
  RETURN_IF_FAILED(newPlaces->MeasureCells());
  shared->places = out = newPlaces;
  return S_OK;
}

HRESULT SwathPlaces::MeasureCells() {
  m_rowsOfPart = TilesOf(std::min(m_coordinateReader.RowsOfChunk(), Rows())) * tileSize;
  SwathMeasuring measuring(Columns(), Rows());
  RETURN_IF_FAILED(MeasureParts(measuring));
  if (HasAxisCoordinates() || !m_measures.isRectilinear) return S_OK;
  CellCoordinates axes = measuring.AxisCoordinates();
  const auto isMissing = [](double degrees) { return std::isnan(degrees); };
  if (std::ranges::any_of(axes.longitudes, isMissing) || std::ranges::any_of(axes.latitudes, isMissing)) return S_OK;
  // From here on, ReadRows returns the coordinates of the axes. They differ slightly from those of the cells.
  m_axisCoordinates = std::move(axes);
  m_tileExtents.clear();
  SwathMeasuring again(Columns(), Rows());
  return MeasureParts(again);
}

HRESULT SwathPlaces::MeasureParts(SwathMeasuring& measuring) {
  const std::int32_t rows = Rows();
  if (HasAxisCoordinates()) {
    CellCoordinates all;
    RETURN_IF_FAILED(ReadAll(all));
    measuring.Add(all);
  }
  for (std::int32_t row = 0; row < rows; row += m_rowsOfPart) {
    if (IsCancelled()) return E_CANCELLED;
    CellCoordinates part;
    RETURN_IF_FAILED(ReadRows(row, std::min(m_rowsOfPart + 1, rows - row), part));
    if (!part.hasAxisCoordinates) measuring.Add(part);
    AddExtents(part);
  }
  m_measures = measuring.Result();
  return S_OK;
}

HRESULT SwathPlaces::ReadRows(std::int32_t first, std::int32_t count, CellCoordinates& out) const {
  if (!m_axisCoordinates) return m_coordinateReader.Read(first, count, out);
  out = *m_axisCoordinates;
  out.rows = count;
  out.latitudes.assign(m_axisCoordinates->latitudes.begin() + first,
                       m_axisCoordinates->latitudes.begin() + first + count);
  return S_OK;
}

// Neighbouring tiles share the cells on their border, so that each point between cells is in the extent of a tile.
void SwathPlaces::AddExtents(const CellCoordinates& part) {
  constexpr double none = std::numeric_limits<double>::infinity();
  for (std::int32_t top = 0; top < std::min(part.rows, m_rowsOfPart); top += tileSize)
    for (std::int32_t left = 0; left < part.columns; left += tileSize) {
      WKSEnvelope extent{none, none, -none, -none};
      for (std::int32_t r = top; r < std::min(top + tileSize + 1, part.rows); ++r)
        for (std::int32_t c = left; c < std::min(left + tileSize + 1, part.columns); ++c) {
          const double x = part.Longitude(c, r), y = part.Latitude(c, r);
          if (!std::isfinite(x + y)) continue;
          extent = {std::min(extent.xmin, x), std::min(extent.ymin, y), std::max(extent.xmax, x),
                    std::max(extent.ymax, y)};
        }
      m_tileExtents.push_back(extent);
    }
}

std::vector<SwathWindow> SwathPlaces::FindCells(const WKSEnvelope& box) const {
  std::vector<SwathWindow> windows;
  const std::int32_t across = TilesOf(Columns());
  for (std::int32_t row = 0; row < Rows(); row += tileSize) {
    const std::int32_t firstRow = row / m_rowsOfPart * m_rowsOfPart;
    SwathWindow window{.firstRow = firstRow,
                       .rows = std::min(m_rowsOfPart + 1, Rows() - firstRow),
                       .top = row - firstRow,
                       .bottom = std::min(row + tileSize, Rows()) - firstRow};
    for (std::int32_t tile = 0; tile < across; ++tile) {
      if (!Overlaps(m_tileExtents[static_cast<std::size_t>(row / tileSize) * static_cast<std::size_t>(across) +
                                  static_cast<std::size_t>(tile)],
                    box))
        continue;
      const std::int32_t left = tile * tileSize, right = std::min(left + tileSize, Columns());
      if (!window.columns.empty() && window.columns.back().second == left) window.columns.back().second = right;
      else window.columns.emplace_back(left, right);
    }
    if (!window.columns.empty()) windows.push_back(std::move(window));
  }
  return windows;
}

HRESULT SwathPlaces::Read(const SwathWindow& window, std::shared_ptr<const CellCoordinates>& out) const {
  return m_cachedParts.Get<CellCoordinates>(
      static_cast<std::size_t>(window.firstRow), out, [&](CellCoordinates& newPart, std::size_t& bytes) -> HRESULT {
        RETURN_IF_FAILED(ReadRows(window.firstRow, window.rows, newPart));
        bytes = (newPart.longitudes.size() + newPart.latitudes.size()) * sizeof(double);
        return S_OK;
      });
}

}  // namespace tovi
