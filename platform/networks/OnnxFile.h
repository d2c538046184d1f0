// Reads and checks ONNX files, because OpenCV does not do it completely.
#pragma once

#include <onnx/onnx_pb.h>

#include <cstdint>
#include <string_view>
#include <vector>

namespace tovi::welmax {

// Throws std::invalid_argument with the reason if the file is damaged or inconsistent: a layer has an unknown input,
// weights have another length than their sizes say or are in another file, or a group is 0.
onnx::ModelProto ReadNetwork(std::string_view file);

// Returns the shape of the network's only input, with 0 for a free size. Empty if it has another number of inputs.
std::vector<std::int64_t> InputShape(const onnx::GraphProto& graph);

// Returns whether the input has the order height x width x bands, which the first layer transposes.
bool HasBandsLast(const onnx::GraphProto& graph);

// Converts the network to what OpenCV can read. The sizes of the input become fixed, because OpenCV needs them for many
// layers. Constants that newer files pass to a layer as inputs become attributes, like in older files: the limits of
// Clip, and the axes of Squeeze and of sums.
void ConvertForOpenCV(const std::vector<std::int64_t>& inputShape, onnx::GraphProto& graph);

}  // namespace tovi::welmax
