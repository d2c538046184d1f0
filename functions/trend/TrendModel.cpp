#include "functions/trend/TrendModel.h"

#include <Eigen/Dense>
#include <numbers>

#include "platform/toolkit/numerics/Probabilities.h"

namespace tovi {
namespace {

using Eigen::Index;
using Eigen::MatrixXd;
using Eigen::VectorXd;
// The factorisation is computed only once for many pixels, so it can use more precision.
using PreciseMatrix = Eigen::Matrix<long double, Eigen::Dynamic, Eigen::Dynamic>;

// The share of a term that is linearly independent of the terms before it must exceed rounding errors.
constexpr double minimumIndependentShare = 1e-10;
constexpr double maximumRoundingShare = 0.02;  // of the worst case; most errors are a hundredth of it
constexpr double rounding = 32 * std::numeric_limits<double>::epsilon();

// Scales positions to -1 to 1.
struct Scale {
  double middle = 0, half = 1;  // of the distance from the lowest to the highest position

  explicit Scale(std::span<const double> positions) {
    if (positions.empty()) return;
    const auto [low, high] = std::ranges::minmax(positions);
    middle = low + (high - low) / 2;
    if (high > low) half = (high - low) / 2;
  }
  long double operator()(double position) const {
    return (static_cast<long double>(position) - static_cast<long double>(middle)) / static_cast<long double>(half);
  }
};

// Returns the angle of the k-th harmonic.
double AngleAt(double position, double cycleLength, Index k) {
  return 2 * std::numbers::pi / cycleLength * static_cast<double>(k) * position;
}

// Returns a row for each position: 1, t and its powers, or 1, t and the waves.
PreciseMatrix ScaledTerms(const TrendParameters& parameters, std::span<const double> positions, const Scale& scale) {
  const auto rows = static_cast<Index>(positions.size()), terms = static_cast<Index>(parameters.CoefficientCount());
  const bool isHarmonic = parameters.regressionType == toviTrendHarmonic;
  PreciseMatrix all(rows, terms);
  for (Index i = 0; i < rows; ++i) {
    const double position = positions[static_cast<std::size_t>(i)];
    const long double t = scale(position);
    all(i, 0) = 1;
    for (Index k = 1; k < (isHarmonic ? 2 : terms); ++k) all(i, k) = all(i, k - 1) * t;
    for (Index k = 1; isHarmonic && 2 * k < terms; ++k) {
      const double angle = AngleAt(position, *parameters.cycleLength, k);
      all(i, 2 * k) = std::sin(angle);
      all(i, 2 * k + 1) = std::cos(angle);
    }
  }
  return all;
}

// Returns the conversion from coefficients of the scaled terms to those of the model, by expanding the powers of (t -
// middle) / half.
PreciseMatrix Unscaled(const TrendParameters& parameters, const Scale& scale) {
  const auto terms = static_cast<Index>(parameters.CoefficientCount());
  const Index powers = parameters.regressionType == toviTrendPolynomial ? terms : 2;
  PreciseMatrix all = PreciseMatrix::Identity(terms, terms);
  all.topLeftCorner(powers, powers).setZero();
  const long double middle = scale.middle, half = scale.half;
  all(powers - 1, 0) = 1;
  for (Index j = 1; j < powers; ++j)
    for (Index k = 0; k <= j; ++k) {
      const long double lower = k > 0 ? all(powers - k, j - 1) : 0, same = k < j ? all(powers - 1 - k, j - 1) : 0;
      all(powers - 1 - k, j) = (lower - middle * same) / half;
    }
  return all;
}

}  // namespace

TrendModel::TrendModel(const TrendParameters& parameters, std::span<const double> positions)
    : m_parameters(parameters), m_positions(positions.begin(), positions.end()) {
  const Scale scale(positions);
  const PreciseMatrix terms = ScaledTerms(parameters, positions, scale);
  const Index rows = terms.rows(), columns = terms.cols();
  if (rows < columns) return;
  const Eigen::HouseholderQR<PreciseMatrix> factors(terms);
  const PreciseMatrix upper = factors.matrixQR().topRows(columns).triangularView<Eigen::Upper>();
  m_basis = (factors.householderQ() * PreciseMatrix::Identity(rows, columns)).cast<double>();
  m_isSolvable =
      (upper.diagonal().cwiseAbs().array() > minimumIndependentShare * std::sqrt(static_cast<double>(rows))).all();
  if (!m_isSolvable) return;
  // The diagonal has the size of each term's independent part, to which a single position contributes at most 1.
  m_determinesWaves =
      parameters.regressionType != toviTrendHarmonic || (upper.diagonal().cwiseAbs().array() >= 1).all();
  const PreciseMatrix toScaled = upper.triangularView<Eigen::Upper>().solve(PreciseMatrix::Identity(columns, columns));
  m_toCoefficients = (Unscaled(parameters, scale) * toScaled).cast<double>();
  m_isAccurate = parameters.regressionType != toviTrendPolynomial || RoundingShare() < maximumRoundingShare;
}

// Returns the rounding errors of a polynomial's terms, relative to the values that it is fitted to.
double TrendModel::RoundingShare() const {
  double farthest = 0, sum = 0;
  for (const double position : m_positions) farthest = std::max(farthest, std::fabs(position));
  for (Index k = 0; k < Terms(); ++k) sum = sum * farthest + m_toCoefficients.row(k).norm();
  return sum * std::sqrt(static_cast<double>(m_positions.size())) * std::numeric_limits<double>::epsilon();
}

double TrendModel::At(double position, const VectorXd& coefficients) const {
  if (m_parameters.regressionType == toviTrendPolynomial) {
    double value = 0;
    for (const double coefficient : coefficients) value = value * position + coefficient;
    return value;
  }
  double value = coefficients[0] * position + coefficients[1];
  for (Index k = 1; 2 * k < Terms(); ++k) {
    const double angle = AngleAt(position, *m_parameters.cycleLength, k);
    value += coefficients[2 * k] * std::sin(angle) + coefficients[2 * k + 1] * std::cos(angle);
  }
  return value;
}

// Fits a group of pixels, whose series fit into the CPU's cache. Each column of the matrices belongs to a pixel.
class TrendModel::Batch {
 public:
  Batch(const TrendModel& model, const SeriesRun& run, const TrendFitOptions& options)
      : m_model(model),
        m_run(run),
        m_series(run.series.front()),
        m_mask(run.mask),
        m_options(options),
        m_values(model.m_basis.rows(), size),
        m_presence(model.m_basis.rows(), size),
        m_factors(size) {}

  static constexpr Index size = 64;

  void Fit(std::int64_t first) {
    m_first = first;
    m_hasGaps = false;
    const Index count = std::min<Index>(size, m_run.count - first);
    for (Index i = 0; i < size; ++i) {
      const bool isThere = i < count && m_mask.IsValid(m_run.first + first + i);
      if (!isThere) Skip(i);
      else if (m_series.areFloats) Load(static_cast<const float*>(m_series.values), i);
      else Load(static_cast<const double*>(m_series.values), i);
    }
    Solve();
    std::vector<double> results(static_cast<std::size_t>(m_run.outputs));
    for (Index i = 0; i < count; ++i) {
      if (!m_mask.IsValid(m_run.first + first + i)) continue;
      std::ranges::fill(results, 0.0);
      if (m_counts[i] < m_model.Terms() || !Finish(i, results)) m_mask.SetInvalid(m_run.first + first + i);
      for (std::int32_t k = 0; k < m_run.outputs; ++k)
        m_run.results[k * m_run.count + first + i] = results[static_cast<std::size_t>(k)];
    }
  }

 private:
  void Skip(Index i) {
    m_values.col(i).setZero();
    m_presence.col(i).setOnes();
    m_counts[i] = 0;
  }

  // Loads differences from the first value, so that a constant series has a slope of exactly 0. Gaps become 0.
  template <class T>
  void Load(const T* series, Index i) {
    const Index length = m_values.rows();
    const T* const from = series + (m_first + i) * length;
    Index gaps = 0;
    for (Index k = 0; k < length; ++k) gaps += from[k] != from[k];
    if (gaps > 0 && (!m_options.ignoresGaps || length - gaps < m_model.Terms())) return Skip(i);
    const double reference = *std::find_if(from, from + length, [](T value) { return value == value; });
    double *const values = m_values.col(i).data(), *const presence = m_presence.col(i).data();
    for (Index k = 0; k < length; ++k) {
      const bool isThere = from[k] == from[k];
      values[k] = isThere ? static_cast<double>(from[k]) - reference : 0.0;
      presence[k] = isThere ? 1.0 : 0.0;
    }
    m_references[i] = reference;
    m_counts[i] = length - gaps;
    m_hasGaps = m_hasGaps || gaps > 0;
  }

  bool HasGaps(Index i) const { return m_counts[i] < m_values.rows(); }

  // With gaps, the basis is not exactly orthonormal, but nearly, so the normal equations keep almost all digits.
  void Factorise() {
    const MatrixXd& basis = m_model.m_basis;
    const Index terms = basis.cols();
    if (m_products.size() == 0) {
      m_products.resize(basis.rows(), terms * (terms + 1) / 2);
      for (Index a = 0, column = 0; a < terms; ++a)
        for (Index b = 0; b <= a; ++b) m_products.col(column++) = basis.col(a).cwiseProduct(basis.col(b));
    }
    const MatrixXd sums = m_products.transpose() * m_presence;
    MatrixXd normal(terms, terms);
    for (Index i = 0; i < size; ++i) {
      if (m_counts[i] == 0 || !HasGaps(i)) continue;
      for (Index a = 0, row = 0; a < terms; ++a)
        for (Index b = 0; b <= a; ++b) normal(a, b) = sums(row++, i);
      m_factors[static_cast<std::size_t>(i)].compute(normal);
    }
  }
  bool IsWellPosed(Index i) const {
    constexpr double leastPivot = 1e-3;
    const auto& factors = m_factors[static_cast<std::size_t>(i)];
    return factors.info() == Eigen::Success && factors.matrixLLT().diagonal().minCoeff() > leastPivot;
  }

  MatrixXd Project(const MatrixXd& values) const {
    MatrixXd weights = m_model.m_basis.transpose() * values;
    for (Index i = 0; m_hasGaps && i < size; ++i)
      if (m_counts[i] > 0 && HasGaps(i)) m_factors[static_cast<std::size_t>(i)].solveInPlace(weights.col(i));
    return weights;
  }

  void Solve() {
    if (m_hasGaps) Factorise();
    m_weights = Project(m_values);
    m_residuals.noalias() = m_values - m_model.m_basis * m_weights;
    if (m_hasGaps) m_residuals.array() *= m_presence.array();
    m_weights += Project(m_residuals);  // recovers digits that the first pass has lost
  }

  bool Finish(Index i, std::span<double> results) const;
  bool FitSeparately(Index i, std::span<double> results) const;
  double LimitedSquares(Index i, const VectorXd& coefficients) const;

  const TrendModel& m_model;
  const SeriesRun& m_run;
  const PixelSeries& m_series;
  BitMask m_mask;
  const TrendFitOptions& m_options;
  std::int64_t m_first = 0;
  MatrixXd m_values, m_presence;                // a presence is 0 in gaps, else 1
  MatrixXd m_products, m_weights, m_residuals;  // products of every two columns of the basis
  std::vector<Eigen::LLT<MatrixXd>> m_factors;  // of pixels with gaps
  double m_references[size] = {};               // the first value of each series, which was subtracted from m_values
  Index m_counts[size] = {};                    // 0 for skipped pixels
  bool m_hasGaps = false;
};

bool TrendModel::Batch::Finish(Index i, std::span<double> results) const {
  if (HasGaps(i) && !IsWellPosed(i)) return FitSeparately(i, results);
  const Index terms = m_model.Terms();
  const auto count = static_cast<double>(m_counts[i]);
  VectorXd coefficients = m_model.m_toCoefficients * m_weights.col(i);
  const bool isPolynomial = m_model.m_parameters.regressionType == toviTrendPolynomial;
  coefficients[isPolynomial ? terms - 1 : 1] += m_references[i];  // the constant term
  if (coefficients.hasNaN()) return false;
  const VectorXd limited = coefficients.cwiseMax(m_options.range.low).cwiseMin(m_options.range.high);

  double squares = limited == coefficients ? m_residuals.col(i).squaredNorm() : LimitedSquares(i, limited);
  const double squaresOfValues = m_references[i] * m_references[i] * count + m_values.col(i).squaredNorm();
  const double roundingSquares = rounding * rounding * squaresOfValues;
  if (squares <= roundingSquares) squares = 0;

  std::ranges::copy(limited, results.begin());
  auto next = results.begin() + terms;
  if (m_options.givesRMSE) *next++ = std::sqrt(squares / count);
  if (m_options.givesR2) {
    const double mean = m_values.col(i).sum() / count;
    const double spread = ((m_values.col(i).array() - mean) * m_presence.col(i).array()).matrix().squaredNorm();
    *next++ = spread > 0 ? 1 - squares / spread : 1;
  }
  if (m_options.givesPValue) {
    VectorXd slopeRow = m_model.m_toCoefficients.row(0);
    if (HasGaps(i)) m_factors[static_cast<std::size_t>(i)].matrixL().solveInPlace(slopeRow);
    const double freedom = count - static_cast<double>(terms);
    // Even a perfect fit has rounding errors, which must not look like a trend.
    const double error = std::sqrt(slopeRow.squaredNorm() * std::max(squares, roundingSquares) / freedom);
    const double ofConstantZero = 1, none = std::numeric_limits<double>::quiet_NaN();
    *next++ = !(freedom > 0) ? none : error > 0 ? BothTailsOfStudent(limited[0] / error, freedom) : ofConstantZero;
  }
  return true;
}

// Returns the sum of squared errors after the coefficients were clamped.
double TrendModel::Batch::LimitedSquares(Index i, const VectorXd& coefficients) const {
  double sum = 0;
  for (Index k = 0; k < m_values.rows(); ++k) {
    if (m_presence(k, i) == 0) continue;
    const double error =
        m_model.At(m_model.m_positions[static_cast<std::size_t>(k)], coefficients) - m_values(k, i) - m_references[i];
    sum += error * error;
  }
  return sum;
}

// Fits a pixel by a separate model, because its few values are too close together for the common basis.
bool TrendModel::Batch::FitSeparately(Index i, std::span<double> results) const {
  std::vector<double> positions, values;
  for (Index k = 0; k < m_values.rows(); ++k) {
    if (m_presence(k, i) == 0) continue;
    positions.push_back(m_model.m_positions[static_cast<std::size_t>(k)]);
    values.push_back(m_values(k, i) + m_references[i]);
  }
  std::uint8_t valid = 0x80;  // the bit of one pixel
  const BitMask mask(&valid, /*width=*/1, /*height=*/1);
  const PixelSeries series{values.data(), /*areFloats=*/false, values.size()};
  TrendModel(m_model.m_parameters, positions)
      .Fit({/*first=*/0, /*count=*/1, {&series, 1}, m_run.outputs, results.data(), mask}, m_options);
  return mask.IsValid(0);
}

void TrendModel::Fit(const SeriesRun& run, const TrendFitOptions& options) const {
  BitMask mask = run.mask;
  if (!m_isSolvable) {
    for (std::int64_t i = 0; i < run.count; ++i) mask.SetInvalid(run.first + i);
    return;
  }
  Batch batch(*this, run, options);
  for (std::int64_t first = 0; first < run.count; first += Batch::size) batch.Fit(first);
}

}  // namespace tovi
