// Describes the heights of a spatial reference in words.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

namespace tovi {

struct VerticalSystem {
  String name;              // empty if the reference has no heights
  String level;             // the name of the datum, where heights are 0; empty for heights above the ellipsoid
  bool countsDown = false;  // true for depths
};
VerticalSystem VerticalSystemOf(ISpatialReference* reference);

}  // namespace tovi
