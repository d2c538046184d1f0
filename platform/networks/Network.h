// A network that classifies images, run by OpenCV.
#pragma once

#include <algorithm>
#include <cstdint>
#include <opencv2/dnn.hpp>

#include "platform/networks/OnnxFile.h"

namespace tovi::welmax {

struct Size {
  std::int32_t width = 0, height = 0;
};

// Properties of a network that are only known after it has run.
struct MeasuredProperties {
  std::int32_t batch = 0;  // number of windows in one run; 0 means any number
  std::int32_t classes = 0;
  Size outputSize;                  // of the whole output
  std::int32_t pixelsPerScore = 1;  // in each direction
  Size reach;                       // how far away pixels can affect a score, horizontally and vertically
};

class Network {
 public:
  // Runs the network to find its properties. If the model cannot be used, throws an exception with the reason.
  explicit Network(onnx::ModelProto model);
  Network(onnx::ModelProto model, const MeasuredProperties& measured);

  const MeasuredProperties& Measured() const { return m_measured; }
  std::int32_t bands = 0;
  Size input, output;  // `output` is the part of the output that is used

  // By how much a tile must extend beyond its result on each side. Rounded up, so that the input is inside the tile
  // even if the difference is odd.
  std::int32_t PaddingX() const { return (input.width - output.width + 1) / 2; }
  std::int32_t PaddingY() const { return (input.height - output.height + 1) / 2; }

  // Classifies a tile in windows whose outputs are side by side. The last windows are moved back to the edge. `batch`
  // is the number of windows in one run, if the network accepts any number.
  void Classify(const float* tile, Size tileSize, float* result, Size resultSize, std::int32_t batch);

 private:
  void ReadInputShape(const onnx::GraphProto& graph);
  void Load(onnx::ModelProto& model);
  void MeasureProperties(onnx::ModelProto& model);
  std::int32_t FindPixelsPerScore();
  Size FindReach(cv::Mat picture, const cv::Mat& before);
  void ChooseUsedOutput();
  std::int32_t BatchFor(std::int64_t wanted) const {
    return m_measured.batch > 0 ? m_measured.batch
                                : static_cast<std::int32_t>(std::min<std::int64_t>(wanted, m_maximumBatch));
  }
  cv::Mat MakeInput(std::int32_t batch) const;
  cv::Mat Run(const cv::Mat& windows);
  void StoreClasses(const float* scores, float* out) const;

  cv::dnn::Net m_net;
  MeasuredProperties m_measured;
  bool m_hasBandsLast = false;
  std::int32_t m_maximumBatch = 1;  // if the network accepts any number
  Size m_unusedMargin;              // scores on the left and at the top
};

}  // namespace tovi::welmax
