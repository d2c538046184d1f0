// Functions that make one value of several slices, and the names of the statistics that tell where a value lies.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

struct IRasterAggregationFunction : Interface<> {
  static constexpr GUID iid = "BD9CD69E-7BA0-40D7-BE42-FA101534E32D"_guid;
  // How many slices or rasters make one pixel; E_PENDING before the function is bound.
  virtual HRESULT get_SliceCount(std::int32_t* out) = 0;
};

enum toviArgStatisticsType : std::int32_t {
  toviArgMax,
  toviArgMin,
  toviArgMedian,
  toviDuration,    // length of the longest run of values in a range
  toviRangeCount,  // number of values in a range
  // In a multidimensional raster the following give the dimension's value in place of the position.
  toviArgMaxValue,
  toviArgMinValue,
  toviArgMedianValue,
  toviOccurrence,  // the value that meets a comparison
  toviOccurrenceValue,
};
inline constexpr Choice argStatisticsTypes[] = {
    {u"ArgMax", toviArgMax},           {u"ArgMin", toviArgMin},
    {u"ArgMedian", toviArgMedian},     {u"Duration", toviDuration},
    {u"RangeCount", toviRangeCount},   {u"ArgMaxValue", toviArgMaxValue},
    {u"ArgMinValue", toviArgMinValue}, {u"ArgMedianValue", toviArgMedianValue},
    {u"Occurrence", toviOccurrence},   {u"OccurrenceValue", toviOccurrenceValue},
};
// In any letter case; -1 for any other text.
toviArgStatisticsType StringToArgStatisticsType(TextView text);

}  // namespace tovi
