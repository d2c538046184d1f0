// Temperatures from a thermal camera's image.
#include "functions/radiometry/CameraImage.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

struct IRJPEGFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "7F4031BA-CA75-41C5-9337-273D90FD9474"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"The JPEG file of a thermal camera, unchanged. Some cameras need the library of their maker, "
               u"libdirp.so, beside the program.")
  ARGUMENT(TemperatureUnit, OutputUnit, .fallback = toviFahrenheit, .choices = temperatureUnits,
           .acceptsUnknownNames = true, .acceptsCatalogFields = false, .codeIfAbsent = S_OK,
           .help = u"The unit of the temperatures.")
};

class RJPEGFunctionArguments final : public FunctionArguments<IRJPEGFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // The name of a unit is stored as its number, so a text that is still stored is no unit.
  HRESULT get_OutputUnit(TemperatureUnit* out) override {
    if (!out) return E_POINTER;
    // The stored variant is tested before the inherited getter is called. On a text, the getter is
    // not reached and *out keeps what the caller had put there.
    return OutputUnit.Value(*this).vt == VT_BSTR ? E_FAIL : FunctionArguments::get_OutputUnit(out);
  }
};

using Args = RJPEGFunctionArguments;

// Bind sets up m_image, with its model, quantity and unit, and Read just passes requests on to it.
// So Bind must have succeeded before Read is called.
class RJPEGFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    // The model below is chosen by the properties of the opened image, so this step has to come
    // first.
    RETURN_IF_FAILED(m_image.Open(binding, Args::Raster));
    TemperatureUnit unit = toviCelsius;
    // A unit that is still stored as text ends here: the getter's E_FAIL is reported as
    // E_INVALIDARG for OutputUnit.
    if (const HRESULT result = binding.Typed<IRJPEGFunctionArguments>()->get_OutputUnit(&unit); Failed(result))
      return binding.Refuse(Args::OutputUnit, E_INVALIDARG);
    RETURN_IF_FAILED(binding.Check(Args::Raster, CreateRadiometricModel(m_image.properties, m_image.model)));
    // CreateRadiometricModel also succeeds for a camera that it does not know, with a model for
    // raw numbers alone. This call refuses such an image, and also a multispectral band that has
    // radiance but no temperature.
    if (const HRESULT result = m_image.model->SetQuantityType(QuantityTemperature); Failed(result))
      return binding.Refuse(Args::Raster, result, u"The image has no temperatures.");
    RETURN_IF_FAILED(binding.Check(Args::OutputUnit, m_image.model->SetTemperatureUnits(unit)));
    binding.DefineKeyProperty(u"TemperateUnits", Variant(std::int32_t{unit}));  // hosts read this spelling
    // The image is described last, when the model has its final quantity and unit.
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
    .help = u"Temperatures from the photo of a thermal camera (R-JPEG).",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RJPEGFunction> entry({.clsid = "F6A74AE2-A4B3-4644-BA30-C97CE3AD2F45"_guid,
                                                       .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
