// The slope of a surface, from the elevations around each pixel (Horn's method).
#include "functions/terrain/Arctangent.h"
#include "functions/terrain/Elevation.h"
#include "functions/terrain/SlopeFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/toolkit/binding/HeightUnits.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

using Args = FunctionArguments<ISlopeFunctionArguments, ISlopeScalingArguments>;

// Rounded, but even at 90 degrees the error stays below a millionth of a degree, which is finer
// than an F32 pixel can hold.
constexpr double degreesPerRadian = 57.29578;
// For a body as large as the earth; Factor multiplies it by the relative radius.
constexpr double metersPerDegree = 111000;

// Bind prepares the settings and the heights in the unit of the map, and Read needs both. Read
// multiplies the sums of Horn's method by a factor for each axis, and turns the length of the
// resulting gradient into percent or degrees.
class SlopeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    // Has to be set before Describe, whose unit depends on the slope type.
    m_scaling.emplace(binding, Args::ZFactor(binding));
    RETURN_IF_FAILED(
        OpenElevation(binding, Args::DEM, Args::RemoveEdgeEffect(binding) ? rstCubicSpline : rstBilinear, m_input));
    // Rise and run need the same unit, or their ratio would be no slope.
    RETURN_IF_FAILED(ConvertToMapUnit(binding, m_input));
    binding.DefineKeyProperty(c_name_DataType, c_value_Generic);
    // Depths cause no warning, because their slopes are as steep as those of heights.
    // Without a unit, the values would get that of the vertical reference when files are written.
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity,
                                      .cells = ChooseSlopeCells(binding, m_input, Depths::WithoutWarning),
                                      .pixelType = Remembered(rstF32),
                                      .unit = m_scaling->type == toviSlopePercentRise ? u"%" : u"degree"});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const Grid& grid = request.grid;
    const double xFactor = Factor(grid.CellWidth(), grid), yFactor = Factor(grid.CellHeight(), grid);
    const auto map = [&](auto&& measure) {
      return MapNeighbourhoods<SurfaceGradient>(m_input, request, out, Store::RoundWrap,
                                                [=](const SurfaceGradient& rise) {
                                                  const double p = rise.x * xFactor, q = rise.y * yFactor;
                                                  return measure(std::sqrt(p * p + q * q));
                                                });
    };
    // A plane that rises 1 m per cell of 10 m has a sum of 8 and a factor of 1 / 80, hence a slope
    // of 0.1: 10 percent, or about 5.7 degrees. toviSlopeScaled takes the branch for degrees too.
    return m_scaling->type == toviSlopePercentRise
               ? map([](double slope) { return slope * 100; })
               : map([](double slope) { return Arctangent(slope) * degreesPerRadian; });
  }

 private:
  // Converts degrees to metres only if the ZFactor is 1.
  double Factor(double cellSize, const Grid& grid) const {
    const double z = m_scaling->zFactor;
    if (m_scaling->type == toviSlopeScaled) return m_scaling->ScaledSlopeFactor(cellSize, z);
    const double factor = z / (8 * cellSize);
    // With cells of 0.001 degrees on the earth, the factor 125 becomes about 0.0011, the same as
    // for cells of 111 m. The tolerance accepts a ZFactor that differs from 1 only by rounding.
    return std::fabs(z - 1) < 0.0001 && IsGeographic(grid.reference)
               ? factor / (metersPerDegree * RadiusRelativeToEarth(grid.reference))
               : factor;
  }

  Input m_input;
  std::optional<SlopeScaling> m_scaling;
};

constexpr FunctionClass about{
    .clsid = "BAF9A2DE-8B1A-4DC5-AEAE-138E2A7BCF3D"_guid,
    .name = u"SlopeFunction",
    .description = u"Calculates the rate of change of elevation for each DEM cell.",
    .help = u"Slope of the terrain, from a DEM (elevation), in degrees or percent.",
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, SlopeFunction> entry({.clsid = "C39388B1-0EB2-4B50-97F6-47BEB2C60D86"_guid,
                                                       .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
