// The ground sample distance: how much ground a pixel of an image covers, along its row (dx) and its column (dy).
#include <algorithm>
#include <array>

#include "functions/bands/GSDFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Geodesic.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/pelmora/arguments/FunctionInterfaces.h"
#include "platform/pelmora/arguments/Opening.h"
#include "platform/pelmora/binding/HeightUnits.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {
namespace {

class Args final : public FunctionArguments<IGSDFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;
  HRESULT put_Geodetic(VARIANT_BOOL value) override {  // 1 has always meant false here
    return FunctionArguments::put_Geodetic(ToVariantBool(value == VARIANT_TRUE));
  }
};

using Points = std::vector<WKSPoint>;

// Some pixels of a block.
struct Part {
  std::int32_t column, row, width, height;
};

// A polynomial through values at these places between 0 and 1, which lie as Chebyshev's extremes do.
constexpr double nodePlaces[] = {0, 0.0955, 0.3455, 0.6545, 0.9045, 1};
constexpr std::size_t nodes = std::size(nodePlaces);
using Weights = std::array<double, nodes>;

Weights WeightsAt(double place) {
  Weights weights;
  weights.fill(1);
  for (std::size_t node = 0; node < nodes; ++node)
    for (std::size_t other = 0; other < nodes; ++other)
      if (other != node) weights[node] *= (place - nodePlaces[other]) / (nodePlaces[node] - nodePlaces[other]);
  return weights;
}
double Sum(const Weights& weights, const Weights& values) {
  double sum = 0;
  for (std::size_t node = 0; node < nodes; ++node) sum += weights[node] * values[node];
  return sum;
}
// The values of the row at `y`, of values at the nodes of a square.
Weights RowAt(double y, std::span<const double> square) {
  const Weights weights = WeightsAt(y);
  Weights row{};
  for (std::size_t i = 0; i < nodes * nodes; ++i) row[i % nodes] += weights[i / nodes] * square[i];
  return row;
}

// What is not given stays as the sensor model has it, but for the elevation raster and the geoid.
HRESULT PutTerrain(const Binding& binding, const Grid& image, IElevationSettings& terrain) {
  const BasicFunctionArguments& arguments = binding.arguments;
  ComPtr<Raster> elevation;
  if (const Variant value = Args::DEM(arguments); !IsEmpty(value) && (value.vt != VT_UNKNOWN || value.punkVal)) {
    if (Failed(OpenRaster(value, elevation))) return binding.Refuse(Args::DEM, E_DEM);
    if (!elevation->view.Dataset()) return binding.Refuse(Args::DEM, E_INVALIDARG);
  }
  const bool isAboveSea = AreHeightsAboveSea(binding, Args::CorrectGeoid, elevation.Get(), image);
  if (const HRESULT result = terrain.put_CorrectGeoid(ToVariantBool(isAboveSea)); Failed(result))
    return binding.Refuse(Args::CorrectGeoid, result);
  RETURN_IF_FAILED(TakeMetres(binding, Args::DEM, elevation));
  RETURN_IF_FAILED(terrain.put_ElevationRaster(elevation));
  if (const auto factor = Args::ZFactor.IfGiven(arguments)) RETURN_IF_FAILED(terrain.put_ZFactor(*factor));
  if (const auto offset = Args::ZOffset.IfGiven(arguments)) RETURN_IF_FAILED(terrain.put_ZOffset(*offset));
  const double constant = Args::ConstantZ(arguments);
  if (!elevation && constant == UndefinedElevation) {
    binding.WarnIfGiven(Args::ZFactor, whyNoHeightsChange);
    binding.WarnIfGiven(Args::ZOffset, whyNoHeightsChange);
  }
  return constant == UndefinedElevation ? S_OK : terrain.put_ConstantZ(constant);
}

class GSDFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    Input image;
    RETURN_IF_FAILED(binding.Open(Args::Raster, image));
    RasterView& view = image.raster->view;
    if (view.bands.empty() || !view.transform) return binding.Refuse(Args::Raster, E_FAIL);
    const Grid& native = view.bands.front().dataset->About().native;
    m_halfCell = {native.CellWidth() / 2, native.CellHeight() / 2};
    if (ElevationSettingsOf(view.transform) && binding.Typed<IGSDFunctionArguments>())
      RETURN_IF_FAILED(PlaceOnTerrain(binding, native, view));
    m_transform = view.transform;
    m_reference = MapReferenceOf(m_transform);
    m_isSmooth = !IsRealTransform(m_transform);
    m_geodesic.emplace(m_reference);
    m_isGeodetic = Args::Geodetic(binding.arguments);

    m_resemblesImage = image.BandCount() == 2 && image.PixelType() == rstF64;
    binding.NameBands({u"dx", u"dy"});
    return binding.Describe(
        image,
        {.numbers = Numbers::Measured, .cells = Cells::OfReaderOnAnyMap, .pixelType = Forced(rstF64), .bands = 2});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != 2) return E_INVALIDARG;
    if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
    out.SetAllValid();
    return ParallelRows(out, [&](std::int32_t first, std::int32_t end) {
      return ReadPart(request, {0, first, out.Width(), end - first}, out);
    });
  }

  bool ResemblesImage() const { return m_resemblesImage; }

  // For each place, given in `reference`, the two lengths; NaN where there are none.
  HRESULT ComputeGSD(Points places, ISpatialReference* reference, bool isGeodetic, std::span<double> dx,
                     std::span<double> dy) const {
    RETURN_IF_FAILED(Project(places, reference, m_reference));
    RETURN_IF_FAILED(Transform(toviMapToNative, places));
    Points corner, alongRow, alongColumn;  // the lower left corner of the pixel, and its two neighbours
    for (const auto& [x, y] : places) {
      corner.push_back({x - m_halfCell.x, y - m_halfCell.y});
      alongRow.push_back({x + m_halfCell.x, y - m_halfCell.y});
      alongColumn.push_back({x - m_halfCell.x, y + m_halfCell.y});
    }
    for (Points* points : {&corner, &alongRow, &alongColumn}) {
      RETURN_IF_FAILED(Transform(toviNativeToMap, *points));
      if (!isGeodetic) RETURN_IF_FAILED(Project(*points, m_reference, reference));
    }
    if (isGeodetic) {
      RETURN_IF_FAILED(m_geodesic->Measure(corner, alongRow, dx));
      return m_geodesic->Measure(corner, alongColumn, dy);
    }
    for (std::size_t i = 0; i < corner.size(); ++i) {
      dx[i] = std::hypot(alongRow[i].x - corner[i].x, alongRow[i].y - corner[i].y);
      dy[i] = std::hypot(alongColumn[i].x - corner[i].x, alongColumn[i].y - corner[i].y);
    }
    return S_OK;
  }

 private:
  // Other rasters share the transform, so a copy gets the terrain. With it the image moves on the map.
  static HRESULT PlaceOnTerrain(const Binding& binding, const Grid& native, RasterView& view) {
    ComPtr<IGeodataXform> copy;
    RETURN_IF_FAILED(CopyTransform(view.transform, copy));
    RETURN_IF_FAILED(PutTerrain(binding, view.grid, *ElevationSettingsOf(copy)));
    view.transform = copy;
    WKSEnvelope extent = native.extent;
    if (Failed(TransformExtent(*copy, toviNativeToMap, extent)) ||
        Failed(Project(extent, MapReferenceOf(copy), view.grid.reference)))
      return binding.Refuse(Args::Raster, E_FAIL, u"The image has no place on this terrain.");
    view.grid.extent = extent;
    return S_OK;
  }

  // A sensor model takes the heights from its own terrain.
  HRESULT Transform(toviTransformDirection direction, Points& points) const {
    return m_transform->TransformPoints(direction, static_cast<std::int32_t>(points.size()), points.data());
  }

  // On a map, lengths change smoothly: few are measured, and the others lie between them. Where they do not, as at the
  // edge of a map, halves are tried.
  HRESULT ReadPart(const Request& request, const Part& part, PixelBlock& out) const {
    constexpr std::int32_t fewest =
        4 * std::int32_t{nodes * nodes};  // pixels, below which it is as fast to measure each
    if (IsCancelled()) return E_CANCELLED;
    const auto [column, row, width, height] = part;
    const bool isLarge = m_isSmooth && width * height > fewest;
    if (isLarge && Interpolate(request, part, out)) return S_OK;
    if (!isLarge) {
      for (std::int32_t i = 0; i < height; ++i) MeasureRow(request, {column, row + i, width, 1}, out);
      return S_OK;
    }
    const bool isWide = width > height;
    const std::int32_t half = (isWide ? width : height) / 2;
    RETURN_IF_FAILED(ReadPart(request, {column, row, isWide ? half : width, isWide ? height : half}, out));
    return ReadPart(
        request,
        isWide ? Part{column + half, row, width - half, height} : Part{column, row + half, width, height - half}, out);
  }

  // False, with nothing written, where a polynomial misses a length that is measured.
  bool Interpolate(const Request& request, const Part& part, PixelBlock& out) const {
    constexpr double mostError = 1e-8;  // of a length; single precision rounds by more
    constexpr PointPair tested[] = {{0.5, 0.5}, {0.04, 0.2}, {0.8, 0.04}, {0.96, 0.8}, {0.2, 0.96}};
    Points points;
    const auto add = [&](double x, double y) {
      points.push_back(
          {request.X(part.column + 0.5 + x * (part.width - 1)), request.Y(part.row + 0.5 + y * (part.height - 1))});
    };
    for (const double y : nodePlaces)
      for (const double x : nodePlaces) add(x, y);
    for (const auto& [x, y] : tested) add(x, y);
    std::vector<double> lengths[] = {std::vector<double>(points.size()), std::vector<double>(points.size())};
    if (Failed(ComputeGSD(std::move(points), request.grid.reference, m_isGeodetic, lengths[0], lengths[1])))
      return false;
    for (const std::vector<double>& values : lengths)
      for (std::size_t i = 0; i < std::size(tested); ++i) {
        const double exact = values[nodes * nodes + i];
        const double found = Sum(WeightsAt(tested[i].x), RowAt(tested[i].y, values));
        if (!(std::fabs(found - exact) <= mostError * exact)) return false;
      }

    std::vector<Weights> columns;
    for (std::int32_t i = 0; i < part.width; ++i) columns.push_back(WeightsAt(i / std::max(part.width - 1.0, 1.0)));
    std::vector<double> pixels(columns.size());
    for (std::int32_t i = 0; i < part.height; ++i)
      for (const std::int32_t band : {0, 1}) {
        const Weights row = RowAt(i / std::max(part.height - 1.0, 1.0), lengths[band]);
        std::ranges::transform(columns, pixels.begin(), [&](const Weights& weights) { return Sum(weights, row); });
        StorePixels(pixels.data(), out, band, std::int64_t{part.row + i} * out.Width() + part.column, part.width,
                    Store::RoundClamp);
      }
    return true;
  }

  // A pixel that cannot be measured is NoData.
  void MeasureRow(const Request& request, const Part& part, PixelBlock& out) const {
    Points centres;
    for (std::int32_t i = 0; i < part.width; ++i)
      centres.push_back({request.X(part.column + i + 0.5), request.Y(part.row + 0.5)});
    std::vector<double> dx(centres.size()), dy(centres.size());
    const bool isMeasured = Succeeded(ComputeGSD(std::move(centres), request.grid.reference, m_isGeodetic, dx, dy));
    const std::int64_t first = std::int64_t{part.row} * out.Width() + part.column;
    for (std::size_t i = 0; i < dx.size(); ++i) {
      if (isMeasured && !std::isnan(dx[i]) && !std::isnan(dy[i])) continue;
      for (const std::int32_t band : {0, 1}) out.Mask(band).SetInvalid(first + static_cast<std::int64_t>(i));
    }
    StorePixels(dx.data(), out, 0, first, part.width, Store::RoundClamp);
    StorePixels(dy.data(), out, 1, first, part.width, Store::RoundClamp);
  }

  ComPtr<IGeodataXform> m_transform;
  ComPtr<ISpatialReference> m_reference;  // of the transform's map
  std::optional<GeodesicDistance> m_geodesic;
  PointPair m_halfCell;  // in native space
  bool m_isGeodetic = true;
  bool m_isSmooth = !IsRealTransform(m_transform);
  bool m_resemblesImage = false;  // in the number and the type of its bands
};

class GSDObject final : public FunctionObject<GSDFunction, IGSDFunction, ILeafRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT ComputeGSD(IMapPoint* point, VARIANT_BOOL geodetic, WKSPoint* out) override {
    if (!point || !out) return E_INVALIDARG;
    *out = {};
    return WhenBound([&](const GSDFunction& bound) {
      WKSPoint place;
      point->get_X(&place.x);
      point->get_Y(&place.y);
      return bound.ComputeGSD({place}, ReferenceOf(point), geodetic != VARIANT_FALSE, {&out->x, 1}, {&out->y, 1});
    });
  }

 protected:
  // A dataset reads and writes the raw blocks of a leaf's image when the bands of the two are alike.
  void* Find(const GUID& wanted) noexcept override {
    if (wanted != ILeafRasterFunction::iid) return FunctionObject::Find(wanted);
    const auto bound = Bound();
    return bound && bound->ResemblesImage() ? nullptr : FunctionObject::Find(wanted);
  }
};

constexpr FunctionClass about{
    .clsid = "CE2D20CC-5D03-4667-A133-E67EE579B9A9"_guid,
    .name = u"GSDFunction",
    .title = u"GSD Function",
    .description = u"Compute GSD.",
    .help = u"Ground that a pixel covers, in metres, along its lower and left edge.",
    .make = MakeFunction<GSDFunction>,
    .documentVersion = 11,
};

const FunctionEntry<about, Args, GSDObject> entry({.clsid = "4B18DBA6-7C5A-46D8-8118-F99AEBB9A6E4"_guid,
                                                   .namesErrorSource = false});

}  // namespace
}  // namespace tovi
