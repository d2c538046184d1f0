// Which slices of a multidimensional raster are wanted. A slice is the layer of one variable at one value of each of
// its dimensions, such as time or depth.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

// A place on a dimension. A point ends where it starts.
struct DimensionValue {
  double start, end;
  // Tells slices at the same place apart: 1, 2 and so on in the order of their source, 0 for one that is alone there.
  // Whoever asks with 0 asks for all of them.
  std::int32_t twin = 0;
  // Where the source itself puts a range, if anywhere. Months of a climatology share thirty years.
  double centre = std::numeric_limits<double>::quiet_NaN();
  // Rasters of other times meet here. One that lacks the value takes part with the season in which it lies, or with the
  // only value that it has.
  bool isMeeting = false;

  bool IsAt(const DimensionValue& other) const { return start == other.start && end == other.end; }
  bool operator==(const DimensionValue& other) const { return IsAt(other) && twin == other.twin; }
};

// Entries of one variable on different dimensions must all hold; values on the same dimension are alternatives; entries
// of different variables add up. No entry at all selects every slice.
struct SliceDefinition {
  struct Entry {
    String variable;                          // "" and "*" address every variable
    String dimension = {};                    // "": all slices of the variable
    std::vector<DimensionValue> values = {};  // alternatives
    ComPtr<IPropertySet> properties = {};     // travels along and selects nothing; may be null

    bool operator==(const Entry& other) const {
      return variable == other.variable && EqualNoCase(dimension, other.dimension) && values == other.values;
    }
  };
  static constexpr std::int32_t noIndex = -1;

  std::vector<Entry> entries;
  // The slice's position among those of its variable: a label for caches and tiles, true for one raster only.
  std::int32_t index = noIndex;

  // The name when all entries name one variable, else "". Statistics are asked for under it.
  String VariableName() const;
  // Where the definition lies on a dimension: the position of its first value there; NaN when it names none.
  double PositionOn(TextView dimension) const;

  // Definitions are equal when they select by the same entries; the index selects nothing.
  bool operator==(const SliceDefinition& other) const { return entries == other.entries; }
};

inline bool IsAnyVariable(TextView name) { return name.empty() || name == u"*"; }

}  // namespace tovi
