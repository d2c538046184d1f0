// Arguments of the function that returns when pixels have changed.
#pragma once

#include "functions/change/ChangeAnalysis.h"
#include "platform/toolkit/arguments/TypedArguments.h"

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
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster, .help = u"The output of CCDC or LandTrendr.")
  ARGUMENT(toviChangeType, ChangeType, .choices = changeTypes, .settersAcceptAnyNumber = true, .codeIfAbsent = S_OK,
           .help =
               u"The change whose date is returned, as days since 1899-12-30, or Number for the number of changes. The "
               u"last four need the output of LandTrendr.")
  ARGUMENT(std::int32_t, MaxNumberChanges, .fallback = 1, .low = 1,
           .onlyWith = {u"ChangeType",
                        {toviLatestChange, toviEarliestChange, toviLargestChange, toviLongestChange, toviShortestChange,
                         toviFastestChange, toviSlowestChange}},
           .help = u"The number of changes per pixel. Each one gets a band.")
  ARGUMENT(toviSegmentDate, SegmentDate, .choices = segmentDates, .settersAcceptAnyNumber = true, .codeIfAbsent = S_OK,
           .onlyFor = &outputOfLandTrendr,
           .help = u"Whether the date of a lasting change is its start, the last image before it, or its end.")
  ARGUMENT(toviChangeDirection, ChangeDirection, .choices = changeDirections, .settersAcceptAnyNumber = true,
           .codeIfAbsent = S_OK, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only increases or only decreases count as changes.")
  ARGUMENT(bool, FilterByYear, .storesBooleanAsShort = true,
           .help =
               u"Whether only changes from MinimumYear to MaximumYear count. Lasting changes must begin and end in "
               u"these years.")
  ARGUMENT(std::int32_t, MinimumYear, .fallback = 1, .helpOmitsDefault = true, .onlyWith = {u"FilterByYear", {true}},
           .help = u"The first year of the range.")
  ARGUMENT(std::int32_t, MaximumYear, .fallback = 1, .helpOmitsDefault = true, .onlyWith = {u"FilterByYear", {true}},
           .help = u"The last year of the range.")
  ARGUMENT(bool, FilterByDuration, .storesBooleanAsShort = true, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only changes from MinimumDuration to MaximumDuration count.")
  ARGUMENT(double, MinimumDuration, .low = 0, .onlyWith = {u"FilterByDuration", {true}},
           .help = u"The shortest duration, in years.")
  ARGUMENT(double, MaximumDuration, .fallback = highestNumber, .low = 0, .onlyWith = {u"FilterByDuration", {true}},
           .help = u"The longest duration, in years. Default: no limit.")
  ARGUMENT(bool, FilterByMagnitude, .storesBooleanAsShort = true, .onlyFor = &outputOfLandTrendr,
           .help =
               u"Whether only changes from MinimumMagnitude to MaximumMagnitude count. Otherwise, the latest change "
               u"can be a segment without any change.")
  ARGUMENT(double, MinimumMagnitude, .low = 0, .onlyWith = {u"FilterByMagnitude", {true}},
           .help = u"The smallest magnitude, in the unit of the pixels, without its sign.")
  ARGUMENT(double, MaximumMagnitude, .fallback = highestNumber, .low = 0, .onlyWith = {u"FilterByMagnitude", {true}},
           .help = u"The largest magnitude, in the unit of the pixels, without its sign. Default: no limit.")
  ARGUMENT(
      bool, FilterByStartValue, .storesBooleanAsShort = true, .onlyFor = &outputOfLandTrendr,
      .help = u"Whether only changes count whose first value lies between MinimumStartValue and MaximumStartValue.")
  ARGUMENT(double, MinimumStartValue, .fallback = lowestNumber, .onlyWith = {u"FilterByStartValue", {true}},
           .help = u"The lowest value before the change. Default: no limit.")
  ARGUMENT(double, MaximumStartValue, .fallback = highestNumber, .onlyWith = {u"FilterByStartValue", {true}},
           .help = u"The highest value before the change. Default: no limit.")
  ARGUMENT(bool, FilterByEndValue, .storesBooleanAsShort = true, .onlyFor = &outputOfLandTrendr,
           .help = u"Whether only changes count whose last value lies between MinimumEndValue and MaximumEndValue.")
  ARGUMENT(double, MinimumEndValue, .fallback = lowestNumber, .onlyWith = {u"FilterByEndValue", {true}},
           .help = u"The lowest value after the change. Default: no limit.")
  ARGUMENT(double, MaximumEndValue, .fallback = highestNumber, .onlyWith = {u"FilterByEndValue", {true}},
           .help = u"The highest value after the change. Default: no limit.")
};
struct IDetectChangeFunctionArguments2 : Interface<IDetectChangeFunctionArguments> {  // adds nothing; hosts query it
  static constexpr GUID iid = "7D5A1F38-0E92-4C3B-A6D4-1B8E5C07F9A2"_guid;
};
struct IDetectChangeFunctionArguments3 : Interface<IDetectChangeFunctionArguments2> {  // adds nothing; hosts query it
  static constexpr GUID iid = "B94C60D1-52AF-4E77-8D13-6F2A90E3C5B8"_guid;
};

}  // namespace tovi
