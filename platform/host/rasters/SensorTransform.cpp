// The height of the ground under a sensor.
#include "platform/host/rasters/SensorTransform.h"

#include <map>

#include "platform/host/documents/Persist.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// Values of a raster's first band between the centres of its cells. It reads small tiles and keeps some, since the
// points of one question may lie close together or all over the raster.
class Surface {
 public:
  explicit Surface(const Raster& raster) : m_raster(raster), m_grid(raster.view.grid) {}

  // Bilinear, from the valid ones of four cells; NaN where the cell under the point is not valid.
  HRESULT ValueAt(WKSPoint point, double& out) {
    out = noCoordinate;
    const double x = (point.x - m_grid.extent.xmin) / m_grid.CellWidth();
    const double y = (m_grid.extent.ymax - point.y) / m_grid.CellHeight();
    if (!(x >= 0 && y >= 0 && x < m_grid.columns && y < m_grid.rows)) return S_OK;
    // Counted from the centres of the cells before the first, so that no number is negative.
    const auto column = static_cast<std::int64_t>(x + 0.5), row = static_cast<std::int64_t>(y + 0.5);
    const double s = x + 0.5 - static_cast<double>(column), t = y + 0.5 - static_cast<double>(row);
    RETURN_IF_FAILED(Fetch({column / tileSize, row / tileSize}));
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

  HRESULT Fetch(const Key& key) {
    if (m_tile && key == m_key) return S_OK;
    if (m_tiles.size() >= mostTiles) m_tiles.clear();
    m_key = key;
    m_tile = &m_tiles[key];
    if (!m_tile->empty()) return S_OK;
    const auto block = PixelBlock::Create(stride, stride, 1, rstF64);
    RETURN_IF_FAILED(m_raster.Read(key.first * tileSize - 1, key.second * tileSize - 1, *block));
    m_tile->resize(static_cast<std::size_t>(block->Count()));
    LoadPixelsOrNaN(*block, 0, 0, block->Count(), m_tile->data());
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
  if (!IsLevel()) RETURN_IF_FAILED(SampleRaster(*raster, places, out));
  for (double& z : out) z = std::min(std::max((std::isnan(z) ? constantZ : z) * zFactor + zOffset, minimumZ), maximumZ);
  return S_OK;
}

HRESULT Terrain::ToEllipsoid(std::span<const WKSPoint> places, std::span<double> heights) const {
  if (!correctsGeoid) return S_OK;
  static const ComPtr<ISpatialReference> egm96 = MakeSpatialReference("EPSG:4326+5773");
  static const ComPtr<ISpatialReference> ellipsoid = MakeSpatialReference("EPSG:4979");
  return TransformHeights(egm96, ellipsoid, places, heights);
}

void Terrain::Persist(Archive& archive) {
  archive(u"ConstantZ", constantZ);
  archive(u"ZFactor", zFactor);
  archive(u"ZOffset", zOffset);
  archive(u"MinimumZ", minimumZ);
  archive(u"MaximumZ", maximumZ);
  archive(u"UseElevationRaster", usesRaster);
  archive(u"CorrectGeoid", correctsGeoid);
}

ComPtr<IElevationSettings> ElevationSettingsOf(IGeodataXform* transform) {
  for (const ComPtr<IGeodataXform>& step : StepsOf(transform))
    if (const auto settings = step.Query<IElevationSettings>()) return settings;
  return nullptr;
}

ComPtr<IRaster> ElevationRasterOf(IGeodataXform* transform) {
  const ComPtr<IElevationSettings> settings = ElevationSettingsOf(transform);
  VARIANT_BOOL isUsed = VARIANT_FALSE;
  ComPtr<IRaster> raster;
  if (settings) settings->get_UseElevationRaster(&isUsed);
  if (isUsed) settings->get_ElevationRaster(&raster);
  return raster;
}

}  // namespace tovi
