// The keys of radar products, like "SAR_Product_Rows", and the kinds of their values.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// The value in the kind that belongs to a key whose name begins with "SAR_", whatever form its source has: a number, a
// boolean, a time's text, an object or list in JSON, else a text. Empty when it does not convert.
Variant AsSARValue(TextView name, const VARIANT& value);
// Key properties are found in any letter case, those of radar products only as they are spelt.
bool IsMisspeltSARKey(TextView name);
// The noise of a band, by vectors that functions read, and by the tables of Sentinel-1 that these are made of.
inline constexpr const char16_t* noiseVectorsKey = u"SAR_Noise_NoiseVectors";
inline constexpr const char16_t* noiseTablesKey = u"SAR_Noise_Tables";

// Of an image that was laid on the pixels of another one: the keys that tell from where and when it was taken.
inline constexpr const char16_t* acquisitionKey = u"SAR_Acquisition";

inline bool IsSARKey(TextView name) { return name.starts_with(u"SAR_"); }

}  // namespace tovi
