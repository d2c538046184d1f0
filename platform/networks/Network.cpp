#include "platform/networks/Network.h"

#include <cmath>
#include <limits>
#include <stdexcept>

namespace tovi::welmax {

constexpr std::int64_t largestInput = std::int64_t{1} << 28;  // values
constexpr std::int64_t defaultSide = 512;                     // input size for networks that accept any size
constexpr std::int64_t mostPixels = 1 << 18;  // in one run of several windows, because they need much memory

// Returns how many pixels to ignore on each side of the output, if it is as large as the input: there, the network saw
// zeros instead of the image. The distance between windows becomes a multiple of a power of two, so that layers that
// halve the image do it in the same way in all windows.
static std::int32_t MarginOf(std::int32_t side, std::int32_t reach) {
  std::int32_t step = 1;
  while (step < 32 && side % (2 * step) == 0 && 2 * step <= side / 8) step *= 2;
  return std::min((reach + step - 1) / step, side / 4 / step) * step;
}

Network::Network(onnx::ModelProto model) {
  ReadInputShape(model.graph());
  MeasureProperties(model);
  ChooseUsedOutput();
}

Network::Network(onnx::ModelProto model, const MeasuredProperties& measured) {
  ReadInputShape(model.graph());
  m_measured = measured;
  Load(model);
  ChooseUsedOutput();
}

void Network::ReadInputShape(const onnx::GraphProto& graph) {
  std::vector<std::int64_t> shape = InputShape(graph);
  if (shape.size() != 4) throw std::invalid_argument("The input is no image of N x bands x height x width.");
  m_hasBandsLast = HasBandsLast(graph);
  if (m_hasBandsLast) std::rotate(shape.begin() + 1, shape.end() - 1, shape.end());
  if (shape[1] < 1) throw std::invalid_argument("The input has no number of bands.");
  const std::int64_t height = shape[2] > 0 ? shape[2] : defaultSide, width = shape[3] > 0 ? shape[3] : defaultSide;
  std::int64_t values = 1;
  for (const std::int64_t side : {std::max<std::int64_t>(shape[0], 1), shape[1], height, width}) {
    if (side > largestInput / values) throw std::invalid_argument("The input is too large.");
    values *= side;
  }
  m_maximumBatch = static_cast<std::int32_t>(std::max<std::int64_t>(mostPixels / (height * width), 1));
  m_measured.batch = static_cast<std::int32_t>(std::max<std::int64_t>(shape[0], m_maximumBatch == 1 ? 1 : 0));
  bands = static_cast<std::int32_t>(shape[1]);
  input = {static_cast<std::int32_t>(width), static_cast<std::int32_t>(height)};
}

void Network::Load(onnx::ModelProto& model) {
  std::vector<std::int64_t> shape{m_measured.batch, bands, input.height, input.width};
  if (m_hasBandsLast) std::rotate(shape.begin() + 1, shape.begin() + 2, shape.end());
  ConvertForOpenCV(shape, *model.mutable_graph());
  const std::string readable = model.SerializeAsString();
  m_net = cv::dnn::readNetFromONNX(readable.data(), readable.size());
  m_net.setPreferableBackend(cv::dnn::DNN_BACKEND_OPENCV);
  m_net.setPreferableTarget(cv::dnn::DNN_TARGET_CPU);
  if (m_measured.pixelsPerScore == 1) return;
  cv::dnn::LayerParams whole;
  whole.set("interpolation", "opencv_linear");
  whole.set("width", input.width);
  whole.set("height", input.height);
  m_net.addLayerToPrev("a score for each pixel", "Resize", whole);
}

void Network::MeasureProperties(onnx::ModelProto& model) {
  const auto makeRandomInput = [this](std::int32_t batch) {
    cv::Mat picture = MakeInput(batch);
    cv::randu(picture, 0, 1);
    return picture;
  };
  Load(model);
  cv::Mat picture = makeRandomInput(BatchFor(/*wanted=*/2)), scores;
  try {
    scores = Run(picture).clone();
  } catch (const std::exception&) {
    if (m_measured.batch != 0) throw;
    m_measured.batch = 1;  // some files allow any number of windows, but have layers for one
    Load(model);
    picture = makeRandomInput(/*batch=*/1);
    scores = Run(picture).clone();
  }
  m_measured.classes = scores.dims == 3 ? 1 : scores.size[1];
  if (scores.dims == 2) m_measured.outputSize = {1, 1};
  else m_measured.outputSize = {scores.size[scores.dims - 1], scores.size[scores.dims - 2]};
  const Size found = m_measured.outputSize;
  if (m_measured.classes < 1 || found.width < 1 || found.height < 1)
    throw std::invalid_argument("The output is empty.");
  if (found.width > input.width || found.height > input.height)
    throw std::invalid_argument("The output is larger than the input.");

  if (const std::int32_t spacing = FindPixelsPerScore(); spacing > 1) {
    if (scores.dims == 3 || m_hasBandsLast)
      throw std::invalid_argument("The output has fewer pixels than the input: let the network enlarge it.");
    m_measured.pixelsPerScore = spacing;
    m_measured.outputSize = input;
    Load(model);
    scores = Run(picture).clone();
  }
  const bool isAsLargeAsInput =
      m_measured.outputSize.width == input.width && m_measured.outputSize.height == input.height;
  // The reach cannot be measured if the output has classes instead of scores.
  m_measured.reach = isAsLargeAsInput && m_measured.classes > 1 ? FindReach(picture, scores) : input;
}

// An output of half the size can be the middle of the input, or all of it at half the resolution. If the input moves,
// an output with a lower resolution moves by fewer pixels.
std::int32_t Network::FindPixelsPerScore() {
  const std::int32_t width = m_measured.outputSize.width, height = m_measured.outputSize.height;
  constexpr std::int32_t fewest = 4;
  const std::int32_t spacing = input.width / width;
  if (spacing < 2 || width < fewest || height < fewest || width * spacing != input.width ||
      height * spacing != input.height)
    return 1;
  std::int32_t shift = spacing;
  while (shift * 2 <= input.width / 4) shift *= 2;
  const int shape[] = {BatchFor(/*wanted=*/1), bands, input.height, input.width + shift};
  cv::Mat picture(4, shape, CV_32F);
  cv::randu(picture, 0, 1);
  const auto scoresFrom = [&](std::int32_t column) {
    const cv::Range part[] = {cv::Range::all(), cv::Range::all(), cv::Range::all(), {column, column + input.width}};
    return Run(picture(part).clone()).clone();
  };
  const cv::Mat before = scoresFrom(/*column=*/0), after = scoresFrom(shift);
  const auto difference = [&](std::int32_t moved) {
    if (moved >= width) return std::numeric_limits<double>::infinity();
    const auto rows = static_cast<int>(before.total() / static_cast<std::size_t>(width));
    return cv::norm(before.reshape(1, rows).colRange(moved, width), after.reshape(1, rows).colRange(0, width - moved)) /
           std::sqrt(width - moved);
  };
  return difference(shift / spacing) < difference(shift) ? spacing : 1;
}

// Changes the pixels along the edges of the input. This affects as much of the output as an image beyond the edges
// would, and a little more.
Size Network::FindReach(cv::Mat picture, const cv::Mat& before) {
  for (std::int32_t band = 0; band < bands; ++band) {
    cv::Mat plane(input.height, input.width, CV_32F, picture.ptr<float>(0, band));
    for (cv::Mat edge : {plane.row(0), plane.row(input.height - 1), plane.col(0), plane.col(input.width - 1)})
      cv::subtract(cv::Scalar(1), edge, edge);
  }
  const cv::Mat after = Run(picture);
  const auto isInMiddle = [](std::int32_t place, std::int32_t side) { return std::abs(2 * place - side) < side / 4; };
  Size reach;
  for (std::int32_t k = 0; k < m_measured.classes; ++k) {
    const float* oldScores = before.ptr<float>(0, k);
    const float* newScores = after.ptr<float>(0, k);
    for (std::int32_t row = 0; row < input.height; ++row)
      for (std::int32_t column = 0; column < input.width; ++column) {
        if (*oldScores++ == *newScores++) continue;
        if (isInMiddle(row, input.height))
          reach.width = std::max(reach.width, std::min(column, input.width - 1 - column));
        if (isInMiddle(column, input.width))
          reach.height = std::max(reach.height, std::min(row, input.height - 1 - row));
      }
  }
  return reach;
}

void Network::ChooseUsedOutput() {
  if (m_measured.outputSize.width == input.width) m_unusedMargin.width = MarginOf(input.width, m_measured.reach.width);
  if (m_measured.outputSize.height == input.height)
    m_unusedMargin.height = MarginOf(input.height, m_measured.reach.height);
  output = {m_measured.outputSize.width - 2 * m_unusedMargin.width,
            m_measured.outputSize.height - 2 * m_unusedMargin.height};
}

void Network::Classify(const float* tile, Size tileSize, float* result, Size resultSize, std::int32_t batch) {
  const std::int32_t windowsPerRow = (resultSize.width - 1) / output.width + 1;
  const std::int64_t count = std::int64_t{windowsPerRow} * ((resultSize.height - 1) / output.height + 1);
  cv::Mat windows = MakeInput(BatchFor(std::min<std::int64_t>(std::max(batch, 1), count)));
  // Returns the column and row at which a window begins, as width and height.
  const auto corner = [&](std::int64_t window) {
    return Size{
        std::min(static_cast<std::int32_t>(window % windowsPerRow) * output.width, resultSize.width - output.width),
        std::min(static_cast<std::int32_t>(window / windowsPerRow) * output.height, resultSize.height - output.height)};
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
        StoreClasses(scores.ptr<float>(i) +
                         (std::ptrdiff_t{m_unusedMargin.height} + row) * m_measured.outputSize.width +
                         m_unusedMargin.width,
                     result + (std::ptrdiff_t{at.height} + row) * resultSize.width + at.width);
    }
  }
}

cv::Mat Network::MakeInput(std::int32_t batch) const {
  const int shape[] = {batch, bands, input.height, input.width};
  return {4, shape, CV_32F, cv::Scalar(0)};
}

// Returns the scores of each class or, if the network returns classes, N x height x width.
cv::Mat Network::Run(const cv::Mat& windows) {
  const auto reordered = [](const cv::Mat& values, const std::vector<int>& order) {
    cv::Mat result;
    cv::transposeND(values, order, result);
    return result;
  };
  m_net.setInput(m_hasBandsLast ? reordered(windows, {0, 2, 3, 1}) : windows);
  cv::Mat scores = m_net.forward();
  if (m_hasBandsLast && scores.dims == 4) scores = reordered(scores, {0, 3, 1, 2});
  if (scores.depth() != CV_32F) scores.convertTo(scores, CV_32F);
  if (scores.dims < 2 || scores.dims > 4 || scores.channels() != 1 || scores.size[0] != windows.size[0] ||
      !scores.isContinuous())
    throw std::invalid_argument("The output is neither classes nor their scores.");
  return scores;
}

// Stores the classes of one row of the output. `scores` has a plane for each class. Pixels with a score of NaN get NaN.
void Network::StoreClasses(const float* scores, float* out) const {
  const std::ptrdiff_t plane = std::ptrdiff_t{m_measured.outputSize.width} * m_measured.outputSize.height;
  for (std::int32_t column = 0; column < output.width; ++column) {
    std::int32_t best = 0;
    bool isNumber = scores[column] == scores[column];
    for (std::int32_t k = 1; k < m_measured.classes; ++k) {
      const float score = scores[k * plane + column];
      isNumber = isNumber && score == score;
      if (score > scores[best * plane + column]) best = k;
    }
    const float found = m_measured.classes == 1 ? scores[column] : static_cast<float>(best);
    out[column] = isNumber ? found : std::numeric_limits<float>::quiet_NaN();
  }
}

}  // namespace tovi::welmax
