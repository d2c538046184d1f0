// Aspect: the compass direction in which a surface slopes down, in degrees clockwise from north.
#include "functions/terrain/Arctangent.h"
#include "functions/terrain/Elevation.h"
#include "functions/terrain/SlopeFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

constexpr double degreesPerRadian = 57.29578;

struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(
      IUnknown*, Raster, .alias = u"DEM",
      .help =
          u"A DEM. Only its first band is used. Level ground has the aspect 0, or -1 with --type F32. North "
          u"is the top of the raster, which on many maps is not exactly the direction to the pole. If a "
          u"neighbour at a corner is NoData, the aspect is up to 10 degrees off.")
  ARGUMENT_WITHOUT_ACCESSORS(toviTargetDevice, AnalysisTargetDevice, .fallback = toviTargetAny,
                             .choices = targetDevices, .hasNoEffect = true)
  ARGUMENT_WITHOUT_ACCESSORS(std::int32_t, DeviceId, .fallback = -1, .helpOmitsDefault = true, .hasNoEffect = true)
};

class AspectFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    const char16_t* name = Args::Raster.alias;
    for (const char16_t* preferred : {Args::Raster.name, u"$$RasterValue"})  // the latter is from a template
      if (binding.arguments.Has(preferred)) name = preferred;
    RETURN_IF_FAILED(OpenElevation(binding, binding.arguments.Value(name), Args::Raster, rstBilinear, m_input));
    if (!HasCellSize(m_input)) return binding.Refuse(Args::Raster, E_INVALIDARG);
    // All three devices are accepted, but the CPU always computes.
    const Variant device = Args::AnalysisTargetDevice.Value(binding);
    if (device.vt == VT_I4 && (device.lVal < toviTargetAny || device.lVal > toviTargetComputeDevice))
      return binding.Refuse(Args::AnalysisTargetDevice, E_FAIL);
    m_isRounded = IsInteger(binding.RequestedType());
    binding.DefineKeyProperty(c_name_DataType, c_value_Generic);
    // Aspects must not be averaged, because the mean of 1 and 359 degrees is not south.
    return binding.Describe(m_input, {.values = ResultValues::Codes,
                                      .cells = ChooseSlopeCells(binding, m_input),
                                      .pixelType = rstS16,
                                      .unit = u"degree"});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const Grid& grid = request.grid;
    const double xFactor = 1 / grid.CellWidth(), yFactor = 1 / grid.CellHeight();
    const rstPixelType type = m_isRounded ? rstS16 : out.Type();
    const double flat = IsFloating(type) ? -1 : 0;
    return MapNeighbourhoods<SurfaceGradient>(
        m_input, request, out, Store::RoundWrap, [=](const SurfaceGradient& rise) {
          // These are the rises to the east and to the south, so the slope faces -dx to the east and dy to the north.
          const double dx = rise.x * xFactor, dy = rise.y * yFactor;
          if (dx == 0 && dy == 0) return flat;
          double aspect = 90 - Arctangent(dy, -dx) * degreesPerRadian;
          if (aspect < 0) aspect += 360;
          // An aspect just below 360 may become 360 when it is stored in the pixel's type. That is north, 0.
          const double stored = type == rstF64   ? aspect
                                : type == rstF32 ? static_cast<double>(static_cast<float>(aspect))
                                                 : std::floor(aspect + 0.5);
          return stored < 360 ? aspect : 0;
        });
  }

 private:
  Input m_input;
  bool m_isRounded = false;  // results are rounded to integers, even if the block's type is floating
};

constexpr FunctionClass about{
    .clsid = "D8730557-5A60-4B99-9E63-43F56CC1259A"_guid,
    .name = u"AspectFunction",
    .description =
        u"Identifies the downslope direction of the maximum rate of change in value from each cell to its neighbors.",
    .help = u"Aspect: the compass direction that slopes face, from a DEM.",
    .readsJsonAsRasters = true,
    .inputPropertiesNotPassedOn = bandDescriptions,
};

const FunctionEntry<about, Args, AspectFunction> entry;

}  // namespace
}  // namespace tovi
