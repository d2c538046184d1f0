// The air pressure at the height of the ground, in the standard atmosphere. Copy this file for a function of your own.
#include "module/ObjectMap.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct Args : ArgumentsInterface {  // ARGUMENT also declares a getter and a setter, as in ApplyMaskFunction.cpp
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster, .help = u"Heights above the sea, in metres.")
  ARGUMENT_WITHOUT_ACCESSORS(double, SeaLevelPressure, .fallback = 1013.25, .help = u"In hectopascals.")
};

class AirPressureFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_heights));
    m_seaLevelPressure = Args::SeaLevelPressure(binding);
    return binding.Describe(m_heights, {.values = ResultValues::NewQuantity, .pixelType = rstF32, .unit = u"hPa"});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return MapValues(m_heights, request, out, Store::RoundClamp, [p = m_seaLevelPressure](double height) {
      return p * std::pow(1 - 0.0065 * height / 288.15, 5.2559);
    });
  }

 private:
  Input m_heights;
  double m_seaLevelPressure = 0;
};

constexpr FunctionClass about{
    .name = u"AirPressureFunction",
    .description = u"Computes the air pressure from heights.",
    .help = u"The air pressure at the height of the ground, in hectopascals.",
};

const FunctionEntry<about, Args, AirPressureFunction> entry;

}  // namespace
}  // namespace tovi
