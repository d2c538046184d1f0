// Interfaces of the classify function. Each kind of classifier is a class in its own file, created by a function that
// is declared here and called by MakeClassifier.
#pragma once

#include "platform/toolkit/binding/Binding.h"
#include "platform/toolkit/kernels/ClassifierDefinition.h"

namespace tovi {

// Values that are classified together: pixels with their bands, or segments with their attributes.
struct Samples {
  const double* values;
  std::int64_t stride;  // distance from the values of one feature to those of the next
  std::int64_t count;
  std::int32_t features;

  const double* Feature(std::int32_t feature) const { return values + feature * stride; }
  // Calls body(part, position of its first sample) for parts of at most `length` samples.
  template <class Body>
  void ForeachPart(std::int64_t length, const Body& body) const {
    for (std::int64_t first = 0; first < count; first += length)
      body(Samples{values + first, stride, std::min(length, count - first), features}, first);
  }
};

// Thread-safe: several threads classify at once.
class Classifier {
 public:
  static constexpr double noClass = std::numeric_limits<double>::quiet_NaN();  // gives NoData

  virtual ~Classifier() = default;
  // Builds data that all reads share. Every read calls this before it classifies.
  virtual HRESULT PrepareOnce() const { return S_OK; }
  // Writes the class of each sample, as its position in the definition's list. Reads fail if the list has no such
  // position.
  virtual void Classify(const Samples& samples, double* classes) const = 0;
};

// Creates the classifier of a definition, which must outlive it. A failure is chained.
HRESULT MakeClassifier(const Binding& binding, const ClassifierDefinition& definition,
                       std::unique_ptr<Classifier>& out);

std::unique_ptr<Classifier> MakeMaximumLikelihood(const ClassifierDefinition& definition);
std::unique_ptr<Classifier> MakeTreeClassifier(const ClassifierDefinition& definition);
// These chain their failures.
HRESULT MakeSupportVector(const Binding& binding, const ClassifierDefinition& definition,
                          std::unique_ptr<Classifier>& out);
HRESULT MakeNearestNeighbours(const Binding& binding, const ClassifierDefinition& definition,
                              std::unique_ptr<Classifier>& out);
HRESULT MakeSpectralClassifier(const Binding& binding, const ClassifierDefinition& definition,
                               std::unique_ptr<Classifier>& out);

// Models must return the position of a class in the definition, and not its value. Returns an error message if a label
// is not a position; empty if all are.
template <class Labels>
String RefusalOfLabels(const ClassifierDefinition& definition, const Labels& labels) {
  const auto classCount = static_cast<double>(definition.classes.size());
  for (const auto label : labels)
    if (!(label >= 0 && label < classCount))
      return FormatString(
          u"The model returns %s. Train it with the index of each class in the list Classes, from 0 to %d, instead of "
          u"its value.",
          To<String>(Variant(static_cast<double>(label))), static_cast<std::int32_t>(classCount) - 1);
  return {};
}

// Samples in the model's bytes, with which classifiers compare pixels. A failure is chained.
struct ReferenceSamples {
  std::vector<std::vector<double>> spectra;
  std::vector<std::int32_t> classes;  // positions in the definition
};
HRESULT ReadReferenceSamples(const Binding& binding, const ClassifierDefinition& definition, ReferenceSamples& out);

class Classification {  // of blocks: by pixels, by segments, by a neural network, or as scores
 public:
  virtual ~Classification() = default;
  // Classifies a block. The caller has set all of its pixels to NoData.
  virtual HRESULT Read(const Request& request, PixelBlock& out) const = 0;
  // The size of the blocks that must be read, or 0 if any size is possible.
  virtual NumberPair TileSize() const { return {}; }
};

// The rasters that a function classifies.
struct ClassifiedRasters {
  Input first;   // the segmented raster, if one of the two is segmented
  Input second;  // without a raster if there is only one

  std::int32_t BandCount() const { return first.BandCount() + second.BandCount(); }
};

// Classifies the bands of both rasters together, pixel by pixel.
std::unique_ptr<Classification> ClassifyPixels(const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                                               std::unique_ptr<Classifier> classifier);
// Classifies the segments of the first raster by their attributes, some of which are computed from the second one. Call
// this after the output is described.
HRESULT ClassifySegments(const Binding& binding, const ClassifiedRasters& rasters,
                         const ClassifierDefinition& definition, std::unique_ptr<Classifier> classifier,
                         std::unique_ptr<Classification>& out);
// Classifies pixels by the neural network that the definition contains.
HRESULT ClassifyTiles(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                      std::unique_ptr<Classification>& out);

// Scores how similar each pixel is to each class, from 0 to 1. Only for spectral classifiers. A failure is chained.
HRESULT ScorePixels(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                    std::unique_ptr<Classification>& out);
// Returns the classes with a score, each of which gets a band: all except the class for unclassified pixels.
std::vector<std::int32_t> ScoredClasses(const ClassifierDefinition& definition);

}  // namespace tovi
