#include "functions/spectral/Unmixing.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// Products below this share of what they are made of are rounding noise.
constexpr double noise = 1e-12;

double Product(const double* a, const double* b, std::size_t count) {
  double sum = 0;
  for (std::size_t i = 0; i < count; ++i) sum += a[i] * b[i];
  return sum;
}

}  // namespace

LinearUnmixing PrepareUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne) {
  const auto rows = static_cast<Eigen::Index>(bands);
  const auto all = static_cast<Eigen::Index>(spectra.size() / bands);
  const Eigen::Map<const Eigen::MatrixXd> given(spectra.data(), rows, all);
  const Eigen::Index count = sumsToOne ? all - 1 : all;
  if (count == 0) return {};
  Eigen::VectorXd origin = Eigen::VectorXd::Zero(rows);
  if (sumsToOne) origin = given.col(count);
  const Eigen::MatrixXd matrix = given.leftCols(count).colwise() - origin;
  const Eigen::MatrixXd inverse = matrix.completeOrthogonalDecomposition().pseudoInverse();

  LinearUnmixing unmixing;
  for (Eigen::Index j = 0; j < count; ++j) {
    const Eigen::VectorXd weights = inverse.row(j);
    unmixing.weights.emplace_back(weights.data(), weights.data() + rows);
    unmixing.offsets.push_back(-weights.dot(origin));
  }
  return unmixing;
}

// ---- one problem

NonNegativeUnmixing::Solver::Solver(std::size_t count)
    : m_count(count),
      m_isPassive(count),
      m_isRefused(count),
      m_factor(count * count),
      m_halfway(count),
      m_solution(count) {}

// Least squares with the passive spectra alone. False when one of them depends on those before it.
bool NonNegativeUnmixing::Solver::SolvePassive(const std::vector<double>& products,
                                               const std::vector<double>& targets) {
  const std::size_t size = m_passive.size();
  for (; m_factored < size; ++m_factored) {
    const std::size_t spectrum = m_passive[m_factored];
    double* const own = &m_factor[m_factored * m_count];
    double rest = products[spectrum * m_count + spectrum], target = targets[spectrum];
    const double enough = noise * rest;
    for (std::size_t j = 0; j < m_factored; ++j) {
      const double* const other = &m_factor[j * m_count];
      double value = products[spectrum * m_count + m_passive[j]];
      for (std::size_t k = 0; k < j; ++k) value -= own[k] * other[k];
      own[j] = value * other[j];
      rest -= own[j] * own[j];
      target -= own[j] * m_halfway[j];
    }
    if (!(rest > enough)) return false;
    own[m_factored] = 1 / std::sqrt(rest);
    m_halfway[m_factored] = target * own[m_factored];
  }
  for (std::size_t i = size; i-- > 0;) {
    double value = m_halfway[i];
    for (std::size_t k = i + 1; k < size; ++k) value -= m_factor[k * m_count + i] * m_solution[k];
    m_solution[i] = value * m_factor[i * m_count + i];
  }
  return true;
}

void NonNegativeUnmixing::Solver::Leave(std::size_t position, std::vector<double>& fractions) {
  fractions[m_passive[position]] = 0;
  m_isPassive[m_passive[position]] = 0;
  m_passive.erase(m_passive.begin() + static_cast<std::ptrdiff_t>(position));
  m_factored = std::min(m_factored, position);
}

void NonNegativeUnmixing::Solver::Solve(const std::vector<double>& products, const std::vector<double>& targets,
                                        std::vector<double>& fractions) {
  std::fill_n(fractions.begin(), m_count, 0.0);
  std::ranges::fill(m_isPassive, 0);
  std::ranges::fill(m_isRefused, 0);
  m_passive.clear();
  m_factored = 0;
  for (std::size_t round = 0; round < 10 * m_count; ++round) {
    // The spectrum that would lower the error most.
    std::size_t entering = m_count;
    double steepest = 0;
    for (std::size_t j = 0; j < m_count; ++j) {
      if (m_isPassive[j] || m_isRefused[j]) continue;
      double gradient = targets[j], size = std::fabs(targets[j]);
      for (const std::size_t k : m_passive) {
        const double part = products[j * m_count + k] * fractions[k];
        gradient -= part;
        size += std::fabs(part);
      }
      if (gradient > steepest && gradient > noise * size) {
        steepest = gradient;
        entering = j;
      }
    }
    if (entering == m_count) return;
    m_passive.push_back(entering);
    if (!SolvePassive(products, targets) || m_solution[m_passive.size() - 1] <= 0) {
      Leave(m_passive.size() - 1, fractions);
      m_isRefused[entering] = 1;  // until another spectrum has changed the fractions
      continue;
    }
    m_isPassive[entering] = 1;

    // On the way to the new solution, fractions that reach 0 stay there.
    while (!m_passive.empty()) {
      double step = 1;
      std::size_t leaving = m_passive.size();
      for (std::size_t i = 0; i < m_passive.size(); ++i) {
        const double from = fractions[m_passive[i]];
        if (m_solution[i] > 0 || from - m_solution[i] <= 0) continue;
        if (const double reach = from / (from - m_solution[i]); leaving == m_passive.size() || reach < step) {
          step = reach;
          leaving = i;
        }
      }
      for (std::size_t i = 0; i < m_passive.size(); ++i) {
        double& fraction = fractions[m_passive[i]];
        fraction += step * (m_solution[i] - fraction);
      }
      if (leaving == m_passive.size()) break;
      Leave(leaving, fractions);
      while (!SolvePassive(products, targets)) Leave(m_factored, fractions);
    }
    for (std::size_t i = 0; i < m_passive.size(); ++i) fractions[m_passive[i]] = std::max(0.0, m_solution[i]);
    std::ranges::fill(m_isRefused, 0);
  }
}

// ---- pixels

NonNegativeUnmixing::NonNegativeUnmixing(std::span<const double> spectra, std::size_t bands, bool sumsToOne)
    : m_count(spectra.size() / bands),
      m_bands(bands),
      m_sumsToOne(sumsToOne),
      m_origin(bands),
      m_spectra(spectra.begin(), spectra.end()),
      m_targets(m_count),
      m_differences(m_count),
      m_found(m_count) {
  if (sumsToOne)
    for (std::size_t i = 0; i < spectra.size(); ++i) m_origin[i % bands] += spectra[i] / static_cast<double>(m_count);
  for (std::size_t i = 0; i < spectra.size(); ++i) m_spectra[i] -= m_origin[i % bands];
  for (std::size_t i = 0; i < m_count; ++i)
    for (std::size_t j = 0; j < m_count; ++j)
      m_products.push_back(Product(&m_spectra[i * bands], &m_spectra[j * bands], bands));
  if (!sumsToOne) {
    m_solvers.emplace_back(m_count);
    return;
  }
  for (std::size_t reference = 0; reference < m_count; ++reference) {
    const double* const last = &m_spectra[reference * bands];
    std::vector<double> differences;
    for (std::size_t i = 0; i < reference; ++i)
      for (std::size_t band = 0; band < bands; ++band) differences.push_back(m_spectra[i * bands + band] - last[band]);
    std::vector<double>& products = m_productsOfDifferences.emplace_back();
    for (std::size_t i = 0; i < reference; ++i)
      for (std::size_t j = 0; j < reference; ++j)
        products.push_back(Product(&differences[i * bands], &differences[j * bands], bands));
    m_solvers.emplace_back(reference);
  }
}

FOR_WIDE_VECTORS void NonNegativeUnmixing::Project(const double* values, std::int64_t stride, std::int64_t count,
                                                   double* products) const {
  std::vector<double> room(static_cast<std::size_t>(count));
  double* __restrict const centred = room.data();
  for (std::size_t k = 0; k < m_count; ++k) std::fill_n(products + static_cast<std::int64_t>(k) * stride, count, 0.0);
  for (std::size_t band = 0; band < m_bands; ++band, values += stride) {
    for (std::int64_t i = 0; i < count; ++i) centred[i] = values[i] - m_origin[band];
    for (std::size_t k = 0; k < m_count; ++k) {
      const double weight = m_spectra[k * m_bands + band];
      double* __restrict const sums = products + static_cast<std::int64_t>(k) * stride;
      for (std::int64_t i = 0; i < count; ++i) sums[i] += centred[i] * weight;
    }
  }
}

bool NonNegativeUnmixing::Solve(double* pixel, std::int64_t stride) {
  for (std::size_t k = 0; k < m_count; ++k) m_targets[k] = pixel[static_cast<std::int64_t>(k) * stride];
  if (!std::ranges::all_of(m_targets, [](double target) { return std::isfinite(target); })) return false;
  if (m_sumsToOne) SolveSummingToOne();
  else m_solvers[0].Solve(m_products, m_targets, m_found);
  for (std::size_t k = 0; k < m_count; ++k) pixel[static_cast<std::int64_t>(k) * stride] = m_found[k];
  return true;
}

// The reference takes what the others leave. When they leave less than nothing, it has no part in the pixel, and the
// one before it becomes the reference.
void NonNegativeUnmixing::SolveSummingToOne() {
  for (std::size_t reference = m_count; reference-- > 0;) {
    const double own = m_products[reference * m_count + reference];
    for (std::size_t j = 0; j < reference; ++j)
      m_differences[j] = m_targets[j] - m_targets[reference] - m_products[j * m_count + reference] + own;
    m_solvers[reference].Solve(m_productsOfDifferences[reference], m_differences, m_found);
    double sum = 0;
    for (std::size_t j = 0; j < reference; ++j) sum += m_found[j];
    if (!(sum <= 1)) continue;
    m_found[reference] = 1 - sum;
    std::fill(m_found.begin() + static_cast<std::ptrdiff_t>(reference) + 1, m_found.end(), 0.0);
    return;
  }
}

}  // namespace tovi
