// Arguments of the function that computes rates of change.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// What differences are divided by.
namespace gradientUnits {
// A new unit has to be added to `all` as well, which DenominatorUnit takes as its texts, and to
// the list of each kind of dimension that it suits.
inline constexpr const char16_t *byDefault = u"DEFAULT",  // nothing
    *cellSize = u"CELLSIZE", *dimensionInterval = u"DIMENSION_INTERVAL", *hour = u"PER_HOUR", *day = u"PER_DAY",
                                *month = u"PER_MONTH", *year = u"PER_YEAR", *decade = u"PER_DECADE";
inline constexpr const char16_t* all[] = {byDefault, cellSize, dimensionInterval, hour, day, month, year, decade};
inline constexpr const char16_t* ofSpace[] = {byDefault, cellSize};
// Neither cellSize nor dimensionInterval is offered here, since a change along time is divided by
// a length of time.
inline constexpr const char16_t* ofTime[] = {byDefault, hour, day, month, year, decade};
inline constexpr const char16_t* ofSeasons[] = {byDefault};
// Such dimensions, a depth for example, have no calendar, so the distance between slices is the
// only divisor.
inline constexpr const char16_t* ofOtherDimensions[] = {byDefault, dimensionInterval};
}  // namespace gradientUnits

// DenominatorUnit lists all units, whichever dimension is chosen; the narrower lists above tell
// which of them suit it.
struct IGradientFunctionArguments : ArgumentsInterface {
  // COM clients find the interface by this id, so an incompatible change of the interface needs a
  // new one.
  static constexpr GUID iid = "9E9EF810-E0A6-4A4C-867A-CDC185D98F50"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of one band.")
  ARGUMENT(
      String, GradientDimension, .text = u"X",
      .help =
          u"Where the change is measured: X, Y or XY from a pixel to its next neighbour, or a dimension of the "
          u"raster, such as StdTime, from slice to slice. Along Y it is measured southwards. Where the next pixel is "
          u"missing, and at the end of a row, it is 0.")
  ARGUMENT(
      String, DenominatorUnit, .text = gradientUnits::byDefault, .texts = gradientUnits::all,
      .help =
          u"What the change is divided by: nothing, the size of a cell on the ground, in the unit of its map or in "
          u"metres where that is degrees, or the time or distance between slices.")
};

}  // namespace tovi
