// Contour lines, filled contours, or the smoothed surface from which both are drawn.
#include "functions/terrain/ContourFunctionArguments.h"
#include "functions/terrain/ContourTracing.h"
#include "functions/terrain/Elevation.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/rasters/Tally.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/inputs/InputSample.h"
#include "platform/toolkit/kernels/GaussianFilter.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IContourFunctionArguments, ISlopeScalingArguments>;

class ContourFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT Smooth(const Input& input, const Request& request, PixelBlock& surface, std::int32_t border) const;
  HRESULT FindRange(const Input& slice, PixelRange& out) const;

  Input m_input;
  toviContourType m_type = toviContourLines;
  std::int32_t m_contourCount = 0;
  ContourLevels m_levels;
  double m_zFactor = 1;
  std::vector<double> m_gaussianWeights;
  LazyBySlice<PixelRange> m_ranges;  // of the smoothed heights
};

HRESULT ContourFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(
      OpenElevation(binding, Args::DEM, Args::RemoveEdgeEffect(binding) ? rstCubicSpline : rstBilinear, m_input));
  if (!IsReal(m_input.PixelType())) return binding.Refuse(Args::DEM, E_PIXEL_TYPE);

  m_zFactor = Args::ZFactor(binding);
  m_type = Args::ContourType(binding);
  m_contourCount = Args::NumberOfContours(binding);
  m_levels = {Args::ZBase(binding), Args::ContourInterval(binding), Args::NthContourLineInBold(binding)};
  const double sigma = Args::SigmaGaussian(binding);
  constexpr double maximumSigma = 400;  // a thousand more pixels on each side of every block
  if (!(sigma >= 0 && sigma <= maximumSigma)) return binding.Refuse(Args::SigmaGaussian, E_INVALIDARG);
  m_gaussianWeights = GaussianWeights(sigma, static_cast<std::int32_t>(gaussianReach * sigma + 0.5));

  rstPixelType type = rstUnknown;
  switch (m_type) {
    case toviContourLines: type = rstU8; break;
    case toviContourFill: type = rstU16; break;
    case toviContourSmoothSurface: type = rstF32; break;
    default: return binding.Refuse(Args::ContourType, E_NOTIMPL);
  }
  const bool isSurface = m_type == toviContourSmoothSurface;  // lines and zones are drawn at the reader's resolution
  // Lines are 1, and bold ones 2. The range is reversed, so that pictures show dark lines, as on a map.
  if (m_type == toviContourLines) binding.DeclareBlackToWhite({m_levels.nthInBold > 0 ? 2.0 : 1.0, 0});
  // Smoothed heights keep the unit of the DEM.
  if (isSurface && m_zFactor == 1) binding.KeepCommonUnit(UnitOf::Choices, {&m_input});
  return binding.Describe(m_input, {.values = ResultValues::NewQuantity,
                                    .cells = isSurface ? Cells::OfZoomedOutReader : Cells::OfReaderOnAnyMap,
                                    .pixelType = Always(type)});
}

// Returns low > high if no pixel is valid.
PixelRange RangeOf(const PixelBlock& surface) {
  Tally heights;
  heights.Add(surface, /*band=*/0, surface.Mask(0));
  return heights.Range();
}

// Smooths the heights of the requested block. `surface` is larger than the block by `border` pixels on each side.
HRESULT ContourFunction::Smooth(const Input& input, const Request& request, PixelBlock& surface,
                                std::int32_t border) const {
  const auto reach = static_cast<std::int32_t>(m_gaussianWeights.size() / 2);
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(input.ReadNewBlock(request.WithBorder(border, border), surface, /*bands=*/1,
                                      input.TypeWithFractions(request), in, reach));
  SmoothBand({*in, 0}, /*across=*/m_gaussianWeights, /*down=*/m_gaussianWeights, m_zFactor, surface, /*band=*/0,
             Store::RoundClamp);
  return S_OK;
}

// Finds the range of heights in the whole slice, because levels chosen for each block would not match at its edges. The
// range of a large raster comes from its statistics or a sample.
HRESULT ContourFunction::FindRange(const Input& slice, PixelRange& out) const {
  const Grid& grid = slice.raster->view.grid;
  if (SamplesAllPixels(*slice.raster)) {
    const auto surface = PixelBlock::Create(grid.columns, grid.rows, /*bands=*/1, rstF64);
    RETURN_IF_FAILED(Smooth(slice, {/*column=*/0, /*row=*/0, slice.raster, grid}, *surface, /*border=*/0));
    out = RangeOf(*surface);
    return S_OK;
  }
  BandStatistics heights;
  const bool counted = GetCountedStatistics(*slice.raster, /*band=*/0, heights);  // may include undeclared NoData
  if (!counted || heights.minimum <= -noDataMagnitude || heights.maximum >= noDataMagnitude) {
    std::vector<BandSummary> sampled;
    RETURN_IF_FAILED(SummarizeSample(slice, /*tails=*/{}, sampled));
    heights = sampled[0].statistics;
  }
  const auto [low, high] = std::minmax({heights.minimum * m_zFactor, heights.maximum * m_zFactor});
  out = {low, high};
  return S_OK;
}

// Returns whether the block shows all of a small slice. Then the block's surface gives the range, and the slice is not
// smoothed again.
bool ShowsWholeSlice(const Request& request, const PixelBlock& block, const Input& slice) {
  const Grid& grid = slice.raster->view.grid;
  return SamplesAllPixels(*slice.raster) && request.column == 0 && request.row == 0 && block.Width() == grid.columns &&
         block.Height() == grid.rows && request.grid.HasCellsOf(grid) &&
         !NeedProjecting(request.grid.reference, grid.reference);
}

HRESULT ContourFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Bands() != 1) {
    out.Clear();
    return S_FALSE;
  }
  if (m_type == toviContourSmoothSurface) return Smooth(m_input, request, out, /*border=*/0);

  const auto surface = PixelBlock::Create(out.Width() + 2, out.Height() + 2, /*bands=*/1, rstF64);
  RETURN_IF_FAILED(Smooth(m_input, request, *surface, /*border=*/1));
  PixelRange range = RangeOf(*surface);
  if (m_contourCount > 0 || m_type == toviContourFill) {
    const Input slice = m_input.SliceOf(request);
    std::shared_ptr<const PixelRange> whole;
    RETURN_IF_FAILED(m_ranges.Get({slice.raster}, whole, [&](PixelRange& computed) -> HRESULT {
      if (!ShowsWholeSlice(request, out, slice)) return FindRange(slice, computed);
      computed = range;
      return S_OK;
    }));
    if (whole->low < whole->high) range = *whole;
  }
  if (range.low >= range.high) {  // a plain has no contours
    out.Clear();
    return S_FALSE;
  }
  ContourLevels levels = m_levels;
  if (m_contourCount > 0) levels.interval = ContourLevels::ChooseInterval(range, m_contourCount);
  if (!levels.CanDivide(range)) return ChainError(E_FAIL, {}, Args::ContourInterval);
  if (m_type == toviContourLines) DrawContourLines(*surface, levels, out);
  else FillContours(*surface, levels, range.low, out);
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "20B56B73-8EA8-4288-8BA7-4C997059705C"_guid,
    .name = u"ContourFunction",
    .description = u"Computes contour lines on elevation raster.",
    .help = u"Contour lines or elevation zones of a DEM, as pixels.",
    .firstDocumentVersion = 9,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .inputPropertiesNotPassedOn = bandDescriptions,
    .isListedForUsers = false,
};

using ContourObject = FunctionObject<ContourFunction>;
const FunctionEntry<about, Args, ContourObject> entry({.clsid = "67C912EA-21D4-4E23-8F78-6F35A7A81E7B"_guid,
                                                       .supportsErrorInfo = false},
                                                      {Args::PSPower, Args::PSZFactor,
                                                       Args::SlopeType});  // left out, because contours have no slope

}  // namespace
}  // namespace tovi
