/*
 * Converts raw sensor values to radiance, reflectance or temperature, with a model class for each
 * supported kind of camera. CreateRadiometricModel picks the class by the property "Model" and
 * calls Init, which reads the calibration into fields and declares the supported quantities. The
 * caller may then choose a quantity and a unit, and Measure converts runs of pixels with these
 * fields, without reading properties again. Init has to come before the setters, because it also
 * resets the quantity to the model's default.
 */
#include "functions/radiometry/RadiometricModels.h"

#include <numbers>
#include <numeric>

#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr const char16_t* functionInErrors = u"RadiometricFunction";
constexpr double zeroCelsius = 273.15;

// Returns the number in a property, also from a text like "20.0 C".
std::optional<double> NumberIn(IPropertySet* properties, const char16_t* name) {
  const Variant value = PropertyOf(properties, name);
  double number = 0;
  if (value.vt == VT_BSTR) {
    // "20.0 C" is split into "20.0" and "C", and just the first word is parsed. The unit is not
    // looked at, so callers must know which one to expect.
    const std::vector<String> words = Split(Trim(View(value.bstrVal)), u" ");
    return !words.empty() && ParseNumber(words[0], number) ? std::optional(number) : std::nullopt;
  }
  return IsNumeric(value) && To(value, number) ? std::optional(number) : std::nullopt;
}

// Returns the numbers in a text; empty if one of them is invalid.
std::vector<double> ListIn(IPropertySet* properties, const char16_t* name) {
  const Variant value = PropertyOf(properties, name);
  std::vector<double> numbers;
  // A property that holds a number instead of a text also gives an empty list.
  if (value.vt != VT_BSTR) return numbers;
  // Numbers are parsed straight into a new last element. A failure drops the whole list, so
  // callers need not handle a partial one.
  for (const String& text : Split(View(value.bstrVal), u", "))
    if (!ParseNumber(text, numbers.emplace_back())) return {};
  return numbers;
}

// ---- raw values

class BasicRadiometricModel final : public RadiometricModel {
 public:
  // Succeeds whatever the properties are, so an unknown camera still gets a model. Without a
  // usable pixel type, m_rawValueType keeps its default.
  HRESULT Init(IPropertySet* properties) override {
    SetSupported(u"Basic", QuantityDigitalNumber, QuantityDigitalNumber);
    std::int32_t type = 0;
    const Variant stated = PropertyOf(properties, u"DigitalNumberPixelType");
    if (!IsEmpty(stated) && To(stated, type)) m_rawValueType = static_cast<rstPixelType>(type);
    return S_OK;
  }
};

// ---- multispectral cameras: radiance depends on the dark level, the exposure, the gain, and the position on the
// sensor

class RedEdgeRadiometricModel : public RadiometricModel {
 public:
  HRESULT Init(IPropertySet* properties) override;
  bool NeedsSensorPosition() const override {
    // Factor is left out because it is the same for the whole image; the other two coefficients
    // are multiplied by the row.
    const bool isUneven = m_vignetting != Vignetting::None || m_calibration[RowPerTime] != 0 || m_calibration[Row] != 0;
    return isUneven && m_quantity != QuantityDigitalNumber;
  }
  HRESULT Measure(const Request& request, const Run<double>& run) const override;

 private:
  enum class Vignetting { None, Radial, TwoDimensional };
  void ReadVignetting(IPropertySet* properties);
  double BrightnessAt(double x, double y) const;

  double m_blackLevel = 0, m_gain = 1, m_exposureTime = 1;
  // The order is that of the numbers in the property RadiometricCalibration, which Init copies by
  // position.
  enum Coefficient : std::size_t { Factor, RowPerTime, Row };  // of the radiance; the last two correct it in each row
  std::array<double, 3> m_calibration{};                       // by Coefficient
  Vignetting m_vignetting = Vignetting::None;
  // For each coefficient of a two-dimensional polynomial, m_exponents has those of x and y.
  std::vector<double> m_centre, m_polynomial, m_exponents;
  double m_width = 0, m_height = 0;
  // Turns radiance into reflectance by multiplication. If it is empty, Init declares radiance as
  // the sole supported quantity.
  std::optional<double> m_reflectanceFactor;
};

HRESULT RedEdgeRadiometricModel::Init(IPropertySet* properties) {
  for (const char16_t* const name :
       {u"BitsPerSample", u"BlackLevel", u"ISOSpeed", u"ExposureTime", u"RadiometricCalibration"})
    if (IsEmpty(PropertyOf(properties, name))) return RefuseProperty(name);
  // An unreadable number is refused too, since an empty optional is not equal to 16. Measure
  // relies on this depth when it divides by 65535.
  if (NumberIn(properties, u"BitsPerSample") != 16) return RefuseProperty(u"BitsPerSample");
  const std::vector<double> blackLevels = ListIn(properties, u"BlackLevel");
  if (blackLevels.empty()) return RefuseProperty(u"BlackLevel", E_INVALIDARG);
  // Several black levels are averaged: 4800 and 4820 give 4810.
  m_blackLevel = std::accumulate(blackLevels.begin(), blackLevels.end(), 0.0) / static_cast<double>(blackLevels.size());
  // ISO 200 is a gain of 2. An unreadable value becomes 0 and is refused, because Measure divides
  // by the gain; the same holds for the exposure time.
  m_gain = NumberIn(properties, u"ISOSpeed").value_or(0) / 100;
  if (m_gain == 0) return RefuseProperty(u"ISOSpeed");
  m_exposureTime = NumberIn(properties, u"ExposureTime").value_or(0);
  if (m_exposureTime == 0) return RefuseProperty(u"ExposureTime");
  const std::vector<double> calibration = ListIn(properties, u"RadiometricCalibration");
  if (calibration.size() < m_calibration.size()) return RefuseProperty(u"RadiometricCalibration", E_INVALIDARG);
  std::copy_n(calibration.begin(), m_calibration.size(), m_calibration.begin());
  ReadVignetting(properties);

  // A panel of known reflectance is preferred to the irradiance that the camera's light sensor has measured.
  m_reflectanceFactor = NumberIn(properties, u"PanelReflectanceFactor");
  const std::optional<double> irradiance = NumberIn(properties, u"DLSSpectralIrradiance");
  // For a surface that scatters light evenly, reflectance is π times radiance divided by
  // irradiance. The test for a positive value also prevents a division by zero.
  if (!m_reflectanceFactor && irradiance && *irradiance > 0) m_reflectanceFactor = std::numbers::pi / *irradiance;
  if (m_reflectanceFactor) SetSupported(u"RedEdge", QuantityRadiance | QuantityReflectance, QuantityReflectance);
  else SetSupported(u"RedEdge", QuantityRadiance, QuantityRadiance);
  return S_OK;
}

void RedEdgeRadiometricModel::ReadVignetting(IPropertySet* properties) {
  m_centre = ListIn(properties, u"VignettingCenter");
  m_polynomial = ListIn(properties, u"VignettingPolynomial");
  // The radial form wins if it is complete. Both forms share m_polynomial, which is overwritten
  // below if the centre or the radial coefficients are missing.
  if (m_centre.size() >= 2 && !m_polynomial.empty()) {
    m_vignetting = Vignetting::Radial;
    return;
  }
  m_polynomial = ListIn(properties, u"VignettingPolynomial2D");
  m_exponents = ListIn(properties, u"VignettingPolynomial2DName");
  m_width = NumberIn(properties, u"ImageWidth").value_or(0);
  m_height = NumberIn(properties, u"ImageHeight").value_or(0);
  // Each coefficient needs two exponents, so 3 coefficients need at least 6. If something is
  // missing, m_vignetting stays None and the image is not corrected for it.
  const bool isComplete = !m_polynomial.empty() && m_exponents.size() >= 2 * m_polynomial.size();
  if (isComplete && m_width > 0 && m_height > 0) m_vignetting = Vignetting::TwoDimensional;
}

// Returns the share of the light that reaches a position on the sensor (vignetting).
double RedEdgeRadiometricModel::BrightnessAt(double x, double y) const {
  if (m_vignetting == Vignetting::None) return 1;
  double sum = 0;
  if (m_vignetting == Vignetting::Radial) {
    const double distance = std::hypot(x - m_centre[0], y - m_centre[1]);
    // Horner's scheme from the highest power down, where the first coefficient belongs to the
    // first power. With coefficients 0.1 and 0.01 at distance 2, the sum is 0.02, then (0.02 +
    // 0.1) * 2 = 0.24, and the brightness is 1.24.
    for (std::size_t i = m_polynomial.size(); i-- > 0;) sum = (sum + m_polynomial[i]) * distance;
    return 1 + sum;
  }
  for (std::size_t i = 0; i < m_polynomial.size(); ++i)
    sum += m_polynomial[i] * std::pow(x / m_width, m_exponents[2 * i]) * std::pow(y / m_height, m_exponents[2 * i + 1]);
  return sum;
}

HRESULT RedEdgeRadiometricModel::Measure(const Request& request, const Run<double>& run) const {
  constexpr double maximumNumber = 65535;
  // If both quantities are requested, radiance wins.
  const bool isReflectance = !(m_quantity & QuantityRadiance) && m_reflectanceFactor;
  const double factor = isReflectance ? *m_reflectanceFactor : 1;
  for (std::int64_t i = 0; i < run.count; ++i) {
    const At at = run.PlaceOf(i);
    // x and y are the column and the row: an image that is not on the map has negative rows as coordinates.
    const double x = request.X(at.column + 0.5), y = -request.Y(at.row + 0.5);
    // Rows are read one after another, so the later ones are exposed longer.
    const double exposureFactor = 1 / (1 + m_calibration[RowPerTime] * y / m_exposureTime - m_calibration[Row] * y);
    // Values below the black level become 0 instead of negative light. With a black level of 4800,
    // brightness 0.8 and exposure factor 1, a raw value of 5000 gives 200 / 0.8 = 250, and 4700
    // gives 0.
    const double light = std::max(0.0, exposureFactor * (1 / BrightnessAt(x, y)) * (run.In(0)[i] - m_blackLevel));
    run.Out()[i] = light / (m_exposureTime * m_gain) * m_calibration[Factor] / maximumNumber * factor;
  }
  return S_OK;
}

// ---- multispectral cameras with an additional thermal band

class AltumRadiometricModel final : public RedEdgeRadiometricModel {
 public:
  HRESULT Init(IPropertySet* properties) override {
    const Variant band = PropertyOf(properties, u"XMP:Camera:BandName");
    // The band name from the XMP data has priority. The two sources name the thermal band
    // differently, so the comparison below depends on which one was used.
    const Variant name = IsEmpty(band) ? PropertyOf(properties, c_name_BandName) : band;
    if (IsEmpty(name)) return E_INVALIDARG;
    if (EqualNoCase(To<String>(name), IsEmpty(band) ? c_band_Thermal : u"LWIR")) {
      // The thermal band returns before the multispectral Init, so it needs no exposure, gain or
      // other calibration.
      SetSupported(u"Altum", QuantityTemperature, QuantityTemperature);
      return S_OK;
    }
    RETURN_IF_FAILED(RedEdgeRadiometricModel::Init(properties));
    // The inherited Init has set the name to RedEdge, so this must follow it.
    m_name = u"Altum";
    return S_OK;
  }
  bool NeedsSensorPosition() const override {
    return !(m_quantity & QuantityTemperature) && RedEdgeRadiometricModel::NeedsSensorPosition();
  }
  HRESULT Measure(const Request& request, const Run<double>& run) const override {
    if (!(m_quantity & QuantityTemperature)) return RedEdgeRadiometricModel::Measure(request, run);
    // A raw value of 29815 is 298.15 K, which is 25 °C.
    for (std::int64_t i = 0; i < run.count; ++i)
      run.Out()[i] = InUnit(run.In(0)[i] * 0.01 - zeroCelsius, m_temperatureUnit);  // hundredths of a kelvin
    return S_OK;
  }
};

// ---- thermal cameras

// Planck's law, with the constants of the camera's calibration.
class RJPEGRadiometricModel final : public RadiometricModel {
 public:
  HRESULT Init(IPropertySet* properties) override {
    // With emissivity 1, Measure skips the correction for reflected radiation. These two
    // properties have defaults, whereas the five Planck constants are required.
    m_emissivity = NumberIn(properties, u"Emissivity").value_or(1);
    m_reflectedCelsius = NumberIn(properties, u"ReflectedApparentTemperature").value_or(20);
    const std::pair<const char16_t*, double*> constants[] = {
        {u"PlanckR1", &m_r1}, {u"PlanckB", &m_b}, {u"PlanckF", &m_f}, {u"PlanckO", &m_o}, {u"PlanckR2", &m_r2}};
    for (const auto& [name, constant] : constants) {
      const std::optional<double> number = NumberIn(properties, name);
      if (!number) return RefuseProperty(name);
      *constant = *number;
    }
    SetSupported(u"RJPEG", QuantityTemperature, QuantityTemperature);
    return S_OK;
  }

  // The count for the reflected temperature comes from the inverse of the formula that later turns
  // counts into kelvins. It is the same for the whole image, so it is computed once before the
  // loop.
  HRESULT Measure(const Request&, const Run<double>& run) const override {
    // A body also reflects radiation from its surroundings. The lower its emissivity, the more it reflects.
    const double reflected = m_r1 / (m_r2 * (std::exp(m_b / (m_reflectedCelsius + zeroCelsius)) - m_f)) - m_o;
    for (std::int64_t i = 0; i < run.count; ++i) {
      double count = run.In(0)[i];
      // The measured count is emissivity * body + (1 - emissivity) * reflected, solved here for
      // the body. With emissivity 0.95, reflected 10000 and count 15000, it is (15000 - 500) /
      // 0.95, about 15263.
      if (m_emissivity != 1) count = (count - (1 - m_emissivity) * reflected) / m_emissivity;
      const double kelvin = m_b / std::log(m_r1 / (m_r2 * (count + m_o)) + m_f);
      run.Out()[i] = InUnit(kelvin - zeroCelsius, m_temperatureUnit);
    }
    return S_OK;
  }

 private:
  double m_emissivity = 1, m_reflectedCelsius = 20;
  double m_r1 = 0, m_b = 0, m_f = 0, m_o = 0, m_r2 = 0;
};

class WIRISRadiometricModel final : public RadiometricModel {
 public:
  HRESULT Init(IPropertySet*) override {
    SetSupported(u"WIRIS", QuantityTemperature, QuantityTemperature);
    return S_OK;
  }
  // A raw value of 5000 gives 125 - 100 = 25 °C. The input is already a double, so the division
  // keeps fractions of a degree.
  HRESULT Measure(const Request&, const Run<double>& run) const override {
    // Raw values are in fortieths of a degree Celsius, from -100 on.
    for (std::int64_t i = 0; i < run.count; ++i) run.Out()[i] = InUnit(run.In(0)[i] / 40 - 100, m_temperatureUnit);
    return S_OK;
  }
};

// Gives the constructors one common signature, so that the table in CreateRadiometricModel can
// hold them as function pointers.
template <class Model>
std::unique_ptr<RadiometricModel> MakeModel() {
  return std::make_unique<Model>();
}

}  // namespace

HRESULT RadiometricModel::SetQuantityType(std::int32_t quantity) {
  // Raw numbers are accepted by every model. Another quantity needs at least one bit in common
  // with the supported ones; if it is refused, the former quantity stays.
  if (quantity != QuantityDigitalNumber && !(quantity & m_supportedQuantities)) return E_RADIOMETRIC_QUANTITY;
  m_quantity = quantity;
  return S_OK;
}

HRESULT RadiometricModel::SetTemperatureUnits(std::int32_t unit) {
  // The range is checked before the cast, so m_temperatureUnit does not receive a number outside
  // the units.
  if (unit < toviCelsius || unit > toviKelvin) return E_RADIOMETRIC_QUANTITY;
  m_temperatureUnit = static_cast<TemperatureUnit>(unit);
  return S_OK;
}

void RadiometricModel::SetSupported(const char16_t* name, std::int32_t quantities, std::int32_t chosen) {
  m_name = name;
  m_supportedQuantities = quantities;
  m_quantity = chosen;
}

HRESULT CreateRadiometricModel(IPropertySet* properties, std::unique_ptr<RadiometricModel>& out) {
  constexpr std::pair<const char16_t*, std::unique_ptr<RadiometricModel> (*)()> models[] = {
      {u"RedEdge", MakeModel<RedEdgeRadiometricModel>}, {u"Altum", MakeModel<AltumRadiometricModel>},
      {u"RJPEG", MakeModel<RJPEGRadiometricModel>},     {u"DIRP", MakeDIRPRadiometricModel},
      {u"WIRIS", MakeModel<WIRISRadiometricModel>},
  };
  const Variant name = PropertyOf(properties, u"Model");
  std::unique_ptr<RadiometricModel> model;
  for (const auto& [known, make] : models)
    if (name.vt == VT_BSTR && EqualNoCase(View(name.bstrVal), known)) model = make();
  if (!model) model = MakeModel<BasicRadiometricModel>();
  // Init runs before the model is handed over, so on failure the caller keeps the model it had.
  RETURN_IF_FAILED(model->Init(properties));
  out = std::move(model);
  return S_OK;
}

HRESULT RefuseProperty(const char16_t* name, HRESULT code) {
  return ChainError(code, functionInErrors, {},
                    FormatString(u"Required radiometric property is missing or invalid: %s.", String(name)));
}

double InUnit(double celsius, TemperatureUnit unit) {
  // The models compute degrees Celsius first and convert here: 25 °C becomes 298.15 K or 77 °F.
  if (unit == toviKelvin) return celsius + zeroCelsius;
  return unit == toviFahrenheit ? celsius * 9 / 5 + 32 : celsius;
}

}  // namespace tovi
