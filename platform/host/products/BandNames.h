// Reads the names of bands, which tell the part of the spectrum that they show.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

inline constexpr const char16_t* c_band_RedEdge = u"RedEdge";

// Returns the constant, like c_band_Red, for a band's name: Blue, Green, Red, RedEdge, NIR or NearInfrared, SWIR1 and
// SWIR2, in any letter case and also with blanks or "_". Null for all other names.
const char16_t* ReadLight(TextView name);

// Returns the band number in a name: "b4" for "B4", "B04" or "LC08_SR_B4"; empty for other names.
String ReadBandNumber(TextView name);

// An image that products have beside the bands, like classes and cloud probabilities.
struct OtherImage {
  TextView name;
  bool holdsCodes;                  // or bits
  std::optional<double> fill = {};  // value of pixels without data, unless other pixels have it, too
};
// Finds it by names like "SCL" and "T46RER_20210908T042701_SCL_20m"; null for other names.
const OtherImage* FindOtherImage(TextView name);
// Returns whether the name stands for codes. In files with several bands, only the name distinguishes these from
// measurements.
inline bool NamesCodes(TextView name) {
  const OtherImage* const image = FindOtherImage(name);
  return image && image->holdsCodes;
}

// Returns the words for messages, like "near infrared".
String DescribeLight(TextView kind);

}  // namespace tovi
