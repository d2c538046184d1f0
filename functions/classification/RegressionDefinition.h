// The document of a trained regression: the model, and the inputs that it was trained on.
#pragma once

#include "platform/pelmora/kernels/ModelBytes.h"

namespace tovi {

struct RegressionDefinition {
  String source;           // where it comes from, for messages
  std::int32_t bands = 0;  // values that the model takes for each pixel, from all inputs together
  std::vector<std::uint8_t> model;
  LearntPacking packing;
  String dimension;  // along which multidimensional inputs are matched
  // For each input the names of its variables that feed the model, in order.
  std::vector<std::vector<String>> variables;
  String structure;  // the inputs in words, each line begun by a line break
};

// E_INVALIDARG when the document is of another kind, or incomplete; then `fault` says what is wrong.
HRESULT ParseRegressionDefinition(IJSONObject* json, RegressionDefinition& out, String& fault);

}  // namespace tovi
