// Detectors of targets against a background:
//   CEM, constrained energy minimization: Harsanyi 1993
//   ACE, adaptive coherence estimator: Kraut, Scharf and McWhorter 2001
//   MF, matched filter
#include <Eigen/Dense>

#include "functions/classification/SpectralMeasure.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {

using Background = TargetClassStatistics::Background;
using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

// Values of a matrix count as 0 below this fraction of its largest value, or of 1 if that is larger.
constexpr double leastFraction = 1e-12;

// Returns the Moore-Penrose inverse, which leaves out directions with an eigenvalue of 0.
static Eigen::MatrixXd SymmetricPseudoInverse(const Matrix& matrix) {
  const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd> solver(matrix);
  // The iteration for the eigenvalues may fail to converge; the slower orthogonal decomposition
  // gives a pseudoinverse without them.
  if (solver.info() != Eigen::Success) return Eigen::MatrixXd(matrix).completeOrthogonalDecomposition().pseudoInverse();
  // A covariance matrix has no negative eigenvalues, but rounding can produce slightly negative
  // ones, which count as 0 here.
  const Eigen::ArrayXd values = solver.eigenvalues().array().max(0);
  const double least = std::max(leastFraction * values.maxCoeff(), leastFraction);
  // Eigenvalues 4 and 1e-13 give a limit of 4e-12, so their inverses become 0.25 and 0. Without
  // the limit, the second direction would dominate every distance.
  const Eigen::VectorXd inverses = (values > least).select(values.inverse(), 0);
  return solver.eigenvectors() * inverses.asDiagonal() * solver.eigenvectors().transpose();
}

static std::shared_ptr<const Background> MakeBackground(ClassifierKind kind, std::vector<std::int32_t> bands,
                                                        const TargetArrays& arrays) {
  const auto count = static_cast<Eigen::Index>(bands.size()), allBands = static_cast<Eigen::Index>(arrays.mean.size());
  // Picks the rows and columns of the used bands, so the covariance must have as many rows and
  // columns as `mean` has values.
  const Matrix covariance = Eigen::Map<const Matrix>(arrays.covariance.data(), allBands, allBands)(bands, bands);
  Background background;
  for (const std::int32_t band : bands) background.mean.push_back(arrays.mean[static_cast<std::size_t>(band)]);
  background.covariance.assign(covariance.data(), covariance.data() + covariance.size());
  if (kind == ClassifierKind::ACE) {
    background.inverseCovariance.resize(background.covariance.size());
    Eigen::Map<Matrix>(background.inverseCovariance.data(), count, count) = SymmetricPseudoInverse(covariance);
  }
  // Moved last, because the steps above still index with `bands`.
  background.bands = std::move(bands);
  return std::make_shared<const Background>(std::move(background));
}

// Computes `target.deviationOfSum`, the variation of the weighted sum in the background. For ACE, normalizes the
// weights instead. Returns false if the class cannot be detected.
static bool PrepareDetection(ClassifierKind kind, double leastVariance, TargetClassStatistics& target) {
  const Background& background = *target.background;
  const auto count = static_cast<Eigen::Index>(target.weights.size());
  const Eigen::Map<Eigen::VectorXd> weights(target.weights.data(), count);
  const Eigen::Map<const Eigen::VectorXd> mean(background.mean.data(), count);
  double variance = weights.dot(Eigen::Map<const Matrix>(background.covariance.data(), count, count) * weights);
  if (kind == ClassifierKind::ACE) {
    // A false result makes PrepareTargets keep the empty entry of this class, so the division
    // below never meets a variance near 0.
    if (!std::isfinite(variance) || variance <= leastVariance) return false;
    constexpr double closeToOne = 1e-6;
    // With a variance of 4, the weights are halved and the variance becomes 1, which SimilarityTo
    // relies on. Weights that are already normalized stay exactly as they are.
    if (std::fabs(variance - 1) > closeToOne)
      for (double& weight : target.weights) weight /= std::sqrt(variance);
    return true;
  }
  // CEM uses mean squares instead of variances.
  if (kind == ClassifierKind::CEM) variance += std::pow(weights.dot(mean), 2);
  // With a variance of 9 and a weighted mean of 4, MF gets 3 and CEM gets the root of 9 + 16,
  // which is 5. A deviation of 0 tells SimilarityTo not to divide by it.
  target.deviationOfSum = variance > 0 && std::isfinite(variance) ? std::sqrt(variance) : 0;
  return true;
}

std::vector<TargetClassStatistics> PrepareTargets(ClassifierKind kind, std::size_t classes,
                                                  const TargetArrays& arrays) {
  const std::size_t bandCount = arrays.mean.size();
  double largest = 0;
  for (const double value : arrays.covariance) largest = std::max(largest, std::fabs(value));
  // Taken from the covariance of all bands, so that the same limit holds for each class, whichever
  // bands it uses.
  const double leastVariance = std::max(leastFraction * largest, leastFraction);

  // Classes that are skipped below keep their default entry with a null background, so positions
  // still match the classes.
  std::vector<TargetClassStatistics> targets(classes);
  std::shared_ptr<const Background> background;
  for (std::size_t index = 0; index < classes; ++index) {
    TargetClassStatistics target;
    std::vector<std::int32_t> bands;
    for (std::size_t band = 0; band < bandCount; ++band) {
      if (arrays.isValid[index * bandCount + band] <= 0) continue;
      const double weight = arrays.weights[index * bandCount + band];
      bands.push_back(static_cast<std::int32_t>(band));
      // A weight that is not finite becomes 0 instead of dropping the band, which keeps weights
      // and bands parallel.
      target.weights.push_back(std::isfinite(weight) ? weight : 0);
    }
    if (bands.empty()) continue;
    // Compares only with the last background made, so classes share it if no class with other
    // bands comes between them. Measure recognizes shared backgrounds by their address.
    if (!background || background->bands != bands) background = MakeBackground(kind, std::move(bands), arrays);
    target.background = background;
    if (PrepareDetection(kind, leastVariance, target)) targets[index] = std::move(target);
  }
  return targets;
}

namespace {

// Measures samples in groups, with `differences` holding samplesAtOnce values for each band in
// turn. Differences and distances depend only on the background, so successive targets that share
// one reuse them, and only the weighted sum is computed for each target.
class TargetDetection final : public SpectralMeasure {
 public:
  TargetDetection(ClassifierKind kind, std::vector<TargetClassStatistics> targets)
      : m_kind(kind), m_targets(std::move(targets)) {}

  void Measure(const Samples& samples, ResultHandler use) const override {
    std::vector<double> differences(static_cast<std::size_t>(samples.features * samplesAtOnce));
    samples.ForeachPart(samplesAtOnce, [&](const Samples& part, std::int64_t first) {
      const Background* background = nullptr;  // the background for which `differences` were computed
      double values[samplesAtOnce], distances[samplesAtOnce];
      for (std::size_t index = 0; index < m_targets.size(); ++index) {
        const TargetClassStatistics& target = m_targets[index];
        // Targets without a background report these zeros.
        std::fill_n(values, part.count, 0.0);
        if (target.background) {
          if (background != target.background.get()) {
            background = target.background.get();
            ComputeDifferences(part, *background, differences.data());
            if (m_kind == ClassifierKind::ACE) Distances(*background, differences.data(), part.count, distances);
          }
          // Writes samplesAtOnce sums even for a shorter last part. The surplus ones come from
          // leftover differences and are not passed on.
          SumWeighted(target.weights, differences.data(), values);
          for (std::int64_t i = 0; i < part.count; ++i) values[i] = SimilarityTo(target, values[i], distances[i]);
        }
        // The handler must use the values before it returns, because the next target overwrites
        // them.
        use(index, first, {values, static_cast<std::size_t>(part.count)});
      }
    });
  }

 private:
  // NaN and infinity count as 0.
  ALSO_FOR_AVX2 static void ComputeDifferences(const Samples& samples, const Background& background, double* out) {
    for (std::size_t band = 0; band < background.bands.size(); ++band, out += samplesAtOnce) {
      const double *const values = samples.Feature(background.bands[band]), mean = background.mean[band];
      constexpr double largest = std::numeric_limits<double>::max();
      // The comparison is false for NaN and infinity. Such a value becomes 0 before the mean is
      // subtracted, so with a mean of 5 the difference is -5.
      for (std::int64_t i = 0; i < samples.count; ++i)
        out[i] = (std::fabs(values[i]) <= largest ? values[i] : 0) - mean;
    }
  }

  // Sums a whole group of samples at once, so that the sums stay in registers.
  ALSO_FOR_AVX2 static void SumWeighted(std::span<const double> weights, const double* values, double* out) {
    double sums[samplesAtOnce] = {};
    for (const double weight : weights) {
      for (std::int64_t i = 0; i < samplesAtOnce; ++i) sums[i] += weight * values[i];
      values += samplesAtOnce;
    }
    std::copy_n(sums, samplesAtOnce, out);
  }

  // Computes the squared Mahalanobis distances from the background, with half of the symmetric matrix.
  static void Distances(const Background& background, const double* differences, std::int64_t count, double* out) {
    const std::size_t bands = background.bands.size();
    const double* row = background.inverseCovariance.data();
    std::fill_n(out, count, 0.0);
    // Each pair of different bands counts twice, the diagonal once. For the rows (2, 1) and (1, 3)
    // and the differences 1 and 2, band 0 adds 1 * 2 = 2 and band 1 adds 2 * (2 * 1 + 3 * 2) = 16,
    // in total 18.
    for (std::size_t band = 0; band < bands; ++band, row += bands) {
      double products[samplesAtOnce];
      // Takes only the part of the row before the diagonal, which is empty for band 0 and gives
      // products of 0.
      SumWeighted({row, band}, differences, products);
      const double* const values = differences + static_cast<std::int64_t>(band) * samplesAtOnce;
      for (std::int64_t i = 0; i < count; ++i) out[i] += values[i] * (2 * products[i] + row[band] * values[i]);
    }
  }

  double SimilarityTo(const TargetClassStatistics& target, double sum, double distance) const {
    if (m_kind == ClassifierKind::ACE) {
      constexpr double leastDistance = 1e-12;
      // A sum of 3 and a distance of 12 give 0.75. The square makes opposite deviations from the
      // mean equally similar. Dividing by 0 is harmless, because the result is then discarded
      // below; rounding above 1 is cut off.
      const double coherence = sum * sum / distance;
      return distance > leastDistance && coherence >= 0 ? std::min(coherence, 1.0) : 0;
    }
    // If the sum does not vary, CEM detects nothing and MF returns 0.5.
    if (!(target.deviationOfSum > 0)) return m_kind == ClassifierKind::MF ? 0.5 : 0;
    // Maps the sum to a range from 0 to 1: a sum of 0 gives 0.5, and a sum of one deviation about
    // 0.73.
    return 1 / (1 + std::exp(-sum / target.deviationOfSum));
  }

  const ClassifierKind m_kind;
  const std::vector<TargetClassStatistics> m_targets;
};

}  // namespace

// The kind must be the one given to PrepareTargets, because only ACE gets an inverse covariance
// and only CEM and MF get a deviation.
std::unique_ptr<SpectralMeasure> MakeTargetDetection(ClassifierKind kind, std::vector<TargetClassStatistics> targets) {
  return std::make_unique<TargetDetection>(kind, std::move(targets));
}

}  // namespace tovi
