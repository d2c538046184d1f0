#include "platform/welmax/Network.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "platform/welmax/OnnxFile.h"

namespace tovi::welmax {
namespace {

constexpr std::int64_t largestInput = std::int64_t{1} << 28;  // values
constexpr std::int64_t freeSide = 512;                        // of networks that take images of any size
constexpr std::int64_t mostPixels = 1 << 18;                  // of several windows in one run, which need much memory

// What a network with as many pixels out as in leaves out on each side of its output: there it saw zeros in place of
// the image. Windows then lie at multiples of a power of two from each other, so that layers which halve the image
// halve it alike in all of them.
std::int32_t MarginOf(std::int32_t side) {
  std::int32_t step = 1;
  while (step < 32 && side % (2 * step) == 0 && 2 * step <= side / 8) step *= 2;
  return side / 4 / step * step;
}

}  // namespace

Network::Network(std::string_view file) {
  CheckNetwork(file);
  std::vector<std::int64_t> shape = InputShape(file);
  if (shape.size() != 4) throw std::invalid_argument("The input is no image of N x bands x height x width.");
  if (shape[1] < 1) throw std::invalid_argument("The input has no number of bands.");
  for (const std::size_t side : {2, 3})
    if (shape[side] < 1) shape[side] = freeSide;
  std::int64_t values = 1;
  for (const std::int64_t side : {std::max<std::int64_t>(shape[0], 1), shape[1], shape[2], shape[3]}) {
    if (side > largestInput / values) throw std::invalid_argument("The input is too large.");
    values *= side;
  }
  m_mostAtOnce = static_cast<std::int32_t>(std::max<std::int64_t>(mostPixels / (shape[2] * shape[3]), 1));
  if (m_mostAtOnce == 1) shape[0] = std::max<std::int64_t>(shape[0], 1);
  m_fixedBatch = static_cast<std::int32_t>(shape[0]);
  bands = static_cast<std::int32_t>(shape[1]);
  input = {static_cast<std::int32_t>(shape[3]), static_cast<std::int32_t>(shape[2])};
  Load(WithInputShape(file, shape));
  if (m_fixedBatch == 0 && !TakesSeveral()) {
    m_fixedBatch = shape[0] = 1;
    Load(WithInputShape(file, shape));
  }

  // Nothing tells the output's shape before the network has run.
  const cv::Mat scores = Run(MakeInput(BatchFor(1)));
  classes = scores.dims == 3 ? 1 : scores.size[1];
  if (scores.dims == 2) m_scores = {1, 1};
  else m_scores = {scores.size[scores.dims - 1], scores.size[scores.dims - 2]};
  if (classes < 1 || m_scores.width < 1 || m_scores.height < 1) throw std::invalid_argument("The output is empty.");
  if (m_scores.width > input.width || m_scores.height > input.height)
    throw std::invalid_argument("The output is larger than the input.");
  if (m_scores.width == input.width) m_margin.width = MarginOf(input.width);
  if (m_scores.height == input.height) m_margin.height = MarginOf(input.height);
  output = {m_scores.width - 2 * m_margin.width, m_scores.height - 2 * m_margin.height};
}

void Network::Load(std::string_view file) {
  m_net = cv::dnn::readNetFromONNX(file.data(), file.size());
  m_net.setPreferableBackend(cv::dnn::DNN_BACKEND_OPENCV);
  m_net.setPreferableTarget(cv::dnn::DNN_TARGET_CPU);
}

// Some files leave the number of windows free, but have layers for one.
bool Network::TakesSeveral() {
  try {
    Run(MakeInput(2));
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

void Network::Classify(const float* tile, Size tileSize, float* result, Size resultSize, std::int32_t batch) {
  const std::int32_t across = (resultSize.width - 1) / output.width + 1;
  const std::int64_t count = std::int64_t{across} * ((resultSize.height - 1) / output.height + 1);
  cv::Mat windows = MakeInput(BatchFor(std::min<std::int64_t>(std::max(batch, 1), count)));
  const auto corner = [&](std::int64_t window) {
    return Size{
        std::min(static_cast<std::int32_t>(window % across) * output.width, resultSize.width - output.width),
        std::min(static_cast<std::int32_t>(window / across) * output.height, resultSize.height - output.height)};
  };
  for (std::int64_t first = 0; first < count; first += windows.size[0]) {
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
        StoreClasses(scores.ptr<float>(i) + (std::ptrdiff_t{m_margin.height} + row) * m_scores.width + m_margin.width,
                     result + (std::ptrdiff_t{at.height} + row) * resultSize.width + at.width);
    }
  }
}

cv::Mat Network::MakeInput(std::int32_t batch) const {
  const int shape[] = {batch, bands, input.height, input.width};
  return {4, shape, CV_32F, cv::Scalar(0)};
}

// Scores of each class, or, of a network that chooses the class itself, N x height x width.
cv::Mat Network::Run(const cv::Mat& windows) {
  m_net.setInput(windows);
  cv::Mat scores = m_net.forward();
  if (scores.depth() != CV_32F) scores.convertTo(scores, CV_32F);
  if (scores.dims < 2 || scores.dims > 4 || scores.channels() != 1 || scores.size[0] != windows.size[0] ||
      !scores.isContinuous())
    throw std::invalid_argument("The output is neither classes nor their scores.");
  return scores;
}

// One row of the output, whose classes lie plane behind plane. A pixel whose scores are no numbers has no class.
void Network::StoreClasses(const float* scores, float* out) const {
  const std::ptrdiff_t plane = std::ptrdiff_t{m_scores.width} * m_scores.height;
  for (std::int32_t column = 0; column < output.width; ++column) {
    std::int32_t best = 0;
    bool isNumber = scores[column] == scores[column];
    for (std::int32_t k = 1; k < classes; ++k) {
      const float score = scores[k * plane + column];
      isNumber = isNumber && score == score;
      if (score > scores[best * plane + column]) best = k;
    }
    const float found = classes == 1 ? scores[column] : static_cast<float>(best);
    out[column] = isNumber ? found : std::numeric_limits<float>::quiet_NaN();
  }
}

}  // namespace tovi::welmax
