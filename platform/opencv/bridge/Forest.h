// The model of a forest is OpenCV's; its trees are walked here, for many samples at once, which gives the same results
// several times as fast.
#pragma once

#include <opencv2/ml.hpp>

#include "platform/opencv/OpenCv.h"

namespace tovi {

class Forest final : public RandomTrees {
 public:
  explicit Forest(std::int32_t variables) : m_variableCount(variables) {}

  HRESULT Load(std::span<const std::uint8_t> bytes);
  std::span<const float> Labels() const override { return m_labels; }
  void Predict(const float* values, std::int64_t stride, std::int64_t count, float* results) const override;

 private:
  struct Tree {
    std::int32_t root, depth;
  };
  struct Node {
    std::uint32_t limit;
    std::uint32_t variable;  // where its values begin, among those of the samples that walk side by side
  };

  HRESULT TakeTrees();
  void AddNode(float limit, std::int32_t variable, std::int32_t left, double value);
  // Samples are whole numbers in the order of their values, which are compared faster.
  template <class Take>
  void Walk(const Tree& tree, const std::uint32_t* samples, std::int64_t count, const Take& take) const;
  void Average(const std::uint32_t* samples, std::int64_t count, float* results) const;
  void Vote(std::uint32_t* samples, std::int64_t count, float* results) const;
  void PredictCategories(const cv::Mat& rows, float* results) const;

  const std::int32_t m_variableCount;
  // A sample goes on to `left` when its variable is at most the node's limit, else to left + 1. A leaf leads to itself,
  // so that samples can walk side by side until the last of them has arrived.
  std::vector<Node> m_nodes;
  std::vector<std::uint32_t> m_left;  // of each node
  std::vector<double> m_values;       // of each node in a regression, else the index of its label
  std::vector<Tree> m_trees;
  std::vector<float> m_labels;  // none in a regression
  // Kept for models with variables that are categories, whose nodes ask other questions.
  cv::Ptr<cv::ml::RTrees> m_model;
};

}  // namespace tovi
