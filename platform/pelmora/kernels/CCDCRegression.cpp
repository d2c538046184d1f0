#include "platform/pelmora/kernels/CCDCRegression.h"

#include <Eigen/Dense>
#include <algorithm>
#include <boost/math/distributions/chi_squared.hpp>
#include <cmath>
#include <limits>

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
  double start = 0, end = 0;  // of the observations that it was fitted to
};

double MedianOf(std::vector<double>& values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return values.empty() ? 0 : *middle;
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
    m_noise = NoiseOf(m_values);
    m_tmaskValues = Take(values, settings.tmaskBands);
    m_tmaskNoise = NoiseOf(m_tmaskValues);
    m_limit = Limit(settings.probability, settings.bands.size());
    m_outlierLimit = std::max(m_limit, Limit(outlierProbability, settings.bands.size()));
  }

  int Count() const { return static_cast<int>(m_dates.size()); }
  double Date(int i) const { return m_dates[static_cast<std::size_t>(i)]; }

  void FindSegments(std::vector<CCDCModelSegment>& out) const {
    int free = 0;  // the first observation that belongs to no segment
    for (int start = 0; start < Count();) {
      Selection joined;
      if (!FindStart(start, joined)) return;
      Model model = Fit(joined);
      while (start > free && Score(model, start - 1) <= m_limit) joined.insert(joined.begin(), --start);
      const int end = Extend(joined, model);
      out.push_back(SegmentOf(joined));
      start = free = end;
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
  static Eigen::RowVectorXd NoiseOf(const Eigen::MatrixXd& values) {
    Eigen::RowVectorXd noise(values.cols());
    std::vector<double> steps(static_cast<std::size_t>(values.rows() - 1));
    for (Eigen::Index b = 0; b < values.cols(); ++b) {
      for (std::size_t i = 0; i < steps.size(); ++i) {
        const auto row = static_cast<Eigen::Index>(i);
        steps[i] = std::fabs(values(row + 1, b) - values(row, b));
      }
      noise[b] = MedianOf(steps);
    }
    return noise;
  }

  Model Fit(const Selection& selected) const {
    const int used = TermsFor(selected.size());
    const Eigen::MatrixXd design = m_terms(selected, Eigen::seqN(0, used));
    const Eigen::MatrixXd values = m_values(selected, Eigen::all);
    Model model;
    model.coefficients.setZero(terms, values.cols());
    model.coefficients.topRows(used) = design.colPivHouseholderQr().solve(values);
    const Eigen::MatrixXd residuals = values - design * model.coefficients.topRows(used);
    const double freedom = std::max<double>(1, static_cast<double>(selected.size()) - used);
    model.rmse = (residuals.colwise().squaredNorm() / freedom).cwiseSqrt();
    model.scale = model.rmse.cwiseMax(m_noise).cwiseMax(smallestScale);
    model.start = Date(selected.front());
    model.end = Date(selected.back());
    return model;
  }
  Eigen::RowVectorXd Residuals(const Model& model, int i) const {
    return m_values.row(i) - m_terms.row(i) * model.coefficients;
  }
  double Score(const Model& model, int i) const { return Residuals(model, i).cwiseQuotient(model.scale).squaredNorm(); }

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

  // Moves `start` to the next stable period, and selects its observations.
  bool FindStart(int& start, Selection& out) const {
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

  bool IsStable(const Selection& selected) const {
    const Model model = Fit(selected);
    const double span = (model.end - model.start) / year;
    const Eigen::RowVectorXd drift = (model.coefficients.row(1) * span).cwiseAbs() +
                                     Residuals(model, selected.front()).cwiseAbs() +
                                     Residuals(model, selected.back()).cwiseAbs();
    return drift.cwiseQuotient(model.scale).squaredNorm() <= m_limit;
  }

  // Whether this observation and the next ones all lie off the model.
  bool IsBreak(const Model& model, int first) const {
    const int anomalies = std::max(m_settings.minimumAnomalies, 1);
    if (anomalies > Count() - first) return false;
    for (int i = first; i < first + anomalies; ++i)
      if (Score(model, i) <= m_limit) return false;
    return true;
  }

  // Joins what fits, up to the next change, and answers where that begins.
  int Extend(Selection& joined, Model& model) const {
    std::size_t fitted = joined.size();
    const auto refit = [&] {
      model = Fit(joined);
      fitted = joined.size();
    };
    for (int i = joined.back() + 1; i < Count(); ++i) {
      if (IsBreak(model, i)) {
        // A model that has not seen the last observations may be all that is off.
        if (fitted == joined.size()) return i;
        refit();
        if (IsBreak(model, i)) return i;
      }
      if (Score(model, i) > m_outlierLimit) continue;
      joined.push_back(i);
      if (Date(i) - model.end >= m_settings.updatingFrequency) refit();
    }
    return Count();
  }

  CCDCModelSegment SegmentOf(const Selection& joined) const {
    const Model model = Fit(joined);
    CCDCModelSegment segment{m_positions[static_cast<std::size_t>(joined.front())],
                             m_positions[static_cast<std::size_t>(joined.back())],
                             {}};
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
  Eigen::RowVectorXd m_noise, m_tmaskNoise;  // median step from one observation to the next
  double m_limit = 0, m_outlierLimit = 0;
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
