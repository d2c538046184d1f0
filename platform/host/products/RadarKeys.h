// The keys of radar products, like "SAR_Product_Rows", and the kinds of their values.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// Converts a value to the type that belongs to a key whose name begins with "SAR_": a number, a truth value, the text
// of a time, an object or a list in JSON, or any other text. Empty if this is not possible.
Variant AsSARValue(TextView name, const VARIANT& value);
// Returns whether the name is such a key in another letter case. Other key properties are found in any letter case, but
// those of radar products only as they are spelt.
bool IsMisspeltSARKey(TextView name);
// The noise of a band: as vectors, which functions read, and as the tables of Sentinel-1 from which these are computed.
inline constexpr const char16_t* noiseVectorsKey = u"SAR_Noise_NoiseVectors";
inline constexpr const char16_t* noiseTablesKey = u"SAR_Noise_Tables";

// For an image that was resampled to the pixels of another one: the keys with its own orbit and time.
inline constexpr const char16_t* acquisitionKey = u"SAR_Acquisition";

inline bool IsSARKey(TextView name) { return name.starts_with(u"SAR_"); }

}  // namespace tovi
