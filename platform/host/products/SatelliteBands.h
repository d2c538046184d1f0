// The bands of the instruments of well-known satellites, with the names in their documents and their wavelengths.
#pragma once

#include <span>

#include "platform/names/Names.h"

namespace tovi {

struct SensorBand {
  const char* number;  // as in the product's documents
  const char16_t* name;
  double minimum, maximum;  // nanometres
};

inline constexpr const char16_t* c_band_Panchromatic = u"Panchromatic";

// ---- Landsat

inline constexpr SensorBand multispectralScanner[] = {
    {"1", c_band_Green, 500, 600},
    {"2", c_band_Red, 600, 700},
    {"3", u"NearInfrared_1", 700, 800},
    {"4", c_band_NearInfrared, 800, 1100},
};
// The first three satellites had a version of this instrument whose bands have other numbers.
inline constexpr SensorBand firstMultispectralScanner[] = {
    {"4", c_band_Green, 500, 600},
    {"5", c_band_Red, 600, 700},
    {"6", u"NearInfrared_1", 700, 800},
    {"7", c_band_NearInfrared, 800, 1100},
};
inline constexpr SensorBand thematicMapper[] = {
    {"1", c_band_Blue, 450, 520},
    {"2", c_band_Green, 520, 600},
    {"3", c_band_Red, 630, 690},
    {"4", c_band_NearInfrared, 760, 900},
    {"5", c_band_ShortWaveInfrared_1, 1550, 1750},
    {"6", c_band_Thermal, 10400, 12500},
    {"7", c_band_ShortWaveInfrared_2, 2080, 2350},
};
inline constexpr SensorBand enhancedMapper[] = {
    {"1", c_band_Blue, 450, 520},
    {"2", c_band_Green, 520, 600},
    {"3", c_band_Red, 630, 690},
    {"4", c_band_NearInfrared, 770, 900},
    {"5", c_band_ShortWaveInfrared_1, 1550, 1750},
    {"6", c_band_Thermal, 10400, 12500},
    {"7", c_band_ShortWaveInfrared_2, 2090, 2350},
    {"8", c_band_Panchromatic, 520, 900},
    {"6_VCID_1", c_band_Thermal, 10400, 12500},
    {"6_VCID_2", u"Thermal_2", 10400, 12500},  // the same wavelengths with higher gain
};
inline constexpr SensorBand landImager[] = {
    {"1", u"CoastalAerosol", 435, 451},
    {"2", c_band_Blue, 452, 512},
    {"3", c_band_Green, 533, 590},
    {"4", c_band_Red, 636, 673},
    {"5", c_band_NearInfrared, 851, 879},
    {"6", c_band_ShortWaveInfrared_1, 1566, 1651},
    {"7", c_band_ShortWaveInfrared_2, 2107, 2294},
    {"8", c_band_Panchromatic, 503, 676},
    {"9", u"Cirrus", 1363, 1384},
    {"10", c_band_Thermal, 10600, 11190},
    {"11", u"Thermal_2", 11500, 12510},
};

// ---- Sentinel-2

inline constexpr SensorBand multispectralInstrument[] = {
    {"1", u"CoastalAerosol", 412, 456},
    {"2", c_band_Blue, 456, 533},
    {"3", c_band_Green, 538, 583},
    {"4", c_band_Red, 646, 684},
    {"5", u"RedEdge_1", 695, 714},
    {"6", u"RedEdge_2", 731, 749},
    {"7", u"RedEdge_3", 769, 797},
    {"8", c_band_NearInfrared, 760, 907},
    {"8A", u"NarrowNearInfrared", 837, 881},
    {"9", u"WaterVapour", 932, 958},
    {"10", u"Cirrus", 1337, 1412},
    {"11", c_band_ShortWaveInfrared_1, 1539, 1682},
    {"12", c_band_ShortWaveInfrared_2, 2078, 2320},
};

// Returns the bands for the number of a Landsat satellite.
inline std::span<const SensorBand> BandsOfLandsat(std::int32_t satellite, bool isMultispectralScanner) {
  if (satellite < 4) return firstMultispectralScanner;
  if (isMultispectralScanner) return multispectralScanner;
  if (satellite < 7) return thematicMapper;
  return satellite == 7 ? std::span<const SensorBand>(enhancedMapper) : landImager;
}

}  // namespace tovi
