// What references say of their heights, in words.
#pragma once

#include "platform/host/geometry/SpatialReference.h"

namespace tovi {

struct VerticalSystem {
  String name;   // empty where heights are not stated
  String level;  // from where they count, and "down" where these are depths
};
VerticalSystem VerticalSystemOf(ISpatialReference* reference);

}  // namespace tovi
