// Arguments of the transpose bits function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct ITransposeBitsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "491417FA-9959-4BE9-80AF-CA9E7C74BF32"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A raster of whole numbers, such as the quality band of a sensor.")
  ARGUMENT(ILongArray*, InputBitPositions,
           .help = u"The bits to take out of each pixel, counted from 0 for the lowest; without them the lowest.")
  ARGUMENT(ILongArray*, OutputBitPositions,
           .help = u"Where each of those bits goes; without them to the lowest ones, in their order.")
  ARGUMENT(bool, ConstantFillCheck, .fallback = true,
           .help = u"Whether ConstantFillValue gives all other bits, instead of FillRaster.")
  ARGUMENT(std::int32_t, ConstantFillValue, .whenAbsent = S_OK, .help = u"The number that gives all other bits.")
  ARGUMENT(IUnknown*, FillRaster, .need = Need::Never, .onlyWith = {u"ConstantFillCheck", {false}},
           .help = u"The raster that gives all other bits.")
  ARGUMENT_ROW(String, QualityClass, .resolves = false,
               .help = u"A note on what the bits mean; no pixel depends on it.")
  ARGUMENT_ROW(bool, Invert, .resolves = false, .onlyWith = {u"ConstantFillCheck", {false}},
               .help = u"Whether pixels become 1 where no bit is set and 0 elsewhere.")
};

}  // namespace tovi
