/*
 * Checks how times move between texts, numbers of days and the units and calendars of data files.
 * Texts go through StringToTime and TimeToString, the host's own dates through DateToTime and
 * TimeToDate, and calendar steps through AddTime. A SourceTime must first be filled by Parse from
 * a unit and a calendar; after that ToStdTime, FromStdTime, FromText and ToText work on its axis,
 * and the tests check that they agree with each other. The cases are mostly tables run by one
 * loop, which prints the text or unit of a case that fails.
 */
#include "platform/host/multidimensional/SourceTime.h"
#include "platform/host/multidimensional/StdTime.h"
#include "platform/host/tables/Dates.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// These times are days since 1899-12-30.
TEST(StdTimeTest, ReadsAndWritesTimes) {
  // The written form is fuller than what can be read: date, "T" and time down to seconds, with
  // milliseconds only where there are some. A zone is converted to UTC, so 01:00+02:00 on 1
  // January becomes 23:00 on the day before, 43831 - 1/24. Days before the epoch still count
  // forwards: 06:00 on 1899-12-29 is -1 + 0.25 = -0.75.
  const struct {
    const char16_t* text;
    double time;
    const char16_t* written;
  } cases[] = {
      {u"2020-01-01", 43831, u"2020-01-01T00:00:00"},
      {u"2020/2/29 18:00", 43890.75, u"2020-02-29T18:00:00"},
      {u"2020-02-29T06:00:00.250Z", 43890.25 + 0.25 / 86400, u"2020-02-29T06:00:00.250"},
      {u"2020-01-01T01:00+02:00", 43831 - 1 / 24.0, u"2019-12-31T23:00:00"},
      {u"2020-02-29T06", 43890.25, u"2020-02-29T06:00:00"},
      {u"1-01-01", -693593, u"0001-01-01T00:00:00"},
      {u"1899-12-29T06:00:00", -0.75, u"1899-12-29T06:00:00"},
      {u"9999-12-31", 2958465, u"9999-12-31T00:00:00"},
      {u"2020", 43831, u"2020-01-01T00:00:00"},
      {u"2020-02", 43862, u"2020-02-01T00:00:00"},
  };
  for (const auto& c : cases) {
    double time = 0;
    EXPECT_EQ(StringToTime(c.text, time), S_OK) << ToUtf8(c.text);
    EXPECT_DOUBLE_EQ(time, c.time) << ToUtf8(c.text);
    // This writes the time that was just read, not the expected one, so it also checks the round
    // trip.
    EXPECT_EQ(TimeToString(time), c.written);
  }
  // Five digits such as 43831 are not taken for a year or a day number, and year 0 is refused. An
  // hour without minutes is accepted after "T", as in 2020-02-29T06 above, but not after a space.
  // A zone needs more than one digit.
  for (const char16_t* wrong :
       {u"", u"x", u"100", u"43831", u"2021-02-29", u"2020-13-01", u"2020-01-01x", u"0000-01-01", u"2020-01-01T25:00",
        u"2020-01-01 12", u"2020-01-01T12:00+1", u"-5-01-01"}) {
    // The 7 shows that a failed call leaves the caller's time as it was.
    double time = 7;
    EXPECT_EQ(StringToTime(wrong, time), E_INVALIDARG) << ToUtf8(wrong);
    EXPECT_EQ(time, 7);
  }
}

// Digits are grouped by their count: six are a year and a month, eight a date, twelve add hours
// and minutes. "T" or "_" may stand before the time, and a final "Z" is dropped. Texts of another
// form come back unchanged, so that a later parser can decide about them.
TEST(DatesTest, NeedNoSeparators) {
  for (const auto& [text, date] : {std::pair{u"20200131", u"2020-01-31"},
                                   {u"202001", u"2020-01"},
                                   {u"202001311230", u"2020-01-31T12:30"},
                                   {u"20200131T123015Z", u"2020-01-31T12:30:15"},
                                   {u"20200131_1230", u"2020-01-31T12:30"},
                                   {u"2020-01-31", u"2020-01-31"},
                                   {u"31.1.2020", u"31.1.2020"},
                                   {u"soon", u"soon"}})
    EXPECT_EQ(WithDateSeparators(text), date) << ToUtf8(text);
}

// Half past midnight at +02:00 is 22:30 UTC on the day before, 1.5 hours before 43831. 23:00 at
// -03:00 is 02:00 UTC on the next day, 26 hours after it. Without a date, value_or(0) makes the
// comparison fail instead of reading an empty optional.
TEST(DatesTest, CanMoveToAnotherDayWithTheTimeZone) {
  for (const auto& [text, hours] : {std::pair{u"2020-01-01T00:30+02:00", -1.5}, {u"2020-01-01T23:00-03:00", 26.0}})
    EXPECT_DOUBLE_EQ(DateIn(Variant(text)).value_or(0), 43831 + hours / 24) << ToUtf8(text);
}

// In a host date the whole part is the day and the size of the fraction is the time of day, also
// below zero. So -1.25 is day -1 at 06:00, which is -1 + 0.25 = -0.75 as a continuous time. From
// zero on, both counts are equal. Halves and quarters are exact in binary, hence the exact
// comparison.
TEST(StdTimeTest, DatesOfTheHostCountTheTimeOfDayAwayFromZero) {
  for (const auto& [date, time] : {std::pair{-1.25, -0.75}, {-1.0, -1.0}, {2.5, 2.5}, {-693593.5, -693592.5}}) {
    EXPECT_EQ(DateToTime(date), time);
    EXPECT_EQ(TimeToDate(time), date);
  }
}

// Whole months and years keep the day of the month, or take the last day if the month is shorter:
// 31 January plus one month is 29 February in 2020. A fraction of a month is a share of that
// month's length, so half of February 2021 is 14 days. Names of units match in upper or lower
// case, in singular or plural, and an unknown name gives 0.
TEST(StdTimeTest, StepsFollowTheCalendar) {
  const struct {
    const char16_t* from;
    double count;
    toviTimeUnits unit;
    const char16_t* to;
  } cases[] = {
      {u"2020-01-31", 1, toviTimeMonths, u"2020-02-29T00:00:00"},
      {u"2020-02-29", 1, toviTimeYears, u"2021-02-28T00:00:00"},
      {u"2020-01-31", -2, toviTimeMonths, u"2019-11-30T00:00:00"},
      {u"2021-02-01", 0.5, toviTimeMonths, u"2021-02-15T00:00:00"},
      {u"2020-01-01", 1.5, toviTimeHours, u"2020-01-01T01:30:00"},
      {u"2020-01-01", 2, toviTimeWeeks, u"2020-01-15T00:00:00"},
      {u"2020-01-01", 1, toviTimeCenturies, u"2120-01-01T00:00:00"},
  };
  for (const auto& c : cases) {
    double from = 0;
    ASSERT_EQ(StringToTime(c.from, from), S_OK);
    EXPECT_EQ(TimeToString(AddTime(from, c.count, c.unit)), c.to) << ToUtf8(c.from);
  }
  // Hosts and documents use the numbers of toviTimeUnits.
  for (const auto& [name, unit] :
       {std::pair{u"DAYS", 5}, {u"month", 7}, {u"YEAR", 8}, {u"centuries", 10}, {u"aeon", 0}})
    EXPECT_EQ(StringToTimeUnits(name), unit);
}

// The expected numbers were computed with Python's cftime.
TEST(SourceTimeTest, UnderstandsUnitsAndCalendars) {
  // The result is the day with the same date in our calendar, not the same distance from the
  // epoch. In the Julian calendar, day 2451545 is 19 December 1999 at noon, hence 36513.5, which
  // is 13 days less than for the standard calendar. A zone in the unit moves the origin: 12:00 at
  // -6:00 is 18:00 UTC, and three hours later it is 21:00 on day 2.
  const struct {
    const char16_t *unit, *calendar;
    double value, time;
  } cases[] = {
      {u"days since 2020-01-01", u"standard", 0, 43831},
      {u"days since 1850-1-1 00:00:0.0", u"proleptic_gregorian", 31.5, -18228.5},
      {u"hours since 1900-01-01 12:00:00 -6:00", u"gregorian", 3, 2 + 21 / 24.0},
      {u"hours since 1900-01-01 12:00:00 -0630", u"gregorian", 3, 2 + 21.5 / 24},
      {u"seconds since 1970-01-01T00:00:00Z", u"", 86400, 25570},
      {u"sec UTC", u"", 3600, 25569 + 1 / 24.0},       // since 1970
      {u"days since 1-1-1", u"standard", 1, -693592},  // 2 January; dates before the reform are Julian
      {u"days since 1-1-1", u"proleptic_gregorian", 1, -693592},
      {u"days since 1582-10-04", u"standard", 1, -115858},  // the next day is the 15th
      {u"days since 2000-01-01", u"julian", 0, 36526},
      {u"days since 1999-01-01", u"noleap", 365, 36526},
      {u"days since 2000-01-01", u"365_day", 59, 36586},  // there is no 29 February
      {u"days since 2000-01-01", u"360_day", 30, 36557},  // 1 February
      {u"days since 2000-01-01", u"360_day", 45, 36572},  // 16 February
      {u"days since 2001-01-01", u"360_day", 29, 36921},  // 30 January
      {u"days since 2001-01-01", u"360_day", 58.5,
       36950 + 86355 / 86400.0},  // 29 February, in the last minute of the 28th
      {u"days since -4713-01-01 12:00:00", u"standard", 2451545, 36526.5},
      {u"days since -4713-01-01 12:00:00", u"julian", 2451545, 36513.5},
      {u"microseconds since 2000-01-01", u"", 3.6e9, 36526 + 1 / 24.0},
      {u"ns since 2000-01-01", u"", 8.64e13, 36527},
      {u"days since 2001-01-01", u"all_leap", 366, 37257},
      // 2001-02-29 does not exist in our calendar
      {u"days since 2001-01-01", u"all_leap", 59, 36950 + 86399999 / 86400000.0},
      {u"months since 2000-01-31", u"standard", 1, 36585},
      {u"months since 2001-02-01", u"", 0.5, 36923 + 14},
      {u"years since 2000-01-01", u"noleap", 2, 37257},
  };
  for (const auto& c : cases) {
    SourceTime axis;
    ASSERT_TRUE(SourceTime::Parse(c.unit, c.calendar, axis)) << ToUtf8(c.unit);
    // The tolerance of 1e-8 days is a little less than a millisecond.
    EXPECT_NEAR(axis.ToStdTime(c.value), c.time, 1e-8) << ToUtf8(c.unit) << " " << ToUtf8(c.calendar);
    // The tolerance grows with the value, because a double near 36527 days has steps of about 0.6
    // µs and cannot return every nanosecond. For 8.64e13 ns it allows 8.64e7 ns, or 86 ms.
    EXPECT_NEAR(axis.FromStdTime(c.time), c.value, 1e-6 * std::max(1.0, c.value)) << ToUtf8(c.unit);
  }
  // An empty calendar is accepted above, so these units fail for their own faults: no unit of
  // time, an unknown unit, no date, a day that February lacks, or a word left over after the date.
  // Only "mayan" fails for its calendar.
  for (const auto& [unit, calendar] : {std::pair{u"metres", u""},
                                       {u"fortnights since 2000-01-01", u""},
                                       {u"days since yesterday", u""},
                                       {u"days since 2000-02-30", u""},
                                       {u"days since 2000-01-01", u"mayan"},
                                       {u"days since 2000-01-01 noon", u""}}) {
    SourceTime axis;
    EXPECT_FALSE(SourceTime::Parse(unit, calendar, axis)) << ToUtf8(unit);
  }
}

// Texts are dates in the file's own calendar. The expected numbers were computed with Python's cftime.
TEST(SourceTimeTest, DatesAreThoseOfTheCalendar) {
  // The precision of a text decides how long a period it names, here counted in the unit of the
  // axis: "2001" is a year of 360 days, "2000-02" a month of 30. A text with a time of day is an
  // instant of length 0. In "noleap", 1 March 2004 is day 4 · 365 + 59 = 1519.
  const struct {
    const char16_t *unit, *calendar, *text;
    double value, length;
  } cases[] = {
      {u"days since 2000-01-01", u"360_day", u"2000-02-30", 59, 1},
      {u"days since 2000-01-01", u"360_day", u"2000-02", 30, 30},
      {u"days since 2000-01-01", u"360_day", u"2001", 360, 360},
      {u"days since 2000-01-01", u"360_day", u"2000-12-30T07:00:01", 359 + 25201 / 86400.0, 0},
      {u"days since 2001-01-01", u"366_day", u"2001-02-29", 59, 1},
      {u"hours since 2001-01-01", u"all_leap", u"2001-02-28T07:00", 58 * 24 + 7, 0},
      {u"days since 2000-01-01", u"noleap", u"2004-03-01", 1519, 1},
      {u"days since 2000-01-01", u"julian", u"1999-12-25", -7, 1},
      {u"days since 2000-01-01", u"julian", u"2100-02-29", 36584, 1},
      {u"days since 1582-10-04", u"standard", u"1582-10-15", 1, 1},
      {u"days since 1400-01-01", u"standard", u"1500-02-29", 36584, 1},
      {u"days since 2000-01-01", u"", u"2000-12", 335, 31},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(ToUtf8(c.text) + " " + ToUtf8(c.calendar));
    SourceTime axis;
    ASSERT_TRUE(SourceTime::Parse(c.unit, c.calendar, axis));
    // In days, like start and end, and slightly more than one millisecond.
    constexpr double millisecond = 1.2e-8;
    double start = 0, end = 0;
    ASSERT_EQ(axis.FromText(c.text, start, end), S_OK);
    EXPECT_EQ(start, axis.ToStdTime(c.value));
    if (c.length == 0) EXPECT_EQ(end, start);
    else EXPECT_NEAR(end, axis.ToStdTime(c.value + c.length), 2 * millisecond);
    const bool endsBeforeNext = end < axis.ToStdTime(c.value + c.length);  // so that periods do not overlap
    // For an instant, both sides of the comparison are the same time, so it must be false. A
    // period has to end strictly before the next one begins.
    EXPECT_EQ(endsBeforeNext, c.length > 0);
    const String written = axis.ToText(start);
    // ToText writes down to seconds, so only as many characters are compared as the text had:
    // "2000-02" with the start of "2000-02-01T00:00:00". The length then shows that rounding has
    // not added milliseconds.
    EXPECT_EQ(written.substr(0, View(c.text).size()), c.text);
    EXPECT_EQ(written.size(), View(u"2000-01-01T00:00:00").size());
  }
  SourceTime axis;
  ASSERT_TRUE(SourceTime::Parse(u"days since 2000-01-01", u"360_day", axis));
  double start = 0, end = 0;
  // Months of this calendar have 30 days, so even 31 January is refused.
  for (const char16_t* wrong : {u"2000-01-31", u"2000-13", u"2000-00-10", u"", u"5"})
    EXPECT_EQ(axis.FromText(wrong, start, end), E_INVALIDARG) << ToUtf8(wrong);
}

// Dates that are written as numbers, like 20200131. The expected times are those of "days since …" above.
TEST(SourceTimeTest, ReadsWrittenDates) {
  // The digits are read by their places and not as a count: 20200131.25 is 31 January 2020 at
  // 06:00, or 43861.25. The fraction belongs to the smallest part that is written, so 200102.5 is
  // the middle of February 2001, 14 days after its start.
  const struct {
    const char16_t *unit, *calendar;
    double value, time;
  } cases[] = {
      {u"day as %Y%m%d.%f", u"standard", 20200131.25, 43861.25},
      {u"day as %Y%m%d.%f", u"360_day", 20000201, 36557},
      {u"day as %Y%m%d.%f", u"proleptic_gregorian", 18500101, -18260},
      {u"month as %Y%m.%f", u"", 200102.5, 36923 + 14},
      {u"year as %Y.%f", u"noleap", 2002, 37257},
  };
  for (const auto& c : cases) {
    SourceTime written, steps;
    ASSERT_TRUE(SourceTime::Parse(c.unit, c.calendar, written)) << ToUtf8(c.unit);
    EXPECT_NEAR(written.ToStdTime(c.value), c.time, 1e-8) << ToUtf8(c.unit) << " " << ToUtf8(c.calendar);
    // FromStdTime of such an axis does not return digits of a date but steps in the unit that
    // UnitOfSteps gives. A second axis with that unit and the same calendar must therefore lead
    // back to the same time.
    ASSERT_TRUE(SourceTime::Parse(SourceTime::UnitOfSteps(c.unit), c.calendar, steps));
    EXPECT_NEAR(steps.ToStdTime(written.FromStdTime(c.time)), c.time, 1e-8) << ToUtf8(c.unit);
  }
}

// NaN stands for "no time" and must be tested with isnan, since it is not equal to itself. In
// written dates it also stands for days and months that do not exist, such as 29 February 2021 or
// month 13, and for too few digits.
TEST(SourceTimeTest, NumbersBeyondEveryCalendarAreNoTime) {
  SourceTime axis;
  ASSERT_TRUE(SourceTime::Parse(u"days since 2000-01-01", u"", axis));
  for (const double value : {9.96921e36, -1e300, std::nan("")}) EXPECT_TRUE(std::isnan(axis.ToStdTime(value)));
  ASSERT_TRUE(SourceTime::Parse(u"day as %Y%m%d.%f", u"", axis));
  for (const double value : {20210229.0, 20201301.0, 2020.0, 9.96921e36, -1.0, std::nan("")})
    EXPECT_TRUE(std::isnan(axis.ToStdTime(value))) << value;
}

TEST(TimeTest, RecognisesCompactForms) {
  // Twelve digits are a date with hours and minutes, and the spaces around them do not matter
  // after ValidateTimeValue. The wrong texts below have an impossible day, seven digits, an
  // impossible time or separators, and get an empty format.
  EXPECT_EQ(GetTimeValueFormat(ValidateTimeValue(u" 202002291830 ")), u"YYYYMMDDhhmm");
  for (const char16_t* wrong : {u"20200230", u"2020022", u"202002292460", u"2020-2-2"})
    EXPECT_EQ(GetTimeValueFormat(wrong), u"");
}

}  // namespace
}  // namespace tovi::test
