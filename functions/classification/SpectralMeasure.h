// Compares pixels with classes for the spectral classifiers: by a reference spectrum or a detector of each class.
#pragma once

#include "functions/classification/Classifier.h"

namespace tovi {

class SpectralMeasure {
 public:
  // Compares the samples in parts with each reference. `use` gets the results for the samples from `first` on.
  using ResultHandler = FunctionRef<void(std::size_t reference, std::int64_t first, std::span<const double> values)>;
  static constexpr std::int64_t samplesAtOnce = 64;

  virtual ~SpectralMeasure() = default;
  virtual void Measure(const Samples& samples, ResultHandler use) const = 0;
};

// SAM returns the angle to the reference in radians, or 6 if a spectrum has no value above 0. SID, SIDSAM and NS3
// return a distance, which is 0 for the reference itself, and NaN if the spectra cannot be compared.
std::unique_ptr<SpectralMeasure> MakeSpectralComparison(ClassifierKind kind,
                                                        std::span<const std::vector<double>> references);
inline constexpr double noAngle = 6;

// Statistics with which a detector finds the spectrum of a class.
struct TargetClassStatistics {
  // Statistics of the whole image, in the bands that the class uses. Classes with the same bands share one object.
  struct Background {
    std::vector<std::int32_t> bands;                          // ascending
    std::vector<double> mean, covariance, inverseCovariance;  // whole matrices, row by row; the inverse is only for ACE
  };
  std::shared_ptr<const Background> background;  // null if the class cannot be detected
  std::vector<double> weights;                   // of the background's bands
  double deviationOfSum = 0;                     // how much the weighted sum varies in the background, for CEM and MF
};

// The arguments for detectors. `weights` and `isValid` have a number for each band of each class.
struct TargetArrays {
  std::vector<double> weights;
  std::vector<std::int32_t> isValid;  // above 0 if the band is used
  std::vector<double> covariance, mean;
};
std::vector<TargetClassStatistics> PrepareTargets(ClassifierKind kind, std::size_t classes, const TargetArrays& arrays);

// CEM, ACE and MF return how certainly a sample contains the target, from 0 to 1. Reference i is targets[i].
std::unique_ptr<SpectralMeasure> MakeTargetDetection(ClassifierKind kind, std::vector<TargetClassStatistics> targets);

}  // namespace tovi
