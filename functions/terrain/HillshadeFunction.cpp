// Hillshade: 255 if the ground faces the light, 0 if it is turned away from it.
#include "functions/terrain/Elevation.h"
#include "functions/terrain/HillshadeFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/toolkit/binding/HeightUnits.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

using Args =
    FunctionArguments<IHillshadeFunctionArguments, IMultidirectionalHillshadeArguments, ISlopeScalingArguments>;

constexpr double metersPerDegree = 111000;

// The unit vector towards a light, and the light's share of the brightness. `south` is positive for a light in the
// north, because ground that rises to the south faces it.
struct Light {
  double south, east, up, weight;

  Light(double azimuth, double altitude, double share) : weight(share) {
    constexpr double pi = 3.141592653589793;
    const double zenith = (90.0 - altitude) * pi / 180.0, angle = (360.0 - azimuth + 90.0) * pi / 180.0;
    south = std::sin(angle) * std::sin(zenith);
    east = std::cos(angle) * std::sin(zenith);
    up = std::cos(zenith);
  }
};

class HillshadeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    m_scaling.emplace(binding, Args::ZFactor(binding));
    RETURN_IF_FAILED(
        OpenElevation(binding, Args::DEM, Args::RemoveEdgeEffect(binding) ? rstCubicSpline : rstBilinear, m_input));
    RETURN_IF_FAILED(ConvertToMapUnit(binding, m_input));
    m_azimuth = Args::Azimuth(binding);
    m_altitude = Args::Altitude(binding);
    m_type = Args::HillshadeType(binding);
    if (m_type == toviHillshadeReserved) return binding.Refuse(Args::HillshadeType, E_NOTIMPL);
    return binding.Describe(
        m_input,
        {.values = ResultValues::NewQuantity, .cells = ChooseSlopeCells(binding, m_input), .pixelType = rstU8});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    switch (m_type) {
      case toviHillshadeTraditional: return Shade(request, out, std::array{Light(m_azimuth, m_altitude, 1)});
      case toviHillshadeMultidirectional:
        return Shade(request, out,  // azimuth, altitude and share of each light
                     std::array{Light(315, 60, 3 / 18.0), Light(270, 60, 5 / 18.0), Light(225, 60, 3 / 18.0),
                                Light(360, 60, 2 / 18.0), Light(180, 60, 1 / 18.0), Light(0, 90, 4 / 18.0)});
      default: return Shade(request, out, std::array<Light, 0>());  // unknown types have no light
    }
  }

 private:
  template <std::size_t count>
  HRESULT Shade(const Request& request, PixelBlock& out, const std::array<Light, count>& lights) const {
    const Grid& grid = request.grid;
    ISpatialReference* reference = m_input.raster->view.grid.reference;
    double cellWidth = grid.CellWidth(), cellHeight = grid.CellHeight();
    ProjectCellSize(grid.reference, reference, cellWidth, cellHeight);
    const double degree = IsGeographic(reference) ? metersPerDegree * RadiusRelativeToEarth(reference) : 0;
    const double xFactor = Factor(cellWidth, degree), yFactor = Factor(cellHeight, degree);
    const HRESULT result =
        MapNeighbourhoods<SurfaceGradient>(m_input, request, out, Store::RoundWrap, [=](const SurfaceGradient& rise) {
          const double p = rise.x * xFactor, q = rise.y * yFactor, length = std::sqrt(p * p + 1.0 + q * q);
          double sum = 0;
          for (const Light& light : lights) {
            const double shade = (q * light.south - p * light.east + light.up) * 255.0 / length;
            sum += (shade < 0 ? 0 : shade) * light.weight;
          }
          return sum;
        });
    // S_OK also for blocks without elevations. With several bands, S_FALSE means that the block is unchanged.
    return result == S_FALSE && out.Bands() == 1 ? S_OK : result;
  }

  // Returns the factor that converts Horn's sum over 8 cells to a slope. Heights are doubled for several lights,
  // because these flatten the relief. `degree` is the length of a degree in metres, or 0 if the cells are not in
  // degrees.
  double Factor(double cellSize, double degree) const {
    const double z = m_type == toviHillshadeMultidirectional ? 2 * m_scaling->zFactor : m_scaling->zFactor;
    if (m_scaling->type == toviSlopeScaled)
      return m_scaling->ScaledSlopeFactor(degree > 0 ? cellSize * degree : cellSize, z);
    const double factor = z / (cellSize * 8.0);
    // With a single light, a ZFactor other than 1 is taken to convert heights to degrees already.
    const bool inMeters = std::fabs(z - 1) < 0.0001 || m_type != toviHillshadeTraditional;
    return degree > 0 && inMeters ? factor / degree : factor;
  }

  Input m_input;
  std::optional<SlopeScaling> m_scaling;
  double m_azimuth = 0, m_altitude = 0;
  toviHillshadeType m_type = toviHillshadeTraditional;
};

constexpr FunctionClass about{
    .clsid = "77B291D1-4581-4B4F-A802-791DE874BC89"_guid,
    .name = u"HillshadeFunction",
    .description =
        u"Generates a grayscale model of a terrain with the sun's relative position taken into account for "
        u"shading the terrain.",
    .help = u"Hillshade: shades heights (elevation, a DEM) as if lit by the sun.\nValues are from 0 (dark) to 255.",
    .arguments = IHillshadeFunctionArguments::iid,
    .inputPropertiesNotPassedOn = bandDescriptions,
    .dataTypeProperty = c_value_Processed,
    .pixelType = rstU8,
};

const FunctionEntry<about, Args, HillshadeFunction> entry({.clsid = "80186241-15DF-4C3A-94DA-50FA3F73FCB2"_guid,
                                                           .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
