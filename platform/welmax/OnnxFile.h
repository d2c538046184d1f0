// What OpenCV does not tell about a network, and does not check in its file.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tovi::welmax {

// Throws std::invalid_argument, which tells the reason, when the file is damaged or contradicts itself: a layer whose
// input nobody gives, weights that are not as long as their sizes say or lie in another file, a group of 0.
void CheckNetwork(std::string_view file);

// The shape of the one input of the network in an ONNX file, with 0 for a free size. Empty when the file is damaged or
// has another number of inputs.
std::vector<std::int64_t> InputShape(std::string_view file);

// Whether the image has its bands behind the columns: then the first layer brings them to their place.
bool HasBandsLast(std::string_view file);

// The same file as OpenCV reads it. It computes many layers only where it knows the sizes of the input. Constants that
// newer files give to a layer as inputs become attributes, as in older ones: the limits of Clip, the axes of Squeeze
// and of sums.
std::string ForOpenCV(std::string_view file, const std::vector<std::int64_t>& inputShape);

}  // namespace tovi::welmax
