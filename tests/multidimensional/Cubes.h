// Informations for tests, with few values.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "tests/Support.h"

namespace tovi::test {

inline std::vector<DimensionValue> Points(std::initializer_list<double> values) {
  std::vector<DimensionValue> points;
  for (const double value : values) points.push_back({value, value});
  return points;
}

// Temperature and salinity on three days at two depths, and the depth of the sea, a single layer.
inline CubeInfo Sea() {
  const CubeDimension time{u"StdTime", Points({43831, 43832, 43833})}, depth{u"Depth", Points({0, 10})};
  return {.variables = {{.name = u"temp", .dimensions = {time, depth}},
                        {.name = u"salt", .dimensions = {time}},
                        {.name = u"floor"}}};
}

// The first two months of 2020, and the fifth of March.
inline CubeInfo Months() {
  return {
      .variables = {{.name = u"rain", .dimensions = {{u"StdTime", {{43831, 43862}, {43862, 43891}, {43895, 43895}}}}}}};
}

}  // namespace tovi::test
