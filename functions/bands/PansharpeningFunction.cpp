// Sharpens up to four colour bands with a panchromatic band: by its difference from their weighted sum, by its ratio to
// that sum, or by the Gram-Schmidt transform.
#include "functions/bands/Pansharpener.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

using Args = PansharpeningFunctionArguments;

class PansharpeningFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    return m_sharpener.Bind(binding, Args::PansharpeningType(binding), /*codeForTooFewBands=*/E_INVALIDARG);
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_sharpener.Read(request, out); }
  std::vector<ComPtr<Raster>> InputsNeedingStatistics() const override { return m_sharpener.InputsNeedingStatistics(); }

 private:
  Pansharpener m_sharpener;
};

// These properties describe the values that the sensor measured, and not the sharpened ones.
constexpr const char16_t* inputPropertiesNotPassedOn[] = {c_name_DataType,        c_name_RadianceGain,
                                                          c_name_RadianceBias,    c_name_SolarIrradiance,
                                                          c_name_ReflectanceGain, c_name_ReflectanceBias};

constexpr FunctionClass about{
    .clsid = "B54E8861-FCF0-4642-908A-360E1BF5EA79"_guid,
    .name = u"PansharpeningFunction",
    .description =
        u"Enhances the spatial resolution of a multiband image by fusing it with a higher-resolution panchromatic "
        u"image.",
    .help = u"Pansharpening: sharpens a colour image by a panchromatic one.",
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .processingCost = 2,
};

const FunctionEntry<about, Args, PansharpeningFunction> entry({.clsid = "09BF8DB7-1A82-4AD2-A366-AEE762487F75"_guid,
                                                               .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
