// Blends a raster into a background: in gaps and around the raster, pixels fade from the nearest valid ones to the
// background.
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/SharedClasses.h"
#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/binding/GeoreferenceCheck.h"
#include "platform/toolkit/binding/JoinedRasters.h"
#include "platform/toolkit/binding/WholeNumbers.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

struct IBlendFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "BF3A9806-BF1F-4166-95D7-FC7C546BF4C5"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The foreground. Its valid pixels do not change.")
  ARGUMENT(IUnknown*, BackgroundRaster, .alias = u"Raster2", .need = Need::Never,
           .help =
               u"The background: it fills NoData pixels of the foreground and the area around it. Default: NoData "
               u"pixels are filled from their neighbours.")
  ARGUMENT(
      std::int32_t, Radius, .fallback = 5, .low = 0,
      .help =
          u"The distance in pixels over which the foreground fades into the background, in NoData areas and beyond "
          u"its edge. 0: no fading.")
  // An extent without a spatial reference is in that of the raster.
  ARGUMENT(IEnvelope*, Extent, .acceptsCatalogFields = false,
           .help =
               u"The extent of the output. Default: the extent of the foreground, enlarged by Radius if there is a "
               u"background.")
};

using Args = FunctionArguments<IBlendFunctionArguments>;

constexpr double rounding = 0.6;            // a remainder of two fifths of a cell adds another column or row
constexpr std::int32_t mostRadius = 46340;  // its square fits into 32 bits

// Returns the value of a pixel that the foreground lacks, from the foreground pixels around it and the background; NaN
// if there are neither.
double EstimatePixel(const CellsAround<double>& foreground, std::int32_t radius, double background) {
  double values = 0, weights = 0, lowest = HUGE_VAL, highest = -HUGE_VAL;
  // The corners of the square are farther away, but count as if at this distance.
  std::int32_t nearest = radius * radius;
  for (std::int32_t dy = -radius; dy <= radius; ++dy)
    for (std::int32_t dx = -radius; dx <= radius; ++dx) {
      const double value = foreground(dx, dy);
      if (std::isnan(value)) continue;
      const std::int32_t distance = dx * dx + dy * dy;  // squared
      values += value / distance;
      weights += 1.0 / distance;
      lowest = std::min(lowest, value);
      highest = std::max(highest, value);
      nearest = std::min(nearest, distance);
    }
  if (!(weights > 0)) return background;
  // Rounding errors must not move the mean below all of its values, because it is truncated later.
  const double mean = std::clamp(values / weights, lowest, highest);
  if (std::isnan(background)) return mean;
  // The distance to the end of the blended area.
  const double remaining = radius - std::sqrt(static_cast<double>(nearest)) + 1,
               remainingSquared = remaining * remaining;
  const double blended = (background / remainingSquared + mean / nearest) / (1 / remainingSquared + 1.0 / nearest);
  return std::clamp(blended, std::min(background, mean), std::max(background, mean));
}

class BlendFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ConvertToColours(const Binding& binding);
  HRESULT ChooseExtent(const Binding& binding, const Grid& cells);

  Input m_foreground, m_background;
  std::int32_t m_radius = 5;
  // The foreground's opacity band, if it is the only band that the background lacks.
  std::int32_t m_missingOpacity = noBand;
  WKSEnvelope m_unroundedExtent;  // the output's extent consists of whole cells
};

// If one raster is in red, green and blue, and the other has a single band, this band is converted, too: classes to
// their colours, and anything else to grey. If both have a single band with classes, both are converted if their
// colours differ. S_FALSE if the foreground is not changed.
HRESULT BlendFunction::ConvertToColours(const Binding& binding) {
  const std::int32_t foregroundBands = WithoutOpacity(*m_foreground.raster)->BandCount();
  const std::int32_t backgroundBands = WithoutOpacity(*m_background.raster)->BandCount();
  SharedClasses classes;
  for (const Input* input : {&m_foreground, &m_background}) classes.Add(*input->raster);
  const bool areColours = std::max(foregroundBands, backgroundBands) == 3 || classes.DifferInColours();
  for (Input* input : {&m_foreground, &m_background}) {
    ComPtr<Raster> raster = input->raster;
    if (!areColours || (input == &m_foreground ? foregroundBands : backgroundBands) != 1) continue;
    const HRESULT converted = ShowInColours(raster);
    RETURN_IF_FAILED(converted);
    std::vector<std::int32_t> grey(3);  // three times band 0
    if (const std::int32_t opacity = FindOpacity(*raster); opacity != noBand) grey.push_back(opacity);
    if (converted == S_FALSE) raster = raster->WithBands(grey);
    RETURN_IF_FAILED(binding.Open(input->argument, Variant(static_cast<IRaster*>(raster)), *input));
  }
  if (!areColours) WarnOfFewerBands(binding, backgroundBands, foregroundBands, u"Repeat a band with ExtractBand.");
  return areColours && foregroundBands == 1 ? S_OK : S_FALSE;
}

HRESULT BlendFunction::ChooseExtent(const Binding& binding, const Grid& cells) {
  if (const auto requestedExtent = Args::Extent(binding)) {
    m_unroundedExtent = CoordsOf(requestedExtent);
    if (NeedProjecting(ReferenceOf(requestedExtent), cells.reference))
      return Project(m_unroundedExtent, ReferenceOf(requestedExtent), cells.reference);
    return S_OK;
  }
  m_unroundedExtent = cells.extent;
  if (!m_background.raster) return S_OK;
  const double x = m_radius * cells.CellWidth(), y = m_radius * cells.CellHeight();
  m_unroundedExtent = {m_unroundedExtent.xmin - x, m_unroundedExtent.ymin - y, m_unroundedExtent.xmax + x,
                       m_unroundedExtent.ymax + y};
  return S_OK;
}

HRESULT BlendFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_foreground));
  RETURN_IF_FAILED(binding.Open(Args::BackgroundRaster, m_background, {.isOptional = true}));
  const HRESULT converted = m_background.raster ? ConvertToColours(binding) : S_FALSE;
  RETURN_IF_FAILED(converted);
  RETURN_IF_FAILED(binding.ShareSlices({&m_foreground, &m_background}));
  CopyMissingReference(m_background.raster, m_foreground.raster);
  const Grid cells = m_foreground.raster->view.grid;
  m_radius = Args::Radius(binding);
  if (m_radius < 0 || m_radius > mostRadius) return binding.Refuse(Args::Radius, E_INVALIDARG);

  Grid grid;
  RETURN_IF_FAILED(binding.Check(Args::Extent, ChooseExtent(binding, cells)));
  if (!(m_unroundedExtent.Width() > 0 && m_unroundedExtent.Height() > 0))
    return binding.Refuse(Args::Extent, E_INVALIDARG);
  if (Failed(CutIntoCells(m_unroundedExtent, {cells.CellWidth(), cells.CellHeight()}, cells.reference, rounding, grid)))
    return binding.Refuse(Args::Extent, E_CELL_SIZE, tooManyCells);
  RETURN_IF_FAILED(SharePacking(binding, {&m_foreground, &m_background}));
  const std::int32_t opacity = FindOpacity(*m_foreground.raster);
  if (m_background.raster && m_background.BandCount() == opacity) m_missingOpacity = opacity;
  const RasterView& foreground = m_foreground.raster->view;
  const bool areMeasured = !foreground.HoldsSomeCodes();
  RETURN_IF_FAILED(
      binding.Describe(m_foreground, {.values = areMeasured ? ResultValues::SameQuantity : ResultValues::SomeFromInput,
                                      .pixelType = foreground.pixelType < rstU8 ? OutputType(rstU8) : OutputType(),
                                      .grid = grid}));
  binding.KeepCommonFacts({&m_foreground, &m_background});
  if (!m_background.raster) return S_OK;
  if (converted == S_OK)
    for (std::int32_t band = 0; const char16_t* colour : {c_band_Red, c_band_Green, c_band_Blue})
      binding.State(band++, &BandFacts::colour, colour);
  const rstPixelType foregroundType = std::max(m_foreground.PixelType(), rstU8),
                     backgroundType = m_background.PixelType();
  if (!Holds(foregroundType, backgroundType) &&
      !binding.RequestWiderType(CommonPixelType(foregroundType, backgroundType), TypeLimitation::Range))
    WarnOfClippedResults(binding, QueryMinMax(backgroundType));
  m_background.raster->view.pixelType = binding.PixelType();
  return S_OK;
}

HRESULT BlendFunction::Read(const Request& request, PixelBlock& out) const {
  const rstPixelType type = m_foreground.PixelType();
  if (out.Bands() != m_foreground.BandCount()) return S_FALSE;
  if (type == rstS8 || !IsReal(type) || out.Type() < rstU8 || out.Type() == rstS8 || !IsReal(out.Type()))
    return E_NOTIMPL;
  // The radius is in pixels of the foreground. A larger pixel of the reader covers several of them.
  const double coveredPixels = request.grid.CellWidth() / m_foreground.raster->view.grid.CellWidth();
  const auto radius = static_cast<std::int32_t>(std::round(m_radius / std::max(coveredPixels, 1.0)));
  if (std::max(out.Width(), out.Height()) > std::numeric_limits<std::int32_t>::max() - 2 * radius) return E_INVALIDARG;
  ComPtr<PixelBlock> background;
  if (m_background.raster)
    RETURN_IF_FAILED(m_background.ReadNewBlock(request, out, out.Bands(), m_background.PixelType(), background));

  // A reader with another grid may request pixels outside the extent.
  const double firstColumn = std::floor((m_unroundedExtent.xmin - request.X(0)) / request.grid.CellWidth());
  const double lastColumn = std::ceil((m_unroundedExtent.xmax - request.X(0)) / request.grid.CellWidth());
  const double firstRow = std::floor((request.Y(0) - m_unroundedExtent.ymax) / request.grid.CellHeight());
  const double lastRow = std::ceil((request.Y(0) - m_unroundedExtent.ymin) / request.grid.CellHeight());
  const double opaque = IsInteger(type) ? QueryMinMax(type).high : 1;
  const auto backgroundAt = [&](At at) {
    const std::int64_t pixel = std::int64_t{at.row} * out.Width() + at.column;
    const bool isMissingOpacity = at.band == m_missingOpacity;  // opaque where the background's first band is valid
    double value = std::nan("");
    if (background) LoadPixelsOrNaN(*background, isMissingOpacity ? 0 : at.band, pixel, /*count=*/1, &value);
    return isMissingOpacity && !std::isnan(value) ? opaque : value;
  };
  // Determined for each band, because classes cannot be averaged.
  std::vector<bool> canBeAveraged;
  for (const BandOf& band : m_foreground.raster->view.bands)
    canBeAveraged.push_back(!m_foreground.raster->view.HoldsCodes(band));
  for (std::size_t band = 0; m_background.raster && band < canBeAveraged.size(); ++band)
    if (const std::vector<BandOf>& backgroundBands = m_background.raster->view.bands; band < backgroundBands.size())
      canBeAveraged[band] = canBeAveraged[band] && !m_background.raster->view.HoldsCodes(backgroundBands[band]);
  const auto blend = [&](const CellsAround<double>& foreground, At at) {
    if (at.column < firstColumn || at.column > lastColumn || at.row < firstRow || at.row > lastRow)
      return ValidIf(false, 0.0);
    double value = foreground(0, 0);
    if (std::isnan(value))
      value = canBeAveraged[static_cast<std::size_t>(at.band)] ? EstimatePixel(foreground, radius, backgroundAt(at))
                                                               : backgroundAt(at);
    return ValidIf(!std::isnan(value), value);
  };
  return MapWindows(InvalidAsNaN(m_foreground), request, out, radius, Store::TruncateClamp, blend);
}

constexpr FunctionClass about{
    .clsid = "981E9E6F-DDEA-417E-B118-AE7ED3C131AE"_guid,
    .name = u"BlendFunction",
    .description = u"Blend a foreground raster into a background raster.",
    .help = u"Blends an image into another one with soft edges, or fills NoData.",
    .firstDocumentVersion = 8,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, BlendFunction> entry({.clsid = "ED699D43-7C67-4053-BC45-7FA1D8E52EEB"_guid,
                                                       .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
