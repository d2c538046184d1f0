// A random forest that OpenCV loads. Its trees are evaluated here, for many samples at once, which gives the same
// results several times as fast.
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
    std::uint32_t valuesInGroup;  // position of the variable's first value in a group of samples
  };

  HRESULT ReadTrees();
  void AddNode(float limit, std::int32_t variable, std::int32_t left, double value);
  // Samples are integers in the order of their values, because these are compared faster.
  template <class Visitor>
  void VisitLeaves(const Tree& tree, const std::uint32_t* samples, std::int64_t count, const Visitor& visit) const;
  void Average(const std::uint32_t* samples, std::int64_t count, float* results) const;
  void Vote(std::uint32_t* samples, std::int64_t count, float* results) const;
  void PredictCategories(const cv::Mat& rows, float* results) const;

  const std::int32_t m_variableCount;
  // A sample continues at `left` if its variable is at most the node's limit, and otherwise at left + 1. A leaf leads
  // to itself, so that samples can be evaluated together until the last one has reached its leaf.
  std::vector<Node> m_nodes;
  std::vector<std::uint32_t> m_left;     // of each node
  std::vector<double> m_valuesOrLabels;  // of each node: its value in a regression, otherwise the index of its label
  std::vector<Tree> m_trees;
  std::vector<float> m_labels;  // empty in a regression
  // Only for models with categorical variables, whose nodes have other conditions. OpenCV evaluates these itself.
  cv::Ptr<cv::ml::RTrees> m_model;
};

}  // namespace tovi
