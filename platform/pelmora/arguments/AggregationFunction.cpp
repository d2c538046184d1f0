/*
 * Looks up a statistics type by its written name; unknown text gives -1, not a failure.
 */
#include "platform/pelmora/arguments/AggregationFunction.h"

namespace tovi {

toviArgStatisticsType StringToArgStatisticsType(TextView text) {
  const Choice* choice = FindChoice(argStatisticsTypes, text);
  return static_cast<toviArgStatisticsType>(choice ? choice->value : -1);
}

}  // namespace tovi
