// The wavelengths of a raster's bands.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Wavelengths may be in nanometres or micrometres. No imager detects light shorter than 100 nm, or longer than 100 µm.
inline double InNanometres(double wavelength) { return wavelength < 100 ? wavelength * 1000 : wavelength; }

// The key properties of a band, in nanometres.
struct BandSpectrum {
  struct Range {
    double minimum, maximum;
  };
  std::optional<double> centre;
  std::optional<Range> range;

  // Returns the centre, or else the middle of the range.
  std::optional<double> Middle() const {
    return centre || !range ? centre : std::optional((range->minimum + range->maximum) * 0.5);
  }
  bool Holds(double wavelength) const { return range && range->minimum <= wavelength && wavelength <= range->maximum; }
};
std::vector<BandSpectrum> SpectraOfBands(const Raster& raster);

// One element for each band, in nanometres. A list is empty unless every band has a value; minimums and maximums are
// only available together.
struct BandWavelengths {
  std::vector<double> minimums, maximums, centres;
};

HRESULT QueryWavelengths(const Raster& raster, BandWavelengths& out);  // E_FAIL if the bands have no wavelengths

// QueryWavelengths for hosts. Missing lists are null; `sensor` is the sensor's name, and `unit` is 1 for nanometres.
struct IRasterWavelengths : Interface<> {
  static constexpr GUID iid = "815DEA49-9B8D-45FB-9962-9EC89C5246E1"_guid;
  virtual HRESULT QueryWavelengths(IRaster* raster, BSTR* sensor, IDoubleArray** minimums, IDoubleArray** maximums,
                                   IDoubleArray** centres, std::int32_t* unit) = 0;
};
inline constexpr GUID CLSID_RasterWavelengths = "AD70963A-01CC-4A2E-8234-81B4338680AE"_guid;

// Whether the producer or a user has marked the band as bad.
bool IsBadBand(const Raster& raster, std::int32_t band);
std::vector<std::int32_t> BadBandsOf(const Raster& raster);
// Removes bad bands and opacity before spectra are compared. Returns for each original band whether it was kept.
std::vector<bool> LeaveOutBadBands(Raster& raster);
inline constexpr TextView allBandsAreBad = u"All its bands are marked as bad.";
// Removes the same bands from a list of spectra, each of which has a value for every original band.
void LeaveOutBadBands(const std::vector<bool>& isKept, std::vector<double>& spectra);

}  // namespace tovi
