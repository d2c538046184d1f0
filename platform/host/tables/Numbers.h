// Numbers as people write them into tables: in columns of texts, too, beside marks for what is missing.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// Whether a text only says that there is no value, like "", "-", "." or "n/a".
bool IsGap(TextView text) noexcept;

// A number in any country's form, like "1,250.5", "1.250,5", "1'250", "\u221212,5" or "80 %".
struct WrittenNumber {
  double value = 0;
  bool isWhole = false;
  char16_t decimalMark = 0;  // which the text shows, as "1.5" and "1,250,000" do the point; 0 for none
  char16_t openMark = 0;     // that of "1.250" or "1,250", which may also stand between thousands
};
// An open mark is a decimal one where it is the given one.
std::optional<WrittenNumber> ReadWrittenNumber(TextView text, char16_t decimalMark = u'.');

// That of a number, or of a text that is one. None for gaps and all other values.
std::optional<double> NumberIn(const VARIANT& value);

}  // namespace tovi
