#include "functions/trend/MannKendall.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// n (n - 1) (2 n + 5) / 18: the variance of the score of n different values, and what n equal ones take away from it.
double VarianceOf(double n) { return n * (n - 1) * (2 * n + 5) / 18.0; }

template <class T>
FOR_WIDE_VECTORS void ComputeSlopes(std::span<const double> values, T* out) {
  const std::size_t n = values.size();
  for (std::size_t distance = 1; distance < n; ++distance)
    for (std::size_t i = 0; i + distance < n; ++i)
      *out++ = static_cast<T>(values[i + distance] - values[i]) / static_cast<T>(distance);
}

template <class T>
void Append(std::span<const double> values, std::vector<T>& slopes) {
  const std::size_t n = values.size(), first = slopes.size();
  if (n < 2) return;
  slopes.resize(first + n * (n - 1) / 2);
  ComputeSlopes(values, slopes.data() + first);
}

// The pairs that rise less those that fall.
FOR_WIDE_VECTORS std::int64_t CountRises(std::span<const double> values) {
  std::int64_t rises = 0;
  for (std::size_t i = 0; i < values.size(); ++i)
    for (std::size_t j = i + 1; j < values.size(); ++j) rises += (values[j] > values[i]) - (values[j] < values[i]);
  return rises;
}

// The element of rank n / 2, or the mean of it and the one before. Changes the order.
template <class T>
double MiddleOf(std::span<T> values, std::size_t rank, bool isEven) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(rank);
  std::nth_element(values.begin(), middle, values.end());
  const double upper = *middle;
  return isEven ? (upper + static_cast<double>(*std::max_element(values.begin(), middle))) * 0.5 : upper;
}

struct Counts {
  std::size_t below = 0, between = 0;
};

template <class T>
FOR_WIDE_VECTORS Counts CountAround(std::span<const T> values, T low, T high) {
  std::size_t below = 0, between = 0;
  for (const T value : values) {
    below += value < low;
    between += (value >= low) & (value <= high);
  }
  return {below, between};
}

// A sample tells between which two values an element very probably lies. One pass counts what is outside, and one moves
// what is between, which is little, to the front (Floyd and Rivest 1975). False when that does not help.
template <class T>
bool Narrow(std::span<T>& values, std::size_t& rank, bool isEven) {
  constexpr std::size_t sampleSize = 512, reach = 40, fewest = 4 * sampleSize;
  const std::size_t count = values.size();
  if (count < fewest) return false;
  std::array<T, sampleSize> sample;
  std::uint64_t random = 1;  // regular steps would fall into step with the order of the slopes
  for (T& value : sample) {
    random = random * 6364136223846793005U + 1442695040888963407U;
    value = values[(random >> 33) % count];
  }
  const std::size_t expected = std::clamp(rank * sampleSize / count, reach, sampleSize - 1 - reach);
  const auto lower = sample.begin() + (expected - reach), upper = sample.begin() + (expected + reach);
  std::nth_element(sample.begin(), lower, sample.end());
  std::nth_element(lower + 1, upper, sample.end());
  const T low = *lower, high = *upper;
  const auto [below, between] = CountAround<T>(values, low, high);
  // Many equal values leave little to gain, and a rare sample misses the element.
  if (rank < below + isEven || rank >= below + between || between > count / 2) return false;
  std::size_t kept = 0;
  for (const T value : values) {
    values[kept] = value;
    kept += (value >= low) & (value <= high);
  }
  values = values.first(between);
  rank -= below;
  return true;
}

template <class T>
double Median(std::span<T> values) {
  std::size_t rank = values.size() / 2;
  const bool isEven = values.size() % 2 == 0;
  while (Narrow(values, rank, isEven)) continue;
  return MiddleOf(values, rank, isEven);
}

}  // namespace

double MannKendallScore::Z() const {
  if (!(variance > 0) || score == 0) return 0;
  return (score > 0 ? score - 1 : score + 1) / std::sqrt(variance);
}

MannKendallScore ScoreOf(std::span<const double> values, std::vector<double>& sorted) {
  const std::size_t n = values.size();
  if (n < 2) return {};
  double variance = VarianceOf(static_cast<double>(n));
  sorted.assign(values.begin(), values.end());
  std::ranges::sort(sorted);
  for (auto tie = sorted.begin(); tie != sorted.end();) {
    const auto end = std::upper_bound(tie, sorted.end(), *tie);
    if (end - tie > 1) variance -= VarianceOf(static_cast<double>(end - tie));
    tie = end;
  }
  return {static_cast<double>(CountRises(values)), variance};
}

void AppendSlopes(std::span<const double> values, std::vector<double>& slopes) { Append(values, slopes); }
void AppendSlopes(std::span<const double> values, std::vector<float>& slopes) { Append(values, slopes); }
double MedianOf(std::vector<double>& values) { return Median(std::span(values)); }
double MedianOf(std::vector<float>& values) { return Median(std::span(values)); }

}  // namespace tovi
