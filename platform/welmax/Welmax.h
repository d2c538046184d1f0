// The deep-learning run time. It is a shared object of its own, which is loaded for the first network, so nothing else
// needs OpenCV's. All functions answer 0 for success, and calls from many threads take turns at a context.
#pragma once

#include <cstdint>

extern "C" {

// The processor is device -1. The three numbers are hints about memory and speed, which it doesn't need.
std::int32_t Welmax_FindBestComputeDeviceId(std::int32_t* device, std::int32_t, std::int32_t, std::int32_t);

// A context holds one network. Its handle is never 0, unless it could not be made.
std::int32_t Welmax_CreateContext(std::uint64_t* handle);
std::int32_t Welmax_DeleteContext(std::uint64_t* handle);  // leaves 0

// The bytes are an ONNX file. Its one input has the shape N × bands × height × width, where all but the bands may be
// free. Its output has a score for each class, N × classes × height × width, or N × classes for the middle of the
// input, or is the classes themselves, N × height × width. A process of its own tries the network first. After a
// failure the context has no network.
std::int32_t Welmax_LoadModel(std::uint64_t handle, const void* bytes, std::int64_t count, std::int32_t device);

// For that process: loads a network and runs it. The answer tells what the runs showed, or the reason why they fail. A
// damaged network may end the process.
const char* Welmax_TryModel(const void* bytes, std::int64_t count);

// Why this thread's last call failed, until its next one.
const char* Welmax_GetReason();

// How many threads all networks of the process use together.
void Welmax_SetThreadCount(std::int32_t count);

// The sizes of the network's input and output, and how many pixels the input has beyond the output at its left and top.
// Of a network with as many pixels out as in only the middle counts: near the edge it did not see what surrounds them.
std::int32_t Welmax_GetDimensionsAndPaddingFromModel(std::uint64_t handle, std::int32_t* inputWidth,
                                                     std::int32_t* inputHeight, std::int32_t* bands,
                                                     std::int32_t* outputWidth, std::int32_t* outputHeight,
                                                     std::int32_t* classes, std::int32_t* paddingX,
                                                     std::int32_t* paddingY);

// Classifies an image of any size that is at least the network's input. The tile holds band after band, and has the
// padding on every side of the result. A result is the class with the highest score, or the value itself of a network
// with one class; NaN where the scores are no numbers. Of a network that takes several inputs at once, `batch` run
// together.
std::int32_t Welmax_ClassifyTile(std::uint64_t handle, std::int32_t device, std::int32_t batch, const float* tile,
                                 std::int32_t tileWidth, std::int32_t tileHeight, std::int32_t bands, float* result,
                                 std::int32_t resultWidth, std::int32_t resultHeight, std::int32_t resultBands,
                                 std::int32_t paddingX, std::int32_t paddingY);
}
