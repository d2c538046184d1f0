// The light that the bands of a raster see.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Wavelengths are given in nanometres or micrometres. No imager sees light shorter than 100 nm, or longer than 100 µm.
inline double InNanometres(double wavelength) { return wavelength < 100 ? wavelength * 1000 : wavelength; }

// What the key properties of one band say, in nanometres.
struct BandLight {
  struct Range {
    double minimum, maximum;
  };
  std::optional<double> centre;
  std::optional<Range> range;

  // The centre, else the middle of the range.
  std::optional<double> Middle() const {
    return centre || !range ? centre : std::optional((range->minimum + range->maximum) * 0.5);
  }
  bool Holds(double wavelength) const { return range && range->minimum <= wavelength && wavelength <= range->maximum; }
};
std::vector<BandLight> LightOfBands(const Raster& raster);

// In nanometres, one entry for each band. A list is there only when every band has its value, the edges only together.
struct BandWavelengths {
  std::vector<double> minimums, maximums, centres;
};

// E_FAIL when the bands do not say.
HRESULT QueryWavelengths(const Raster& raster, BandWavelengths& out);

// The same for hosts. A list that is not there is null; `sensor` is the sensor's name, and `unit` 1 for nanometres.
struct IRasterWavelengths : Interface<> {
  static constexpr GUID iid = "815DEA49-9B8D-45FB-9962-9EC89C5246E1"_guid;
  virtual HRESULT QueryWavelengths(IRaster* raster, BSTR* sensor, IDoubleArray** minimums, IDoubleArray** maximums,
                                   IDoubleArray** centres, std::int32_t* unit) = 0;
};
inline constexpr GUID CLSID_RasterWavelengths = "AD70963A-01CC-4A2E-8234-81B4338680AE"_guid;

// Bands that a sensor's maker or a user marked as useless.
bool IsBadBand(const Raster& raster, std::int32_t band);
std::vector<std::int32_t> BadBandsOf(const Raster& raster);
// Takes them and opacity out of a view whose spectra are compared, and tells for each of its former bands whether it
// stays.
std::vector<bool> LeaveOutBadBands(Raster& raster);
inline constexpr TextView allBandsAreBad = u"All its bands are marked as bad.";  // so that none is left
// Does the same to spectra, one after the other, that have a value for each former band.
void LeaveOutBadBands(const std::vector<bool>& stays, std::vector<double>& spectra);

}  // namespace tovi
