// Arguments of the excluded area function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr double noThreshold = std::numeric_limits<double>::max();

inline constexpr KindOfInput imagesOfSeveralBands{u"images of several bands",
                                                  [](const Raster& input) { return input.BandCount() > 1; }};

struct IExcludedAreaFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "DFFF1D7C-BEE4-4BF3-8781-F6092817FA98"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(double, WhiteThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .help =
               u"Pixels whose mean of red, green and blue is higher become NoData, on a scale of 0 to 255; without it "
               u"there is no limit.")
  ARGUMENT(double, BlackThreshold, .fallback = -noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .help =
               u"Pixels whose mean of red, green and blue is lower become NoData, on a scale of 0 to 255; without it "
               u"there is no limit.")
  ARGUMENT(double, RedThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .onlyFor = &imagesOfSeveralBands,
           .help =
               u"Pixels that lean more towards red become NoData, on a scale of 0 to 255 where 128 is grey; without it "
               u"there is no limit.")
  ARGUMENT(double, GreenThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .onlyFor = &imagesOfSeveralBands,
           .help =
               u"Pixels that lean more towards green become NoData, on a scale of 0 to 255 where 128 is grey; without "
               u"it there is no limit.")
  ARGUMENT(double, BlueThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .onlyFor = &imagesOfSeveralBands,
           .help =
               u"Pixels that lean more towards blue become NoData, on a scale of 0 to 255 where 128 is grey; without "
               u"it there is no limit.")
  ARGUMENT(double, CyanThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .onlyFor = &imagesOfSeveralBands,
           .help =
               u"Pixels that lean more towards cyan become NoData, on a scale of 0 to 255 where 128 is grey; without "
               u"it there is no limit.")
  ARGUMENT(double, MagitaThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .onlyFor = &imagesOfSeveralBands,
           .help =
               u"Pixels that lean more towards magenta become NoData, on a scale of 0 to 255 where 128 is grey; "
               u"without it there is no limit.")
  ARGUMENT(double, YellowThreshold, .fallback = noThreshold, .onlyWithout = u"LowHistogramThreshold",
           .onlyFor = &imagesOfSeveralBands,
           .help =
               u"Pixels that lean more towards yellow become NoData, on a scale of 0 to 255 where 128 is grey; without "
               u"it there is no limit.")
  ARGUMENT(double, LowHistogramThreshold, .fallback = -1, .isUnset = true, .onlyWith = {u"HighHistogramThreshold"},
           .help =
               u"The share of the lowest values of each band that becomes NoData, in percent; with "
               u"HighHistogramThreshold it replaces all colour limits.")
  ARGUMENT(double, HighHistogramThreshold, .fallback = -1, .isUnset = true, .onlyWith = {u"LowHistogramThreshold"},
           .help = u"The share of the values of each band above which the rest becomes NoData, in percent, such as 98.")
  ARGUMENT(std::int32_t, PixelBitDepth, .fallback = 8, .low = 1, .putsAny = true,
           .help = u"How many bits of a pixel are used; the colour limits are scaled to them.")
};

}  // namespace tovi
