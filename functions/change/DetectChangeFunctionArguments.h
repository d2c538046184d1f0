// Arguments of the function that returns when pixels have changed.
#pragma once

#include "functions/change/ChangeAnalysis.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviChangeType : std::int32_t {
  toviLatestChange,
  toviEarliestChange,
  toviLargestChange,
  toviNumberOfChanges,
  // These need changes with a duration, which only LandTrendr finds.
  toviLongestChange,
  toviShortestChange,
  toviFastestChange,
  toviSlowestChange,
};
inline constexpr Choice changeTypes[] = {
    {u"Latest", toviLatestChange},    {u"Earliest", toviEarliestChange}, {u"Largest", toviLargestChange},
    {u"Number", toviNumberOfChanges}, {u"Longest", toviLongestChange},   {u"Shortest", toviShortestChange},
    {u"Fastest", toviFastestChange},  {u"Slowest", toviSlowestChange},
};

// Which end of a segment is the date of the change. Hosts also pass other numbers for the end.
enum toviSegmentDate : std::int32_t { toviSegmentStart, toviSegmentEnd };
inline constexpr Choice segmentDates[] = {{u"Start", toviSegmentStart}, {u"End", toviSegmentEnd}};

enum toviChangeDirection : std::int32_t { toviAllChanges, toviIncreases, toviDecreases };
inline constexpr Choice changeDirections[] = {
    {u"All", toviAllChanges}, {u"Increase", toviIncreases}, {u"Decrease", toviDecreases}};

inline constexpr KindOfInput outputOfLandTrendr{u"the output of LandTrendr", [](const Raster& input) {
                                                  ChangeAnalysis analysis{};
                                                  return AnalysisOf(input, analysis) == S_OK &&
                                                         analysis == ChangeAnalysis::LandTrendr;
                                                }};

inline constexpr double lowestNumber = std::numeric_limits<double>::lowest(),
                        highestNumber = std::numeric_limits<double>::max();

struct IDetectChangeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2E0B7C64-6C1D-4B0E-9C57-83F1D94A6B20"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The output of CCDC or LandTrendr.")
  ARGUMENT(toviChangeType, ChangeType, .choices = changeTypes, .putsAny = true, .resolves = false, .whenAbsent = S_OK,
           .help =
               u"Which change a pixel tells the date of, as days since 1899-12-30, or Number for how many changes it "
               u"had; the last four need the output of LandTrendr.")
  ARGUMENT(std::int32_t, MaxNumberChanges, .fallback = 1, .low = 1, .resolves = false,
           .onlyWith = {u"ChangeType",
                        {toviLatestChange, toviEarliestChange, toviLargestChange, toviLongestChange, toviShortestChange,
                         toviFastestChange, toviSlowestChange}},
           .help = u"How many changes are told for each pixel, in a band each.")
  ARGUMENT(toviSegmentDate, SegmentDate, .choices = segmentDates, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether a lasting change is dated by its start or its end.")
  ARGUMENT(toviChangeDirection, ChangeDirection, .choices = changeDirections, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only rising or only falling values count as changes.")
  ARGUMENT(
      bool, FilterByYear, .resolves = false, .putsShort = true,
      .help =
          u"Whether only changes from MinimumYear to MaximumYear count; lasting ones have to begin and end in these "
          u"years.")
  ARGUMENT(std::int32_t, MinimumYear, .fallback = 1, .resolves = false, .isUnset = true,
           .onlyWith = {u"FilterByYear", {true}}, .help = u"The first year that counts.")
  ARGUMENT(std::int32_t, MaximumYear, .fallback = 1, .resolves = false, .isUnset = true,
           .onlyWith = {u"FilterByYear", {true}}, .help = u"The last year that counts.")
  ARGUMENT(bool, FilterByDuration, .resolves = false, .putsShort = true, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only changes from MinimumDuration to MaximumDuration count.")
  ARGUMENT(double, MinimumDuration, .low = 0, .resolves = false, .onlyWith = {u"FilterByDuration", {true}},
           .help = u"The shortest duration that counts, in years.")
  ARGUMENT(double, MaximumDuration, .fallback = highestNumber, .low = 0, .resolves = false,
           .onlyWith = {u"FilterByDuration", {true}},
           .help = u"The longest duration that counts, in years; without it there is no limit.")
  ARGUMENT(bool, FilterByMagnitude, .resolves = false, .putsShort = true, .onlyFor = &outputOfLandTrendr,
           .help =
               u"Whether only changes from MinimumMagnitude to MaximumMagnitude count. Without it, the latest change "
               u"may be a piece in which nothing changes.")
  ARGUMENT(double, MinimumMagnitude, .low = 0, .resolves = false, .onlyWith = {u"FilterByMagnitude", {true}},
           .help = u"The smallest change that counts, in units of the pixels and without its sign.")
  ARGUMENT(
      double, MaximumMagnitude, .fallback = highestNumber, .low = 0, .resolves = false,
      .onlyWith = {u"FilterByMagnitude", {true}},
      .help =
          u"The largest change that counts, in units of the pixels and without its sign; without it there is no limit.")
  ARGUMENT(bool, FilterByStartValue, .resolves = false, .putsShort = true, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only changes that begin between MinimumStartValue and MaximumStartValue count.")
  ARGUMENT(double, MinimumStartValue, .fallback = lowestNumber, .resolves = false,
           .onlyWith = {u"FilterByStartValue", {true}},
           .help = u"The lowest value before a change that counts; without it there is no limit.")
  ARGUMENT(double, MaximumStartValue, .fallback = highestNumber, .resolves = false,
           .onlyWith = {u"FilterByStartValue", {true}},
           .help = u"The highest value before a change that counts; without it there is no limit.")
  ARGUMENT(bool, FilterByEndValue, .resolves = false, .putsShort = true, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only changes that end between MinimumEndValue and MaximumEndValue count.")
  ARGUMENT(double, MinimumEndValue, .fallback = lowestNumber, .resolves = false,
           .onlyWith = {u"FilterByEndValue", {true}},
           .help = u"The lowest value after a change that counts; without it there is no limit.")
  ARGUMENT(double, MaximumEndValue, .fallback = highestNumber, .resolves = false,
           .onlyWith = {u"FilterByEndValue", {true}},
           .help = u"The highest value after a change that counts; without it there is no limit.")
};
struct IDetectChangeFunctionArguments2 : Interface<IDetectChangeFunctionArguments> {
  static constexpr GUID iid = "7D5A1F38-0E92-4C3B-A6D4-1B8E5C07F9A2"_guid;
};
struct IDetectChangeFunctionArguments3 : Interface<IDetectChangeFunctionArguments2> {
  static constexpr GUID iid = "B94C60D1-52AF-4E77-8D13-6F2A90E3C5B8"_guid;
};

}  // namespace tovi
