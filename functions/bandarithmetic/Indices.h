// The built-in indices of band arithmetic: one formula each, in a table.
#pragma once

#include <array>

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// What a formula knows besides the bands' values.
struct IndexConstants {
  double p[3] = {};     // the numbers behind the bands in the list
  bool single = false;  // the bands hold single-precision numbers
};

// Computes one band of the output from bands 0, 1, … of the input. Only valid pixels are written.
using IndexFormula = void (*)(const PixelBlock& in, const IndexConstants& constants, PixelBlock& out,
                              std::int32_t band);

struct IndexMethod {
  std::int32_t bands;           // that the formula reads
  std::int32_t parameters = 0;  // numbers that must follow them in the list
  std::array<IndexFormula, 3> formulas;
  // The bands that are read without a list, from 1 and in the formula's order; none: the list is required.
  std::array<std::int8_t, 6> defaultBands = {};
  rstPixelType defaultType = rstUnknown;  // of the output without a list; unknown: the input's
  bool makesLongs = false;                // also 32-bit integers
  bool takesShare = false;                // the first parameter lies between 0 and 1

  std::int32_t OutputBands() const { return formulas[1] ? 3 : 1; }
  bool HasDefaultBands() const { return defaultBands[0] != 0; }
  bool Computes(rstPixelType from, rstPixelType to) const;
};

// Methods 1 to 29; null for any other number.
const IndexMethod* FindIndexMethod(std::int32_t number);

}  // namespace tovi
