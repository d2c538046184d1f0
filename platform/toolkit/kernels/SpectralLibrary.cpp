/*
 * Keeps a list of spectra that is filled from JSON, and can be resampled to the bands of a raster
 * or divided into features by removing the continuum. Both operations replace the stored values,
 * so their order matters, and the measured values can only be regained by reading the document
 * again. Reading and resampling build a new list first and swap it in at the end, so a failure
 * leaves the old one in place. Callers receive copies of the spectra, which later operations don't
 * change.
 */
#include "platform/toolkit/kernels/SpectralLibrary.h"

#include "platform/toolkit/kernels/Continuum.h"
#include "platform/toolkit/kernels/Wavelengths.h"

namespace tovi {
namespace {

// If there are wavelengths, there must be one for each value: MatchToRaster pairs them by index.
struct Spectrum {
  String name;
  double scale = 1;
  std::vector<double> wavelengths, values;  // wavelengths are in nanometres, and empty if unknown
};

class LibrarySpectrum final : public Object<ILibrarySpectrum> {
 public:
  explicit LibrarySpectrum(Spectrum spectrum) : m_spectrum(std::move(spectrum)) {}
  HRESULT get_Name(BSTR* out) override { return CopyToOut(m_spectrum.name, out); }
  HRESULT get_ScaleFactor(double* out) override { return SetOut(m_spectrum.scale, out); }
  HRESULT get_Values(IDoubleArray** out) override { return CopyToOut(MakeDoubleArray(m_spectrum.values), out); }

 private:
  const Spectrum m_spectrum;
};

// Interpolates linearly between the two nearest measurements.
double ValueAt(const std::vector<std::pair<double, double>>& curve, double wavelength) {
  // The curve must be sorted by wavelength. This finds the first measurement at or after the one
  // wanted.
  const auto after = std::ranges::lower_bound(curve, wavelength, {}, &std::pair<double, double>::first);
  if (after == curve.end()) return std::nan("");
  // Precedes the test for the beginning, so that the first wavelength itself is still inside the
  // range.
  if (after->first == wavelength) return after->second;
  if (after == curve.begin()) return std::nan("");
  const auto& [x0, y0] = *(after - 1);
  const auto& [x1, y1] = *after;
  // The wavelength lies strictly between x0 and x1 here, so the divisor isn't zero. Between (500,
  // 0.2) and (600, 0.4), 525 gives 0.2 + 0.2 · 0.25 = 0.25.
  return y0 + (y1 - y0) * ((wavelength - x0) / (x1 - x0));
}

class SpectralLibrary final : public Object<ISpectralLibrary, IJSONRasterSerialize> {
 public:
  HRESULT Read(const DocumentPart& document);
  HRESULT MatchToRaster(IRaster* raster, std::int32_t) override;
  HRESULT RemoveContinuum() override;
  HRESULT get_Spectra(IArray** out) override;
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT get_TypeName(BSTR* out) override { return CopyToOut(String(u"SpectralLibrary"), out); }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_SpectralLibrary, out); }

 private:
  std::vector<Spectrum> m_spectra;
};

HRESULT ReadSpectrum(const DocumentPart& part, Spectrum& out) {
  RETURN_IF_FAILED(part.GetNumbers(u"Values", out.values));
  // Missing wavelengths are accepted, since the document may have common ones, but unreadable ones
  // are an error.
  if (part.Has(u"Wavelengths")) RETURN_IF_FAILED(part.GetNumbers(u"Wavelengths", out.wavelengths));
  TryGet(part.Json(), u"Name", out.name);
  TryGet(part.Json(), u"ScaleFactor", out.scale);
  return out.values.empty() ? part.Refuse(u"Values", u"is empty") : S_OK;
}

HRESULT SpectralLibrary::Read(const DocumentPart& document) {
  String unit;
  TryGet(document.Json(), u"WavelengthUnit", unit);
  // Every other unit, or none, counts as nanometres. With "um", 0.55 becomes 550.
  const double nanometresPerUnit = EqualNoCase(unit, u"um") ? 1000 : 1;
  std::vector<double> common;  // the wavelengths of spectra that have none of their own
  std::vector<DocumentPart> parts;
  if (document.Has(u"Wavelengths") && Failed(document.GetNumbers(u"Wavelengths", common))) return E_INVALIDARG;
  RETURN_IF_FAILED(document.GetParts(u"Spectra", parts));
  if (parts.empty()) return document.Refuse(u"Spectra", u"is empty");

  std::vector<Spectrum> spectra;
  for (const DocumentPart& part : parts) {
    Spectrum& spectrum = spectra.emplace_back();
    if (Failed(ReadSpectrum(part, spectrum))) return E_INVALIDARG;
    if (spectrum.wavelengths.empty()) spectrum.wavelengths = common;
    const auto wavelengths = std::ssize(spectrum.wavelengths);
    // Reads the values again, now that the required number is known from the spectrum's own or the
    // common wavelengths.
    if (wavelengths > 0 && Failed(part.GetNumbers(u"Values", wavelengths, spectrum.values))) return E_INVALIDARG;
    // Converts the spectrum's copy. `common` stays in the document's unit, or the next spectrum
    // that uses it would be scaled twice.
    for (double& wavelength : spectrum.wavelengths) wavelength = InNanometres(wavelength * nanometresPerUnit);
  }
  m_spectra = std::move(spectra);
  return S_OK;
}

HRESULT SpectralLibrary::DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  // The text is dropped when this method returns; the caller only gets the result code.
  String fault;
  return Guard([&] { return Read({json, fault}); });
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
    // The wavelengths are already in nanometres, and no unit is written, so Read takes them with a
    // factor of 1. Common wavelengths are repeated in each spectrum.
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
    for (const BandSpectrum& band : SpectraOfBands(*image))
      if (const std::optional<double> middle = band.Middle()) centres.push_back(*middle);
    // Bands without a centre were skipped above, so equal numbers mean that none is missing and
    // that `centres` follows the order of the bands.
    const bool knowsAllCentres = std::ssize(centres) == image->BandCount();
    std::vector<Spectrum> matched = m_spectra;
    for (Spectrum& spectrum : matched) {
      if (!knowsAllCentres || spectrum.wavelengths.empty()) {
        // Without wavelengths to compare, values are assigned to bands by position, which needs
        // equal numbers.
        if (std::ssize(spectrum.values) != image->BandCount()) return E_FAIL;
        continue;
      }
      std::vector<std::pair<double, double>> curve;
      // Drops values that aren't finite, so that the interpolation bridges them: if the value at
      // 510 is NaN, it is replaced by one between its neighbours at 500 and 520.
      for (std::size_t i = 0; i < spectrum.values.size(); ++i)
        if (std::isfinite(spectrum.values[i])) curve.emplace_back(spectrum.wavelengths[i], spectrum.values[i]);
      // ValueAt searches by bisection, and the document may list the wavelengths in any order.
      std::ranges::sort(curve);
      // The centres become the spectrum's wavelengths, so it can be matched again or have its
      // continuum removed afterwards.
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
      // The qualifier is needed because the method of the same name hides the function.
      RETURN_IF_FAILED(tovi::RemoveContinuum(spectrum.values, spectrum.wavelengths, features));
      spectrum.values = std::move(features);
      spectrum.scale = 1;  // values relative to the continuum have no scale
    }
    return S_OK;
  });
}

HRESULT SpectralLibrary::get_Spectra(IArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto list = Create<IArray>(CLSID_Array);
    if (!list) return REGDB_E_CLASSNOTREG;
    // Each object gets its own copy of the spectrum, so it keeps its values when the library is
    // changed later.
    for (const Spectrum& spectrum : m_spectra) RETURN_IF_FAILED(list->Add(Make<LibrarySpectrum>(spectrum)->Identity()));
    return CopyToOut(list, out);
  });
}

const ClassRegistration SpectralLibraryClass{CLSID_SpectralLibrary, u"SpectralLibrary", CreateObject<SpectralLibrary>};

}  // namespace

HRESULT ReadSpectralLibrary(const DocumentPart& document, ComPtr<ISpectralLibrary>& out) {
  const auto library = Make<SpectralLibrary>();
  RETURN_IF_FAILED(library->Read(document));
  // Assigned only after a successful read, so `out` is untouched on failure.
  out = library;
  return S_OK;
}

}  // namespace tovi
