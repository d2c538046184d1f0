// How the spectral kinds of classifiers compare pixels with the classes: by a reference spectrum for each class, or by
// a detector that was made for it.
#pragma once

#include "functions/classification/Classifier.h"

namespace tovi {

class SpectralMeasure {
 public:
  // Measures as many samples at once as stay in the nearest cache, and one reference after the other: the values belong
  // to the samples from `first` on.
  using Take = FunctionRef<void(std::size_t reference, std::int64_t first, std::span<const double> values)>;
  static constexpr std::int64_t samplesAtOnce = 64;

  virtual ~SpectralMeasure() = default;
  virtual void Measure(const Samples& samples, Take take) const = 0;
};

// SAM: the angle to the reference in radians; 6 for a spectrum without direction, because none of its values is above
// 0. SID, SIDSAM, NS3: a distance that is 0 for the reference itself, or NaN where nothing can be compared.
std::unique_ptr<SpectralMeasure> MakeSpectralComparison(ClassifierKind kind,
                                                        std::span<const std::vector<double>> references);
inline constexpr double noAngle = 6;

// What a detector knows of the spectrum that it looks for.
struct TargetClassStatistics {
  // Of the whole image, in the bands that count for the class. Classes with the same bands share it.
  struct Background {
    std::vector<std::int32_t> bands;                          // ascending
    std::vector<double> mean, covariance, inverseCovariance;  // matrices whole, row by row; the inverse for ACE only
  };
  std::shared_ptr<const Background> background;  // null: the class cannot be found
  std::vector<double> weights;                   // of these bands
  double scale = 0;                              // of the weighted sum, for CEM and MF
};

// The weights and the background of all classes, as arguments hold them: for each class its bands.
struct TargetArrays {
  std::vector<double> weights;
  std::vector<std::int32_t> isValid;  // above 0: the band counts
  std::vector<double> covariance, mean;
};
std::vector<TargetClassStatistics> PrepareTargets(ClassifierKind kind, std::size_t classes, const TargetArrays& arrays);

// CEM, ACE, MF: how sure it is that a sample holds the target, from 0 to 1. The reference i is the class i.
std::unique_ptr<SpectralMeasure> MakeTargetDetection(ClassifierKind kind, std::vector<TargetClassStatistics> targets);

}  // namespace tovi
