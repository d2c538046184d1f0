// Functions that compute one value from several slices, and the names of the statistics that return positions.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

struct IRasterAggregationFunction : Interface<> {
  static constexpr GUID iid = "BD9CD69E-7BA0-40D7-BE42-FA101534E32D"_guid;
  // Returns the number of slices or rasters that are combined into one pixel; 0 if the function combines no slices, and
  // E_PENDING before it is bound.
  virtual HRESULT get_SliceCount(std::int32_t* out) = 0;
};

enum toviArgStatisticsType : std::int32_t {
  toviArgMax,
  toviArgMin,
  toviArgMedian,
  toviLongestRun,  // length of the longest run of values in a range
  toviRangeCount,  // number of values in a range
  // The types ending with "Value" return the dimension's value, like a date, instead of the position.
  toviArgMaxValue,
  toviArgMinValue,
  toviArgMedianValue,
  toviOccurrence,  // position of a certain value
  toviOccurrenceValue,
};
inline constexpr Choice argStatisticsTypes[] = {
    {u"ArgMax", toviArgMax, u"the position of the largest value"},
    {u"ArgMin", toviArgMin, u"the position of the smallest value"},
    {u"ArgMedian", toviArgMedian, u"the position of the median"},
    {u"Duration", toviLongestRun, u"the length of the longest run of values between MinValue and MaxValue"},
    {u"RangeCount", toviRangeCount, u"the number of values between MinValue and MaxValue"},
    {u"ArgMaxValue", toviArgMaxValue, u"the date or depth of the largest value"},
    {u"ArgMinValue", toviArgMinValue, u"the date or depth of the smallest value"},
    {u"ArgMedianValue", toviArgMedianValue, u"the date or depth of the middle value"},
    {u"Occurrence", toviOccurrence, u"the position of Value"},
    {u"OccurrenceValue", toviOccurrenceValue, u"the date or depth of Value"},
};
// Returns the statistic with this name, ignoring case; -1 for any other text.
inline toviArgStatisticsType StringToArgStatisticsType(TextView text) {
  const Choice* const choice = FindChoice(argStatisticsTypes, text);
  return static_cast<toviArgStatisticsType>(choice ? choice->value : -1);
}

}  // namespace tovi
