#include "functions/trend/MannKendall.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace tovi {
namespace {

// n (n - 1) (2 n + 5) / 18: the variance of the score of n different values, and what n equal ones take away from it.
double VarianceOf(double n) { return n * (n - 1) * (2 * n + 5) / 18.0; }

template <class T>
void Append(std::span<const double> values, std::vector<T>& slopes) {
  const std::size_t n = values.size(), first = slopes.size();
  if (n < 2) return;
  slopes.resize(first + n * (n - 1) / 2);
  T* out = slopes.data() + first;
  for (std::size_t distance = 1; distance < n; ++distance)
    for (std::size_t i = 0; i + distance < n; ++i)
      *out++ = static_cast<T>(values[i + distance] - values[i]) / static_cast<T>(distance);
}

template <class T>
double Median(std::vector<T>& values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  const double upper = *middle;
  return values.size() % 2 != 0 ? upper
                                : (upper + static_cast<double>(*std::max_element(values.begin(), middle))) * 0.5;
}

}  // namespace

double MannKendallScore::Z() const {
  if (!(variance > 0) || score == 0) return 0;
  return (score > 0 ? score - 1 : score + 1) / std::sqrt(variance);
}

MannKendallScore ScoreOf(std::span<const double> values, std::vector<double>& sorted) {
  const std::size_t n = values.size();
  if (n < 2) return {};
  std::ptrdiff_t score = 0;
  for (std::size_t i = 0; i + 1 < n; ++i) {
    std::ptrdiff_t rises = 0;
    for (std::size_t j = i + 1; j < n; ++j) rises += (values[j] > values[i]) - (values[j] < values[i]);
    score += rises;
  }
  double variance = VarianceOf(static_cast<double>(n));
  sorted.assign(values.begin(), values.end());
  std::ranges::sort(sorted);
  for (auto tie = sorted.begin(); tie != sorted.end();) {
    const auto end = std::upper_bound(tie, sorted.end(), *tie);
    if (end - tie > 1) variance -= VarianceOf(static_cast<double>(end - tie));
    tie = end;
  }
  return {static_cast<double>(score), variance};
}

void AppendSlopes(std::span<const double> values, std::vector<double>& slopes) { Append(values, slopes); }
void AppendSlopes(std::span<const double> values, std::vector<float>& slopes) { Append(values, slopes); }
double MedianOf(std::vector<double>& values) { return Median(values); }
double MedianOf(std::vector<float>& values) { return Median(values); }

}  // namespace tovi
