// The built-in indices of band arithmetic: one formula each, in a table.
#pragma once

#include <array>

#include "platform/pelmora/binding/PackedValues.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

// What a formula knows besides the bands' values.
struct IndexConstants {
  double p[3] = {};     // the numbers behind the bands in the list
  bool single = false;  // the bands hold single-precision numbers
};

// Computes a block of the output from bands 0, 1, … of the input.
using IndexFormula = HRESULT (*)(const Input& input, const Request& request, PixelBlock& out,
                                 const IndexConstants& constants);

struct IndexMethod {
  std::int32_t bands;           // that the formula reads
  std::int32_t parameters = 0;  // numbers that must follow them in the list
  IndexFormula formula;
  std::int32_t outputBands = 1;
  // The bands that are read without a list, from 1 and in the formula's order; none: the list is required.
  std::array<std::int8_t, 6> defaultBands = {};
  rstPixelType defaultType = rstUnknown;      // of the output without a list; unknown: the input's
  bool makesLongs = false;                    // also 32-bit integers
  bool takesShare = false;                    // the first parameter lies between 0 and 1
  std::array<const char16_t*, 6> light = {};  // what the bands see, in the formula's order; the rest is null
  Formula numbers = Formula::OfValues;        // for which it is true

  template <class... Names>
  constexpr IndexMethod Of(Names... names) const {
    IndexMethod method = *this;
    method.light = {names...};
    return method;
  }
  constexpr IndexMethod OfReflectances() const {
    IndexMethod method = *this;
    method.numbers = Formula::OfReflectances;
    return method;
  }
  bool HasDefaultBands() const { return defaultBands[0] != 0; }
  bool Computes(rstPixelType from, rstPixelType to) const;
};

// Methods 1 to 29; null for any other number.
const IndexMethod* FindIndexMethod(std::int32_t number);

}  // namespace tovi
