// What the names of bands tell about the light that these see.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

inline constexpr const char16_t* c_band_RedEdge = u"RedEdge";

// The kind of light, by names like c_band_Red, that a name stands for; null for a name that says nothing. "NIR",
// "Near-Infrared" and "Band 5 (near infrared)" are one kind. Of several bands of a kind, the least rank is the one
// that is mostly meant.
struct NamedLight {
  const char16_t* kind = nullptr;
  std::size_t rank = 0;
};
NamedLight ReadLight(TextView name);

// A band's number in its name: "b4" for "B4", "B04" or "LC08_SR_B4"; empty for other names. "Band_4" only counts bands.
String ReadBandNumber(TextView name);

// Whether a name says one of these, so that it is worth taking from a file or a variable that holds one band.
inline bool TellsLight(TextView name) { return ReadLight(name).kind || !ReadBandNumber(name).empty(); }

// "VV" for a radar band in "S1B_20200131_VV"; empty for other names, and for several.
String ReadPolarisation(TextView name);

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

// As variables, GDAL calls bands without a name "Band1", "Band2" and so on, and describes them in these words.
inline constexpr TextView countsBands = u"GDAL Band Number ";
inline bool OnlyCountsBands(TextView description) { return description.starts_with(countsBands); }

// For people: "near infrared".
String DescribeLight(TextView kind);

}  // namespace tovi
