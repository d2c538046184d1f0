#include "functions/trend/MannKendall.h"

#include <array>

#include "functions/trend/CountingSort.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr double infiniteSlope = std::numeric_limits<double>::infinity();

// n (n - 1) (2 n + 5) / 18: the variance of the score of n different values, and the reduction for n equal ones.
double VarianceOf(double n) { return n * (n - 1) * (2 * n + 5) / 18.0; }

std::int64_t PairsOf(std::int64_t n) { return n * (n - 1) / 2; }

template <class Point>
double SlopeOf(const Point& a, const Point& b) {
  return (b.value - a.value) / (b.position - a.position);
}

template <class Point>
ALSO_FOR_AVX2 double* ComputeSlopes(std::span<const Point> points, double* out) {
  const std::size_t n = points.size();
  for (std::size_t distance = 1; distance < n; ++distance)
    for (std::size_t i = 0; i + distance < n; ++i) *out++ = SlopeOf(points[i], points[i + distance]);
  return out;
}

// Increases or decreases a slope by a little more than rounding errors, so that equal slopes are all on one side of it.
double ShiftSlope(double slope, double side) {
  constexpr double tolerance = 8 * std::numeric_limits<double>::epsilon();
  return slope + side * (std::fabs(slope) * tolerance + std::numeric_limits<double>::min());
}

struct Counts {
  std::size_t below = 0, between = 0;
};

ALSO_FOR_AVX2 Counts CountAround(std::span<const double> values, double low, double high) {
  std::size_t below = 0, between = 0;
  for (const double value : values) {
    below += value < low;
    between += (value >= low) & (value <= high);
  }
  return {below, between};
}

// Floyd-Rivest selection (1975): reduces the values to a few that contain the one with this rank. A sample gives two
// limits between which this value very probably lies. One pass counts the values below and between them, and another
// moves those between to the front. With `needsPrevious`, these also contain the value with the previous rank. Returns
// false if the values cannot be reduced in this way.
bool NarrowToRank(std::span<double>& values, std::size_t& rank, bool needsPrevious) {
  // `reach` is the distance of both limits from the expected rank in the sample.
  constexpr std::size_t sampleSize = 512, reach = 40, minimumCount = 4 * sampleSize;
  const std::size_t count = values.size();
  if (count < minimumCount) return false;
  std::array<double, sampleSize> sample;
  std::uint64_t random = 1;  // regular steps could match a pattern in the slopes
  for (double& value : sample) {
    random = random * 6364136223846793005U + 1442695040888963407U;  // Knuth's MMIX generator
    value = values[(random >> 33) % count];
  }
  const std::size_t expected = std::clamp(rank * sampleSize / count, reach, sampleSize - 1 - reach);
  const auto lower = sample.begin() + (expected - reach), upper = sample.begin() + (expected + reach);
  std::nth_element(sample.begin(), lower, sample.end());
  std::nth_element(lower + 1, upper, sample.end());
  const double low = *lower, high = *upper;
  const auto [below, between] = CountAround(values, low, high);
  // Gives up if many values are equal, or if the sample has missed the wanted one.
  if (rank < below + needsPrevious || rank >= below + between || between > count / 2) return false;
  std::size_t keptCount = 0;
  for (const double value : values) {
    values[keptCount] = value;
    keptCount += (value >= low) & (value <= high);
  }
  values = values.first(between);
  rank -= below;
  return true;
}

// Returns the value with this rank or, with `needsPrevious`, its mean with the previous one. Reorders the values.
double MiddleOf(std::span<double> values, std::size_t rank, bool needsPrevious) {
  while (NarrowToRank(values, rank, needsPrevious)) continue;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(rank);
  std::nth_element(values.begin(), middle, values.end());
  return needsPrevious ? (*std::max_element(values.begin(), middle) + *middle) * 0.5 : *middle;
}

}  // namespace

double MannKendallScore::Z() const {
  if (!(variance > 0) || score == 0) return 0;
  return (score > 0 ? score - 1 : score + 1) / std::sqrt(variance);
}

void MannKendallTest::Start() {
  m_score = {};
  m_pairCount = 0;
  m_points.clear();
  m_seriesEnds.clear();
}

void MannKendallTest::AddSeries(std::span<const double> series) {
  m_sorted.clear();
  for (std::size_t i = 0; i < series.size(); ++i)
    if (!std::isnan(series[i])) m_sorted.push_back({static_cast<double>(i), series[i]});
  const auto count = std::ssize(m_sorted);
  if (count < 2) return;
  m_points.insert(m_points.end(), m_sorted.begin(), m_sorted.end());
  m_seriesEnds.push_back(m_points.size());
  m_pairCount += PairsOf(count);

  const std::int64_t falls = SortAndCountSwaps(std::span(m_sorted), m_buffer,
                                               [](const Point& a, const Point& b) { return a.value < b.value; });
  std::int64_t ties = 0;
  m_score.variance += VarianceOf(static_cast<double>(count));
  for (auto tie = m_sorted.cbegin(); tie != m_sorted.cend();) {
    const auto end = std::find_if(tie, m_sorted.cend(), [&](const Point& point) { return point.value != tie->value; });
    if (end - tie > 1) {
      ties += PairsOf(end - tie);
      m_score.variance -= VarianceOf(static_cast<double>(end - tie));
    }
    tie = end;
  }
  m_score.score += static_cast<double>(PairsOf(count) - ties - 2 * falls);
}

// A range of slopes that contains the median.
struct MannKendallTest::Range {
  double start = -infiniteSlope, end = infiniteSlope;  // m_points are sorted for the slope `start`
  std::int64_t count;                                  // of the slopes
  std::int64_t lowerMiddleRank, upperMiddleRank;       // of the middle two slopes; the same for an odd number of slopes
};

template <class OnMove>
std::int64_t MannKendallTest::SortForSlope(Order& order, double slope, const OnMove& onMove) {
  const auto isBelow = [slope](const Point& a, const Point& b) {
    return a.value - b.value < slope * (a.position - b.position);
  };
  std::int64_t swaps = 0;
  std::size_t start = 0;
  for (const std::size_t end : m_seriesEnds) {
    swaps += SortAndCountSwaps(std::span(order).subspan(start, end - start), m_buffer, isBelow, onMove);
    start = end;
  }
  return swaps;
}
std::int64_t MannKendallTest::SortForSlope(Order& order, double slope) {
  return SortForSlope(order, slope, [](std::span<const Point>, const Point&) {});
}

// Lists the slopes of a range, or about `sampleSize` of them, evenly spread.
void MannKendallTest::ListSlopes(const Range& range, std::int64_t sampleSize) {
  m_slopes.clear();
  m_sorted = m_points;
  const double step = static_cast<double>(range.count) / static_cast<double>(sampleSize);
  std::uint64_t random = 1;  // regular steps could match a pattern in the slopes
  const auto choose = [&] {
    random = random * 6364136223846793005U + 1442695040888963407U;  // Knuth's MMIX generator
    const double within = static_cast<double>(random >> 33) * 0x1p-31;
    return static_cast<std::int64_t>((static_cast<double>(m_slopes.size()) + within) * step);
  };
  std::int64_t passedCount = 0, next = choose();
  SortForSlope(m_sorted, range.end, [&](std::span<const Point> passed, const Point& point) {
    const std::int64_t end = passedCount + std::ssize(passed);
    for (; next < end; next = choose())
      m_slopes.push_back(SlopeOf(passed[static_cast<std::size_t>(next - passedCount)], point));
    passedCount = end;
  });
}

// Reduces the range to the part below or above the slope that contains the median. Returns true if the slope is between
// the middle two; then `median` is known.
bool MannKendallTest::Split(double slope, Range& range, double& median) {
  if (slope <= range.start || slope >= range.end) return false;
  m_sorted = m_points;
  const std::int64_t below = SortForSlope(m_sorted, slope);
  if (range.upperMiddleRank < below) {
    range.end = slope;
    range.count = below;
    return false;
  }
  if (range.lowerMiddleRank >= below) {
    m_points.swap(m_sorted);
    range.start = slope;
    range.count -= below;
    range.lowerMiddleRank -= below;
    range.upperMiddleRank -= below;
    return false;
  }
  double slopeBelow = -infiniteSlope, slopeAbove = infiniteSlope;
  SortForSlope(m_sorted, range.end, [&](std::span<const Point> passed, const Point& point) {
    for (const Point& other : passed) slopeAbove = std::min(slopeAbove, SlopeOf(other, point));
  });
  SortForSlope(m_points, slope, [&](std::span<const Point> passed, const Point& point) {
    for (const Point& other : passed) slopeBelow = std::max(slopeBelow, SlopeOf(other, point));
  });
  median = (slopeBelow + slopeAbove) * 0.5;
  return true;
}

// Many slopes do not fit into memory. A sample of them gives two limits between which the median very probably lies.
// This is repeated until few enough slopes are left between the limits to be listed (after J. Matousek, "Randomized
// Optimal Algorithm for Slope Selection", 1991).
double MannKendallTest::MedianSlope() {
  constexpr std::int64_t maximumListed = 1 << 18, sampleSize = 1 << 13, reach = 180;  // 4 standard deviations
  constexpr double down = -1, up = 1;
  constexpr int maximumRounds = 100;  // infinite values give NaN slopes, which cannot be sorted
  Range range{.count = m_pairCount, .lowerMiddleRank = (m_pairCount - 1) / 2, .upperMiddleRank = m_pairCount / 2};
  if (m_pairCount <= maximumListed) {
    m_slopes.resize(static_cast<std::size_t>(m_pairCount));
    double* out = m_slopes.data();
    std::size_t start = 0;
    for (const std::size_t end : m_seriesEnds) {
      out = ComputeSlopes(std::span<const Point>(m_points).subspan(start, end - start), out);
      start = end;
    }
    return MiddleOf(m_slopes, static_cast<std::size_t>(range.upperMiddleRank),
                    range.lowerMiddleRank < range.upperMiddleRank);
  }
  double median = 0;
  for (int round = 0; round < maximumRounds && range.upperMiddleRank < range.count; ++round) {
    const bool isLast = range.count <= maximumListed;
    ListSlopes(range, isLast ? range.count : sampleSize);
    const std::int64_t last = std::ssize(m_slopes) - 1;
    if (last < 0) break;
    if (isLast)
      return MiddleOf(m_slopes, static_cast<std::size_t>(std::min(range.upperMiddleRank, last)),
                      range.lowerMiddleRank < range.upperMiddleRank);

    std::ranges::sort(m_slopes);
    const std::int64_t expected =
                           static_cast<std::int64_t>(static_cast<double>(range.lowerMiddleRank) *
                                                     static_cast<double>(last) / static_cast<double>(range.count)),
                       countBefore = range.count;
    const double low = m_slopes[static_cast<std::size_t>(std::max(expected - reach, std::int64_t{0}))],
                 high = m_slopes[static_cast<std::size_t>(std::min(expected + reach, last))];
    if (Split(ShiftSlope(low, down), range, median) || Split(ShiftSlope(high, up), range, median)) return median;
    if (range.count <= countBefore / 2) continue;
    // Many slopes are equal.
    if (Split(ShiftSlope(low, up), range, median)) return median;
    if (range.start >= ShiftSlope(low, down) && range.end <= ShiftSlope(low, up)) return low;
  }
  return std::numeric_limits<double>::quiet_NaN();
}

}  // namespace tovi
