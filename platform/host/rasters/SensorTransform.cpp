// Finds the height of the ground under a sensor, and the points where its lines of sight meet the ground.
#include "platform/host/rasters/SensorTransform.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/BasicSensorTransform.h"

namespace tovi {
namespace {

// Fills small voids in elevation models, where radar or stereo images have no data. A cell gets the mean of the heights
// at both ends of its row and its column, weighted by distance. Lakes are too wide for that, and at the outer edge
// there is ground on one side at most, so neither is filled.
class VoidFiller {
 public:
  static constexpr std::int64_t reach = 8;  // cells

  VoidFiller(const double* cells, std::int64_t width) : m_cells(cells), m_width(width) {}

  // All cells within reach must be available. Returns NaN if the void is too large.
  double HeightAt(std::int64_t cell) const {
    double sum = 0, weights = 0;
    for (const std::int64_t stride : {std::int64_t{1}, m_width}) {
      const std::int64_t ahead = StepsToGround(cell, stride), behind = StepsToGround(cell, -stride);
      if (ahead + behind - 1 > reach) continue;  // the width of the void, which is the same for all its cells
      sum += m_cells[cell + ahead * stride] / static_cast<double>(ahead);
      sum += m_cells[cell - behind * stride] / static_cast<double>(behind);
      weights += 1 / static_cast<double>(ahead) + 1 / static_cast<double>(behind);
    }
    return sum / weights;
  }

 private:
  std::int64_t StepsToGround(std::int64_t cell, std::int64_t stride) const {
    std::int64_t steps = 1;
    while (steps <= reach && std::isnan(m_cells[cell + steps * stride])) ++steps;
    return steps;
  }

  const double* m_cells;
  std::int64_t m_width;
};

// Interpolates between the cells of a raster's first band. Reads small tiles and caches some, since points may be close
// together or spread over the whole raster.
class Surface {
 public:
  explicit Surface(const Raster& raster) : m_raster(raster), m_grid(raster.view.grid) {}

  // Interpolates bilinearly between the valid ones of four cells. NaN if the cell under the point is invalid.
  HRESULT ValueAt(WKSPoint point, double& out) {
    out = noCoordinate;
    const double x = (point.x - m_grid.extent.xmin) / m_grid.CellWidth();
    const double y = (m_grid.extent.ymax - point.y) / m_grid.CellHeight();
    if (!(x >= 0 && y >= 0 && x < m_grid.columns && y < m_grid.rows)) return S_OK;
    // The point is between the centres of the columns `column` - 1 and `column`, and of the rows likewise. Each tile
    // begins with the cell before, so that no index is negative.
    const auto column = static_cast<std::int64_t>(x + 0.5), row = static_cast<std::int64_t>(y + 0.5);
    const double s = x + 0.5 - static_cast<double>(column), t = y + 0.5 - static_cast<double>(row);
    RETURN_IF_FAILED(SelectTile({column / tileSize, row / tileSize}));
    const double* first = m_tile->data() + row % tileSize * stride + column % tileSize;
    const double cells[] = {first[0], first[1], first[stride], first[stride + 1]};
    const double weights[] = {(1 - s) * (1 - t), s * (1 - t), (1 - s) * t, s * t};
    if (std::isnan(cells[(t >= 0.5 ? 2 : 0) + (s >= 0.5 ? 1 : 0)])) return S_OK;
    double sum = 0, total = 0;
    for (std::size_t i = 0; i < std::size(cells); ++i) {
      if (std::isnan(cells[i])) continue;
      sum += weights[i] * cells[i];
      total += weights[i];
    }
    out = sum / total;
    return S_OK;
  }

 private:
  using Key = std::pair<std::int64_t, std::int64_t>;
  static constexpr std::int32_t tileSize = 64, stride = tileSize + 1;  // tiles overlap by one cell
  static constexpr std::size_t mostTiles = 512;

  HRESULT SelectTile(const Key& key) {
    if (m_tile && key == m_key) return S_OK;
    if (m_tiles.size() >= mostTiles) m_tiles.clear();
    m_key = key;
    m_tile = &m_tiles[key];
    if (!m_tile->empty()) return S_OK;
    constexpr std::int64_t margin = VoidFiller::reach, side = stride + 2 * margin;
    const auto block = PixelBlock::Create(side, side, /*bands=*/1, rstF64);
    RETURN_IF_FAILED(m_raster.Read(key.first * tileSize - 1 - margin, key.second * tileSize - 1 - margin, *block));
    std::vector<double> cells(static_cast<std::size_t>(block->Count()));
    LoadPixelsOrNaN(*block, /*band=*/0, /*first=*/0, block->Count(), cells.data());
    const VoidFiller filler(cells.data(), side);
    m_tile->reserve(std::size_t{stride} * stride);
    for (std::int64_t row = margin; row < margin + stride; ++row)
      for (std::int64_t cell = row * side + margin; cell < row * side + margin + stride; ++cell) {
        const double height = cells[static_cast<std::size_t>(cell)];
        m_tile->push_back(std::isnan(height) ? filler.HeightAt(cell) : height);
      }
    return S_OK;
  }

  const Raster& m_raster;
  const Grid& m_grid;
  std::map<Key, std::vector<double>> m_tiles;
  Key m_key;
  std::vector<double>* m_tile = nullptr;
};

HRESULT SampleRaster(const Raster& raster, std::span<const WKSPoint> places, std::span<double> out) {
  static const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference("EPSG:4326");
  constexpr double fullTurn = 360;
  const Grid& grid = raster.view.grid;
  const bool isInDegrees = IsGeographic(grid.reference);
  std::vector<WKSPoint> points(places.begin(), places.end());
  RETURN_IF_FAILED(Project(points, wgs84, grid.reference));
  Surface surface(raster);
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (isInDegrees) points[i].x -= fullTurn * std::floor((points[i].x - grid.extent.xmin) / fullTurn);
    RETURN_IF_FAILED(surface.ValueAt(points[i], out[i]));
  }
  return S_OK;
}

}  // namespace

HRESULT Terrain::Heights(std::span<const WKSPoint> places, std::span<double> out) const {
  std::ranges::fill(out, noCoordinate);
  if (const Raster* used = RasterInUse()) RETURN_IF_FAILED(SampleRaster(*used, places, out));
  for (double& z : out) z = Limited((std::isnan(z) ? constantZ : z) * zFactor + zOffset);
  return S_OK;
}

HRESULT Terrain::ToEllipsoid(std::span<const WKSPoint> places, std::span<double> heights) const {
  if (!correctsGeoid) return S_OK;
  static const ComPtr<ISpatialReference> egm96 = MakeSpatialReference("EPSG:4326+5773");
  static const ComPtr<ISpatialReference> ellipsoid = MakeSpatialReference("EPSG:4979");
  return TransformHeights(egm96, ellipsoid, places, heights);
}

void Terrain::Persist(Archive& archive) {
  if (archive.reads) constantZ = noCoordinate;
  if (archive.reads || archive.form == Archive::Stream || !std::isnan(constantZ)) archive(u"ConstantZ", constantZ);
  archive(u"ZFactor", zFactor);
  archive(u"ZOffset", zOffset);
  archive(u"MinimumZ", minimumZ);
  archive(u"MaximumZ", maximumZ);
  archive(u"UseElevationRaster", usesRaster);
  archive(u"CorrectGeoid", correctsGeoid);
}

// Returns the heights of the ground, or the height that the model assumes if the terrain has none at a point.
static HRESULT FindHeights(const SensorModel& model, const Terrain& terrain, std::span<const WKSPoint> places,
                           std::span<double> out) {
  RETURN_IF_FAILED(terrain.Heights(places, out));
  if (std::ranges::none_of(out, [](double z) { return std::isnan(z); })) return S_OK;
  std::vector<double> undulations(places.size());  // at first the height 0 above the geoid
  RETURN_IF_FAILED(terrain.ToEllipsoid(places, undulations));
  for (std::size_t i = 0; i < out.size(); ++i)
    if (std::isnan(out[i])) out[i] = terrain.Limited(model.AssumedGroundHeight() - undulations[i]);
  return S_OK;
}

HRESULT FindPixels(const SensorModel& model, const Terrain& terrain, std::span<WKSPoint> points,
                   std::span<double> heights) {
  std::vector<double> used(points.size());
  if (std::ranges::any_of(heights, [](double z) { return std::isnan(z); })) {
    RETURN_IF_FAILED(FindHeights(model, terrain, points, used));
    for (std::size_t i = 0; i < points.size(); ++i)
      if (std::isnan(heights[i])) heights[i] = used[i];
  }
  std::ranges::copy(heights, used.begin());
  RETURN_IF_FAILED(terrain.ToEllipsoid(points, used));
  return model.ProjectAtHeights(toviMapToNative, points, used);
}

namespace {

// Searches the height at which a line of sight meets the ground. Each guess leads to a point on the map. If the ground
// there is higher, the guess was too low, else too high. So the result is between the highest guess that was too low
// and the lowest that was too high, even at a cliff, where no point has the height of its guess.
struct GroundSearch {
  std::size_t index;
  WKSPoint pixel;
  double guess;  // above the ellipsoid
  double low = -INFINITY, high = INFINITY;
  double lastGuess = noCoordinate, lastError = noCoordinate;

  // Returns false if this guess was good enough. The next one assumes an even slope (secant method).
  bool Continue(double error) {
    constexpr double closeEnough = 1e-3;  // metres
    (error > 0 ? low : high) = guess;
    if (!(std::fabs(error) > closeEnough) || high - low < closeEnough) return false;
    double next = guess - error * (guess - lastGuess) / (error - lastError);
    if (!(next > low && next < high)) next = std::isfinite(high - low) ? (low + high) / 2 : guess + error;
    lastGuess = std::exchange(guess, next);
    lastError = error;
    return true;
  }
};

}  // namespace

HRESULT FindGround(const SensorModel& model, const Terrain& terrain, std::span<WKSPoint> points,
                   std::span<double> heights) {
  constexpr int mostRounds = 40;
  std::vector<GroundSearch> searches;
  searches.reserve(points.size());
  for (std::size_t i = 0; i < points.size(); ++i) searches.push_back({i, points[i], model.AssumedGroundHeight()});

  std::vector<WKSPoint> places;
  std::vector<double> guesses, found;
  for (int round = 0; round < mostRounds && !searches.empty(); ++round) {
    places.resize(searches.size());
    guesses.resize(searches.size());
    found.resize(searches.size());
    for (std::size_t i = 0; i < searches.size(); ++i) {
      places[i] = searches[i].pixel;
      guesses[i] = searches[i].guess;
    }
    RETURN_IF_FAILED(model.ProjectAtHeights(toviNativeToMap, places, guesses));
    RETURN_IF_FAILED(FindHeights(model, terrain, places, found));
    for (std::size_t i = 0; i < searches.size(); ++i) {
      points[searches[i].index] = places[i];
      heights[searches[i].index] = found[i];
    }
    RETURN_IF_FAILED(terrain.ToEllipsoid(places, found));
    std::size_t remaining = 0;
    for (std::size_t i = 0; i < searches.size(); ++i) {
      const double error = found[i] - searches[i].guess;
      heights[searches[i].index] -= error;  // the guessed height, from which the position was computed
      if (!places[i].IsEmpty() && searches[i].Continue(error)) searches[remaining++] = searches[i];
    }
    searches.resize(remaining);
  }
  return S_OK;
}

HRESULT TransformWithHeights(const SensorModel& model, const Terrain& terrain, const MapSide& side,
                             toviTransformDirection direction, std::span<WKSPointZ> points) {
  std::vector<WKSPoint> places;
  std::vector<double> heights;
  places.reserve(points.size());
  heights.reserve(points.size());
  for (const WKSPointZ& point : points) {
    places.push_back({point.x, point.y});
    heights.push_back(point.z == UndefinedElevation ? noCoordinate : point.z);
  }
  if (direction == toviNativeToMap) {
    RETURN_IF_FAILED(FindGround(model, terrain, places, heights));
    RETURN_IF_FAILED(side.FromModel(places));
  } else {
    RETURN_IF_FAILED(side.ToModel(places));
    RETURN_IF_FAILED(FindPixels(model, terrain, places, heights));
  }
  for (std::size_t i = 0; i < points.size(); ++i) points[i] = {places[i].x, places[i].y, heights[i]};
  return S_OK;
}

ComPtr<IElevationSettings> ElevationSettingsOf(IGeodataXform* transform) {
  for (const ComPtr<IGeodataXform>& step : StepsOf(transform))
    if (const auto settings = step.Query<IElevationSettings>()) return settings;
  return nullptr;
}

ComPtr<IRaster> ElevationRasterOf(IGeodataXform* transform) {
  const ComPtr<IElevationSettings> settings = ElevationSettingsOf(transform);
  const bool isUsed = CallGetter(settings, &IElevationSettings::get_UseElevationRaster) != VARIANT_FALSE;
  return isUsed ? CallGetter(settings, &IElevationSettings::get_ElevationRaster) : nullptr;
}

}  // namespace tovi
