/*
 * Describes the values in a cell by a surface that is quadratic in the position and linear in
 * time. One fit uses the samples of all periods, and is then evaluated at the middle of each
 * period. PeriodOf assigns the samples to periods, which gives the counts and errors, and decides
 * which periods receive numbers at all.
 */
#include "functions/interpolation/QuadraticFit.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace tovi {
namespace {

constexpr int terms = 7;
constexpr std::size_t fewestSamples = 10;
using Terms = Eigen::Matrix<double, 1, terms>;

// Scales times to 0 at the first sample and 1 at the last one.
class TimeScale {
 public:
  // Needs at least one sample, because the iterators are dereferenced; FitPeriods checks the
  // number before. The samples may be in any order.
  explicit TimeScale(std::span<const CellSample> samples) {
    const auto [first, last] = std::minmax_element(
        samples.begin(), samples.end(), [](const CellSample& a, const CellSample& b) { return a.time < b.time; });
    m_first = first->time;
    length = last->time - first->time;
  }
  // If all samples have the same time, each time becomes 0 instead of a division by zero. The
  // column of the trend is then all zeros, and the solver drops it.
  double operator()(double time) const { return length > 0 ? (time - m_first) / length : 0; }

  double length;

 private:
  double m_first;
};

Terms TermsOf(double time, double x, double y) { return Terms(1, time, x, y, x * x, y * y, x * y); }

}  // namespace

int PeriodOf(double time, std::span<const Period> periods) {
  // With starts 0, 10 and 20, the time 15 gives position 2 and so period 1. The time 10 gives
  // position 1 and so period 0, because a start counts as the end of the period before. The time
  // 25 gives period 2: the ends of periods are not compared.
  const auto later = std::lower_bound(periods.begin(), periods.end(), time,
                                      [](const Period& period, double t) { return period.start < t; });
  const auto position = static_cast<int>(later - periods.begin());
  // A time at the very start of the first period belongs to it.
  return position == 0 && later != periods.end() && later->start == time ? 0 : position - 1;
}

bool FitPeriods(std::span<const CellSample> samples, std::span<const Period> periods, double noData,
                std::vector<double>& out) {
  if (samples.size() < fewestSamples) return false;
  const TimeScale scale(samples);
  const auto count = static_cast<Eigen::Index>(samples.size());
  Eigen::Matrix<double, Eigen::Dynamic, terms> design(count, terms);
  Eigen::VectorXd values(count);
  for (Eigen::Index i = 0; i < count; ++i) {
    const CellSample& sample = samples[static_cast<std::size_t>(i)];
    design.row(i) = TermsOf(scale(sample.time), sample.x, sample.y);
    values[i] = sample.value;
  }
  // Samples of a single station do not determine the terms of the position. Column pivoting drops undetermined terms,
  // beginning with the smallest, so that the mean and the trend remain.
  const Eigen::Matrix<double, terms, 1> coefficients = design.colPivHouseholderQr().solve(values);
  const Eigen::VectorXd residuals = design * coefficients - values;

  std::vector<double> sampleCounts(periods.size()), squaredErrors(periods.size());
  for (Eigen::Index i = 0; i < count; ++i) {
    const int period = PeriodOf(samples[static_cast<std::size_t>(i)].time, periods);
    // Samples before the first period still shape the fit, but count for no period.
    if (period < 0) continue;
    ++sampleCounts[static_cast<std::size_t>(period)];
    squaredErrors[static_cast<std::size_t>(period)] += residuals[i] * residuals[i];
  }
  const auto filled = static_cast<double>(std::ranges::count_if(sampleCounts, [](double n) { return n > 0; }));
  out.assign(periods.size() * quadraticBands, noData);
  for (std::size_t i = 0; i < periods.size(); ++i) {
    if (!(sampleCounts[i] > 0)) continue;
    // The middle can lie outside 0 to 1. For samples from 10 to 20 and a period from 0 to 10, it
    // is (5 - 10) / 10 = -0.5, and the trend is extrapolated.
    const double middle = scale((periods[i].start + periods[i].end) / 2);
    double* const numbers = &out[i * quadraticBands];
    numbers[quadraticValue] = TermsOf(middle, /*x=*/0.5, /*y=*/0.5).dot(coefficients);
    numbers[quadraticSamples] = sampleCounts[i];
    numbers[quadraticPeriods] = filled;
    // `filled` is at least 1 here, because periods without samples were skipped. Samples that span
    // 90 days and fill 3 periods give 30.
    numbers[quadraticResolution] = scale.length / filled;
    numbers[quadraticError] = std::sqrt(squaredErrors[i] / sampleCounts[i]);
  }
  return true;
}

}  // namespace tovi
