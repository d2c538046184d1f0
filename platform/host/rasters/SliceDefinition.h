// Which slices of a multidimensional raster are wanted. A slice is the layer of one variable at one value of each of
// its dimensions, such as time or depth.
#pragma once

#include <vector>

#include "platform/runtime/Text.h"

namespace tovi {

// A place on a dimension. A point ends where it starts.
struct DimensionValue {
  double start, end;

  bool operator==(const DimensionValue&) const = default;
};

// Entries of one variable must all hold; entries of different variables add up. No entry at all selects every slice.
struct SliceDefinition {
  struct Entry {
    String variable;                          // "" and "*" address every variable
    String dimension = {};                    // "": all slices of the variable
    std::vector<DimensionValue> values = {};  // alternatives

    bool operator==(const Entry& other) const {
      return variable == other.variable && EqualNoCase(dimension, other.dimension) && values == other.values;
    }
  };
  static constexpr std::int32_t noIndex = -1;

  std::vector<Entry> entries;
  // The slice's position among those of its variable: a label for caches and tiles, true for one raster only.
  std::int32_t index = noIndex;

  // Definitions are equal when they select by the same entries; the index selects nothing.
  bool operator==(const SliceDefinition& other) const { return entries == other.entries; }
};

}  // namespace tovi
