// Settings that slope, hillshade and similar functions share: the unit of slopes, and a vertical exaggeration that
// grows with the cell size, so that coarse views of a terrain keep their relief.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviSlopeType : std::int32_t {
  toviSlopeDegrees = 1,
  toviSlopePercentRise = 2,
  toviSlopeScaled = 3,  // degrees, with the vertical scale z + PSZFactor × cell size ^ PSPower
};
inline constexpr Choice slopeTypes[] = {
    {u"Degrees", toviSlopeDegrees}, {u"PercentRise", toviSlopePercentRise}, {u"Scaled", toviSlopeScaled}};

inline constexpr const char16_t* helpOfSlopingHeights =
    u"Heights of the ground; only the first band counts. A pixel with a single neighbour missing is estimated from the "
    u"others: where that is one at a corner, slopes are up to a sixth off, and directions up to 10 degrees.";

inline constexpr const char16_t* helpOfZFactor =
    u"Multiplies the heights. With 1, heights that state a unit are converted to that of the map. Others are assumed "
    u"to "
    u"be in the unit of the map, or in metres if the map is in degrees.";

struct ISlopeScalingArguments : ArgumentsInterface {
  static constexpr GUID iid = "B2A1643A-41CD-4B9D-A568-6CA85B7E7031"_guid;
  ARGUMENT(double, PSPower, .fallback = 0.664, .low = 0, .onlyWith = {u"SlopeType", {toviSlopeScaled}},
           .help = u"The exponent of the cell size, see PSZFactor.")
  ARGUMENT(double, PSZFactor, .fallback = 0.024, .low = 0, .onlyWith = {u"SlopeType", {toviSlopeScaled}},
           .help = u"Heights are multiplied by ZFactor + PSZFactor × cell size ^ PSPower.")
  ARGUMENT(toviSlopeType, SlopeType, .fallback = toviSlopeDegrees, .choices = slopeTypes, .whenAbsent = S_OK,
           .help =
               u"Unit of slopes; Scaled gives degrees, and exaggerates heights the more, the larger the cells are, so "
               u"that coarse views keep their relief.")
  ARGUMENT(bool, RemoveEdgeEffect,
           .help = u"Resamples heights by a cubic spline instead of bilinearly, for readers on other cells.")
};

// The values of these settings.
struct SlopeScaling {
  SlopeScaling(const BasicFunctionArguments& arguments, double z)
      : type(ISlopeScalingArguments::SlopeType(arguments)),
        zFactor(z),
        psZFactor(ISlopeScalingArguments::PSZFactor(arguments)),
        psPower(ISlopeScalingArguments::PSPower(arguments)) {}

  // Returns the factor that turns Horn's sum over 8 cells into a slope, for toviSlopeScaled.
  double Scaled(double cellSize, double z) const {
    return (std::pow(cellSize, psPower) * psZFactor + z) / (8 * cellSize);
  }

  toviSlopeType type;
  double zFactor, psZFactor, psPower;
};

}  // namespace tovi
