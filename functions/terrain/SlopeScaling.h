// Settings that slope, hillshade and similar functions share: the unit of slopes, and a vertical exaggeration that
// grows with the cell size, so that coarse views of a terrain keep their relief.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviSlopeType : std::int32_t {
  toviSlopeDegrees = 1,
  toviSlopePercentRise = 2,
  toviSlopeScaled = 3,  // degrees, with the vertical scale z + PSZFactor × cell size ^ PSPower
};
inline constexpr Choice slopeTypes[] = {
    {u"Degrees", toviSlopeDegrees}, {u"PercentRise", toviSlopePercentRise}, {u"Scaled", toviSlopeScaled}};

inline constexpr const char16_t* helpOfSlopingHeights =
    u"A DEM. Only its first band is used. The outermost pixels of the output are NoData. A single neighbour that is "
    u"NoData is estimated. If it is a diagonal one, the slope is up to a sixth off, the direction up to 10 degrees.";

inline constexpr const char16_t* helpOfZFactor =
    u"Factor for the heights. 1 converts heights to the unit of the map. Heights without a unit are assumed to have "
    u"that of the map, or metres if the map is in degrees.";

struct ISlopeScalingArguments : ArgumentsInterface {
  static constexpr GUID iid = "B2A1643A-41CD-4B9D-A568-6CA85B7E7031"_guid;
  ARGUMENT(double, PSPower, .fallback = 0.664, .low = 0, .onlyWith = {u"SlopeType", {toviSlopeScaled}},
           .help = u"The exponent of the cell size, see PSZFactor.")
  ARGUMENT(double, PSZFactor, .fallback = 0.024, .low = 0, .onlyWith = {u"SlopeType", {toviSlopeScaled}},
           .help = u"Heights are multiplied by ZFactor + PSZFactor × cell size ^ PSPower.")
  ARGUMENT(toviSlopeType, SlopeType, .fallback = toviSlopeDegrees, .choices = slopeTypes, .codeIfAbsent = S_OK,
           .help =
               u"The unit of slopes. Scaled returns degrees, and exaggerates heights for larger cells, to keep relief "
               u"visible at small scales.")
  ARGUMENT(
      bool, RemoveEdgeEffect,
      .help = u"Whether heights are resampled by a cubic spline instead of bilinearly, if the output has other cells.")
};

struct SlopeScaling {
  SlopeScaling(const BasicFunctionArguments& arguments, double z)
      : type(ISlopeScalingArguments::SlopeType(arguments)),
        zFactor(z),
        psZFactor(ISlopeScalingArguments::PSZFactor(arguments)),
        psPower(ISlopeScalingArguments::PSPower(arguments)) {}

  // Returns the factor that turns Horn's sum over 8 cells into a slope, for toviSlopeScaled. `z` is zFactor, or a
  // multiple of it.
  double ScaledSlopeFactor(double cellSize, double z) const {
    return (std::pow(cellSize, psPower) * psZFactor + z) / (8 * cellSize);
  }

  toviSlopeType type;
  double zFactor, psZFactor, psPower;
};

}  // namespace tovi
