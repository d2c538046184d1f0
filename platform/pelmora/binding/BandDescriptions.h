// Key properties that many functions withhold.
#pragma once

#include "platform/vorlish/Names.h"

namespace tovi {

// What described the input's bands is not true for something computed from them.
inline constexpr const char16_t* bandDescriptions[] = {c_name_BandName,       c_name_SourceBandIndex,
                                                       c_name_BandProperties, c_name_WavelengthMin,
                                                       c_name_WavelengthMax,  c_name_DatasetTag};

}  // namespace tovi
