// Arguments of the excluded area function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

inline constexpr double noThreshold = std::numeric_limits<double>::max();

struct IExcludedAreaFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "DFFF1D7C-BEE4-4BF3-8781-F6092817FA98"_guid;
  ARGUMENT(IUnknown*, Raster)
  // Limits of the mean of the three colours, on the scale of 8 bits.
  ARGUMENT(double, WhiteThreshold, .fallback = noThreshold)
  ARGUMENT(double, BlackThreshold, .fallback = -noThreshold)
  // How far a pixel may lean towards a colour, on the scale of 8 bits, where 128 is grey.
  ARGUMENT(double, RedThreshold, .fallback = noThreshold)
  ARGUMENT(double, GreenThreshold, .fallback = noThreshold)
  ARGUMENT(double, BlueThreshold, .fallback = noThreshold)
  ARGUMENT(double, CyanThreshold, .fallback = noThreshold)
  ARGUMENT(double, MagitaThreshold, .fallback = noThreshold)  // magenta, as documents spell it
  ARGUMENT(double, YellowThreshold, .fallback = noThreshold)
  // Percentiles of each band. When neither is negative, they count in place of all the others.
  ARGUMENT(double, LowHistogramThreshold, .fallback = -1)
  ARGUMENT(double, HighHistogramThreshold, .fallback = -1)
  ARGUMENT(std::int32_t, PixelBitDepth, .fallback = 8, .low = 1, .putsAny = true)
};

}  // namespace tovi
