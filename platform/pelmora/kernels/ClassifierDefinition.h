// The document that describes a trained classifier: its kind, its classes, and what the kind has learnt.
#pragma once

#include <array>

#include "platform/pelmora/kernels/ModelBytes.h"
#include "platform/pelmora/kernels/SegmentAttributes.h"
#include "platform/pelmora/kernels/SupportVectors.h"

namespace tovi {

enum class ClassifierKind : std::int32_t {
  MaximumLikelihood,
  SupportVector,
  IsoCluster,
  RandomTrees,
  CNTK,  // a network
  None,
  kNN,
  SAM,
  SID,
  SIDSAM,
  NS3,
  CEM,
  ACE,
  MF,
};
constexpr bool IsSpectral(ClassifierKind kind) { return kind >= ClassifierKind::SAM; }
constexpr bool IsDetector(ClassifierKind kind) { return kind >= ClassifierKind::CEM; }
constexpr bool ComparesSpectra(ClassifierKind kind) { return IsSpectral(kind) && !IsDetector(kind); }

struct ClassDefinition {
  std::int32_t classValue = 0, bandCount = 0;
  String name;
  std::array<std::int16_t, 3> colour{};  // red, green, blue
  // What the kinds with a distribution for each class have learnt. The matrix is whole, row by row.
  double lnDet = 0;  // of the covariance matrix
  std::vector<double> means, inverseCovariance;
};

// How samples lie in the model's bytes: cells of `depth` numbers, the last of which is the place of the sample's class.
struct SampleBlockLayout {
  std::int32_t k = 0, sampleCount = 0, width = 0, height = 0, depth = 0;
};

struct ClassifierDefinition {
  String source;  // where it comes from, for messages
  ClassifierKind kind = ClassifierKind::None;
  bool rasterIsSegmented = false;  // the classifier knows segments, not pixels
  std::int32_t bandCount = 0;      // numbers that describe a pixel or a segment
  UsedAttributes usedAttributes;   // the numbers of a segment
  std::vector<ClassDefinition> classes;
  std::vector<double> mins, maxs;  // of each band, when the kind scales values by them
  SvmModel supportVectors;
  std::vector<std::uint8_t> modelBytes;
  LearntPacking packing;  // of pixels
  std::int32_t miniBatchSize = 0;
  SampleBlockLayout samples;
  std::vector<double> thresholds;
  // Not of the document: whether each of its bands counts for kinds that compare spectra.
  std::vector<bool> countsInSpectra;
};

// The first entry whose kind is known counts. E_INVALIDARG when something is missing, E_FAIL when sizes disagree; then
// `fault` says what is wrong.
HRESULT ReadClassifierDefinition(IJSONObject* definition, ClassifierDefinition& out, String& fault);
// Names and mean spectra from the definition of a maximum likelihood classifier of pixels: all bands of the first
// class, then of the next. Any other definition is E_INVALIDARG.
HRESULT ReadClassDefinitions(IJSONObject* definition, std::int32_t& bandCount, std::vector<String>& names,
                             std::vector<double>& means, String& fault);

}  // namespace tovi
