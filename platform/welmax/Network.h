// A network that classifies images, run by OpenCV.
#pragma once

#include <algorithm>
#include <cstdint>
#include <opencv2/dnn.hpp>
#include <string_view>

namespace tovi::welmax {

struct Size {
  std::int32_t width = 0, height = 0;
};

// What nothing tells before a network has run.
struct Findings {
  std::int32_t batch = 0;  // so many windows at once; 0: any number
  std::int32_t classes = 0;
  Size scores;               // the whole output
  std::int32_t spacing = 1;  // how many pixels lie from one score to the next
  Size reach;                // how far scores depend on pixels to the side of them and above or below
};

class Network {
 public:
  // Runs the network to find out about it. Throws what tells why the file cannot be used.
  explicit Network(std::string_view file);
  Network(std::string_view file, const Findings& findings);

  const Findings& Found() const { return m_found; }
  std::int32_t bands = 0;
  Size input, output;  // the part of the output that counts

  // Rounded up, so that an input of odd difference lies inside the tile too.
  std::int32_t PaddingX() const { return (input.width - output.width + 1) / 2; }
  std::int32_t PaddingY() const { return (input.height - output.height + 1) / 2; }

  // The network sees the tile through windows whose outputs lie side by side. The last ones move back to the edge.
  void Classify(const float* tile, Size tileSize, float* result, Size resultSize, std::int32_t batch);

 private:
  void ReadInputShape(std::string_view file);
  void Load(std::string_view file);
  void FindOut(std::string_view file);
  std::int32_t FindSpacing();
  Size FindReach(cv::Mat picture, const cv::Mat& before);
  void PlaceWindows();
  std::int32_t BatchFor(std::int64_t wanted) const {
    return m_found.batch > 0 ? m_found.batch : static_cast<std::int32_t>(std::min<std::int64_t>(wanted, m_mostAtOnce));
  }
  cv::Mat MakeInput(std::int32_t batch) const;
  cv::Mat Run(const cv::Mat& windows);
  void StoreClasses(const float* scores, float* out) const;

  cv::dnn::Net m_net;
  Findings m_found;
  bool m_hasBandsLast = false;
  std::int32_t m_mostAtOnce = 1;
  Size m_margin;  // what is left out at the left and top of the scores
};

}  // namespace tovi::welmax
