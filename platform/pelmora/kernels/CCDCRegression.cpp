#include "platform/pelmora/kernels/CCDCRegression.h"

#include <Eigen/Dense>
#include <algorithm>
#include <boost/math/distributions/chi_squared.hpp>
#include <cmath>
#include <limits>
#include <numeric>

namespace tovi {
namespace {

constexpr double year = 365.25;
constexpr int fewest = 12, terms = 8;
constexpr double outlierProbability = 1 - 1e-6;
constexpr double smallestScale = 1e-12;

// The observations that are looked at, numbered from 0 without gaps.
using Selection = std::vector<int>;

struct Model {
  Eigen::Matrix<double, terms, Eigen::Dynamic> coefficients;  // of the terms that Observations has
  Eigen::RowVectorXd rmse, scale;
  Eigen::Matrix<double, terms, terms> uncertainty;  // the coefficients' covariance, for a scale of 1
};

double MedianOf(std::vector<double>& values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return values.empty() ? 0 : *middle;
}
Eigen::RowVectorXd MediansOf(const Eigen::MatrixXd& columns) {
  Eigen::RowVectorXd medians(columns.cols());
  for (Eigen::Index b = 0; b < columns.cols(); ++b) {
    std::vector<double> column(columns.col(b).begin(), columns.col(b).end());
    medians[b] = MedianOf(column);
  }
  return medians;
}

Eigen::MatrixXd StepsIn(const Eigen::MatrixXd& columns) {
  const Eigen::Index count = columns.rows() - 1;
  return columns.bottomRows(count) - columns.topRows(count);
}
// The smallest of these steps in each column, apart from none.
Eigen::RowVectorXd UnitsOf(const Eigen::MatrixXd& steps) {
  Eigen::RowVectorXd units(steps.cols());
  for (Eigen::Index b = 0; b < steps.cols(); ++b) {
    double least = std::numeric_limits<double>::infinity();
    for (const double step : steps.col(b))
      if (step != 0) least = std::min(least, std::fabs(step));
    units[b] = std::isfinite(least) ? least : 0;
  }
  return units;
}

int TermsFor(std::size_t observations) { return observations < 18 ? 4 : observations < 24 ? 6 : 8; }

double Limit(double probability, std::size_t bands) {
  if (probability >= 1) return std::numeric_limits<double>::infinity();
  return quantile(boost::math::chi_squared(static_cast<double>(bands)), std::max(probability, 0.0));
}

class Observations {
 public:
  Observations(std::span<const double> dates, std::span<const std::vector<double>> values, const CCDCSettings& settings)
      : m_settings(settings) {
    for (std::size_t i = 0; i < dates.size(); ++i)
      if (m_dates.empty() || dates[i] > m_dates.back()) {
        m_dates.push_back(dates[i]);
        m_positions.push_back(static_cast<std::int32_t>(i));
      }
    m_middle = (m_dates.front() + m_dates.back()) / 2;
    m_terms.resize(Count(), terms);
    for (int i = 0; i < Count(); ++i) {
      m_terms(i, 0) = 1;
      m_terms(i, 1) = (Date(i) - m_middle) / year;
      for (int k = 1; k <= 3; ++k) {
        m_terms(i, 2 * k) = std::sin(k * ccdcOmega * Date(i));
        m_terms(i, 2 * k + 1) = std::cos(k * ccdcOmega * Date(i));
      }
    }
    m_values = Take(values, settings.bands);
    if (Count() < fewest) return;
    const Eigen::MatrixXd steps = StepsIn(m_values);
    m_noise = NoiseOf(m_values);
    // Where most values are equal, the median step says nothing: no value is known better than by half a unit.
    constexpr double steady = 1.5;
    m_steadyScale = steady * m_noise.cwiseMax(UnitsOf(steps) / 2).cwiseMax(smallestScale);
    m_usualStep = MediansOf(steps.cwiseAbs());
    m_tmaskValues = Take(values, settings.tmaskBands);
    m_tmaskNoise = NoiseOf(m_tmaskValues);
    m_limit = Limit(settings.probability, settings.bands.size());
    m_stableLimit = Limit(settings.probability, 3 * settings.bands.size());
    m_outlierLimit = std::max(m_limit, Limit(outlierProbability, settings.bands.size()));
  }

  int Count() const { return static_cast<int>(m_dates.size()); }
  double Date(int i) const { return m_dates[static_cast<std::size_t>(i)]; }

  // Segments follow one another without gaps: each begins at the change that ended the one before.
  void FindSegments(std::vector<CCDCModelSegment>& out) const {
    Model model;
    for (int first = 0, end = 0; first < Count(); first = end) {
      Selection joined;
      if (!FindStart(first, joined)) {
        if (!out.empty()) out.push_back(SegmentOf(FitRest(first, model), first, Count()));
        return;
      }
      model = Fit(joined);
      const int start = Extend(joined, model, -1, first - 1) + 1;
      std::ranges::sort(joined);
      if (const Model brief = FitLevel(first, start, model); IsPlateau(brief, first, start)) {
        out.push_back(SegmentOf(brief, first, start));
        first = start;
      }
      end = Extend(joined, model, 1, Count());
      model = Fit(joined);
      out.push_back(SegmentOf(model, first, end));
    }
  }

 private:
  // ---- models

  Eigen::MatrixXd Take(std::span<const std::vector<double>> values, std::span<const std::int32_t> bands) const {
    Eigen::MatrixXd taken(Count(), static_cast<Eigen::Index>(bands.size()));
    for (Eigen::Index b = 0; b < taken.cols(); ++b)
      for (int i = 0; i < Count(); ++i)
        taken(i, b) = values[static_cast<std::size_t>(bands[static_cast<std::size_t>(b)])]
                            [static_cast<std::size_t>(m_positions[static_cast<std::size_t>(i)])];
    return taken;
  }
  // The median step from one observation to the next, apart from what the trend and the season add to it. A change is
  // a single large step.
  Eigen::RowVectorXd NoiseOf(const Eigen::MatrixXd& values) const {
    if (values.cols() == 0) return {};
    const Eigen::MatrixXd steps = StepsIn(values);
    const Eigen::MatrixXd design = StepsIn(m_terms.middleCols(1, TermsFor(m_dates.size()) - 1));
    return MediansOf((steps - design * design.colPivHouseholderQr().solve(steps)).cwiseAbs());
  }

  Model Fit(const Selection& selected) const {
    const int used = TermsFor(selected.size());
    const Eigen::MatrixXd design = m_terms(selected, Eigen::seqN(0, used));
    const Eigen::MatrixXd values = m_values(selected, Eigen::all);
    Model model;
    model.coefficients.setZero(terms, values.cols());
    model.coefficients.topRows(used) = design.colPivHouseholderQr().solve(values);
    model.uncertainty.setZero();
    model.uncertainty.topLeftCorner(used, used) =
        (design.transpose() * design).ldlt().solve(Eigen::MatrixXd::Identity(used, used));
    const Eigen::MatrixXd residuals = values - design * model.coefficients.topRows(used);
    const double freedom = std::max<double>(1, static_cast<double>(selected.size()) - used);
    model.rmse = (residuals.colwise().squaredNorm() / freedom).cwiseSqrt();
    model.scale = model.rmse.cwiseMax(m_noise).cwiseMax(smallestScale);
    return model;
  }
  // Of observations that are too few to tell their season: it is that of another model, on a level of their own.
  Model FitLevel(int first, int end, const Model& seasonal) const {
    if (end <= first) return seasonal;
    Model model = seasonal;
    model.coefficients.topRows(2).setZero();
    const auto rows = Eigen::seq(first, end - 1);
    const Eigen::MatrixXd values = m_values(rows, Eigen::all) - m_terms(rows, Eigen::all) * model.coefficients;
    model.coefficients.row(0) = MediansOf(values);
    const double freedom = std::max(1, end - first - 1);
    model.rmse = ((values.rowwise() - model.coefficients.row(0)).colwise().squaredNorm() / freedom).cwiseSqrt();
    return model;
  }
  // Of all observations after the last change, when they hold no stable year.
  Model FitRest(int first, const Model& before) const {
    if (Count() - first < fewest || Date(Count() - 1) - Date(first) < year) return FitLevel(first, Count(), before);
    Selection rest(static_cast<std::size_t>(Count() - first));
    std::iota(rest.begin(), rest.end(), first);
    return Fit(rest);
  }
  Eigen::RowVectorXd Residuals(const Model& model, int i) const {
    return m_values.row(i) - m_terms.row(i) * model.coefficients;
  }
  double Score(const Model& model, int i) const { return Residuals(model, i).cwiseQuotient(model.scale).squaredNorm(); }

  // How much higher the score of an observation may be because the model has seen too little of its season, or of the
  // trend. The whole variance would hide changes that are seen in the second or third year; of its root, false changes
  // are still rare.
  double Allowance(const Model& model, int i) const {
    const auto at = m_terms.row(i);
    return std::sqrt(1 + at * model.uncertainty * at.transpose());
  }

  // ---- the search

  // The shortest period from `start` on that holds enough observations over a year.
  bool Window(int start, const std::vector<bool>& isCloudy, Selection& out) const {
    out.clear();
    for (int i = start; i < Count(); ++i) {
      if (isCloudy[static_cast<std::size_t>(i)]) continue;
      out.push_back(i);
      if (out.size() >= fewest && Date(i) - Date(out.front()) >= year) return true;
    }
    return false;
  }

  // Selects the observations of the next stable period.
  bool FindStart(int start, Selection& out) const {
    for (; start < Count(); ++start) {
      std::vector<bool> isCloudy(static_cast<std::size_t>(Count()));
      if (!Window(start, isCloudy, out)) return false;
      if (m_tmaskValues.cols() > 0) {
        MarkClouds(out, isCloudy);
        if (isCloudy[static_cast<std::size_t>(start)]) continue;
        if (!Window(start, isCloudy, out)) return false;
      }
      if (IsStable(out)) return true;
    }
    return false;
  }

  // Clouds and shadows are far from a robust fit of the season.
  void MarkClouds(const Selection& selected, std::vector<bool>& isCloudy) const {
    constexpr int rounds = 5;
    constexpr double bisquare = 4.685, far = 4.89, perDeviation = 0.6745;
    Eigen::MatrixXd design(static_cast<Eigen::Index>(selected.size()), 3);
    design << m_terms(selected, 0), m_terms(selected, 2), m_terms(selected, 3);
    for (Eigen::Index b = 0; b < m_tmaskValues.cols(); ++b) {
      const Eigen::VectorXd values = m_tmaskValues(selected, b);
      Eigen::VectorXd weights = Eigen::VectorXd::Ones(values.size()), residuals;
      for (int round = 0; round < rounds; ++round) {
        const Eigen::VectorXd roots = weights.cwiseSqrt();
        const Eigen::Vector3d fit =
            (roots.asDiagonal() * design).colPivHouseholderQr().solve(Eigen::VectorXd(roots.cwiseProduct(values)));
        residuals = (values - design * fit).cwiseAbs();
        std::vector<double> sorted(residuals.begin(), residuals.end());
        const double deviation = std::max(MedianOf(sorted) / perDeviation, smallestScale);
        weights = (residuals / (bisquare * deviation)).unaryExpr([](double u) {
          return u < 1 ? (1 - u * u) * (1 - u * u) : 0.0;
        });
      }
      for (std::size_t i = 0; i < selected.size(); ++i)
        if (residuals[static_cast<Eigen::Index>(i)] > far * std::max(m_tmaskNoise[b], smallestScale))
          isCloudy[static_cast<std::size_t>(selected[i])] = true;
    }
  }

  // The ends of a stable period do not stand out from the noise, nor its trend from what values differ by anyway. The
  // model's own error is no measure where a change within the period has raised it.
  bool IsStable(const Selection& selected) const {
    const Model model = Fit(selected);
    const double span = (Date(selected.back()) - Date(selected.front())) / year;
    const Eigen::RowVectorXd scale = model.scale.cwiseMin(m_steadyScale);
    const Eigen::RowVectorXd drift = model.coefficients.row(1) * span;
    const Eigen::RowVectorXd first = Residuals(model, selected.front()), last = Residuals(model, selected.back());
    return drift.cwiseQuotient(scale.cwiseMax(m_usualStep)).squaredNorm() + first.cwiseQuotient(scale).squaredNorm() +
               last.cwiseQuotient(scale).squaredNorm() <=
           m_stableLimit;
  }

  // Whether the observations before a stable period, too few for one of their own, have a level that they keep to.
  bool IsPlateau(const Model& level, int first, int end) const {
    int fitting = 0;
    for (int i = first; i < end; ++i) fitting += Score(level, i) <= m_limit;
    return end > first && fitting * 4 >= (end - first) * 3;
  }

  // Whether a test holds for as many observations in a row as make a change.
  template <class Test>
  bool HoldsInARow(int first, int direction, int end, const Test& test) const {
    const int anomalies = std::max(m_settings.minimumAnomalies, 1);
    if (anomalies > (end - first) * direction) return false;
    for (int i = 0; i < anomalies; ++i)
      if (!test(first + i * direction)) return false;
    return true;
  }

  // Joins what fits, forwards or back, up to the next change, and answers where that is.
  int Extend(Selection& joined, Model& model, int direction, int end) const {
    int last = direction > 0 ? joined.back() : joined.front(), lastFitted = last;
    const auto refit = [&] {
      model = Fit(joined);
      lastFitted = last;
    };
    const auto isOff = [&](int i) { return Score(model, i) > m_limit; };
    const auto isUnforeseen = [&](int i) { return Score(model, i) > m_limit * Allowance(model, i); };
    for (int i = last + direction; i != end; i += direction) {
      if (HoldsInARow(i, direction, end, isOff)) {
        // A model that has not seen the last observations may be all that is off.
        if (lastFitted != last) refit();
        if (HoldsInARow(i, direction, end, isUnforeseen)) return i;
      }
      if (Score(model, i) > m_outlierLimit && Score(model, i) > m_outlierLimit * Allowance(model, i)) continue;
      joined.push_back(i);
      last = i;
      if (std::fabs(Date(last) - Date(lastFitted)) >= m_settings.updatingFrequency) refit();
    }
    return end;
  }

  CCDCModelSegment SegmentOf(const Model& model, int first, int end) const {
    CCDCModelSegment segment{
        m_positions[static_cast<std::size_t>(first)], m_positions[static_cast<std::size_t>(end - 1)], {}};
    for (Eigen::Index b = 0; b < model.coefficients.cols(); ++b) {
      auto& numbers = segment.models.emplace_back();
      numbers[ccdcSlope] = model.coefficients(1, b) / year;
      numbers[ccdcIntercept] = model.coefficients(0, b) - numbers[ccdcSlope] * m_middle;
      for (int k = 2; k < terms; ++k) numbers[static_cast<std::size_t>(k)] = model.coefficients(k, b);
      numbers[ccdcRmse] = model.rmse[b];
    }
    return segment;
  }

  const CCDCSettings& m_settings;
  std::vector<double> m_dates;
  std::vector<std::int32_t> m_positions;  // in the lists that were given
  double m_middle = 0;
  Eigen::Matrix<double, Eigen::Dynamic, terms> m_terms;
  Eigen::MatrixXd m_values, m_tmaskValues;
  Eigen::RowVectorXd m_noise, m_steadyScale, m_usualStep, m_tmaskNoise;
  double m_limit = 0, m_stableLimit = 0, m_outlierLimit = 0;
};

}  // namespace

HRESULT CCDCRegression(std::span<const double> dates, std::span<const std::vector<double>> values,
                       const CCDCSettings& settings, std::vector<CCDCModelSegment>& out) {
  out.clear();
  const auto isMissing = [&](std::int32_t band) { return band < 0 || static_cast<std::size_t>(band) >= values.size(); };
  if (settings.bands.empty() || std::ranges::any_of(settings.bands, isMissing) ||
      std::ranges::any_of(settings.tmaskBands, isMissing))
    return E_INVALIDARG;
  for (const std::vector<double>& band : values)
    if (band.size() != dates.size()) return E_FAIL;
  if (dates.size() < fewest) return E_FAIL;
  const Observations observations(dates, values, settings);
  if (observations.Count() < fewest || observations.Date(observations.Count() - 1) - observations.Date(0) < year)
    return E_FAIL;
  observations.FindSegments(out);
  return out.empty() ? E_FAIL : S_OK;
}

}  // namespace tovi
