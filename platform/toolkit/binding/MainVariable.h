// For functions that use one variable of a file that has several.
#pragma once

#include "platform/host/multidimensional/SliceNames.h"
#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// Returns whether a variable only describes the quality of another one, by flags or errors.
inline bool IsQualityVariable(const CubeVariable& variable) {
  const String name = variable.properties.Text(u"standard_name");
  return name.find(u"status_flag") != String::npos || name.find(u"standard_error") != String::npos ||
         !variable.properties.Text(u"flag_meanings").empty();
}

inline void WarnOfOtherVariables(const Binding& binding, const CubeInfo& cube, const String& used) {
  const auto isOther = [&](const CubeVariable& variable) {
    return variable.name != used && !IsQualityVariable(variable);
  };
  if (std::ranges::any_of(cube.variables, isOther))
    binding.Warn(FormatString(u"Only the variable %s counts. To select another, write 'FILE\\NAME'.", used));
}

// Warns if a function has joined several dimensions into one series.
inline void WarnOfJoinedDimensions(const Binding& binding, const CubeInfo& cube) {
  binding.Warn(DescribeJoinedDimensions(cube));
}

}  // namespace tovi
