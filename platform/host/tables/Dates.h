// Dates in tables, clauses and names.
#pragma once

#include "platform/host/tables/Fields.h"

namespace tovi {

// Adds separators to a date, as ReadNamedTime needs them: "2020-01-31" for "20200131", "2020-01" for "202001", and
// "2020-01-31T12:30" for "202001311230" and "20200131T1230Z". Returns other texts unchanged.
String WithDateSeparators(TextView text);
// Returns the date that the digits of a number form: "2018", "2018-07" for 201807, "2018-07-15" for 20180715. Empty for
// other numbers, which count days.
String DateInDigits(double number);
// Returns the date in a value: a date, a text, or a number for DateInDigits. Empty for other values.
std::optional<double> DateIn(const VARIANT& value);

// Returns Date for texts and integers in the fields StdTime and StdTime_Max, because text files have no dates.
toviFieldType TypeOfTimeField(TextView name, toviFieldType type);
// Converts a text with a date, or with a number of days, to a date. Empty for other texts.
Variant DateOrDaysIn(const String& text);

}  // namespace tovi
