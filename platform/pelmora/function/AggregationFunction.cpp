/*
 * Finds a statistics type by its name in the table argStatisticsTypes; blanks around the text do
 * not matter.
 */
#include "platform/pelmora/function/AggregationFunction.h"

namespace tovi {

toviArgStatisticsType StringToArgStatisticsType(TextView text) {
  for (const Choice& choice : argStatisticsTypes)
    if (EqualNoCase(Trim(text), choice.name)) return static_cast<toviArgStatisticsType>(choice.value);
  return static_cast<toviArgStatisticsType>(-1);
}

}  // namespace tovi
