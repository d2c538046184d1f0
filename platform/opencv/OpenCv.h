// Computations that OpenCV does. They are in a separate shared library, which is loaded when the first function needs
// it.
#pragma once

#include <memory>

#include "platform/runtime/Text.h"

namespace tovi {

// A trained forest of decision trees, for classification and for regression.
class RandomTrees {
 public:
  virtual ~RandomTrees() = default;
  // The labels that the trees can return. Empty for a regression, and if variables are categorical.
  virtual std::span<const float> Labels() const = 0;
  // Variable v of sample i is at values[v * stride + i]. The result is the label with most votes, or the first of
  // several. For a regression, it is the mean of the trees. NaN if a sample has a category that was not in the
  // training.
  virtual void Predict(const float* values, std::int64_t stride, std::int64_t count, float* results) const = 0;
};

// Loads a model that OpenCV has saved, plain or compressed with gzip. Returns E_FAIL for anything else, and if the
// model needs another number of variables. The error message names `source`.
HRESULT LoadTrees(std::span<const std::uint8_t> bytes, std::int32_t variables, TextView source,
                  std::unique_ptr<const RandomTrees>& out);

struct OpenCv {
  decltype(&LoadTrees) loadTrees;
  // Inverts a square matrix, stored row by row. The inverse of a singular matrix is all zeros.
  void (*invert)(std::int32_t size, const float* matrix, float* inverse);
  // Computes the eigenvectors of a symmetric matrix, as rows. The one with the largest eigenvalue is first.
  void (*findEigenvectors)(std::int32_t size, const double* matrix, double* vectors);

  static HRESULT Load(const OpenCv*& out);
};

}  // namespace tovi
