// A user's formula over bands, like "(B4 - B3) / (B4 + B3)".
#pragma once

#include "functions/bandarithmetic/BandFinder.h"
#include "platform/pelmora/loops/Maps.h"

namespace tovi {

class Expression {
 public:
  // Bands are called as BandOfWord has them, or by a wavelength: N650 in nanometres, U0.65 in micrometres. ^ binds
  // closer than unary minus, and that closer than * and /. On failure `wrong` tells what is wrong where.
  static HRESULT Parse(TextView text, BandFinder& finder, Expression& out, String& wrong);

  // The bands that the expression reads, as indices of the raster, each once.
  const std::vector<std::int32_t>& Bands() const { return m_bands; }

  // Computes the first band of the output from an input of those bands, in single precision throughout. E_NOTIMPL for
  // output types that it does not make.
  HRESULT Evaluate(const Input& input, const Request& request, PixelBlock& out) const;

 private:
  class Parser;
  // In the order of evaluation: an operand goes on a stack, an operator takes its operands from there.
  struct Step {
    enum Kind { Number, Band, Negate, Add, Subtract, Multiply, Divide, Power } kind;
    float number = 0;
    std::int32_t band = 0;  // position in the block
  };

  void EvaluateRun(const Run<float>& run, float* stack) const;

  std::vector<Step> m_steps;
  std::vector<std::int32_t> m_bands;
  std::size_t m_depth = 0;  // of the stack
};

}  // namespace tovi
