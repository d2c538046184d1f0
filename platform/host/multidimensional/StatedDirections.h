// Variables whose files say that they hold compass directions, as those of winds and waves do.
#pragma once

#include "platform/host/geometry/Units.h"
#include "platform/host/multidimensional/CubeInfo.h"

namespace tovi {

// "sea_surface_wave_from_direction", but not "directional_spread", which is a width.
inline bool NamesDirection(TextView name) {
  constexpr TextView word = u"direction";
  const std::ptrdiff_t found = FindNoCase(name, word);
  return found >= 0 && !name.substr(static_cast<std::size_t>(found) + word.size()).starts_with(u"al");
}

// "degree", "degrees", and those from true north: "Degree true".
inline bool IsCompassUnit(TextView unit) {
  return AreSameUnits(unit, u"degree") || (FindNoCase(unit, u"degree") >= 0 && FindNoCase(unit, u"true") >= 0);
}

// Some files have no standard names, but only long ones: "Mean wave direction".
inline bool HoldsDirections(const CubeVariable& variable) {
  const OwnProperties& own = variable.properties;
  return IsCompassUnit(own.Text(u"units")) &&
         (NamesDirection(own.Text(u"standard_name")) || NamesDirection(own.Text(u"long_name")));
}

}  // namespace tovi
