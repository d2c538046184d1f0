#include "functions/trend/MannKendall.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>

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

// The element of rank n / 2, or the mean of it and the one before. Changes the order.
template <class T>
double MiddleOf(std::span<T> values, std::size_t rank, bool isEven) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(rank);
  std::nth_element(values.begin(), middle, values.end());
  const double upper = *middle;
  return isEven ? (upper + static_cast<double>(*std::max_element(values.begin(), middle))) * 0.5 : upper;
}

// A sample tells between which two values the median very probably lies. One pass counts what is below them and moves
// what is between, which is little, to the front (Floyd and Rivest 1975).
template <class T>
double Median(std::vector<T>& values) {
  constexpr std::size_t sampleSize = 512, reach = 40, fewest = 4 * sampleSize;
  const std::size_t count = values.size(), rank = count / 2;
  const bool isEven = count % 2 == 0;
  if (count < fewest) return MiddleOf(std::span(values), rank, isEven);
  std::array<T, sampleSize> sample;
  std::uint64_t random = 1;  // regular steps would fall into step with the order of the slopes
  for (T& value : sample) {
    random = random * 6364136223846793005U + 1442695040888963407U;
    value = values[(random >> 33) % count];
  }
  const auto lower = sample.begin() + sampleSize / 2 - reach, upper = sample.begin() + sampleSize / 2 + reach;
  std::nth_element(sample.begin(), lower, sample.end());
  std::nth_element(lower + 1, upper, sample.end());
  const T low = *lower, high = *upper;
  std::size_t below = 0, between = 0;
  for (const T value : values) {
    below += value < low;
    between += (value >= low) & (value <= high);
  }
  // Many equal values leave little to gain, and a rare sample misses the middle.
  if (rank < below + isEven || rank >= below + between || between > count / 2)
    return MiddleOf(std::span(values), rank, isEven);
  std::size_t kept = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const T value = values[i];
    values[kept] = value;
    kept += (value >= low) & (value <= high);
  }
  return MiddleOf(std::span(values).first(between), rank - below, isEven);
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
