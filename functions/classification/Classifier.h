// How the classify function finds classes. Each kind of classifier is a class in a file of its own, made by a function
// that is declared here and called by MakeClassifier.
#pragma once

#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/kernels/ClassifierDefinition.h"

namespace tovi {

// What is classified at once: pixels with the values of their bands, or segments with their attributes.
struct Samples {
  const double* values;
  std::int64_t stride;  // from the values of one feature to those of the next
  std::int64_t count;
  std::int32_t features;

  const double* Feature(std::int32_t feature) const { return values + feature * stride; }
  // body(so many samples or fewer, the place of the first), for kernels that work in the nearest cache.
  template <class Body>
  void ForeachPart(std::int64_t length, const Body& body) const {
    for (std::int64_t first = 0; first < count; first += length)
      body(Samples{values + first, stride, std::min(length, count - first), features}, first);
  }
};

// Many threads use one classifier at once.
class Classifier {
 public:
  static constexpr double undecided = std::numeric_limits<double>::quiet_NaN();

  virtual ~Classifier() = default;
  // Builds what the first read needs and later ones share. Every read asks before it classifies.
  virtual HRESULT Prepare() const { return S_OK; }
  // The place of each sample's class in the definition. A sample of no class makes the read fail, and one that is
  // undecided stays invalid.
  virtual void Classify(const Samples& samples, double* classes) const = 0;
};

// The classifier of a definition, which must outlive it. A failure is chained.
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

// Models answer with the places of classes. Those that learnt the classes' own values, which often begin with 1, would
// give each pixel the next class. Says so when one of the labels is no place; else it is empty.
template <class Labels>
String RefusalOfLabels(const ClassifierDefinition& definition, const Labels& labels) {
  const auto places = static_cast<double>(definition.classes.size());
  for (const auto label : labels)
    if (!(label >= 0 && label < places))
      return FormatString(
          u"The model answers %s. Train it with the places of its classes in the list Classes, from 0 to %d, in place "
          u"of their values.",
          To<String>(Variant(static_cast<double>(label))), static_cast<std::int32_t>(places) - 1);
  return {};
}

// What classifiers compare with, from the model's bytes. A failure is chained.
struct ReferenceSamples {
  std::vector<std::vector<double>> spectra;
  std::vector<std::int32_t> classes;  // places in the definition
};
HRESULT ReadReferenceSamples(const Binding& binding, const ClassifierDefinition& definition, ReferenceSamples& out);

// What a bound function does with a block, whose pixels hold the output's NoData when Read begins.
class Classification {
 public:
  virtual ~Classification() = default;
  virtual HRESULT Read(const Request& request, PixelBlock& out) const = 0;
  // The blocks in which it must be read; 0 when any will do.
  virtual PointPair TileSize() const { return {}; }
};

// The rasters that a function classifies.
struct ClassifiedRasters {
  Input first;   // the segmented one, if one of the two is
  Input second;  // without a raster when there is none

  std::int32_t BandCount() const { return first.BandCount() + second.BandCount(); }
};

// Classifies the bands of both rasters together, pixel by pixel.
std::unique_ptr<Classification> ClassifyPixels(const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                                               std::unique_ptr<Classifier> classifier);
// Classifies the segments of the first raster by their attributes, some of which describe the second. Called after the
// output is described.
HRESULT ClassifySegments(const Binding& binding, const ClassifiedRasters& rasters,
                         const ClassifierDefinition& definition, std::unique_ptr<Classifier> classifier,
                         std::unique_ptr<Classification>& out);
// Classifies pixels by a network, which the definition must keep.
HRESULT ClassifyTiles(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                      std::unique_ptr<Classification>& out);

// Tells how like each class a pixel is, from 0 to 1: for the spectral kinds. A failure is chained.
HRESULT ScorePixels(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                    std::unique_ptr<Classification>& out);
// The classes that have a score, each in a band of its own: all but the one for pixels that are like none of them.
std::vector<std::int32_t> ScoredClasses(const ClassifierDefinition& definition);

}  // namespace tovi
