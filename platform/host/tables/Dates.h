// Dates as people write them into tables and clauses.
#pragma once

#include <optional>

#include "platform/runtime/Variant.h"

namespace tovi {

// "20200131" as "2020-01-31", and "202001311230" with its time: file names have dates without signs.
String SpacedDate(TextView text);
// Whether a number beside dates stands for a year, as people write it. As days these numbers would all lie in 1905.
constexpr bool IsYear(double number) {
  constexpr int first = 1900, last = 2100;
  return number >= first && number <= last && number == static_cast<int>(number);
}
// The date that a value is or names, like "2022-06" and 20220601. None for all else, and for years, which are numbers.
std::optional<double> DateIn(const VARIANT& value);
// That of a text in a column of times, like "2018", "20180715" or "2018-07-15".
std::optional<double> TimeInDigits(TextView text);

}  // namespace tovi
