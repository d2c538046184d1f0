// What the names of bands tell about the light that these see.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

inline constexpr const char16_t* c_band_RedEdge = u"RedEdge";

// Returns the constant, like c_band_Red, for a band's name: Blue, Green, Red, RedEdge, NIR or NearInfrared, SWIR1 and
// SWIR2, in any letter case and also with blanks or "_". Null for all other names.
const char16_t* ReadLight(TextView name);

// Returns the band number in a name: "b4" for "B4", "B04" or "LC08_SR_B4"; empty for other names.
String ReadBandNumber(TextView name);

// An image that products have beside the bands of light, like classes and chances of clouds.
struct OtherImage {
  TextView name;
  bool holdsCodes;                  // or bits
  std::optional<double> fill = {};  // what pixels without data hold, unless that means something elsewhere
};
// By names like "SCL" and "T46RER_20210908T042701_SCL_20m"; null for others.
const OtherImage* FindOtherImage(TextView name);
// In files of several bands nothing but the name tells codes from what was measured.
inline bool NamesCodes(TextView name) {
  const OtherImage* const image = FindOtherImage(name);
  return image && image->holdsCodes;
}

// For people: "near infrared".
String DescribeLight(TextView kind);

}  // namespace tovi
