// Contour lines, filled contours, or the smoothed surface from which both are drawn.
#include <limits>

#include "functions/terrain/ContourFunctionArguments.h"
#include "functions/terrain/ContourTracing.h"
#include "functions/terrain/Elevation.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/kernels/GaussianFilter.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IContourFunctionArguments, ISlopeScalingArguments>;

class ContourFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  Input m_input;
  toviContourType m_type = toviContourLines;
  std::int32_t m_count = 0;
  ContourLevels m_levels;
  double m_zFactor = 1;
  std::vector<double> m_weights;  // of the smoothing
};

HRESULT ContourFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  RETURN_IF_FAILED(OpenElevation(binding, Args::DEM(arguments), u"Raster",
                                 Args::RemoveEdgeEffect(arguments) ? rstCubicSpline : rstBilinear, m_input));
  if (!IsReal(m_input.PixelType())) return binding.Refuse(u"Raster", E_PIXEL_TYPE);

  m_zFactor = Args::ZFactor(arguments);
  m_type = Args::ContourType(arguments);
  m_count = Args::NumberOfContours(arguments);
  m_levels = {Args::ZBase(arguments), Args::ContourInterval(arguments), Args::NthContourLineInBold(arguments)};
  const double sigma = Args::SigmaGaussian(arguments);
  constexpr double largestSigma = 400;  // a thousand more pixels on each side of every block
  if (!(sigma >= 0 && sigma <= largestSigma)) return binding.Refuse(Args::SigmaGaussian, E_INVALIDARG);
  m_weights = GaussianWeights(sigma, static_cast<std::int32_t>(gaussianReach * sigma + 0.5));

  rstPixelType type = rstUnknown;
  switch (m_type) {
    case toviContourLines: type = rstU8; break;
    case toviContourFill: type = rstU16; break;
    case toviContourSmoothSurface: type = rstF32; break;
    default: return binding.Refuse(Args::ContourType, E_NOTIMPL);
  }
  return binding.Describe(
      m_input,
      {.pixelType = Forced(type), .newValues = true, .computesOnAnyGrid = true, .readOptions = ReadGrid | ReadSlices});
}

// Of the surface under the block, without the pixels around it; low > high when none is valid.
PixelRange RangeOf(const PixelBlock& surface) {
  PixelRange range{std::numeric_limits<double>::infinity(), -std::numeric_limits<double>::infinity()};
  const BitMask mask = surface.Mask(0);
  for (std::int32_t row = 1; row < surface.Height() - 1; ++row)
    for (std::int64_t i = std::int64_t{row} * surface.Width() + 1, end = i + surface.Width() - 2; i < end; ++i) {
      if (!mask.IsValid(i)) continue;
      const double height = surface.Pixels<double>(0)[i];
      if (height < range.low) range.low = height;
      if (height > range.high) range.high = height;
    }
  return range;
}

HRESULT ContourFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Bands() != 1) {
    out.Clear();
    return S_FALSE;
  }
  const auto smooth = [&](PixelBlock& surface, std::int32_t border) -> HRESULT {
    ComPtr<PixelBlock> in;
    border += static_cast<std::int32_t>(m_weights.size() / 2);
    RETURN_IF_FAILED(m_input.Read(request, out, 1, m_input.PixelType(), in, border));
    SmoothBand({*in, 0}, m_weights, m_weights, m_zFactor, surface, 0, Store::RoundClamp);
    return S_OK;
  };
  if (m_type == toviContourSmoothSurface) return smooth(out, 0);

  const auto surface = PixelBlock::Create(out.Width() + 2, out.Height() + 2, 1, rstF64);
  RETURN_IF_FAILED(smooth(*surface, 1));
  const PixelRange range = RangeOf(*surface);
  const bool slopes = range.low < range.high;
  ContourLevels levels = m_levels;
  if (m_count > 0 && slopes) levels.interval = ContourLevels::ChooseInterval(range, m_count);
  if (slopes && !levels.CanDivide(range)) return ChainError(E_FAIL, {}, Args::ContourInterval);
  // A plain shows no levels of its own, but it may lie beside a slope.
  if (m_type == toviContourLines && (slopes || m_count <= 0)) {
    DrawContourLines(*surface, levels, out);
    return S_OK;
  }
  if (!slopes) {
    out.Clear();
    return S_FALSE;
  }
  FillContours(*surface, levels, range, out);
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "20B56B73-8EA8-4288-8BA7-4C997059705C"_guid,
    .name = u"ContourFunction",
    .title = u"Contour Function",
    .description = u"Computes contour lines on elevation raster.",
    .make = MakeFunction<ContourFunction>,
    .arguments = IContourFunctionArguments::iid,
    .documentVersion = 9,
    .streamVersions = {{.fromDocument = 4}},
    .withheld = bandDescriptions,
};

const ObjectMapEntry entry(FunctionRow<about>);
// Contours have no slope.
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>(
    {.clsid = "67C912EA-21D4-4E23-8F78-6F35A7A81E7B"_guid, .namesErrorSource = false, .documentVersion = 9},
    {Args::PSPower, Args::PSZFactor, Args::SlopeType}));

}  // namespace
}  // namespace tovi
