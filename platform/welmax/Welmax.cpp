/*
 * Classifies image tiles with ONNX networks on the processor, behind C functions that take
 * handles. A handle leads to a Context in one table of the process; With finds it, locks it and
 * turns exceptions into the failure code. Loading a model builds a Network, which runs once on
 * zeros to learn its output's size. The caller then asks for dimensions and padding, cuts its tile
 * accordingly and passes the same padding to the classification, which covers the result with
 * windows and runs them in batches.
 */
#include "platform/welmax/Welmax.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <opencv2/dnn.hpp>
#include <stdexcept>

#include "platform/welmax/OnnxShape.h"

namespace tovi::welmax {
namespace {

constexpr std::int32_t success = 0, failure = 1, processor = -1;
constexpr std::int64_t largestInput = std::int64_t{1} << 28;  // values

struct Size {
  std::int32_t width = 0, height = 0;
};

class Network {
 public:
  Network(const char* bytes, std::size_t count) {
    const std::vector<std::int64_t> shape = InputShape({bytes, count});
    if (shape.size() != 4) throw std::invalid_argument("The input is no image.");
    std::int64_t values = 1;
    // A free batch counts as 1 here, but free bands, height or width stay 0 and are refused.
    // Dividing the limit avoids an overflow of the product: after 1 × 3 × 256 the last side may be
    // at most 2^28 / 768 = 349525.
    for (const std::int64_t side : {std::max<std::int64_t>(shape[0], 1), shape[1], shape[2], shape[3]}) {
      if (side < 1 || side > largestInput / values) throw std::invalid_argument("The input has no size.");
      values *= side;
    }
    m_fixedBatch = static_cast<std::int32_t>(shape[0]);
    bands = static_cast<std::int32_t>(shape[1]);
    input = {static_cast<std::int32_t>(shape[3]), static_cast<std::int32_t>(shape[2])};

    m_net = cv::dnn::readNetFromONNX(bytes, count);
    m_net.setPreferableBackend(cv::dnn::DNN_BACKEND_OPENCV);
    m_net.setPreferableTarget(cv::dnn::DNN_TARGET_CPU);
    // Nothing tells the output's shape before the network has run.
    const cv::Mat scores = Run(MakeInput(BatchFor(1)));
    classes = scores.size[1];
    output = scores.dims == 2 ? Size{1, 1} : Size{scores.size[3], scores.size[2]};
    if (output.width > input.width || output.height > input.height)
      throw std::invalid_argument("The output is larger than the input.");
  }

  std::int32_t bands = 0, classes = 0;
  Size input, output;

  // Rounded up, so that an input of odd difference lies inside the tile too.
  std::int32_t PaddingX() const { return (input.width - output.width + 1) / 2; }
  // An input height of 256 and an output height of 201 give (55 + 1) / 2 = 28 rows above the
  // output and 27 below.
  std::int32_t PaddingY() const { return (input.height - output.height + 1) / 2; }

  // The network sees the tile through windows whose outputs lie side by side. The last ones move back to the edge.
  void Classify(const float* tile, Size tileSize, float* result, Size resultSize, std::int32_t batch) {
    // Rounds up: a result 500 wide and an output 200 wide need 499 / 200 + 1 = 3 windows. A result
    // smaller than the output would give negative corners, so Welmax_ClassifyTile refuses it.
    const std::int32_t across = (resultSize.width - 1) / output.width + 1;
    const std::int64_t count = std::int64_t{across} * ((resultSize.height - 1) / output.height + 1);
    // At least one window and no more than there are, unless the file fixes the batch: then that
    // number counts, even if fewer windows exist.
    cv::Mat windows = MakeInput(BatchFor(std::min<std::int64_t>(std::max(batch, 1), count)));
    // The same corner serves tile and result, since the tile begins one padding earlier. In the
    // example the third window moves from 400 back to 300, and with an input 256 wide it reads the
    // tile's columns 300 to 555.
    const auto corner = [&](std::int64_t window) {
      return Size{
          std::min(static_cast<std::int32_t>(window % across) * output.width, resultSize.width - output.width),
          std::min(static_cast<std::int32_t>(window / across) * output.height, resultSize.height - output.height)};
    };
    for (std::int64_t first = 0; first < count; first += windows.size[0]) {
      // The last run may be only partly filled, as 5 windows in batches of 2 give 2, 2 and 1. The
      // remaining places are still computed, but not stored.
      const auto used = static_cast<std::int32_t>(std::min<std::int64_t>(windows.size[0], count - first));
      for (std::int32_t i = 0; i < used; ++i) {
        const Size at = corner(first + i);
        for (std::int32_t band = 0; band < bands; ++band)
          for (std::int32_t row = 0; row < input.height; ++row) {
            const std::size_t line = static_cast<std::size_t>(band) * tileSize.height + at.height + row;
            std::copy_n(tile + line * tileSize.width + at.width, input.width,
                        windows.ptr<float>(i, band) + std::ptrdiff_t{row} * input.width);
          }
      }
      const cv::Mat scores = Run(windows);
      for (std::int32_t i = 0; i < used; ++i) {
        const Size at = corner(first + i);
        for (std::int32_t row = 0; row < output.height; ++row)
          StoreClasses(scores.ptr<float>(i) + std::ptrdiff_t{row} * output.width,
                       result + (std::ptrdiff_t{at.height} + row) * resultSize.width + at.width);
      }
    }
  }

 private:
  std::int32_t BatchFor(std::int64_t wanted) const {
    return m_fixedBatch > 0 ? m_fixedBatch : static_cast<std::int32_t>(wanted);
  }
  cv::Mat MakeInput(std::int32_t batch) const {
    const int shape[] = {batch, bands, input.height, input.width};
    return {4, shape, CV_32F, cv::Scalar(0)};
  }
  // Checks what the pointer arithmetic of the callers relies on: floats without gaps, and one
  // block of scores for each window.
  cv::Mat Run(const cv::Mat& windows) {
    m_net.setInput(windows);
    cv::Mat scores = m_net.forward();
    const bool isMap = scores.dims == 4 || scores.dims == 2;
    if (!isMap || scores.type() != CV_32F || scores.size[0] != windows.size[0] || !scores.isContinuous())
      throw std::invalid_argument("The output holds no scores.");
    return scores;
  }

  // One row of the output, whose classes lie plane behind plane.
  void StoreClasses(const float* scores, float* out) const {
    const std::ptrdiff_t plane = std::ptrdiff_t{output.width} * output.height;
    for (std::int32_t column = 0; column < output.width; ++column) {
      std::int32_t best = 0;
      // A later class must have a greater score to win, so of equal scores the lowest class stays.
      for (std::int32_t k = 1; k < classes; ++k)
        if (scores[k * plane + column] > scores[best * plane + column]) best = k;
      out[column] = classes == 1 ? scores[column] : static_cast<float>(best);
    }
  }

  cv::dnn::Net m_net;
  std::int32_t m_fixedBatch = 0;  // 0: any number of windows at once
};

struct Context {
  std::mutex mutex;
  std::unique_ptr<Network> network;
};

// The mutex guards the map and the counter. Handles count up from 1 and are not given out again,
// so an old one does not reach a newer context.
struct Contexts {
  std::mutex mutex;
  std::map<std::uint64_t, std::shared_ptr<Context>> all;
  std::uint64_t last = 0;

  static Contexts& OfProcess() {
    static Contexts contexts;
    return contexts;
  }
};

// Runs `body` with the context, which is the caller's own for so long. OpenCV throws what it cannot do.
template <class Body>
std::int32_t With(std::uint64_t handle, Body&& body) noexcept {
  try {
    std::shared_ptr<Context> context;
    {
      Contexts& contexts = Contexts::OfProcess();
      const std::lock_guard lock(contexts.mutex);
      // The copied pointer keeps the context alive if another thread deletes the handle meanwhile.
      // The table's lock ends here, so a long classification does not hold up other handles.
      if (const auto found = contexts.all.find(handle); found != contexts.all.end()) context = found->second;
    }
    if (!context) return failure;
    // Declared after the shared pointer and so released before it. This matters when the call
    // holds the last share, because a mutex must not be destroyed while it is locked.
    const std::lock_guard lock(context->mutex);
    return body(*context) ? success : failure;
  } catch (...) {
    return failure;
  }
}

}  // namespace
}  // namespace tovi::welmax

#define WELMAX_EXPORT extern "C" __attribute__((visibility("default")))
using namespace tovi::welmax;

WELMAX_EXPORT std::int32_t Welmax_FindBestComputeDeviceId(std::int32_t* device, std::int32_t, std::int32_t,
                                                          std::int32_t) {
  if (!device) return failure;
  *device = processor;
  return success;
}

WELMAX_EXPORT std::int32_t Welmax_CreateContext(std::uint64_t* handle) {
  if (!handle) return failure;
  *handle = 0;
  try {
    Contexts& contexts = Contexts::OfProcess();
    const std::lock_guard lock(contexts.mutex);
    // The counter moves only after the insertion, so when memory runs out it stays as it was, and
    // the handle stays 0.
    contexts.all.emplace(contexts.last + 1, std::make_shared<Context>());
    *handle = ++contexts.last;
    return success;
  } catch (...) {
    return failure;
  }
}

WELMAX_EXPORT std::int32_t Welmax_DeleteContext(std::uint64_t* handle) {
  if (!handle) return failure;
  Contexts& contexts = Contexts::OfProcess();
  const std::lock_guard lock(contexts.mutex);
  // Takes away the table's share only; a call that already has the context still finishes. An
  // unknown handle erases nothing and counts as success.
  contexts.all.erase(*handle);
  *handle = 0;
  return success;
}

WELMAX_EXPORT std::int32_t Welmax_LoadModel(std::uint64_t handle, const void* bytes, std::int64_t count,
                                            std::int32_t device) {
  return With(handle, [&](Context& context) {
    // The old network goes first, so a failure below leaves none, and the two are not in memory at
    // once.
    context.network = nullptr;
    if (!bytes || count < 1 || device != processor) return false;
    context.network = std::make_unique<Network>(static_cast<const char*>(bytes), static_cast<std::size_t>(count));
    return true;
  });
}

WELMAX_EXPORT std::int32_t Welmax_GetDimensionsAndPaddingFromModel(std::uint64_t handle, std::int32_t* inputWidth,
                                                                   std::int32_t* inputHeight, std::int32_t* bands,
                                                                   std::int32_t* outputWidth,
                                                                   std::int32_t* outputHeight, std::int32_t* classes,
                                                                   std::int32_t* paddingX, std::int32_t* paddingY) {
  return With(handle, [&](Context& context) {
    if (!context.network) return false;
    const Network& network = *context.network;
    *inputWidth = network.input.width;
    *inputHeight = network.input.height;
    *bands = network.bands;
    *outputWidth = network.output.width;
    *outputHeight = network.output.height;
    *classes = network.classes;
    *paddingX = network.PaddingX();
    *paddingY = network.PaddingY();
    return true;
  });
}

WELMAX_EXPORT std::int32_t Welmax_ClassifyTile(std::uint64_t handle, std::int32_t device, std::int32_t batch,
                                               const float* tile, std::int32_t tileWidth, std::int32_t tileHeight,
                                               std::int32_t bands, float* result, std::int32_t resultWidth,
                                               std::int32_t resultHeight, std::int32_t resultBands,
                                               std::int32_t paddingX, std::int32_t paddingY) {
  return With(handle, [&](Context& context) {
    if (!context.network || !tile || !result || device != processor || resultBands != 1) return false;
    Network& network = *context.network;
    // The last window's corner is resultSide - output, and its input must end inside the tile.
    // With an input of 256, an output of 200 and a result of 500, the tile needs 300 + 256 = 556.
    const auto fits = [](std::int32_t tileSide, std::int32_t resultSide, std::int32_t input, std::int32_t output) {
      return resultSide >= output && tileSide >= input && tileSide - input >= resultSide - output;
    };
    // The padding tells where the result lies in the tile. Another one would shift the classes
    // against the image, even where the sizes fit.
    if (bands != network.bands || paddingX != network.PaddingX() || paddingY != network.PaddingY() ||
        !fits(tileWidth, resultWidth, network.input.width, network.output.width) ||
        !fits(tileHeight, resultHeight, network.input.height, network.output.height))
      return false;
    network.Classify(tile, {tileWidth, tileHeight}, result, {resultWidth, resultHeight}, batch);
    return true;
  });
}
