// What functions have OpenCV compute. It lies in a shared object of its own, which is loaded for the first of them.
#pragma once

#include <memory>

#include "platform/runtime/Text.h"

namespace tovi {

// A trained forest of decision trees, for classification and for regression.
class RandomTrees {
 public:
  virtual ~RandomTrees() = default;
  // What the trees can answer; none for a regression, and when variables are categories.
  virtual std::span<const float> Labels() const = 0;
  // Variable v of sample i is at values[v * stride + i]. The result is the label that most trees vote for, the first of
  // several; for a regression it is the mean of the trees. It is NaN for a category that the trees have not learnt.
  virtual void Predict(const float* values, std::int64_t stride, std::int64_t count, float* results) const = 0;
};

// From a model as OpenCV saves it, plain or packed with gzip. E_FAIL for anything else, and for a model that wants
// another number of variables; the message says that it came from the source.
HRESULT LoadTrees(std::span<const std::uint8_t> bytes, std::int32_t variables, TextView source,
                  std::unique_ptr<const RandomTrees>& out);

struct OpenCv {
  decltype(&LoadTrees) loadTrees;
  // Matrices are square, and their numbers lie row after row. The inverse of a singular one is all zeros.
  void (*invert)(std::int32_t size, const float* matrix, float* inverse);
  // Of a symmetric matrix, as rows, the one with the largest eigenvalue first.
  void (*findEigenvectors)(std::int32_t size, const double* matrix, double* vectors);

  static HRESULT Load(const OpenCv*& out);
};

}  // namespace tovi
