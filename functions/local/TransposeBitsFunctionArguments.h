// Arguments of the transpose bits function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct ITransposeBitsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "491417FA-9959-4BE9-80AF-CA9E7C74BF32"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(ILongArray*, InputBitPositions)
  ARGUMENT(ILongArray*, OutputBitPositions)
  ARGUMENT(bool, ConstantFillCheck, .fallback = true)
  ARGUMENT(std::int32_t, ConstantFillValue, .whenAbsent = S_OK)
  ARGUMENT(IUnknown*, FillRaster)
  ARGUMENT_ROW(String, QualityClass, .resolves = false)  // a note for people
  ARGUMENT_ROW(bool, Invert, .resolves = false, .inJson = false)
};

}  // namespace tovi
