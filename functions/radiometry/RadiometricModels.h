// Radiometric models, which convert the raw values of a camera's image to radiance, reflectance or temperature.
#pragma once

#include "platform/host/geometry/Units.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {

// Flags; a model supports some of them.
enum RadiometricQuantity : std::int32_t {
  QuantityDigitalNumber = 0,  // raw values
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

  // Reads the camera's properties, which all models except the basic one need. Reports a missing one.
  virtual HRESULT Init(IPropertySet* properties) = 0;
  const char16_t* GetName() const { return m_name; }
  std::int32_t GetSupportedQuantityTypes() const { return m_supportedQuantities; }
  std::int32_t GetQuantityType() const { return m_quantity; }
  HRESULT SetQuantityType(std::int32_t quantity);  // E_RADIOMETRIC_QUANTITY if the model does not support it
  TemperatureUnit GetTemperatureUnits() const { return m_temperatureUnit; }
  HRESULT SetTemperatureUnits(std::int32_t unit);
  rstPixelType GetOutputPixelType() const { return m_quantity == QuantityDigitalNumber ? m_rawValueType : rstF32; }
  // Returns whether the model reads the measured pixels from the image file, because GDAL cannot read them. Those of
  // the input are then not used.
  virtual bool ReadsTheFileItself() const { return false; }
  // Returns whether the chosen quantity depends on a pixel's position on the sensor.
  virtual bool NeedsSensorPosition() const { return ReadsTheFileItself(); }

  // Computes the chosen quantity for a run of pixels in one band. Positions are relative to the image's first pixel.
  HRESULT Calibrate(const Request& request, const Run<double>& run) const {
    if (m_quantity != QuantityDigitalNumber || ReadsTheFileItself()) return Measure(request, run);
    std::copy_n(run.In(0), run.count, run.Out());
    return S_OK;
  }

 protected:
  virtual HRESULT Measure(const Request&, const Run<double>&) const { return E_NOTIMPL; }
  void SetSupported(const char16_t* name, std::int32_t quantities, std::int32_t chosen);

  const char16_t* m_name = u"";
  std::int32_t m_supportedQuantities = 0, m_quantity = 0;
  TemperatureUnit m_temperatureUnit = toviCelsius;
  rstPixelType m_rawValueType = rstU16;
};

// Creates the model that the property "Model" names. If it is missing or unknown, the model returns raw values.
HRESULT CreateRadiometricModel(IPropertySet* properties, std::unique_ptr<RadiometricModel>& out);

// Creates the model that uses the library of a thermal camera's maker.
std::unique_ptr<RadiometricModel> MakeDIRPRadiometricModel();

// Reports a property that is missing or invalid, and returns the code.
HRESULT RefuseProperty(const char16_t* name, HRESULT code = E_FAIL);
double InUnit(double celsius, TemperatureUnit unit);

}  // namespace tovi
