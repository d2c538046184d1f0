// Arguments of the filter for interferograms.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

inline constexpr Choice complexDataFilters[] = {{u"Goldstein", 0}};

// With the fallbacks, squares of 64 pixels are filtered and the middle 8 of each are kept, so (64
// - 8) / 2 = 28 pixels on either side serve as surroundings. The declared limits ask for at least
// 1; the rules about even widths and powers of two stand in the help texts.
struct IComplexDataFilterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3952CF61-5D40-4E7F-BE30-28959D9AEB61"_guid;
  ARGUMENT(
      IUnknown*, Raster,
      .help = u"Interferogram with complex pixels. Only their phase counts: amplitudes come out many times as large.")
  ARGUMENT(std::int32_t, Method, .choices = complexDataFilters, .putsAny = true,
           .help = u"The filter; there is only that of Goldstein and Werner.")
  ARGUMENT(double, SmoothAlpha, .fallback = 0.5, .low = 0, .high = 1,
           .help = u"Strength of the filter, from 0 for none to 1.")
  ARGUMENT(std::int32_t, InnerBlockWidth, .fallback = 8, .low = 1,
           .help = u"Width in pixels of the middle that is taken from each filtered square; an even number.")
  ARGUMENT(std::int32_t, OuterBlockWidth, .fallback = 64, .low = 1,
           .help = u"Width in pixels of the squares that are filtered: a power of two, up to 1024.")
};

}  // namespace tovi
