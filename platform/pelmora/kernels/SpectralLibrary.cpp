#include "platform/pelmora/kernels/SpectralLibrary.h"

#include <algorithm>
#include <cmath>

#include "platform/pelmora/kernels/Continuum.h"
#include "platform/pelmora/kernels/Wavelengths.h"

namespace tovi {
namespace {

struct Spectrum {
  String name;
  double scale = 1;
  std::vector<double> wavelengths, values;  // wavelengths in nanometres, none when nobody knows them
};

class LibrarySpectrum final : public Object<ILibrarySpectrum> {
 public:
  explicit LibrarySpectrum(Spectrum spectrum) : m_spectrum(std::move(spectrum)) {}
  HRESULT get_Name(BSTR* out) override { return HandOut(m_spectrum.name, out); }
  HRESULT get_ScaleFactor(double* out) override { return Answer(m_spectrum.scale, out); }
  HRESULT get_Values(IDoubleArray** out) override { return HandOut(MakeDoubleArray(m_spectrum.values), out); }

 private:
  const Spectrum m_spectrum;
};

// The value of a line through the two nearest measurements.
double ValueAt(const std::vector<std::pair<double, double>>& curve, double wavelength) {
  const auto after = std::ranges::lower_bound(curve, wavelength, {}, &std::pair<double, double>::first);
  if (after == curve.end()) return std::nan("");
  if (after->first == wavelength) return after->second;
  if (after == curve.begin()) return std::nan("");
  const auto& [x0, y0] = *(after - 1);
  const auto& [x1, y1] = *after;
  return y0 + (y1 - y0) * ((wavelength - x0) / (x1 - x0));
}

class SpectralLibrary final : public Object<ISpectralLibrary, IJSONRasterSerialize> {
 public:
  HRESULT MatchToRaster(IRaster* raster, std::int32_t) override;
  HRESULT RemoveContinuum() override;
  HRESULT get_Spectra(IArray** out) override;
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT get_TypeName(BSTR* out) override { return HandOut(String(u"SpectralLibrary"), out); }
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_SpectralLibrary, out); }

 private:
  std::vector<Spectrum> m_spectra;
};

HRESULT SpectralLibrary::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const auto numbersOf = [](IJSONObject* object, const char16_t* name, std::vector<double>& out) {
      ComPtr<IJSONArray> array;
      if (!TryGet(object, name, array)) return true;
      for (const Variant& element : ElementsOf(array))
        if (!JSONTo(element, out.emplace_back())) return false;
      return true;
    };
    String unit;
    TryGet(json, u"WavelengthUnit", unit);
    const double nanometres = EqualNoCase(unit, u"um") ? 1000 : 1;
    std::vector<double> common;
    ComPtr<IJSONArray> list;
    if (!numbersOf(json, u"Wavelengths", common) || !TryGet(json, u"Spectra", list)) return E_INVALIDARG;

    std::vector<Spectrum> spectra;
    for (const Variant& element : ElementsOf(list)) {
      const auto object = ObjectOf<IJSONObject>(element);
      Spectrum& spectrum = spectra.emplace_back();
      if (!object || !numbersOf(object, u"Values", spectrum.values) ||
          !numbersOf(object, u"Wavelengths", spectrum.wavelengths))
        return E_INVALIDARG;
      TryGet(object, u"Name", spectrum.name);
      TryGet(object, u"ScaleFactor", spectrum.scale);
      if (spectrum.wavelengths.empty()) spectrum.wavelengths = common;
      if (spectrum.values.empty()) return E_INVALIDARG;
      if (!spectrum.wavelengths.empty() && spectrum.wavelengths.size() != spectrum.values.size()) return E_INVALIDARG;
      for (double& wavelength : spectrum.wavelengths) wavelength = InNanometres(wavelength * nanometres);
    }
    if (spectra.empty()) return E_INVALIDARG;
    m_spectra = std::move(spectra);
    return S_OK;
  });
}

HRESULT SpectralLibrary::SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const auto arrayOf = [](const std::vector<double>& numbers) {
      const ComPtr<IJSONArrayEx> array = MakeJSONArray();
      for (const double number : numbers) array->AddValue(Variant(number));
      return array;
    };
    const ComPtr<IJSONArrayEx> list = MakeJSONArray();
    for (const Spectrum& spectrum : m_spectra) {
      const ComPtr<IJSONObjectEx> object = MakeJSONObject();
      object->AddValue(u"Name", Variant(spectrum.name));
      object->AddValue(u"ScaleFactor", Variant(spectrum.scale));
      if (!spectrum.wavelengths.empty()) object->AddValue(u"Wavelengths", Variant(arrayOf(spectrum.wavelengths)));
      object->AddValue(u"Values", Variant(arrayOf(spectrum.values)));
      RETURN_IF_FAILED(list->AddValue(Variant(object)));
    }
    return json->AddValue(u"Spectra", Variant(list));
  });
}

HRESULT SpectralLibrary::MatchToRaster(IRaster* raster, std::int32_t) {
  const ComPtr<Raster> image = Query<Raster>(raster);
  if (!image) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    std::vector<double> centres;
    for (const BandLight& light : LightOfBands(*image))
      if (const std::optional<double> middle = light.Middle()) centres.push_back(*middle);
    const bool knowsBands = std::ssize(centres) == image->BandCount();
    std::vector<Spectrum> matched = m_spectra;
    for (Spectrum& spectrum : matched) {
      if (!knowsBands || spectrum.wavelengths.empty()) {
        if (std::ssize(spectrum.values) != image->BandCount()) return E_FAIL;
        continue;
      }
      std::vector<std::pair<double, double>> curve;
      for (std::size_t i = 0; i < spectrum.values.size(); ++i)
        if (std::isfinite(spectrum.values[i])) curve.emplace_back(spectrum.wavelengths[i], spectrum.values[i]);
      std::ranges::sort(curve);
      spectrum.wavelengths = centres;
      spectrum.values.clear();
      for (const double centre : centres) spectrum.values.push_back(ValueAt(curve, centre));
    }
    m_spectra = std::move(matched);
    return S_OK;
  });
}

HRESULT SpectralLibrary::RemoveContinuum() {
  return Guard([&]() -> HRESULT {
    for (Spectrum& spectrum : m_spectra) {
      std::vector<double> features;
      RETURN_IF_FAILED(tovi::RemoveContinuum(spectrum.values, spectrum.wavelengths, features));
      spectrum.values = std::move(features);
      spectrum.scale = 1;  // shares of the continuum have none
    }
    return S_OK;
  });
}

HRESULT SpectralLibrary::get_Spectra(IArray** out) {
  if (!out) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const auto list = Create<IArray>(CLSID_Array);
    if (!list) return REGDB_E_CLASSNOTREG;
    for (const Spectrum& spectrum : m_spectra) RETURN_IF_FAILED(list->Add(Make<LibrarySpectrum>(spectrum)->Identity()));
    return HandOut(list, out);
  });
}

const LayerClass SpectralLibraryClass{CLSID_SpectralLibrary, u"SpectralLibrary", CreateObject<SpectralLibrary>};

}  // namespace
}  // namespace tovi
