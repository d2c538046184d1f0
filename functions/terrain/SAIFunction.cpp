// The slope aspect index: slope and aspect of a surface in one number, 0xFF00AASS.
#include "functions/terrain/Arctangent.h"
#include "functions/terrain/Elevation.h"
#include "functions/terrain/SlopeScaling.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/toolkit/binding/HeightUnits.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

// Unlike hillshade, this function has no arguments for scaling the slope; ZFactor alone changes
// its steepness.
struct ISAIFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B1B58723-1FE1-4158-8AFE-A77EC8EC8785"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster", .help = helpOfSlopingHeights)
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0, .help = helpOfZFactor)
};

using Args = FunctionArguments<ISAIFunctionArguments>;

// In radians: slopes range over a quarter turn and aspects over a full one.
constexpr double quarterTurn = 1.5707963267948966, fullTurn = 6.283185307179586;
constexpr double metersPerDegree = 111319.49079327357;

// Scales an angle, so that `range` becomes 255.
std::uint32_t ToByte(double angle, double range) {
  // Adding 0.5 before the cut rounds to the nearest number. The end of the range gives 255.5 and
  // so 255, which keeps the result from spilling into the next byte.
  const double value = angle * 255.0 / range + 0.5;
  // Converting NaN to an integer is undefined in C++, so it becomes 0 first.
  return std::isnan(value) ? 0 : static_cast<std::uint32_t>(value);
}

class SAIFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(OpenElevation(binding, Args::DEM, rstBilinear, m_input));
    // Read divides by the cell size, so an input without one is refused here.
    if (!HasCellSize(m_input)) return binding.Refuse(Args::DEM, E_INVALIDARG);
    RETURN_IF_FAILED(ConvertToMapUnit(binding, m_input));
    RETURN_IF_FAILED(
        binding.Describe(m_input, {.values = ResultValues::Codes,  // a mean of packed numbers has no meaning
                                   .cells = ChooseSlopeCells(binding, m_input),
                                   .pixelType = rstU32}));
    // Set afresh on each Bind, so the division below does not add up. For a geographic reference
    // with Earth's radius, 1 becomes 1 / 111319.49, about 0.000009, which suits heights in metres
    // over cells in degrees. A factor of 2 stays 2.
    m_zFactor = Args::ZFactor(binding);
    ComPtr<ISpatialReference> reference;
    binding.info->get_SpatialReference(&reference);
    // Any other factor replaces this conversion of metres to degrees.
    if (m_zFactor == 1 && IsGeographic(reference)) m_zFactor /= metersPerDegree * RadiusRelativeToEarth(reference);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const Grid& grid = request.grid;
    // The rise is a weighted sum over 8 cell widths: ground that climbs 3 per cell of 30 gives 4 ×
    // 6 = 24, and 24 / (8 × 30) = 0.1. Width and height have separate factors, as cells need not
    // be square.
    const double xFactor = m_zFactor / (8 * grid.CellWidth()), yFactor = m_zFactor / (8 * grid.CellHeight());
    return MapNeighbourhoods<SurfaceGradient>(
        m_input, request, out, Store::RoundWrap, [=](const SurfaceGradient& rise) {
          // `dx` is the rise to the east and `dy` to the south, so (-dx, dy) points downhill in
          // east and north. Taking its angle from a quarter turn makes it clockwise from north.
          // Ground that rises to the east gives 90 - 180 = -90, then 270: it faces west.
          const double dx = rise.x * xFactor, dy = rise.y * yFactor;
          double aspect = quarterTurn - Arctangent(dy, -dx);
          if (aspect < 0) aspect += fullTurn;
          // A slope of 30 degrees facing west gives 85 (0x55) and 191 (0xBF), together 0xFF00BF55.
          // A double holds every 32-bit integer exactly, so no bits are lost on the way through
          // the loop's results.
          return static_cast<double>(0xFF000000 | ToByte(aspect, fullTurn) << 8 |
                                     ToByte(Arctangent(std::sqrt(dx * dx + dy * dy)), quarterTurn));
        });
  }

 private:
  Input m_input;
  // Heights to map units, or to degrees after Bind has converted it; Read only reads it.
  double m_zFactor = 1;
};

// No pixel type is given here; Bind states rstU32, which the packed number needs.
constexpr FunctionClass about{
    .clsid = "0BDC2211-71C1-48DA-9CF6-6903730E302D"_guid,
    .name = u"SAIFunction",
    .description = u"Compute Slope Aspect Index (SAI).",
    .help = u"Slope and aspect of a DEM in one number.\nLowest byte: slope × 255 / 90; next byte: aspect × 255 / 360.",
    .inputPropertiesNotPassedOn = imageDescriptions,
    .isListedForUsers = false,
};

// The clsid here is that of the arguments object, not of the function, whose own is in `about`.
const FunctionEntry<about, Args, SAIFunction> entry({.clsid = "314E643B-44A2-43AD-9374-6F4EEADE11E9"_guid,
                                                     .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
