// Dates as people write them into tables and clauses.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// Dates that other programs and people write, as ReadNamedTime takes them: "2020-01-31" for "20200131", "31.1.2020",
// "31 Jan 2020" and "Jan 31, 2020", "2020-01" for "202001" and "January 2020", and "2020-01-31T12:30" for
// "202001311230" and "20200131T1230Z", "2020-12-31" for "31/12/2020" and "12-31-2020". Other texts stay as they are:
// nobody knows which month 1/2/2020 means.
String SpacedDate(TextView text);
// The same for a text in a column that writes dates in a form, which tells the month of 1/2/2020 and the century of
// 31.12.20. Times of day are those of day 0, and durations like 26:15 end on a later one.
String SpacedDate(TextView text, TextView form);
inline constexpr TextView clockForm = u"h:m";
// "31/12/2020" and "12-31-20", perhaps with a time, as ParseDate takes them; "" for all else.
String DateWithYearBehind(TextView text, bool isMonthFirst);
// How a column writes its dates, by the shortest one: "d.m.y" for "31.12.2020" and "D.M.y" for "1.12.2020", which has
// no zeros, and "d.m.Y" for "31.12.20".
String FormOfDate(TextView date, bool isMonthFirst);
String DateInForm(double date, TextView form);  // without a form, as DateToText does
// What a number beside dates names, as people write it: "2018", "2018-07" for 201807, "2018-07-15" for 20180715. Empty
// for a number of days: as such, years would all lie in 1904 and 1905, and months after 2360.
String DateInDigits(double number);
// The date that a value is or names, like "2022-06" and 20220601. None for all else, and for shorter numbers, which may
// count anything.
std::optional<double> DateIn(const VARIANT& value);
// That of a text in a column of times, like "2018", "201807", "20180715" or "2018-07-15".
std::optional<double> TimeInDigits(TextView text);

}  // namespace tovi
