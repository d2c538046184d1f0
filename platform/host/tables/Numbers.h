// Numbers in tables.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// Returns a number, also if it is stored as a text with a decimal point. Empty for all other values.
inline std::optional<double> NumberIn(const VARIANT& value) {
  double number = 0;
  const bool isNumber =
      value.vt == VT_BSTR ? ParseNumber(View(value.bstrVal), number) : IsNumeric(value) && To(value, number);
  return isNumber && !std::isnan(number) ? std::optional(number) : std::nullopt;
}

// Returns whether a text in a column of numbers stands for a missing value.
inline bool IsMissingMark(TextView text) {
  constexpr TextView marks[] = {u"", u"-", u"NA", u"N/A", u"NaN", u"null"};
  return ContainsNoCase(marks, Trim(text));
}

}  // namespace tovi
