// What references say of their heights, in words.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

namespace tovi {

struct VerticalSystem {
  String name;   // empty where heights are not stated
  String level;  // from where they count
  bool countsDown = false;
};
VerticalSystem VerticalSystemOf(ISpatialReference* reference);

}  // namespace tovi
