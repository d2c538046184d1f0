// Finds out from the names of bands which part of the spectrum they show.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

inline constexpr const char16_t* c_band_RedEdge = u"RedEdge";

// Returns the constant, like c_band_Red, for a band's name: Blue, Green, Red, RedEdge, NIR or NearInfrared, SWIR1 and
// SWIR2, in any letter case and also with blanks or "_". Null for all other names.
const char16_t* SpectralBandOfName(TextView name);

// Returns the band number in a name: "b4" for "B4", "B04" or "LC08_SR_B4"; empty for other names.
String ReadBandNumber(TextView name);

// Returns the band of classes or quality flags that a name ends with: "SCL" for "T46RER_20210908_SCL_20m".
// Empty for other names than SCL, QA_PIXEL, QA_RADSAT and QA_AEROSOL.
TextView FindClassOrFlagBand(TextView name);
// Returns the words for messages, like "near infrared".
String DescribeSpectralBand(TextView spectralBand);

}  // namespace tovi
