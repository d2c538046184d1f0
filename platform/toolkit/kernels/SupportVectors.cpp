#include "platform/toolkit/kernels/SupportVectors.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace tovi {
namespace {

using Type = SvmModel::Type;
using KernelType = SvmModel::Kernel;

constexpr std::int64_t samplesAtOnce = 64;

struct Samples {
  const double* values;
  std::int64_t stride, count;
};

double Power(double base, std::int32_t exponent) {
  double result = 1;
  for (; exponent > 0; exponent /= 2, base *= base)
    if (exponent % 2 == 1) result *= base;
  return result;
}

// Computes the kernel function of each sample and a support vector.
void ComputeKernel(const SvmModel& model, const double* vector, const Samples& samples, double* out) {
  std::fill_n(out, samples.count, 0.0);
  for (std::int32_t feature = 0; feature < model.features; ++feature) {
    const double* const values = samples.values + feature * samples.stride;
    const double number = vector[feature];
    if (model.kernel == KernelType::rbf)
      for (std::int64_t i = 0; i < samples.count; ++i) out[i] += (values[i] - number) * (values[i] - number);
    else
      for (std::int64_t i = 0; i < samples.count; ++i) out[i] += values[i] * number;
  }
  for (std::int64_t i = 0; i < samples.count; ++i) {
    if (model.kernel == KernelType::rbf) out[i] = std::exp(-model.gamma * out[i]);
    if (model.kernel == KernelType::polynomial) out[i] = Power(model.gamma * out[i] + model.coef0, model.degree);
    if (model.kernel == KernelType::sigmoid) out[i] = std::tanh(model.gamma * out[i] + model.coef0);
  }
}

// For models that do not decide between classes: computes one sum over all vectors.
void PredictValues(const SvmModel& model, const Samples& samples, double* results) {
  double similarities[samplesAtOnce];
  std::fill_n(results, samples.count, 0.0);
  const std::size_t features = static_cast<std::size_t>(model.features);
  const std::size_t coefficients = static_cast<std::size_t>(model.classCount - 1);
  for (std::size_t vector = 0; vector < static_cast<std::size_t>(model.vectorCount); ++vector) {
    ComputeKernel(model, model.vectors.data() + vector * features, samples, similarities);
    const double coefficient = model.coefficients[vector * coefficients];
    for (std::int64_t i = 0; i < samples.count; ++i) results[i] += coefficient * similarities[i];
  }
  for (std::int64_t i = 0; i < samples.count; ++i) {
    results[i] -= model.rho.front();
    if (model.type == Type::one_class) results[i] = results[i] > 0 ? 1 : -1;
  }
}

// For each pair of classes, the sign of a sum over the support vectors of both classes selects one of them.
class PairwiseVote {
 public:
  explicit PairwiseVote(const SvmModel& model)
      : m_model(model), m_classes(model.classCount), m_sums(model.rho.size() * samplesAtOnce) {}

  void Predict(const Samples& samples, double* results) {
    std::ranges::fill(m_sums, 0.0);
    AddVectors(samples);
    std::vector<std::int32_t> votes(static_cast<std::size_t>(m_classes));
    for (std::int64_t i = 0; i < samples.count; ++i) {
      std::ranges::fill(votes, 0);
      std::size_t pair = 0;
      for (std::int32_t a = 0; a < m_classes; ++a)
        for (std::int32_t b = a + 1; b < m_classes; ++b, ++pair)
          ++votes[static_cast<std::size_t>(SumsOf(pair)[i] - m_model.rho[pair] > 0 ? a : b)];
      const auto winner = std::ranges::max_element(votes) - votes.begin();
      results[i] =
          m_model.labels.empty() ? static_cast<double>(winner) : m_model.labels[static_cast<std::size_t>(winner)];
    }
  }

 private:
  void AddVectors(const Samples& samples) {
    double similarities[samplesAtOnce];
    const double *vector = m_model.vectors.data(), *coefficients = m_model.coefficients.data();
    for (std::int32_t classIndex = 0; classIndex < m_classes; ++classIndex) {
      for (std::int32_t n = m_model.vectorsOfClass[static_cast<std::size_t>(classIndex)]; n > 0; --n) {
        ComputeKernel(m_model, vector, samples, similarities);
        for (std::int32_t other = 0; other < m_classes; ++other) {
          if (other == classIndex) continue;
          const double coefficient = coefficients[other < classIndex ? other : other - 1];
          double* const sums = SumsOf(PairOf(std::min(classIndex, other), std::max(classIndex, other)));
          for (std::int64_t i = 0; i < samples.count; ++i) sums[i] += coefficient * similarities[i];
        }
        vector += m_model.features;
        coefficients += m_classes - 1;
      }
    }
  }
  std::size_t PairOf(std::int64_t a, std::int64_t b) const {
    return static_cast<std::size_t>(a * (2 * std::int64_t{m_classes} - a - 1) / 2 + b - a - 1);
  }
  double* SumsOf(std::size_t pair) { return m_sums.data() + pair * samplesAtOnce; }

  const SvmModel& m_model;
  const std::int32_t m_classes;
  std::vector<double> m_sums;  // for each pair of classes, one for each sample
};

bool IsClassifier(const SvmModel& model) { return model.type == Type::c_svc || model.type == Type::nu_svc; }

}  // namespace

bool CanPredict(const SvmModel& model) {
  return model.kernel != KernelType::precomputed && model.classCount > 1 &&
         !(IsClassifier(model) && model.vectorsOfClass.empty());
}

void svm_predict(const SvmModel& model, const double* values, std::int64_t stride, std::int64_t count,
                 double* results) {
  if (!CanPredict(model)) {
    std::fill_n(results, count, std::numeric_limits<double>::quiet_NaN());
    return;
  }
  PairwiseVote vote(model);
  for (std::int64_t first = 0; first < count; first += samplesAtOnce) {
    const Samples some{values + first, stride, std::min(samplesAtOnce, count - first)};
    if (IsClassifier(model)) vote.Predict(some, results + first);
    else PredictValues(model, some, results + first);
  }
}

}  // namespace tovi
