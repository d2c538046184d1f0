// Properties of an input that many functions do not pass on.
#pragma once

#include <algorithm>
#include <array>

#include "platform/names/Names.h"

namespace tovi {

// These describe the input's bands, and are not valid for values computed from them.
inline constexpr const char16_t* bandDescriptions[] = {c_name_BandName,       c_name_SourceBandIndex,
                                                       c_name_BandProperties, c_name_WavelengthMin,
                                                       c_name_WavelengthMax,  c_name_DatasetTag};

// For a function that withholds more properties: constexpr auto inputPropertiesNotPassedOn =
// BandDescriptionsAnd(c_name_Unit);
template <class... Names>
constexpr auto BandDescriptionsAnd(Names... others) {
  std::array<const char16_t*, std::size(bandDescriptions) + sizeof...(others)> names{others...};
  std::ranges::copy(bandDescriptions, names.begin() + sizeof...(others));
  return names;
}

// These describe an image, and are not valid for an output without its pixel values.
inline constexpr auto imageDescriptions = BandDescriptionsAnd(
    c_name_DataType, c_name_AcquisitionDate, c_name_CloudCover, c_name_SensorName, c_name_SensorAzimuth,
    c_name_SensorElevation, c_name_SunElevation, c_name_OffNadir, c_name_ParentRasterType);

}  // namespace tovi
