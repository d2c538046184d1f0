// Selects slices of a multidimensional raster. A slice is the layer of one variable at one value of each of its
// dimensions, such as time or depth.
#pragma once

#include "platform/host/documents/PropertySet.h"

namespace tovi {

// A position on a dimension; times are in days, as in StdTime.h. The end of a point equals its start. A recurring
// season, like March of every year, has its kind as start, and its number as end; see RecurringValue.
struct DimensionValue {
  double start, end;
  // Distinguishes several slices at the same position ("twins"): 1, 2 and so on in the order of their source, 0 for a
  // single one. In a definition, 0 selects all of them.
  std::int32_t twin = 0;
  // The position that the source states for a range, if any. Only this distinguishes the months of a climatology whose
  // ranges are all the same thirty years.
  double centre = std::numeric_limits<double>::quiet_NaN();
  // The values that stand for this one in rasters that lack it, because rasters with different times are combined.
  std::vector<DimensionValue> counterparts = {};

  bool IsAt(const DimensionValue& other) const { return start == other.start && end == other.end; }
  bool operator==(const DimensionValue& other) const { return IsAt(other) && twin == other.twin; }
};

// Entries of one variable on different dimensions must all match; values on the same dimension are alternatives;
// entries of different variables are combined. Without any entry, every slice is selected.
struct SliceDefinition {
  struct Entry {
    String variable;                          // "" and "*" address every variable
    String dimension = {};                    // "": all slices of the variable
    std::vector<DimensionValue> values = {};  // alternatives
    ComPtr<IPropertySet> properties = {};     // passed along, but selects nothing; may be null

    bool operator==(const Entry& other) const {
      return variable == other.variable && EqualNoCase(dimension, other.dimension) && values == other.values;
    }
  };
  static constexpr std::int32_t noIndex = -1;

  std::vector<Entry> entries;
  // The slice's position among those of its variable. It is only a label for caches and tiles, and valid for one
  // raster.
  std::int32_t index = noIndex;

  // Returns the variable's name if all entries have the same one, else "". Statistics are requested under this name.
  String VariableName() const;
  // Returns the position of the definition's first value on a dimension; NaN if it has none.
  double PositionOn(TextView dimension) const;

  // Definitions are equal if their entries are; the index selects nothing.
  bool operator==(const SliceDefinition& other) const { return entries == other.entries; }
};

inline bool IsAnyVariable(TextView name) { return name.empty() || name == u"*"; }

}  // namespace tovi
