// Key properties that describe the values of a band. They are passed on as long as the values are unchanged, and then
// written to the output file.
#pragma once

#include <algorithm>
#include <array>

#include "platform/names/Names.h"

namespace tovi {

// `BandFacts` (platform/host/rasters/BandFacts.h) explains these. A band has both scale and offset, or neither. If
// IsReadAsStored is true, functions read the stored values, without scale and offset.
inline constexpr const char16_t* c_name_ValueScale = u"ValueScale";
inline constexpr const char16_t* c_name_ValueOffset = u"ValueOffset";
inline constexpr const char16_t* c_name_ValueUnit = u"ValueUnit";
inline constexpr const char16_t* c_name_IsReadAsStored = u"IsReadAsStored";
inline constexpr const char16_t* c_name_BlackValue = u"BlackValue";
inline constexpr const char16_t* c_name_WhiteValue = u"WhiteValue";
inline constexpr const char16_t* c_name_ColorInterpretation = u"ColorInterpretation";

// True for a band whose file is not georeferenced, so that its coordinates are only columns and rows. It can be
// queried, but is not listed.
inline constexpr const char16_t* c_name_IsUnplaced = u"IsUnplaced";

// Metadata item of a band or variable in a file: "NO" if the values are codes or directions, which must not be averaged
// by resampling, "YES" if they are measurements, and "UNKNOWN" if neither is known. It is not a key property, because
// it does not hold for values computed from the band.
inline constexpr const char16_t* c_name_NumberKinds = u"HasMeans";

// Attributes of a variable in a scientific file that have a meaning only together.
struct AttributeGroup {
  std::array<const char16_t*, 8> names;  // unused elements are null

  constexpr const char16_t* const* begin() const { return names.data(); }
  constexpr const char16_t* const* end() const { return std::find(begin(), begin() + names.size(), nullptr); }
};
// Attributes that hold only for the variable's own values.
inline constexpr AttributeGroup unitOfVariable[] = {{u"units", u"Unit"}};
inline constexpr AttributeGroup meaningOfVariable[] = {unitOfVariable[0],
                                                       {u"_FillValue", u"missing_value", u"scale_factor", u"add_offset",
                                                        u"valid_min", u"valid_max", u"valid_range", u"actual_range"},
                                                       {u"units_metadata"},
                                                       {u"standard_name", u"positive"},
                                                       {u"long_name", u"description"},
                                                       {c_name_ABPP},
                                                       {u"HasMeans", u"flag_values", u"flag_masks", u"flag_meanings"}};

}  // namespace tovi
