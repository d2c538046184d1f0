// Descriptions of small cubes for tests.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "tests/Support.h"

namespace tovi::test {

// Returns values of a dimension that are points, and not ranges.
inline std::vector<DimensionValue> Points(std::initializer_list<double> values) {
  std::vector<DimensionValue> points;
  for (const double value : values) points.push_back({value, value});
  return points;
}

// Temperature on three days at two depths, salinity on three days, and the sea floor, which has no dimensions.
inline CubeInfo Sea() {
  const CubeDimension time{u"StdTime", Points({43831, 43832, 43833})}, depth{u"Depth", Points({0, 10})};
  return {.variables = {{.name = u"temp", .dimensions = {time, depth}},
                        {.name = u"salt", .dimensions = {time}},
                        {.name = u"floor"}}};
}

// January and February 2020, and 5 March.
inline CubeInfo Months() {
  return {
      .variables = {{.name = u"rain", .dimensions = {{u"StdTime", {{43831, 43862}, {43862, 43891}, {43895, 43895}}}}}}};
}

}  // namespace tovi::test
