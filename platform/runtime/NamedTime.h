// Parses dates and times in texts, in any calendar.
#pragma once

#include <chrono>

#include "platform/runtime/Variant.h"

namespace tovi {

// A date and time as written in a text. Only a calendar can convert it to a moment.
struct NamedTime {
  int year = 1;
  unsigned month = 1, day = 1;
  std::chrono::milliseconds clock = {};  // since midnight UTC; negative or above 24 hours for some time zones
  enum Span { Moment, Day, Month, Year } span = Moment;  // precision; a date without a time is a whole day
};

// Accepts the same formats as StringToTime. The caller checks whether the day exists in its calendar.
bool ReadNamedTime(TextView text, NamedTime& out);
String ToText(const NamedTime& time);  // "2020-01-31T12:30:15", with ".250" if there are milliseconds

}  // namespace tovi
