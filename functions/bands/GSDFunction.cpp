// Computes the ground sample distance: the size of each pixel on the ground, along its row (dx) and its column (dy).
#include "functions/bands/GSDFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Geodesic.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

class Args final : public FunctionArguments<IGSDFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;
  HRESULT put_Geodetic(VARIANT_BOOL value) override {  // here, 1 is false, and only VARIANT_TRUE is true
    return FunctionArguments::put_Geodetic(ToVariantBool(value == VARIANT_TRUE));
  }
};

using Points = std::vector<WKSPoint>;

// Positions at which lengths are measured, within a part of a row: 0 is its first pixel, and 1 the last one. The first
// six are Chebyshev extrema, through which a polynomial is interpolated. The last two test the polynomial.
constexpr double positions[] = {0, 0.0955, 0.3455, 0.6545, 0.9045, 1, 0.5, 0.04};
constexpr std::size_t nodes = 6;

// Replaces the measured lengths by those of the pixels `first` to `end` of `width`, with Newton's divided differences.
// False if the polynomial does not fit a tested length, for instance at the edge of a map.
bool Interpolate(std::vector<double>& lengths, std::int64_t width, std::int64_t first, std::int64_t end) {
  constexpr double largestError = 1e-8;  // relative to the length; rounding to single precision is a larger error
  std::array<double, nodes> coefficients;
  std::copy_n(lengths.begin(), nodes, coefficients.begin());
  for (std::size_t order = 1; order < nodes; ++order)
    for (std::size_t i = nodes - 1; i >= order; --i)
      coefficients[i] = (coefficients[i] - coefficients[i - 1]) / (positions[i] - positions[i - order]);
  const auto lengthAt = [&coefficients](double position) {
    double length = coefficients.back();
    for (std::size_t i = nodes - 1; i-- > 0;) length = length * (position - positions[i]) + coefficients[i];
    return length;
  };
  for (std::size_t i = nodes; i < std::size(positions); ++i)
    if (!(std::fabs(lengthAt(positions[i]) - lengths[i]) <= largestError * lengths[i])) return false;
  lengths.clear();
  for (; first < end; ++first) lengths.push_back(lengthAt(static_cast<double>(first) / static_cast<double>(width - 1)));
  return true;
}

// Copies the given settings into the sensor model. The elevation raster and CorrectGeoid are always replaced.
HRESULT PutTerrain(const Binding& binding, const Grid& image, IElevationSettings& terrain) {
  ComPtr<Raster> elevation;
  if (const Variant value = Args::DEM(binding); !IsEmpty(value) && (value.vt != VT_UNKNOWN || value.punkVal)) {
    if (Failed(OpenRaster(value, elevation))) return binding.Refuse(Args::DEM, E_DEM);
    if (!elevation->view.Dataset()) return binding.Refuse(Args::DEM, E_INVALIDARG);
  }
  const bool isAboveSea = AreHeightsAboveSea(binding, Args::CorrectGeoid, elevation.Get(), image);
  RETURN_IF_FAILED(binding.Check(Args::CorrectGeoid, terrain.put_CorrectGeoid(ToVariantBool(isAboveSea))));
  RETURN_IF_FAILED(ConvertToMetres(binding, Args::DEM, elevation));
  RETURN_IF_FAILED(terrain.put_ElevationRaster(elevation));
  if (const auto factor = Args::ZFactor.IfGiven(binding)) RETURN_IF_FAILED(terrain.put_ZFactor(*factor));
  if (const auto offset = Args::ZOffset.IfGiven(binding)) RETURN_IF_FAILED(terrain.put_ZOffset(*offset));
  const double constant = Args::ConstantZ(binding);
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
    m_lengthsChangeSmoothly = !MovesPixels(m_transform);
    m_grid = view.grid;
    m_geodesic.emplace(m_reference);
    m_isGeodetic = Args::Geodetic(binding);

    m_hasLayoutOfImage = image.BandCount() == 2 && image.PixelType() == rstF64;
    binding.NameBands({u"dx", u"dy"});
    return binding.Describe(image, {.values = ResultValues::NewQuantity,
                                    .cells = Cells::OfReaderOnAnyMap,
                                    .pixelType = Always(rstF64),
                                    .bands = 2});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != 2) return E_INVALIDARG;
    if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
    out.SetAllValid();
    const Request imageRequest = OnImageGrid(request);
    // A row is processed in parts of this many pixels, which start at the grid's first column.
    constexpr std::int64_t partWidth = 4096;
    const std::int64_t start =
        static_cast<std::int64_t>(std::floor(static_cast<double>(imageRequest.column) / partWidth)) * partWidth;
    return ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) {
      for (std::int32_t row = firstRow; row < endRow; ++row) {
        if (IsCancelled()) return E_CANCELLED;
        for (std::int64_t first = start; first < imageRequest.column + out.Width(); first += partWidth)
          ReadRow(imageRequest, row, first, partWidth, out);
      }
      return S_OK;
    });
  }

  bool HasLayoutOfImage() const { return m_hasLayoutOfImage; }

  // Computes the two lengths of the pixel around each point; NaN if they are undefined. The points are in `reference`.
  HRESULT ComputeGSD(Points centres, ISpatialReference* reference, bool isGeodetic, std::span<double> dx,
                     std::span<double> dy) const {
    RETURN_IF_FAILED(Project(centres, reference, m_reference));
    RETURN_IF_FAILED(Transform(toviMapToNative, centres));
    // The pixel's lower left corner, and the next corners along its row and its column.
    Points corner, alongRow, alongColumn;
    for (const auto& [x, y] : centres) {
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
  // Assigns the terrain to a copy of the transform, which other rasters share, and updates the image's extent.
  static HRESULT PlaceOnTerrain(const Binding& binding, const Grid& native, RasterView& view) {
    ComPtr<IGeodataXform> copy;
    RETURN_IF_FAILED(CopyTransform(view.transform, copy));
    RETURN_IF_FAILED(PutTerrain(binding, view.grid, *ElevationSettingsOf(copy)));
    view.transform = copy;
    WKSEnvelope extent = native.extent;
    if (Failed(TransformExtent(*copy, toviNativeToMap, extent)) ||
        Failed(Project(extent, MapReferenceOf(copy), view.grid.reference)))
      return binding.Refuse(Args::Raster, E_FAIL, u"The image cannot be located on this terrain.");
    view.grid.extent = extent;
    return S_OK;
  }

  // Sensor models take the heights from the terrain that PutTerrain has set.
  HRESULT Transform(toviTransformDirection direction, Points& points) const {
    return m_transform->TransformPoints(direction, static_cast<std::int32_t>(points.size()), points.data());
  }

  // Computes the lengths for all pixels of the block's row that belong to one part of the grid's row. Pixels that
  // cannot be measured are NoData. On a map, lengths change smoothly, so only a few are measured, and the others are
  // interpolated; if that fails, each half is tried. The measured positions are the same for every block.
  void ReadRow(const Request& request, std::int32_t row, std::int64_t firstOfPart, std::int64_t width,
               PixelBlock& out) const {
    const std::int64_t start = std::max<std::int64_t>(request.column - firstOfPart, 0),
                       end = std::min(request.column + out.Width() - firstOfPart, width);
    if (start >= end) return;
    constexpr std::int64_t fewestToInterpolate = 4 * std::int64_t{std::size(positions)};
    const bool measuresAll = !m_lengthsChangeSmoothly || width < fewestToInterpolate;
    const Request wholeRow{0, request.row, request.reader, request.grid};
    Points centres;
    const auto add = [&](double position) {
      centres.push_back({wholeRow.X(static_cast<double>(firstOfPart) + position + 0.5), wholeRow.Y(row + 0.5)});
    };
    for (std::int64_t i = start; measuresAll && i < end; ++i) add(static_cast<double>(i));
    for (const double position : positions)
      if (!measuresAll) add(position * static_cast<double>(width - 1));
    std::vector<double> dx(centres.size()), dy(centres.size());
    const bool isMeasured = Succeeded(ComputeGSD(std::move(centres), request.grid.reference, m_isGeodetic, dx, dy));
    if (!measuresAll && !(isMeasured && Interpolate(dx, width, start, end) && Interpolate(dy, width, start, end))) {
      ReadRow(request, row, firstOfPart, width / 2, out);
      return ReadRow(request, row, firstOfPart + width / 2, width - width / 2, out);
    }
    const std::int64_t first = std::int64_t{row} * out.Width() + firstOfPart + start - request.column;
    for (std::size_t i = 0; i < dx.size(); ++i) {
      if (isMeasured && !std::isnan(dx[i]) && !std::isnan(dy[i])) continue;
      for (const std::int32_t band : {0, 1}) out.Mask(band).SetInvalid(first + static_cast<std::int64_t>(i));
    }
    StorePixels(dx.data(), out, /*band=*/0, first, std::ssize(dx), Store::RoundClamp);
    StorePixels(dy.data(), out, /*band=*/1, first, std::ssize(dy), Store::RoundClamp);
  }

  // The grid of a window has the image's cells, but rounded coordinates, which would change the results slightly.
  Request OnImageGrid(const Request& request) const {
    if (!HaveCommonCells(request.grid, m_grid)) return request;
    const WKSEnvelope &window = request.grid.extent, &whole = m_grid.extent;
    return {request.column + std::llround((window.xmin - whole.xmin) / m_grid.CellWidth()),
            request.row + std::llround((whole.ymax - window.ymax) / m_grid.CellHeight()), request.reader, m_grid};
  }

  Grid m_grid;
  ComPtr<IGeodataXform> m_transform;
  ComPtr<ISpatialReference> m_reference;  // of the transform's map coordinates
  std::optional<GeodesicDistance> m_geodesic;
  NumberPair m_halfCell;  // in native space
  bool m_isGeodetic = true;
  bool m_lengthsChangeSmoothly = false;  // because the position of a pixel only depends on the map projection
  bool m_hasLayoutOfImage = false;       // whether the output has the image's number of bands and pixel type
};

class GSDObject final : public FunctionObject<GSDFunction, IGSDFunction, ILeafRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT ComputeGSD(IMapPoint* point, VARIANT_BOOL geodetic, WKSPoint* out) override {
    if (!point || !out) return E_INVALIDARG;
    *out = {};
    return WhenBound([&](const GSDFunction& bound) {
      WKSPoint position;
      point->get_X(&position.x);
      point->get_Y(&position.y);
      return bound.ComputeGSD({position}, ReferenceOf(point), geodetic != VARIANT_FALSE, {&out->x, 1}, {&out->y, 1});
    });
  }

 protected:
  // Hides ILeafRasterFunction if datasets could read and write the image's raw blocks instead of the output.
  void* Find(const GUID& requested) noexcept override {
    if (requested != ILeafRasterFunction::iid) return FunctionObject::Find(requested);
    const auto bound = Bound();
    return bound && bound->HasLayoutOfImage() ? nullptr : FunctionObject::Find(requested);
  }
};

constexpr FunctionClass about{
    .clsid = "CE2D20CC-5D03-4667-A133-E67EE579B9A9"_guid,
    .name = u"GSDFunction",
    .description = u"Compute GSD.",
    .help = u"Ground sample distance (GSD): width and height of a pixel in metres.",
    .acceptsRasterAsArguments = true,
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, GSDObject> entry({.clsid = "4B18DBA6-7C5A-46D8-8118-F99AEBB9A6E4"_guid,
                                                   .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
