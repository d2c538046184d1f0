// Reads measured spectra from a document, and resamples them to the bands of a raster.
#pragma once

#include "platform/host/documents/DocumentPart.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

struct ILibrarySpectrum : Interface<> {
  static constexpr GUID iid = "FE137721-C242-4515-B499-6A55262DA6E7"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_ScaleFactor(double* out) = 0;  // reflectance = value * factor; 1 if the document contains none
  virtual HRESULT get_Values(IDoubleArray** out) = 0;
};

// The document's format: {"WavelengthUnit": "nm" or "um", "Wavelengths": [numbers], "Spectra": [{"Name": text,
// "Values": [numbers], "ScaleFactor": number, "Wavelengths": [numbers, if they differ]}]}.
struct ISpectralLibrary : Interface<> {
  static constexpr GUID iid = "024048CA-EB92-4334-BE34-A4F2BF607F05"_guid;
  // Resamples each spectrum to one value per band, interpolated at the band's centre; NaN outside the spectrum's range.
  // For a raster without wavelengths, the spectra must have its number of bands, else E_FAIL is returned.
  virtual HRESULT MatchToRaster(IRaster* raster, std::int32_t reserved) = 0;
  virtual HRESULT RemoveContinuum() = 0;
  virtual HRESULT get_Spectra(IArray** out) = 0;  // in the document's order
};
inline constexpr GUID CLSID_SpectralLibrary = "D5BF1B30-F559-40E9-87C1-1339888FB46B"_guid;

// E_INVALIDARG if the document has no spectra, or if a spectrum does not have one value for each wavelength.
HRESULT ReadSpectralLibrary(const DocumentPart& document, ComPtr<ISpectralLibrary>& out);

}  // namespace tovi
