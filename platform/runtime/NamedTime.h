// Dates and times as texts name them, whatever calendar they belong to.
#pragma once

#include <chrono>

#include "platform/runtime/Variant.h"

namespace tovi {

struct NamedTime {
  int year = 1;
  unsigned month = 1, day = 1;
  std::chrono::milliseconds clock = {};  // since midnight UTC; before or beyond the day for some time zones
  enum Span { Moment, Day, Month, Year } span = Moment;  // what the text names: a day without a time is all of it
};

// The forms that StringToTime reads. Whether the calendar has the day is for the caller to see.
bool ReadNamedTime(TextView text, NamedTime& out);
String ToText(const NamedTime& time);  // "2020-01-31T12:30:15", with ".250" when there are milliseconds

}  // namespace tovi
