// Converts the raw values of a camera's image to radiance, reflectance or temperature.
#include "functions/radiometry/CameraImage.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster, .help = u"The image file of a camera, unchanged.")
  ARGUMENT_WITHOUT_ACCESSORS(RadiometricQuantity, OutputRadiometricQuantityType, .choices = radiometricQuantities,
                             .help = u"The quantity of the output. Not every camera supports each quantity.")
  ARGUMENT_WITHOUT_ACCESSORS(TemperatureUnit, OutputTemperatureUnits, .fallback = toviCelsius,
                             .choices = temperatureUnits, .help = u"The unit of the output, if it has temperatures.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, EnableFallback,
      .help = u"Whether an image that cannot be calibrated is returned unchanged. Otherwise, the function fails.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IPropertySet*, RadiometricProperties, .form = uR"({"PanelReflectanceFactor": 0.5})",
      .help = u"Calibration properties that are missing or wrong in the image. They replace those of the image.")
};

class RadiometricFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_image.Read(request, out); }

 private:
  // Sets m_image.model. It succeeds even if the model does not support the quantity, because Bind
  // checks that afterwards.
  HRESULT ChooseModel(const Binding& binding, std::int32_t& quantity);  // the fallback changes the quantity

  CameraImage m_image;
};

HRESULT RadiometricFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(m_image.Open(binding, Args::Raster));
  std::int32_t quantity = Args::OutputRadiometricQuantityType(binding);
  RETURN_IF_FAILED(ChooseModel(binding, quantity));
  const TemperatureUnit unit = Args::OutputTemperatureUnits(binding);
  // This repeats the call in ChooseModel, because the fallback may have put a new model in place
  // and changed the quantity.
  RETURN_IF_FAILED(binding.Check(Args::OutputRadiometricQuantityType, m_image.model->SetQuantityType(quantity)));
  RETURN_IF_FAILED(binding.Check(Args::OutputTemperatureUnits, m_image.model->SetTemperatureUnits(unit)));
  binding.DefineKeyProperty(u"RadiometricModelName", Variant(m_image.model->GetName()));
  // SetQuantityType accepts a quantity that shares one bit with the supported ones. Radiance
  // combined with temperature would pass for a camera without temperatures, so the bit must be set
  // on both sides.
  if (m_image.model->GetSupportedQuantityTypes() & quantity & QuantityTemperature)
    binding.DefineKeyProperty(u"TemperateUnits", Variant(std::int32_t{unit}));  // hosts use this spelling
  return m_image.Describe(binding);
}

HRESULT RadiometricFunction::ChooseModel(const Binding& binding, std::int32_t& quantity) {
  // This is a second pointer and no copy: if the image has properties, the user's values are
  // written into that same set.
  const ComPtr<IPropertySet> properties = m_image.properties ? m_image.properties : MakePropertySet();
  for (const auto& [name, value] : ValuesOf(Args::RadiometricProperties(binding)))
    properties->SetProperty(name.c_str(), value);
  HRESULT result = CreateRadiometricModel(properties, m_image.model);
  // The result keeps the model's error, so that the fallback can still be considered. The quantity
  // is set before the sensor position is checked, because a model may need the position for some
  // quantities and not for raw numbers. If the quantity is refused, the result stays a success:
  // there is no fallback, and Bind reports the error.
  if (Failed(result)) binding.Refuse(Args::RadiometricProperties, result);
  else if (Succeeded(m_image.model->SetQuantityType(quantity))) result = m_image.CheckSensorPosition(binding);
  if (Succeeded(result) || !Args::EnableFallback(binding)) return result;
  const ComPtr<IPropertySet> plain = MakePropertySet();
  // No model has this name, so CreateRadiometricModel takes the basic one, which reads the pixel
  // type from the next property.
  plain->SetProperty(u"Model", Variant(u"Unknown"));
  plain->SetProperty(u"DigitalNumberPixelType", Variant(std::int32_t{m_image.input.PixelType()}));
  // The basic model would refuse radiance, reflectance or temperature when Bind sets the quantity
  // again.
  quantity = QuantityDigitalNumber;
  return CreateRadiometricModel(plain, m_image.model);
}

constexpr FunctionClass about{
    .clsid = "F01B0C71-4300-4CDF-963B-8275FAA26900"_guid,
    .name = u"RadiometricFunction",
    .description =
        u"Calibrates pixel values (raw digitial numbers) to radiance, reflectance or temperature based on "
        u"the radiometric model which is supplied with the raster.",
    .help = u"Radiance, reflectance or temperature from images of drones and cameras.",
    .firstDocumentVersion = 10,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RadiometricFunction> entry;

}  // namespace
}  // namespace tovi
