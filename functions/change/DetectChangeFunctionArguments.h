// Arguments of the function that tells when pixels have changed.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviChangeType : std::int32_t {
  toviLatestChange,
  toviEarliestChange,
  toviLargestChange,
  toviNumberOfChanges,
  // These need changes that last, which only LandTrendr finds.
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

// Which end of a lasting change dates it; hosts put other numbers for the end too.
enum toviSegmentDate : std::int32_t { toviSegmentStart, toviSegmentEnd };
inline constexpr Choice segmentDates[] = {{u"Start", toviSegmentStart}, {u"End", toviSegmentEnd}};

enum toviChangeDirection : std::int32_t { toviAllChanges, toviIncreases, toviDecreases };
inline constexpr Choice changeDirections[] = {
    {u"All", toviAllChanges}, {u"Increase", toviIncreases}, {u"Decrease", toviDecreases}};

inline constexpr double lowestNumber = std::numeric_limits<double>::lowest(),
                        highestNumber = std::numeric_limits<double>::max();

// Durations are in years, magnitudes without their sign.
struct IDetectChangeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2E0B7C64-6C1D-4B0E-9C57-83F1D94A6B20"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviChangeType, ChangeType, .choices = changeTypes, .putsAny = true, .resolves = false, .whenAbsent = S_OK)
  ARGUMENT(std::int32_t, MaxNumberChanges, .fallback = 1, .low = 1, .resolves = false)
  ARGUMENT(toviSegmentDate, SegmentDate, .choices = segmentDates, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK)
  ARGUMENT(toviChangeDirection, ChangeDirection, .choices = changeDirections, .putsAny = true, .resolves = false,
           .whenAbsent = S_OK)
  ARGUMENT(bool, FilterByYear, .resolves = false, .putsShort = true)
  ARGUMENT(std::int32_t, MinimumYear, .fallback = 1, .resolves = false)
  ARGUMENT(std::int32_t, MaximumYear, .fallback = 1, .resolves = false)
  ARGUMENT(bool, FilterByDuration, .resolves = false, .putsShort = true)
  ARGUMENT(double, MinimumDuration, .low = 0, .resolves = false)
  ARGUMENT(double, MaximumDuration, .fallback = highestNumber, .low = 0, .resolves = false)
  ARGUMENT(bool, FilterByMagnitude, .resolves = false, .putsShort = true)
  ARGUMENT(double, MinimumMagnitude, .low = 0, .resolves = false)
  ARGUMENT(double, MaximumMagnitude, .fallback = highestNumber, .low = 0, .resolves = false)
  ARGUMENT(bool, FilterByStartValue, .resolves = false, .putsShort = true)
  ARGUMENT(double, MinimumStartValue, .fallback = lowestNumber, .resolves = false)
  ARGUMENT(double, MaximumStartValue, .fallback = highestNumber, .resolves = false)
  ARGUMENT(bool, FilterByEndValue, .resolves = false, .putsShort = true)
  ARGUMENT(double, MinimumEndValue, .fallback = lowestNumber, .resolves = false)
  ARGUMENT(double, MaximumEndValue, .fallback = highestNumber, .resolves = false)
};
struct IDetectChangeFunctionArguments2 : Interface<IDetectChangeFunctionArguments> {
  static constexpr GUID iid = "7D5A1F38-0E92-4C3B-A6D4-1B8E5C07F9A2"_guid;
};
struct IDetectChangeFunctionArguments3 : Interface<IDetectChangeFunctionArguments2> {
  static constexpr GUID iid = "B94C60D1-52AF-4E77-8D13-6F2A90E3C5B8"_guid;
};

}  // namespace tovi
