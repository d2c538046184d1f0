// Dates in tables, clauses and names.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// Dates without signs as ReadNamedTime takes them: "2020-01-31" for "20200131", "2020-01" for "202001", and
// "2020-01-31T12:30" for "202001311230" and "20200131T1230Z". Other texts stay as they are.
String SpacedDate(TextView text);
// What a whole number names beside dates: "2018", "2018-07" for 201807, "2018-07-15" for 20180715. Empty for others,
// which count days.
String DateInDigits(double number);
// The date that a value is or names. None for all else.
std::optional<double> DateIn(const VARIANT& value);

}  // namespace tovi
