// Temperatures from a thermal camera's image.
#include "functions/radiometry/CameraImage.h"
#include "functions/radiometry/RJPEGFunctionArguments.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

using Args = RJPEGFunctionArguments;

class RJPEGFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(m_image.Open(binding, Args::Raster));
    TemperatureUnit unit = toviCelsius;
    if (const HRESULT result = binding.Typed<IRJPEGFunctionArguments>()->get_OutputUnit(&unit); Failed(result))
      return binding.Refuse(Args::OutputUnit, E_INVALIDARG);
    if (const HRESULT result = CreateRadiometricModel(m_image.properties, m_image.model); Failed(result))
      return binding.Refuse(Args::Raster, result);
    if (const HRESULT result = m_image.model->SetQuantityType(QuantityTemperature); Failed(result))
      return binding.Refuse(Args::Raster, result, u"The image holds no temperatures.");
    if (const HRESULT result = m_image.model->SetTemperatureUnits(unit); Failed(result))
      return binding.Refuse(Args::OutputUnit, result);
    binding.DefineKeyProperty(u"TemperateUnits", Variant(std::int32_t{unit}));
    return m_image.Describe(binding);
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_image.Read(request, out); }

 private:
  CameraImage m_image;
};

constexpr FunctionClass about{
    .clsid = "A21F7DC8-9CBF-4CD6-9F69-1F88DC36CFD8"_guid,
    .name = u"RJPEGFunction",
    .title = u"Temperature Function",
    .description = u"Compute temperature values from thermal data.",
    .help = u"Temperatures from the photograph of a thermal camera.",
    .make = MakeFunction<RJPEGFunction>,
    .arguments = IRJPEGFunctionArguments::iid,
    .documentVersion = 11,
};

const FunctionEntry<about, Args> entry({.clsid = "F6A74AE2-A4B3-4644-BA30-C97CE3AD2F45"_guid,
                                        .namesErrorSource = false});

}  // namespace
}  // namespace tovi
