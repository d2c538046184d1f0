// Radiometric models: how the numbers of a camera's image become radiance, reflectance or temperature.
#pragma once

#include "platform/host/geometry/Units.h"
#include "platform/pelmora/loops/Maps.h"

namespace tovi {

// Flags, of which a model supports some.
enum RadiometricQuantity : std::int32_t {
  QuantityDigitalNumber = 0,  // the image's numbers as they are
  QuantityRadiance = 1,
  QuantityReflectance = 2,
  QuantityTemperature = 4,
};
inline constexpr Choice radiometricQuantities[] = {{u"DigitalNumber", QuantityDigitalNumber},
                                                   {u"Radiance", QuantityRadiance},
                                                   {u"Reflectance", QuantityReflectance},
                                                   {u"Temperature", QuantityTemperature}};

using TemperatureUnit = toviUnits;
inline constexpr Choice temperatureUnits[] = {
    {u"Celsius", toviCelsius}, {u"Fahrenheit", toviFahrenheit}, {u"Kelvin", toviKelvin}};

class RadiometricModel {
 public:
  virtual ~RadiometricModel() = default;

  // From the camera's properties, which all but the plain model need. Chains what is missing.
  virtual HRESULT Init(IPropertySet* properties) = 0;
  const char16_t* GetName() const { return m_name; }
  std::int32_t GetSupportedQuantityTypes() const { return m_supported; }
  std::int32_t GetQuantityType() const { return m_quantity; }
  HRESULT SetQuantityType(std::int32_t quantity);  // E_RADIOMETRIC_QUANTITY for one that the model cannot give
  TemperatureUnit GetTemperatureUnits() const { return m_unit; }
  HRESULT SetTemperatureUnits(std::int32_t unit);
  rstPixelType GetOutputPixelType() const { return m_quantity == QuantityDigitalNumber ? m_numberType : rstF32; }
  virtual bool ReadsTheFileItself() const { return false; }
  // Whether the chosen quantity depends on where on the sensor a pixel lies.
  virtual bool NeedsPlaceOnSensor() const { return ReadsTheFileItself(); }

  // The chosen quantity for a run of one band of the image. Pixels are counted from the image's first one.
  HRESULT Calibrate(const Request& request, const Run<double>& run) const {
    if (m_quantity != QuantityDigitalNumber || ReadsTheFileItself()) return Measure(request, run);
    std::copy_n(run.In(0), run.count, run.Out());
    return S_OK;
  }

 protected:
  virtual HRESULT Measure(const Request&, const Run<double>&) const { return E_NOTIMPL; }
  void Support(const char16_t* name, std::int32_t quantities, std::int32_t chosen);

  const char16_t* m_name = u"";
  std::int32_t m_supported = 0, m_quantity = 0;
  TemperatureUnit m_unit = toviCelsius;
  rstPixelType m_numberType = rstU16;
};

// The model that the property "Model" names; without one, or for a name that is not known, one that hands on numbers.
HRESULT CreateRadiometricModel(IPropertySet* properties, std::unique_ptr<RadiometricModel>& out);

// One that works through the library of a thermal camera's maker.
std::unique_ptr<RadiometricModel> MakeDIRPRadiometricModel();

// E_FAIL or another code with the name of a property that is missing or makes no sense.
HRESULT RefuseProperty(const char16_t* name, HRESULT code = E_FAIL);
double InUnit(double celsius, TemperatureUnit unit);

}  // namespace tovi
