// Runs neural networks. This is a separate shared library, which is loaded for the first network, so that nothing else
// needs OpenCV's libraries. All functions return 0 for success. Calls for the same context run one after another.
#pragma once

#include <cstdint>

extern "C" {

// Always returns device -1, the processor. The three numbers are hints about memory and speed, which are ignored.
std::int32_t Welmax_FindBestComputeDeviceId(std::int32_t* device, std::int32_t, std::int32_t, std::int32_t);

// A context holds one network. Its handle is 0 only if it could not be created.
std::int32_t Welmax_CreateContext(std::uint64_t* handle);
std::int32_t Welmax_DeleteContext(std::uint64_t* handle);  // sets the handle to 0

// Loads an ONNX file. Its only input has the shape N × bands × height × width, of which all except the bands may be
// free. Its output has a score for each class, N × classes × height × width, or N × classes for the middle of the
// input, or it has the classes themselves, N × height × width. The network is first tried in a separate process. After
// a failure, the context has no network.
std::int32_t Welmax_LoadModel(std::uint64_t handle, const void* bytes, std::int64_t count, std::int32_t device);

// For the separate process: loads a network and runs it. Returns its properties, or the reason for a failure. A damaged
// network may crash the process.
const char* Welmax_TryModel(const void* bytes, std::int64_t count);

// Returns why this thread's last call failed. Valid until its next call.
const char* Welmax_GetReason();

// Sets how many threads all networks of the process use together.
void Welmax_SetThreadCount(std::int32_t count);

// Returns the sizes of the network's input and output, and by how many pixels the input is larger on the left and at
// the top. If a network has an output as large as its input, only the middle is used, because near the edges it did not
// see the surroundings.
std::int32_t Welmax_GetDimensionsAndPaddingFromModel(std::uint64_t handle, std::int32_t* inputWidth,
                                                     std::int32_t* inputHeight, std::int32_t* bands,
                                                     std::int32_t* outputWidth, std::int32_t* outputHeight,
                                                     std::int32_t* classes, std::int32_t* paddingX,
                                                     std::int32_t* paddingY);

// Classifies an image that is at least as large as the network's input. The tile has band after band, with the padding
// on each side of the result. A result is the class with the highest score or, if the network has one class, its value.
// NaN if a score is NaN. If the network accepts several inputs at once, `batch` of them run together.
std::int32_t Welmax_ClassifyTile(std::uint64_t handle, std::int32_t device, std::int32_t batch, const float* tile,
                                 std::int32_t tileWidth, std::int32_t tileHeight, std::int32_t bands, float* result,
                                 std::int32_t resultWidth, std::int32_t resultHeight, std::int32_t resultBands,
                                 std::int32_t paddingX, std::int32_t paddingY);
}
