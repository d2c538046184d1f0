// Numbers in tables.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// That of a number, or of a text that is one, with a decimal point. None for all other values.
inline std::optional<double> NumberIn(const VARIANT& value) {
  double number = 0;
  const bool isNumber =
      value.vt == VT_BSTR ? ParseNumber(View(value.bstrVal), number) : IsNumeric(value) && To(value, number);
  return isNumber && !std::isnan(number) ? std::optional(number) : std::nullopt;
}

}  // namespace tovi
