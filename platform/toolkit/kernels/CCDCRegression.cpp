#include "platform/toolkit/kernels/CCDCRegression.h"

#include <Eigen/Dense>
#include <algorithm>
#include <boost/math/distributions/chi_squared.hpp>
#include <cmath>
#include <limits>
#include <numeric>

namespace tovi {
namespace {

constexpr double year = 365.25;
constexpr int fewestObservations = 12, terms = 8;
constexpr double outlierProbability = 1 - 1e-6;
constexpr double smallestScale = 1e-12;

// Indices of the valid observations, without gaps.
using Selection = std::vector<int>;

struct Model {
  Selection observations;                                     // to which it was fitted
  Eigen::Matrix<double, terms, Eigen::Dynamic> coefficients;  // of the terms in Observations
  Eigen::Matrix<double, terms, terms> uncertainty;            // covariance of the coefficients, for a scale of 1
  Eigen::RowVectorXd squaredError, scale;                     // of each band; `scale`: standard deviation
  int termCount = 0;

  double Freedom() const { return std::max(1.0, static_cast<double>(observations.size()) - termCount); }
};
struct Piece {
  int first, end;
  Model model;
};

// Returns how much `more` additional terms reduce an error, on a scale on which pure noise has a chi-square
// distribution with `more` degrees of freedom (Bartlett). `freedom` are the degrees that remain.
double Gain(double before, double after, double more, double freedom) {
  return std::max(0.0, freedom + more / 2 - 1) * std::log(std::max(1.0, before / after));
}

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

// Returns the distances of values from a robust fit, which ignores outliers (Tukey's bisquare).
Eigen::VectorXd RobustErrors(const Eigen::MatrixXd& design, const Eigen::VectorXd& values) {
  constexpr int rounds = 5;
  constexpr double bisquare = 4.685, perDeviation = 0.6745;  // usual constants for normally distributed errors
  Eigen::VectorXd weights = Eigen::VectorXd::Ones(values.size()), errors;
  for (int round = 0; round < rounds; ++round) {
    const Eigen::VectorXd roots = weights.cwiseSqrt();
    const Eigen::VectorXd fit =
        (roots.asDiagonal() * design).colPivHouseholderQr().solve(Eigen::VectorXd(roots.cwiseProduct(values)));
    errors = (values - design * fit).cwiseAbs();
    std::vector<double> sorted(errors.begin(), errors.end());
    const double deviation = std::max(MedianOf(sorted) / perDeviation, smallestScale);
    weights =
        (errors / (bisquare * deviation)).unaryExpr([](double u) { return u < 1 ? (1 - u * u) * (1 - u * u) : 0.0; });
  }
  return errors;
}

Eigen::MatrixXd DifferencesOf(const Eigen::MatrixXd& columns) {
  const Eigen::Index count = columns.rows() - 1;
  return columns.bottomRows(count) - columns.topRows(count);
}
// Returns the smallest step of each column, ignoring zeros.
Eigen::RowVectorXd SmallestStepOf(const Eigen::MatrixXd& steps) {
  Eigen::RowVectorXd units(steps.cols());
  for (Eigen::Index b = 0; b < steps.cols(); ++b) {
    double smallest = std::numeric_limits<double>::infinity();
    for (const double step : steps.col(b))
      if (step != 0) smallest = std::min(smallest, std::fabs(step));
    units[b] = std::isfinite(smallest) ? smallest : 0;
  }
  return units;
}

// Returns how many terms a model has for this many observations. The first four are the level, the trend, and the sine
// and cosine of one year; the further terms are sines and cosines of a half and a third of a year.
int TermsFor(std::size_t observations) { return observations < 18 ? 4 : observations < 24 ? 6 : 8; }

// Returns the chi-square quantile.
double ChiSquareLimit(double probability, double freedom) {
  if (probability >= 1) return std::numeric_limits<double>::infinity();
  return quantile(boost::math::chi_squared(freedom), std::max(probability, 0.0));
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
    m_values = SelectBands(values, settings.bands);
    if (Count() < fewestObservations) return;
    // At least half a step of the stored values, which is their rounding error.
    m_noise = NoiseOf(m_values).cwiseMax(SmallestStepOf(DifferencesOf(m_values)) / 2).cwiseMax(smallestScale);
    m_usualStep = MediansOf(DifferencesOf(m_values).cwiseAbs());
    m_tmaskValues = SelectBands(values, settings.tmaskBands);
    m_tmaskNoise = NoiseOf(m_tmaskValues);
    m_limit = ChiSquareLimit(settings.probability, Bands());
    m_outlierLimit = std::max(m_limit, ChiSquareLimit(outlierProbability, Bands()));
  }

  double Bands() const { return static_cast<double>(m_values.cols()); }
  int Count() const { return static_cast<int>(m_dates.size()); }
  double Date(int i) const { return m_dates[static_cast<std::size_t>(i)]; }

  // Segments follow each other without gaps: each begins at the change that ended the previous one.
  void FindSegments(std::vector<CCDCModelSegment>& out) const {
    std::vector<Piece> pieces;
    Model model;
    for (int first = 0, end = 0; first < Count(); first = end) {
      int start = first;
      if (FindStart(first, model)) {
        start = Extend(model, model.observations.front(), /*direction=*/-1, first - 1) + 1;
        end = Extend(model, model.observations.back(), /*direction=*/1, Count());
      } else {
        model = FitRest(first, model);
        end = Count();
      }
      while (const int step = HiddenStep(model)) {
        const auto changed = std::ranges::find(model.observations, step);
        const Selection before(model.observations.begin(), changed), after(changed, model.observations.end());
        end = step;
        model = before.size() < fewestObservations ? FitLevel(start, end, Fit(after)) : Fit(before);
      }
      // Observations before a stable period get its season.
      if (start > first) Add(pieces, {first, start, FitLevel(first, start, model)});
      Add(pieces, {start, end, model});
    }
    for (const Piece& piece : pieces) out.push_back(SegmentOf(piece));
  }

 private:
  // ---- models

  Eigen::MatrixXd SelectBands(std::span<const std::vector<double>> values, std::span<const std::int32_t> bands) const {
    Eigen::MatrixXd selected(Count(), static_cast<Eigen::Index>(bands.size()));
    for (Eigen::Index b = 0; b < selected.cols(); ++b)
      for (int i = 0; i < Count(); ++i)
        selected(i, b) = values[static_cast<std::size_t>(bands[static_cast<std::size_t>(b)])]
                               [static_cast<std::size_t>(m_positions[static_cast<std::size_t>(i)])];
    return selected;
  }
  // Returns the median difference between successive observations, after removing trend and season. A change is a
  // single large step, and a cloud causes two, so they hardly affect the median.
  Eigen::RowVectorXd NoiseOf(const Eigen::MatrixXd& values) const {
    if (values.cols() == 0) return {};
    const Eigen::MatrixXd steps = DifferencesOf(values),
                          design = DifferencesOf(m_terms.middleCols(1, TermsFor(m_dates.size()) - 1));
    Eigen::MatrixXd errors(steps.rows(), steps.cols());
    for (Eigen::Index b = 0; b < steps.cols(); ++b) errors.col(b) = RobustErrors(design, steps.col(b));
    return MediansOf(errors);
  }

  Model Fit(Selection selected) const {
    const int termCount = TermsFor(selected.size());
    const Eigen::MatrixXd design = m_terms(selected, Eigen::seqN(0, termCount));
    const Eigen::MatrixXd values = m_values(selected, Eigen::all);
    Model model;
    model.coefficients.setZero(terms, values.cols());
    model.coefficients.topRows(termCount) = design.colPivHouseholderQr().solve(values);
    model.uncertainty.setZero();
    model.uncertainty.topLeftCorner(termCount, termCount) =
        (design.transpose() * design).ldlt().solve(Eigen::MatrixXd::Identity(termCount, termCount));
    model.squaredError = (values - design * model.coefficients.topRows(termCount)).colwise().squaredNorm();
    model.termCount = termCount;
    model.observations = std::move(selected);
    model.scale = (model.squaredError / model.Freedom()).cwiseSqrt().cwiseMax(m_noise);
    return model;
  }
  static Selection Range(int first, int end) {
    Selection range(static_cast<std::size_t>(end - first));
    std::iota(range.begin(), range.end(), first);
    return range;
  }
  // For too few observations to determine the season: uses the season of another model, and fits only the level.
  Model FitLevel(int first, int end, const Model& seasonal) const {
    Model model = seasonal;
    model.observations = Range(first, end);
    model.termCount = 1;
    model.coefficients.topRows(2).setZero();  // level and trend
    const Eigen::MatrixXd values =
        m_values(model.observations, Eigen::all) - m_terms(model.observations, Eigen::all) * model.coefficients;
    model.coefficients.row(0) = MediansOf(values);
    model.squaredError = (values.rowwise() - model.coefficients.row(0)).colwise().squaredNorm();
    return model;
  }
  // Fits all remaining observations if they contain no stable year, except for outliers.
  Model FitRest(int first, const Model& before) const {
    const bool isBrief = Count() - first < fewestObservations || Date(Count() - 1) - Date(first) < year;
    if (first > 0 && isBrief) return FitLevel(first, Count(), before);
    Model model = Fit(Range(first, Count()));
    for (std::size_t outlier; (outlier = FindOutlier(model)) < model.observations.size();) {
      model.observations.erase(model.observations.begin() + static_cast<std::ptrdiff_t>(outlier));
      model = Fit(std::move(model.observations));
    }
    return model;
  }
  Eigen::RowVectorXd Residuals(const Model& model, int i) const {
    return m_values.row(i) - m_terms.row(i) * model.coefficients;
  }
  double Score(const Model& model, int i) const { return Residuals(model, i).cwiseQuotient(model.scale).squaredNorm(); }

  // Returns the variance of a model's prediction for these terms, for a scale of 1.
  static double Uncertainty(const Model& model, const Eigen::RowVectorXd& at) {
    return at * model.uncertainty * at.transpose();
  }

  // ---- tests

  // Returns how much an additional term would explain of a model's errors. The term is 1 for `count` observations;
  // `sum` is the sum of their errors, and `at` the sum of their terms in the model.
  double GainOf(const Model& model, const Eigen::RowVectorXd& sum, const Eigen::RowVectorXd& at, double count) const {
    const double freedom = model.Freedom() - 1, remaining = count - Uncertainty(model, at);
    if (freedom < 1 || remaining < 1e-6 * count) return 0;
    double gain = 0;
    for (Eigen::Index b = 0; b < sum.size(); ++b) {
      const double explained = sum[b] * sum[b] / remaining;
      const double left = std::max(model.squaredError[b] - explained, freedom * m_noise[b] * m_noise[b]);
      gain += Gain(left + explained, left, /*more=*/1, freedom);
    }
    return gain;
  }
  // Returns the observation without which the model would fit much better, as an index into the model's observations;
  // their number if there is none.
  std::size_t FindOutlier(const Model& model) const {
    double largestGain = m_outlierLimit;
    std::size_t outlier = model.observations.size();
    for (std::size_t i = 0; i < model.observations.size(); ++i) {
      const int at = model.observations[i];
      if (const double gain = GainOf(model, Residuals(model, at), m_terms.row(at), /*count=*/1); gain > largestGain) {
        largestGain = gain;
        outlier = i;
      }
    }
    return outlier;
  }
  // Finds the step that would explain most of a model's errors, if it is unlikely to be noise. Returns an index into
  // the model's observations, or 0.
  std::size_t FindStep(const Model& model, std::size_t margin) const {
    const std::size_t count = model.observations.size();
    Eigen::RowVectorXd sum = Eigen::RowVectorXd::Zero(m_values.cols()), at = Eigen::RowVectorXd::Zero(terms);
    double largestGain = LimitOfBest(static_cast<double>(count), Bands());
    std::size_t step = 0;
    for (std::size_t i = count - 1; i >= margin; --i) {
      sum += Residuals(model, model.observations[i]);
      at += m_terms.row(model.observations[i]);
      if (count - i < margin) continue;
      if (const double gain = GainOf(model, sum, at, static_cast<double>(count - i)); gain > largestGain) {
        largestGain = gain;
        step = i;
      }
    }
    return step;
  }
  // Returns the limit that pure noise exceeds in any of these tests only with the probability that the settings allow.
  double LimitOfBest(double tests, double freedom) const {
    return ChiSquareLimit(1 - (1 - m_settings.probability) / tests, freedom);
  }

  // Finds a change that was included in a model before it was detected: the observations on its shorter side do not fit
  // a model of the longer side. Returns the first observation after the change, or 0.
  int HiddenStep(const Model& model) const {
    const Selection& all = model.observations;
    const auto anomalies = static_cast<std::size_t>(std::max(m_settings.minimumAnomalies, 1));
    if (all.size() < fewestObservations + anomalies) return 0;
    const std::size_t step = FindStep(model, anomalies);
    if (step == 0) return 0;
    const auto changed = all.begin() + static_cast<std::ptrdiff_t>(step);
    const auto count = static_cast<std::ptrdiff_t>(anomalies);
    const bool isEarly = step < fewestObservations;
    const Model others = Fit(isEarly ? Selection(changed, all.end()) : Selection(all.begin(), changed));
    const auto isAnomaly = [&](int i) { return Score(others, i) > m_limit; };
    const auto first = isEarly ? changed - count : changed;
    return std::all_of(first, first + count, isAnomaly) ? *changed : 0;
  }

  // Adds a piece, or joins it with the last one if a single model fits both as well.
  void Add(std::vector<Piece>& pieces, Piece piece) const {
    if (!pieces.empty()) {
      Piece& last = pieces.back();
      Selection both = last.model.observations;
      both.insert(both.end(), piece.model.observations.begin(), piece.model.observations.end());
      if (Model joint = Fit(std::move(both)); FitsAsWell(joint, last.model, piece.model)) {
        last = {last.first, piece.end, std::move(joint)};
        return;
      }
    }
    pieces.push_back(std::move(piece));
  }
  bool FitsAsWell(const Model& joint, const Model& before, const Model& after) const {
    const double freedom =
        std::max(1.0, static_cast<double>(joint.observations.size()) - before.termCount - after.termCount);
    const double more = std::max(1, before.termCount + after.termCount - joint.termCount);
    const Eigen::RowVectorXd apart = (before.squaredError + after.squaredError).cwiseMax(freedom * m_noise.cwiseAbs2());
    double gain = 0;
    for (Eigen::Index b = 0; b < apart.size(); ++b) gain += Gain(joint.squaredError[b], apart[b], more, freedom);
    return gain <= LimitOfBest(Count(), more * Bands());
  }

  // ---- the search

  // Finds the shortest period from `start` on with enough observations and at least a year.
  bool Window(int start, const std::vector<bool>& isCloudy, Selection& out) const {
    out.clear();
    for (int i = start; i < Count(); ++i) {
      if (isCloudy[static_cast<std::size_t>(i)]) continue;
      out.push_back(i);
      if (out.size() >= fewestObservations && Date(i) - Date(out.front()) >= year) return true;
    }
    return false;
  }

  // Finds the next stable period and fits a model to it.
  bool FindStart(int start, Model& model) const {
    for (; start < Count(); ++start) {
      std::vector<bool> isCloudy(static_cast<std::size_t>(Count()));
      Selection selected;
      if (!Window(start, isCloudy, selected)) return false;
      if (m_tmaskValues.cols() > 0) {
        MarkClouds(selected, isCloudy);
        if (isCloudy[static_cast<std::size_t>(start)]) continue;
        if (!Window(start, isCloudy, selected)) return false;
      }
      Model found = Fit(selected);
      for (std::size_t outlier; (outlier = FindOutlier(found)) < selected.size(); found = Fit(selected)) {
        isCloudy[static_cast<std::size_t>(selected[outlier])] = true;
        if (!Window(start, isCloudy, selected)) return false;
      }
      if (!isCloudy[static_cast<std::size_t>(start)] && IsStable(found)) {
        model = std::move(found);
        return true;
      }
    }
    return false;
  }
  // Whether neither a step nor a trend in the period exceeds the usual differences between values.
  bool IsStable(const Model& model) const {
    if (FindStep(model, /*margin=*/1) > 0) return false;
    const double span = (Date(model.observations.back()) - Date(model.observations.front())) / year;
    const Eigen::RowVectorXd drift = model.coefficients.row(1) * span;  // row 1 is the trend per year
    const Eigen::RowVectorXd variance =
        m_noise.cwiseAbs2() * model.uncertainty(1, 1) * span * span + m_usualStep.cwiseAbs2();
    return drift.cwiseAbs2().cwiseQuotient(variance).sum() <= m_limit;
  }

  // Marks clouds and shadows, which are far from a robust fit of the season.
  void MarkClouds(const Selection& selected, std::vector<bool>& isCloudy) const {
    constexpr double mostNoise = 4.89;  // times the usual noise
    Eigen::MatrixXd design(static_cast<Eigen::Index>(selected.size()), 3);
    design << m_terms(selected, 0), m_terms(selected, 2), m_terms(selected, 3);  // level, sine and cosine of a year
    for (Eigen::Index b = 0; b < m_tmaskValues.cols(); ++b) {
      const Eigen::VectorXd errors = RobustErrors(design, m_tmaskValues(selected, b));
      for (std::size_t i = 0; i < selected.size(); ++i)
        if (errors[static_cast<Eigen::Index>(i)] > mostNoise * std::max(m_tmaskNoise[b], smallestScale))
          isCloudy[static_cast<std::size_t>(selected[i])] = true;
    }
  }

  // Whether a test is true for as many successive observations as are needed for a change.
  template <class Test>
  bool HoldsInARow(int first, int direction, int end, const Test& test) const {
    const int anomalies = std::max(m_settings.minimumAnomalies, 1);
    if (anomalies > (end - first) * direction) return false;
    for (int i = 0; i < anomalies; ++i)
      if (!test(first + i * direction)) return false;
    return true;
  }

  // Extends a model from its last observation in one direction up to the next change, and returns the place of the
  // change.
  int Extend(Model& model, int last, int direction, int end) const {
    Selection joined = model.observations;
    int fitted = last;
    const auto refit = [&] {
      fitted = joined.back();
      std::ranges::sort(joined);
      model = Fit(joined);
    };
    const auto isAnomaly = [&](int at) { return Score(model, at) > m_limit; };
    // A model has larger errors if it covers only a small part of the season or the trend. With the full variance of
    // its prediction, changes in the second or third year would be missed; false changes are joined again later.
    const auto isUnforeseen = [&](int at) {
      return Score(model, at) > m_limit * std::sqrt(1 + Uncertainty(model, m_terms.row(at)));
    };
    int i = last + direction;
    for (; i != end; i += direction) {
      if (HoldsInARow(i, direction, end, isAnomaly)) {
        // Possibly the observations only differ because the model was not fitted to the latest ones.
        if (model.observations.size() < joined.size()) refit();
        if (HoldsInARow(i, direction, end, isUnforeseen)) break;
      }
      if (Score(model, i) > m_outlierLimit * (1 + Uncertainty(model, m_terms.row(i)))) continue;
      joined.push_back(i);
      if (std::fabs(Date(i) - Date(fitted)) >= m_settings.updatingFrequency) refit();
    }
    if (model.observations.size() < joined.size()) refit();
    return i;
  }

  CCDCModelSegment SegmentOf(const Piece& piece) const {
    CCDCModelSegment segment{
        m_positions[static_cast<std::size_t>(piece.first)], m_positions[static_cast<std::size_t>(piece.end - 1)], {}};
    const Model& model = piece.model;
    for (Eigen::Index b = 0; b < model.coefficients.cols(); ++b) {
      auto& numbers = segment.models.emplace_back();
      numbers[ccdcSlope] = model.coefficients(1, b) / year;
      numbers[ccdcIntercept] = model.coefficients(0, b) - numbers[ccdcSlope] * m_middle;
      for (int k = 2; k < terms; ++k) numbers[static_cast<std::size_t>(k)] = model.coefficients(k, b);
      numbers[ccdcRmse] = std::sqrt(model.squaredError[b] / model.Freedom());
    }
    return segment;
  }

  const CCDCSettings& m_settings;
  std::vector<double> m_dates;
  std::vector<std::int32_t> m_positions;                  // in the original lists
  double m_middle = 0;                                    // the date at which the trend is 0
  Eigen::Matrix<double, Eigen::Dynamic, terms> m_terms;   // a row for each observation, see TermsFor
  Eigen::MatrixXd m_values, m_tmaskValues;                // a row for each observation, and a column for each band
  Eigen::RowVectorXd m_noise, m_usualStep, m_tmaskNoise;  // of each band; the usual step includes trend and season
  double m_limit = 0, m_outlierLimit = 0;                 // of scores and gains; larger ones are not noise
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
  if (dates.size() < fewestObservations) return E_FAIL;
  const Observations observations(dates, values, settings);
  if (observations.Count() < fewestObservations ||
      observations.Date(observations.Count() - 1) - observations.Date(0) < year)
    return E_FAIL;
  observations.FindSegments(out);
  return S_OK;
}

}  // namespace tovi
