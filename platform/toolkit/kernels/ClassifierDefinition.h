// The document that describes a trained classifier: its type, its classes, and the trained parameters.
#pragma once

#include <array>

#include "platform/toolkit/kernels/ModelBytes.h"
#include "platform/toolkit/kernels/SegmentAttributes.h"
#include "platform/toolkit/kernels/SupportVectors.h"

namespace tovi {

enum class ClassifierKind : std::int32_t {
  MaximumLikelihood,
  SupportVector,
  IsoCluster,
  RandomTrees,
  CNTK,  // a neural network
  None,
  kNN,  // k nearest neighbours
  // Classifiers that compare the spectrum of a pixel with one of each class.
  SAM,     // spectral angle mapper
  SID,     // spectral information divergence
  SIDSAM,  // both combined
  NS3,     // normalized spectral similarity score
  // Detectors, which find the spectrum of a class in its background.
  CEM,  // constrained energy minimization
  ACE,  // adaptive coherence estimator
  MF,   // matched filter
};
constexpr bool IsSpectral(ClassifierKind kind) { return kind >= ClassifierKind::SAM; }
constexpr bool IsDetector(ClassifierKind kind) { return kind >= ClassifierKind::CEM; }
constexpr bool ComparesSpectra(ClassifierKind kind) { return IsSpectral(kind) && !IsDetector(kind); }

struct ClassDefinition {
  std::int32_t classValue = 0, bandCount = 0;
  String name;
  std::array<std::int16_t, 3> colour{};  // red, green, blue
  // Trained parameters of classifiers with a distribution for each class. The matrix is complete, in row-major order.
  double lnDet = 0;  // of the covariance matrix
  std::vector<double> means, inverseCovariance;
};

// The layout of samples in the model's bytes: cells of `depth` numbers, the last of which is the index of the sample's
// class. `k` is the number of nearest samples that choose a class, for kNN.
struct SampleBlockLayout {
  std::int32_t k = 0, sampleCount = 0, width = 0, height = 0, depth = 0;
};

struct ClassifierDefinition {
  String source;  // path or name of the document, for messages
  ClassifierKind kind = ClassifierKind::None;
  bool rasterIsSegmented = false;  // if true, it classifies segments, not pixels
  std::int32_t bandCount = 0;      // number of values that describe a pixel or a segment
  UsedAttributes usedAttributes;   // the values that describe a segment
  std::vector<ClassDefinition> classes;
  std::vector<double> mins, maxs;  // per band, if the classifier scales values by them
  SvmModel supportVectors;
  std::vector<std::uint8_t> modelBytes;
  LearntPacking packing;  // scale and offset of the pixels in the training data
  std::int32_t miniBatchSize = 0;
  SampleBlockLayout samples;
  // The largest distances between a pixel's spectrum and that of its class: one for each class except "Other", or one
  // for all. If empty, there is no limit.
  std::vector<double> thresholds;
  // Not part of the document: whether each of its bands is used by classifiers that compare spectra.
  std::vector<bool> countsInSpectra;
};

// Reads the document's first entry with a known type. E_INVALIDARG if something is missing, E_FAIL if sizes disagree;
// `fault` then describes the problem.
HRESULT ReadClassifierDefinition(IJSONObject* definition, ClassifierDefinition& out, String& fault);
// Reads names and mean spectra from the definition of a maximum likelihood classifier of pixels: all bands of the first
// class, then those of the next. E_INVALIDARG for any other definition.
HRESULT ReadClassDefinitions(IJSONObject* definition, std::int32_t& bandCount, std::vector<String>& names,
                             std::vector<double>& means, String& fault);

}  // namespace tovi
