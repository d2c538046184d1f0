// Gaussian maximum likelihood with equal prior probabilities of all classes.
#include "functions/classification/Classifier.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

constexpr std::int64_t samplesAtOnce = 128;  // so many that their differences from the mean fit into the nearest cache

class MaximumLikelihood final : public Classifier {
 public:
  explicit MaximumLikelihood(const ClassifierDefinition& definition) : m_definition(definition) {}

  void Classify(const Samples& samples, double* classes) const override {
    std::vector<double> differences(static_cast<std::size_t>(samples.features * samplesAtOnce));
    samples.ForeachPart(samplesAtOnce, [&](const Samples& part, std::int64_t first) {
      ClassifyPart(part, differences.data(), classes + first);
    });
  }

 private:
  void ClassifyPart(const Samples& samples, double* differences, double* classes) const {
    double scores[samplesAtOnce], best[samplesAtOnce];
    std::fill_n(classes, samples.count, 0.0);
    for (std::size_t index = 0; index < m_definition.classes.size(); ++index) {
      double* const output = index == 0 ? best : scores;  // at first, class 0 is the best one
      Score(m_definition.classes[index], samples, differences, output);
      for (std::int64_t i = 0; index > 0 && i < samples.count; ++i) {
        const bool isBetter = scores[i] > best[i];
        best[i] = isBetter ? scores[i] : best[i];
        classes[i] = isBetter ? static_cast<double>(index) : classes[i];
      }
    }
  }

  ALSO_FOR_AVX2 static void Score(const ClassDefinition& definition, const Samples& samples, double* differences,
                                  double* scores) {
    const std::int32_t features = samples.features;
    for (std::int32_t feature = 0; feature < features; ++feature) {
      const double mean = definition.means[static_cast<std::size_t>(feature)];
      const double* const values = samples.Feature(feature);
      double* const output = differences + feature * samplesAtOnce;
      for (std::int64_t i = 0; i < samples.count; ++i) output[i] = values[i] - mean;
    }
    double distances[samplesAtOnce], products[samplesAtOnce];  // distances are squared
    std::fill_n(distances, samples.count, 0.0);
    const double* weight = definition.inverseCovariance.data();
    for (std::int32_t row = 0; row < features; ++row) {
      std::fill_n(products, samples.count, 0.0);
      for (std::int32_t column = 0; column < features; ++column, ++weight) {
        const double* const difference = differences + column * samplesAtOnce;
        for (std::int64_t i = 0; i < samples.count; ++i) products[i] += *weight * difference[i];
      }
      const double* const difference = differences + row * samplesAtOnce;
      for (std::int64_t i = 0; i < samples.count; ++i) distances[i] += difference[i] * products[i];
    }
    for (std::int64_t i = 0; i < samples.count; ++i) scores[i] = -definition.lnDet - distances[i];
  }

  const ClassifierDefinition& m_definition;
};

}  // namespace

std::unique_ptr<Classifier> MakeMaximumLikelihood(const ClassifierDefinition& definition) {
  return std::make_unique<MaximumLikelihood>(definition);
}

}  // namespace tovi
