// A trained forest of decision trees, for classification and for regression. The model is OpenCV's; its trees are
// walked here, for many samples at once, which gives the same results several times as fast.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/runtime/Text.h"

namespace cv {
class Mat;
namespace ml {
class RTrees;
}
}  // namespace cv

namespace tovi {

class RandomTrees {
 public:
  // From a model as OpenCV saves it, plain or packed with gzip. E_FAIL for anything else, and for a model that wants
  // another number of variables; the message says that it came from the source.
  HRESULT Load(std::span<const std::uint8_t> bytes, std::int32_t variables, TextView source);

  // What the trees can answer; none for a regression, and when variables are categories.
  std::span<const float> Labels() const { return m_labels; }
  // Variable v of sample i is at values[v * stride + i]. The result is the label that most trees vote for, the first of
  // several; for a regression it is the mean of the trees. It is NaN for a category that the trees have not learnt.
  void Predict(const float* values, std::int64_t stride, std::int64_t count, float* results) const;

 private:
  struct Tree {
    std::int32_t root, depth;
  };
  struct Node {
    std::uint32_t limit;
    std::uint32_t variable;  // where its values begin, among those of the samples that walk side by side
  };

  HRESULT Load(std::span<const std::uint8_t> bytes);
  HRESULT TakeTrees();
  void AddNode(float limit, std::int32_t variable, std::int32_t left, double value);
  // Samples are whole numbers in the order of their values, which are compared faster.
  template <class Take>
  void Walk(const Tree& tree, const std::uint32_t* samples, std::int64_t count, const Take& take) const;
  void Average(const std::uint32_t* samples, std::int64_t count, float* results) const;
  void Vote(std::uint32_t* samples, std::int64_t count, float* results) const;
  void PredictCategories(const cv::Mat& rows, float* results) const;

  std::int32_t m_variableCount = 0;
  // A sample goes on to `left` when its variable is at most the node's limit, else to left + 1. A leaf leads to itself,
  // so that samples can walk side by side until the last of them has arrived.
  std::vector<Node> m_nodes;
  std::vector<std::uint32_t> m_left;  // of each node
  std::vector<double> m_values;       // of each node in a regression, else the index of its label
  std::vector<Tree> m_trees;
  std::vector<float> m_labels;  // none in a regression
  // Kept for models with variables that are categories, whose nodes ask other questions.
  std::shared_ptr<cv::ml::RTrees> m_model;
};

}  // namespace tovi
