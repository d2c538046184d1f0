// What OpenCV does not tell about a network: the shape of its input.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace tovi::welmax {

// The shape of the one input of the network in an ONNX file, with 0 for a free size. Empty when the file is damaged or
// has another number of inputs.
std::vector<std::int64_t> InputShape(std::string_view file);

}  // namespace tovi::welmax
