// Spectral classifiers: a pixel belongs to the class with the most similar spectrum or the highest detector output.
// They can also score the similarity to each class.
#include "functions/classification/ClassifyFunctionArguments.h"
#include "functions/classification/SpectralMeasure.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/kernels/Wavelengths.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

using Args = ClassifyFunctionArguments;

// Returns the class for pixels that are similar to no other class, or -1 if there is none.
std::int32_t FindUnclassified(const ClassifierDefinition& definition) {
  // The three names count alike, in upper or lower case, and the first match in the list wins: for
  // Water, other, Undefined the result is 1.
  const auto isUnclassified = [](const ClassDefinition& entry) {
    return EqualNoCase(entry.name, u"Undefined") || EqualNoCase(entry.name, u"Other") ||
           EqualNoCase(entry.name, u"Missed");
  };
  const auto found = std::ranges::find_if(definition.classes, isUnclassified);
  return found == definition.classes.end() ? -1 : static_cast<std::int32_t>(found - definition.classes.begin());
}

// Spectra or detectors of the classes.
struct References {
  std::vector<std::int32_t> classes;         // of each reference
  std::unique_ptr<SpectralMeasure> measure;  // null if arguments of a detector are missing
};

// Reads the statistics that detectors need for each class. Leaves `out` empty if an argument is missing.
HRESULT ReadTargets(const Binding& binding, const ClassifierDefinition& definition,
                    std::vector<TargetClassStatistics>& out) {
  const auto bands = static_cast<std::size_t>(definition.bandCount);
  // For 3 classes and 4 bands, the weights and the flags need 12 numbers each, the covariance 16
  // and the mean 4.
  const std::size_t bandsOfAllClasses = definition.classes.size() * bands;
  TargetArrays arrays;
  // Gives S_FALSE for an argument that is absent, S_OK for one of the right length and an error
  // for any other length. S_FALSE is a success code, so it passes through RETURN_IF_FAILED in the
  // caller.
  const auto read = [&](const auto& argument, std::size_t count, auto& numbers) {
    if (!argument.IsGiven(binding)) return S_FALSE;
    numbers = argument(binding);
    return numbers.size() == count ? S_OK : binding.Refuse(argument, E_INVALIDARG);
  };
  // The first absent argument ends the reading, so the lengths of those after it are not checked.
  if (const HRESULT result = read(Args::BandWeights, bandsOfAllClasses, arrays.weights); result != S_OK) return result;
  if (const HRESULT result = read(Args::BandIsValid, bandsOfAllClasses, arrays.isValid); result != S_OK) return result;
  if (const HRESULT result = read(Args::BackgroundCovariance, bands * bands, arrays.covariance); result != S_OK)
    return result;
  if (const HRESULT result = read(Args::BackgroundMean, bands, arrays.mean); result != S_OK) return result;
  out = PrepareTargets(definition.kind, definition.classes.size(), arrays);
  return S_OK;
}

HRESULT ReadReferences(const Binding& binding, const ClassifierDefinition& definition, References& out) {
  const std::size_t thresholds = definition.thresholds.size();
  // A threshold can leave a pixel without a similar class, and that pixel then needs a class to go
  // to.
  if (thresholds > 0 && FindUnclassified(definition) < 0)
    return binding.Refuse(Args::Holder(binding), E_INVALIDARG, u"Thresholds need a class named Other.");
  // With 5 classes, one of them Other, the definition can have no threshold, 1 for all classes, or
  // 4.
  if (thresholds > 1 && thresholds != definition.classes.size() - 1)
    return binding.Refuse(Args::Holder(binding), E_INVALIDARG, u"Each class except Other needs a threshold.");

  ReferenceSamples samples;
  RETURN_IF_FAILED(ReadReferenceSamples(binding, definition, samples));
  out.classes = std::move(samples.classes);
  if (!IsDetector(definition.kind)) {
    // Each reference sample carries its class beside its bands, so 4 bands need a depth of 5.
    if (definition.samples.depth - 1 != definition.bandCount)
      return binding.Refuse(Args::Holder(binding), E_DEFINITION,
                            u"BlockDepth must be the number of bands plus 1, for the class.");
    for (std::vector<double>& spectrum : samples.spectra) LeaveOutBadBands(definition.countsInSpectra, spectrum);
    out.measure = MakeSpectralComparison(definition.kind, samples.spectra);
    return S_OK;
  }
  std::vector<TargetClassStatistics> classTargets, referenceTargets;
  RETURN_IF_FAILED(ReadTargets(binding, definition, classTargets));
  // If an argument is absent, classTargets is still empty here although ReadTargets did not fail.
  // Returning S_OK with a null measure lets the function be bound; the error comes from
  // PrepareOnce or from SpectralScores::Read.
  if (classTargets.size() < out.classes.size()) return S_OK;  // reads report what is missing
  // The targets are put in the order of the references, so that the position which the measure
  // reports also finds the class in out.classes. A class with two references has its statistics
  // copied twice.
  for (const std::int32_t index : out.classes)
    referenceTargets.push_back(classTargets[static_cast<std::size_t>(index)]);
  out.measure = MakeTargetDetection(definition.kind, std::move(referenceTargets));
  return S_OK;
}

HRESULT RefuseMissingStatistics() {
  return ChainError(E_FAIL, {}, Args::BandWeights.name,
                    u"Detectors need BandWeights, BandIsValid, BackgroundCovariance and BackgroundMean of each class.");
}

// Gives each pixel the class of its nearest reference, provided that the distance is within the
// limit of that class. The constructor takes from the definition what it needs and keeps no
// reference to it.
class SpectralClassifier final : public Classifier {
 public:
  SpectralClassifier(const ClassifierDefinition& definition, References references)
      : m_isDetector(IsDetector(definition.kind)), m_references(std::move(references)) {
    // Without such a class the member keeps noClass, its default, so pixels near no reference get
    // no class.
    if (const std::int32_t unclassified = FindUnclassified(definition); unclassified >= 0)
      m_unclassifiedClass = unclassified;
    // One limit for each reference, not for each class, so that Classify can look it up by the
    // position of the reference.
    for (const std::int32_t index : m_references.classes)
      m_largestDistances.push_back(LargestDistance(definition, index));
  }

  // Has to succeed before Classify is called, because Classify uses the measure without testing it
  // for null.
  HRESULT PrepareOnce() const override { return m_references.measure ? S_OK : RefuseMissingStatistics(); }

  void Classify(const Samples& samples, double* classes) const override {
    // Both arrays start as if no reference had matched. A pixel that every reference rejects
    // therefore keeps the unclassified class.
    std::vector<double> nearest(static_cast<std::size_t>(samples.count), std::numeric_limits<double>::infinity());
    std::fill_n(classes, samples.count, m_unclassifiedClass);
    m_references.measure->Measure(
        samples, [&](std::size_t reference, std::int64_t first, std::span<const double> values) {
          // The measure hands over results in parts: values[i] belongs to sample first + i. The
          // best distances are kept outside the handler because each reference brings its own call
          // for the same samples.
          const double index = m_references.classes[reference], farthest = m_largestDistances[reference];
          double *const best = nearest.data() + first, *const bestClasses = classes + first;
          for (std::size_t i = 0; i < values.size(); ++i) {
            // A detector answers with more for a better match, so its output is turned round to
            // become a distance. The threshold applies to that distance: 0.3 accepts outputs from
            // about 0.7 upwards.
            const double distance = m_isDetector ? 1 - values[i] : values[i];
            // The strict comparison with the best lets the reference reported first win a tie. A
            // NaN distance fails both comparisons and changes nothing.
            const bool isNearest = distance <= farthest && distance < best[i];
            best[i] = isNearest ? distance : best[i];
            bestClasses[i] = isNearest ? index : bestClasses[i];
          }
        });
  }

 private:
  // Returns the largest distance between a pixel and a reference of its class; -1 if no pixel belongs to the class.
  static double LargestDistance(const ClassifierDefinition& definition, std::int32_t index) {
    const std::vector<double>& thresholds = definition.thresholds;
    // Accepts any finite distance; infinity and NaN are still rejected.
    if (thresholds.empty()) return std::numeric_limits<double>::max();
    if (thresholds.size() == 1) return thresholds[0];
    return index < std::ssize(thresholds) ? thresholds[static_cast<std::size_t>(index)] : -1;
  }

  const bool m_isDetector;
  const References m_references;
  double m_unclassifiedClass = noClass;    // for pixels that are near no reference
  std::vector<double> m_largestDistances;  // of pixels from each reference
};

// Writes one band of scores for each class from ScoredClasses, each holding the highest similarity
// to any reference of that class. It reads the rasters itself, whereas SpectralClassifier is
// handed samples.
class SpectralScores final : public Classification {
 public:
  SpectralScores(const ClassifiedRasters& rasters, const ClassifierDefinition& definition, References references)
      : m_inputs{rasters.first}, m_kind(definition.kind), m_references(std::move(references)) {
    // The bands of the second raster, if there is one, follow those of the first in each sample,
    // so the references must have their values in this order too.
    if (rasters.second.raster) m_inputs.push_back(rasters.second);
    const std::vector<std::int32_t> scored = ScoredClasses(definition);
    m_bandCount = static_cast<std::int32_t>(scored.size());
    // For the classes Water, Other, Forest the scored indices are 0 and 2. References of Forest
    // therefore go to band 1, and those of Other get -1.
    for (const std::int32_t index : m_references.classes) {
      const auto band = std::ranges::find(scored, index);
      m_bandOfReference.push_back(band == scored.end() ? -1 : static_cast<std::int32_t>(band - scored.begin()));
    }
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    // Tested at each read, because a null measure does not stop ScorePixels from succeeding.
    if (!m_references.measure) return RefuseMissingStatistics();
    return MapRunsAcrossBands(m_inputs, request, out, m_bandCount, Store::TruncateWrap, [&](const Run<double>& run) {
      // The handler only ever raises a score, so it needs a start value. A class without
      // references stays at 0, and negative detector outputs also end as 0.
      for (std::int32_t band = 0; band < run.outputs; ++band) std::fill_n(run.Out(band), run.count, 0.0);
      m_references.measure->Measure({run.In(0), run.stride, run.count, run.inputs},
                                    [&](std::size_t reference, std::int64_t first, std::span<const double> values) {
                                      // A reference of the unclassified class is measured with the
                                      // others, but has no band to write to.
                                      if (m_bandOfReference[reference] < 0) return;
                                      double* const scores = run.Out(m_bandOfReference[reference]) + first;
                                      for (std::size_t i = 0; i < values.size(); ++i) {
                                        const double score = SimilarityOf(values[i]);
                                        // Keeps the best of several references of one class; a NaN
                                        // score compares as false and is passed over.
                                        scores[i] = score > scores[i] ? score : scores[i];
                                      }
                                    });
    });
  }

 private:
  double SimilarityOf(double value) const {
    if (IsDetector(m_kind)) return value;
    // An angle of 0 gives 1 and a right angle 0.5. A pixel or reference without a direction
    // arrives as noAngle and scores 0.
    if (m_kind == ClassifierKind::SAM) return value < noAngle ? (std::cos(value) + 1) / 2 : 0;
    // Maps distances from 0 upwards to scores from 1 down towards 0: a distance of 3 gives 0.25.
    return 1 / (1 + value);
  }

  std::vector<Input> m_inputs;
  const ClassifierKind m_kind;
  const References m_references;
  std::int32_t m_bandCount;
  std::vector<std::int32_t> m_bandOfReference;  // -1 if its class has none
};

}  // namespace

HRESULT MakeSpectralClassifier(const Binding& binding, const ClassifierDefinition& definition,
                               std::unique_ptr<Classifier>& out) {
  References references;
  RETURN_IF_FAILED(ReadReferences(binding, definition, references));
  out = std::make_unique<SpectralClassifier>(definition, std::move(references));
  return S_OK;
}

// For CEM, a number of references that differs from the number of classes drops the measure.
// Binding still succeeds, and each read then fails with the message about missing statistics.
HRESULT ScorePixels(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                    std::unique_ptr<Classification>& out) {
  References references;
  RETURN_IF_FAILED(ReadReferences(binding, definition, references));
  // CEM scores need a reference of every class.
  if (definition.kind == ClassifierKind::CEM && references.classes.size() != definition.classes.size())
    references.measure.reset();
  out = std::make_unique<SpectralScores>(rasters, definition, std::move(references));
  return S_OK;
}

// The order of the result is the order of the score bands, and its length is their number. If no
// class is unclassified, the -1 from FindUnclassified matches no index and all classes are scored.
std::vector<std::int32_t> ScoredClasses(const ClassifierDefinition& definition) {
  std::vector<std::int32_t> indices;
  const std::int32_t unclassified = FindUnclassified(definition);
  for (std::int32_t index = 0; index < std::ssize(definition.classes); ++index)
    if (index != unclassified) indices.push_back(index);
  return indices;
}

}  // namespace tovi
