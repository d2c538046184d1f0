/*
 * Computes statistics run by run. Each run of numbers first gets a tally of its own, summed in
 * parallel lanes, which is then merged into the members; tallies of other threads are merged the
 * same way. A run with pixels that do not count or are not finite is first packed into a buffer.
 * The standard deviation is derived only in the summary.
 */
#include "platform/host/rasters/Tally.h"

#include <numeric>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// Number of parallel sums, with which the compiler vectorises the loops.
constexpr std::int64_t lanes = 32;

struct Sums {
  double differences = 0, squares = 0;
};

// Sums up differences from a similar number, so that the squares keep their precision if the mean is large.
template <class Number>
ALSO_FOR_AVX2 Sums SumFrom(double origin, const Number* values, std::int64_t count) {
  // Values left over after the last full round go to lane 0: of 70 values, 64 fill the lanes twice
  // and 6 are added there.
  double sums[lanes] = {}, squares[lanes] = {};
  std::int64_t i = 0;
  for (; i + lanes <= count; i += lanes)
    for (std::int64_t lane = 0; lane < lanes; ++lane) {
      const double difference = static_cast<double>(values[i + lane]) - origin;
      sums[lane] += difference;
      squares[lane] += difference * difference;
    }
  for (; i < count; ++i) {
    const double difference = static_cast<double>(values[i]) - origin;
    sums[0] += difference;
    squares[0] += difference * difference;
  }
  return {std::accumulate(sums, sums + lanes, 0.0), std::accumulate(squares, squares + lanes, 0.0)};
}

// Needs at least one value, as all lanes start from the first.
template <class Number>
ALSO_FOR_AVX2 PixelRange FindRange(const Number* values, std::int64_t count) {
  Number lows[lanes], highs[lanes];
  std::fill_n(lows, lanes, values[0]);
  std::fill_n(highs, lanes, values[0]);
  std::int64_t i = 0;
  for (; i + lanes <= count; i += lanes)
    for (std::int64_t lane = 0; lane < lanes; ++lane) {
      const Number value = values[i + lane];
      lows[lane] = value < lows[lane] ? value : lows[lane];
      highs[lane] = value > highs[lane] ? value : highs[lane];
    }
  for (; i < count; ++i) {
    lows[0] = std::min(lows[0], values[i]);
    highs[0] = std::max(highs[0], values[i]);
  }
  return {static_cast<double>(*std::min_element(lows, lows + lanes)),
          static_cast<double>(*std::max_element(highs, highs + lanes))};
}

}  // namespace

template <class Number>
Tally Tally::RunOf(const Number* numbers, std::int64_t count) const {
  const double origin = m_count > 0 ? m_mean : static_cast<double>(numbers[0]);
  const auto [differences, squares] = SumFrom(origin, numbers, count);
  const auto [low, high] = FindRange(numbers, count);
  const double mean = differences / static_cast<double>(count);
  Tally run;
  run.m_count = count;
  run.m_minimum = low;
  run.m_maximum = high;
  run.m_mean = origin + mean;
  // Moves the squares from the origin to the mean. For 2, 4, 6 in an empty tally, the origin is 2,
  // the differences sum to 6 and the squares to 20, so 20 - 6 * 2 = 8 remains. Rounding could
  // leave slightly less than zero, whose square root is NaN.
  run.m_squares = std::max(squares - differences * mean, 0.0);
  return run;
}

// Merges a tally of these numbers alone, so that long sums keep their precision.
void Tally::Add(const double* numbers, std::int64_t count) {
  if (count > 0) Add(RunOf(numbers, count));
}

void Tally::Add(const PixelBlock& block, std::int32_t band, const BitMask& counted) {
  double numbers[pixelsPerRun];
  for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
    const std::int64_t count = std::min(pixelsPerRun, block.Count() - first);
    // Stays empty if a pixel does not count. A NaN or an infinity makes the mean not finite, which
    // rejects the run below.
    Tally run;
    if (counted.AllValid(first, count))
      VisitPixelType(block.Type(), [&](auto tag) { run = RunOf(block.Pixels<decltype(tag)>(band) + first, count); });
    // Otherwise, some pixels do not count, or are not finite.
    if (run.m_count > 0 && std::isfinite(run.m_mean)) Add(run);
    else Add(numbers, GatherNumbers(block, band, counted, first, count, numbers));
  }
}

void Tally::Add(const Tally& other) {
  // Two empty tallies would divide zero by zero and leave a mean of NaN.
  if (other.m_count == 0) return;
  const auto before = static_cast<double>(m_count), added = static_cast<double>(other.m_count);
  // Merging 2, 4, 6 (mean 4, squares 8) with a single 10 gives a step of 6, a mean of 4 + 6 * 1 /
  // 4 = 5.5 and squares of 8 + 36 * 3 * 1 / 4 = 35.
  const double total = before + added, step = other.m_mean - m_mean;
  m_minimum = std::min(m_minimum, other.m_minimum);
  m_maximum = std::max(m_maximum, other.m_maximum);
  m_mean += step * added / total;
  m_squares += other.m_squares + step * step * before * added / total;
  m_count += other.m_count;
}

BandStatistics Tally::Summarise() const {
  if (m_count == 0) return {};
  return {.isValid = true,
          .minimum = m_minimum,
          .maximum = m_maximum,
          .mean = m_mean,
          .standardDeviation = std::sqrt(m_squares / static_cast<double>(m_count)),
          .pixelCount = m_count};
}

std::int64_t GatherNumbers(const PixelBlock& block, std::int32_t band, const BitMask& counted, std::int64_t first,
                           std::int64_t count, double* out) {
  LoadPixels(block, band, first, count, out);
  if (IsInteger(block.Type()) && counted.AllValid(first, count)) return count;
  std::int64_t kept = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    const double value = out[i];
    // Packs in place: kept never passes i, so no unread value is lost. 5, NaN, 7 become 5, 7, and
    // the result is 2.
    out[kept] = value;
    kept += counted.IsValid(first + i) && std::isfinite(value);
  }
  return kept;
}

}  // namespace tovi
