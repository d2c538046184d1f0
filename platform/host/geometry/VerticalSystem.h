// Describes the heights of a spatial reference in words.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

namespace tovi {

struct VerticalSystem {
  String name;   // empty if the reference has no heights
  String level;  // the zero level
  bool countsDown = false;
};
VerticalSystem VerticalSystemOf(ISpatialReference* reference);

}  // namespace tovi
