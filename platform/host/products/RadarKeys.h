// The keys of radar products, like "SAR_Product_Rows", and the kinds of their values.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// The value in the kind that belongs to a key whose name begins with "SAR_", whatever form its source has: a number, a
// boolean, a time's text, an object or list in JSON, else a text. Empty when it does not convert.
Variant AsSARValue(TextView name, const VARIANT& value);
// Key properties are found in any letter case, those of radar products only as they are spelt.
bool IsMisspeltSARKey(TextView name);
inline bool IsSARKey(TextView name) { return name.starts_with(u"SAR_"); }

}  // namespace tovi
