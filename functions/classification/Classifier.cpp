/*
 * Creates the classifier that suits a definition, and decodes the reference samples that some
 * classifiers compare pixels with. MakeClassifier chooses by kind and, if the definition has the
 * ranges of the training data, wraps the result so that values are scaled on their way to it.
 * ReadReferenceSamples checks the layout before it decodes the bytes, and the labels afterwards,
 * so its output may be used only if it succeeds.
 */
#include "functions/classification/Classifier.h"

#include "functions/classification/ClassifyFunctionArguments.h"
#include "platform/toolkit/kernels/PixelBlockDecoder.h"

namespace tovi {
namespace {

// Scales each band to 0 … 1, by its range in the training data, for `inner`. Bands without a range become 0.
class ScalingClassifier final : public Classifier {
 public:
  ScalingClassifier(const ClassifierDefinition& definition, std::unique_ptr<Classifier> inner)
      : m_definition(definition), m_inner(std::move(inner)) {}

  // Callers see only the wrapper, so without this the default of the base class would report
  // success and leave the inner classifier unprepared.
  HRESULT PrepareOnce() const override { return m_inner->PrepareOnce(); }

  void Classify(const Samples& samples, double* classes) const override {
    // The buffer is local because several threads may classify at once.
    std::vector<double> scaled(static_cast<std::size_t>(samples.features * samples.count));
    double* next = scaled.data();
    for (std::int32_t feature = 0; feature < samples.features; ++feature) {
      const double low = m_definition.mins[static_cast<std::size_t>(feature)];
      const double range = m_definition.maxs[static_cast<std::size_t>(feature)] - low;
      const double* const values = samples.Feature(feature);
      // With a range of 50 to 250, 100 becomes 0.25. Values beyond the training data are not
      // clamped: 300 becomes 1.25.
      for (std::int64_t i = 0; i < samples.count; ++i) *next++ = range > 0 ? (values[i] - low) / range : 0;
    }
    // The scaled features lie without gaps, so the stride is the count, whatever the stride of the
    // source.
    m_inner->Classify({scaled.data(), /*stride=*/samples.count, samples.count, samples.features}, classes);
  }

 private:
  const ClassifierDefinition& m_definition;
  const std::unique_ptr<Classifier> m_inner;
};

}  // namespace

HRESULT MakeClassifier(const Binding& binding, const ClassifierDefinition& definition,
                       std::unique_ptr<Classifier>& out) {
  // Spectral classifiers, like kNN below, are returned directly and do not get the scaling
  // wrapper.
  if (IsSpectral(definition.kind)) return MakeSpectralClassifier(binding, definition, out);
  switch (definition.kind) {
    case ClassifierKind::MaximumLikelihood:
    case ClassifierKind::IsoCluster: out = MakeMaximumLikelihood(definition); break;
    case ClassifierKind::SupportVector: RETURN_IF_FAILED(MakeSupportVector(binding, definition, out)); break;
    case ClassifierKind::RandomTrees: out = MakeTreeClassifier(definition); break;
    case ClassifierKind::kNN: return MakeNearestNeighbours(binding, definition, out);
    default: return binding.Refuse(ClassifyFunctionArguments::Holder(binding), E_NOTIMPL);  // the file or the JSON
  }
  if (!definition.mins.empty()) out = std::make_unique<ScalingClassifier>(definition, std::move(out));
  return S_OK;
}

HRESULT ReadReferenceSamples(const Binding& binding, const ClassifierDefinition& definition, ReferenceSamples& out) {
  const auto refuse = [&](TextView why) {
    return binding.Refuse(ClassifyFunctionArguments::Holder(binding), E_DEFINITION, why);
  };
  const SampleBlockLayout& layout = definition.samples;
  if (layout.width <= 0 || layout.height <= 0 || layout.depth <= 0)
    return refuse(u"The width, height and depth of the block of samples must be above 0.");
  // The product is computed in 64 bits, because 50000 by 50000 cells already exceed 32 bits.
  const std::int64_t cells = std::int64_t{layout.width} * layout.height;
  const std::size_t cellBytes = static_cast<std::size_t>(layout.depth) * sizeof(double);
  if (definition.modelBytes.size() / cellBytes != static_cast<std::size_t>(cells))
    return refuse(u"SizeOfByteArray is not that of a block of samples with this width, height and depth.");
  // Fewer samples than cells are allowed; the loop below then leaves the rest of the block unread.
  if (layout.sampleCount < 0 || layout.sampleCount > cells)
    return refuse(u"There are more samples than the block has cells.");
  const auto block = PixelBlock::Create(layout.width, layout.height, /*bands=*/1, rstF64, layout.depth);
  if (Failed(DecodePixelBlock(definition.modelBytes, *block))) return refuse(u"The block of samples cannot be read.");

  const double* next = block->Pixels<double>(0);  // each sample is a spectrum, followed by the class
  for (std::int32_t i = 0; i < layout.sampleCount; ++i, ++next) {
    // With a depth of 4, the spectrum is next[0] to next[2] and the class is next[3]. The loop's
    // increment then steps from the class to the next sample.
    const double* const end = next + layout.depth - 1;
    out.spectra.emplace_back(next, end);
    next = end;
    // The negated comparison also refuses NaN. The limit comes before the cast, which is undefined
    // for numbers outside the 32-bit range.
    if (!(std::fabs(*end) < 2147483648.0)) return refuse(FormatString(u"The class of sample %d does not exist.", i));
    out.classes.push_back(static_cast<std::int32_t>(*end));
  }
  // The loop only ensures that a class fits its type; this refuses negative ones and those beyond
  // the definition's list.
  const String fault = RefusalOfLabels(definition, out.classes);
  return fault.empty() ? S_OK : refuse(fault);
}

}  // namespace tovi
