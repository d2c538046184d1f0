// The description of a bound function's output for its readers: datasets, views, caches and files.
#pragma once

#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

// What the output's values are, compared to the input's. This determines which parts of the input's description stay
// valid, whether readers may average, and in which type pixels are computed.
enum class ResultValues {
  SameQuantity,   // computed from the input's values, of the same quantity: means, filters, blends
  AllFromInput,   // the input's, all of them: its statistics and its footprint stay valid
  SomeFromInput,  // the input's, but not all of them, or in other places
  NewQuantity,    // another quantity
  Codes,          // classes, directions, positions: must not be averaged
  FromUser,       // from the user's table or condition, so their kind is unknown
  FromFormula,    // from the user's formula: codes if its inputs are codes
};
constexpr bool AreOfInput(ResultValues values) {
  return values == ResultValues::AllFromInput || values == ResultValues::SomeFromInput;
}
// Returns whether the input's unit, scale, colours and classes are not valid for the output.
constexpr bool AreNewValues(ResultValues values) { return values != ResultValues::SameQuantity && !AreOfInput(values); }

// The size of the blocks in which a bound function must be read, or in which its input is computed; 0 if any will do.
struct FunctionTiles {
  NumberPair size;
  bool areRequiredByFunction = false;  // and not by its input
  bool areCompressed = false;          // tiles of a compressed file
};

struct OutputDescription : PixelProperties {
  ResultValues values = ResultValues::SameQuantity;
  // The type in which pixels are always computed, so that all readers get the same values. If it is rstUnknown, they
  // are computed in the type of each reader.
  rstPixelType pixelType = rstUnknown;
  // The values change if a host requests a pixel type: they get fractions, or become amplitudes.
  bool dependsOnPixelType = false;
  FunctionTiles tiles;
};

}  // namespace tovi
