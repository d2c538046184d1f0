// A user's formula over bands, like "(B4 - B3) / (B4 + B3)".
#pragma once

#include "functions/bandarithmetic/BandFinder.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {

class Expression {
 public:
  // Bands are given like B4, by name, or by wavelength: N650 in nanometres, U0.65 in micrometres. ^ has a higher
  // precedence than unary minus, which precedes * and /. On failure, `message` explains what is wrong, and where.
  static HRESULT Parse(TextView text, BandFinder& finder, Expression& out, String& message);

  // Returns the bands that the expression reads, as indices of the raster, without duplicates.
  const std::vector<std::int32_t>& Bands() const { return m_bands; }

  // Computes the first band of the output, always in single precision. A division by 0 gives 0. The input must have
  // exactly the bands that Bands returns. E_NOTIMPL for output types that are not supported.
  HRESULT Evaluate(const Input& input, const Request& request, PixelBlock& out) const;

 private:
  class Parser;
  // In postfix order: operands are pushed on a stack, and operators take their operands from it.
  struct Step {
    enum Kind { Number, Band, Negate, Add, Subtract, Multiply, Divide, Power } kind;
    float number = 0;
    std::int32_t band = 0;  // index in the block
  };

  void EvaluateRun(const Run<float>& run, float* stack) const;

  std::vector<Step> m_steps;
  std::vector<std::int32_t> m_bands;
  std::size_t m_stackDepth = 0;
};

}  // namespace tovi
