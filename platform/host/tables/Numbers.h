// Numbers as people write them into tables: in columns of texts, too, beside marks for what is missing.
#pragma once

#include <optional>

#include "platform/runtime/Variant.h"

namespace tovi {

// Whether a text only says that there is no value, like "", "-", "." or "n/a".
bool IsGap(TextView text) noexcept;
// That of a number, or of a text that is one. None for gaps and all other values.
std::optional<double> NumberIn(const VARIANT& value);

}  // namespace tovi
