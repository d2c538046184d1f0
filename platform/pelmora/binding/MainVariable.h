// Files with several variables, where one is meant.
#pragma once

#include "platform/host/multidimensional/SliceNames.h"
#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// Whether a variable only says how good the numbers of another are: by flags or by errors.
inline bool TellsOfQuality(const CubeVariable& variable) {
  const String name = variable.properties.Text(u"standard_name");
  return name.find(u"status_flag") != String::npos || name.find(u"standard_error") != String::npos ||
         !variable.properties.Text(u"flag_meanings").empty();
}

inline void WarnOfOtherVariables(const Binding& binding, const CubeInfo& cube, const String& used) {
  const auto isOther = [&](const CubeVariable& variable) { return variable.name != used && !TellsOfQuality(variable); };
  if (std::ranges::any_of(cube.variables, isOther))
    binding.Warn(FormatString(u"Only the variable %s counts. 'FILE\\NAME' takes another.", used));
}

// A function has made one series of several dimensions.
inline void WarnOfJoinedDimensions(const Binding& binding, const CubeInfo& cube) { binding.Warn(WhatIsJoined(cube)); }

}  // namespace tovi
