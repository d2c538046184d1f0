#include "platform/pelmora/kernels/Wavelengths.h"

#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

std::vector<double> NumbersOfBands(const Raster& raster, const char16_t* name) {
  std::vector<double> numbers;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    double number = 0;
    if (const Variant value = raster.BandProperty(name, band); IsEmpty(value) || !To(value, number)) return {};
    numbers.push_back(number);
  }
  return numbers;
}

}  // namespace

HRESULT QueryWavelengths(const Raster& raster, BandWavelengths& out) {
  out.centres = NumbersOfBands(raster, c_name_Wavelength);
  out.minimums = NumbersOfBands(raster, c_name_WavelengthMin);
  out.maximums = NumbersOfBands(raster, c_name_WavelengthMax);
  if (out.minimums.empty() || out.maximums.empty()) {
    out.minimums.clear();
    out.maximums.clear();
  }
  return out.centres.empty() && out.minimums.empty() ? E_FAIL : S_OK;
}

// Only a number or a text marks a band; a boolean does not.
bool IsBadBand(const Raster& raster, std::int32_t band) {
  const Variant value = raster.BandProperty(c_name_IsBadBand, band);
  return (value.vt == VT_I4 && value.lVal == 1) || (value.vt == VT_BSTR && View(value.bstrVal) == u"1");
}

}  // namespace tovi
