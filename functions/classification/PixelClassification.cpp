/*
 * Turns the bands of one or two rasters into a raster of class indexes with any classifier. For
 * each run of pixels, it first masks numbers the classifier cannot take, then classifies the valid
 * pixels only, and checks the results against the number of classes. A result out of range does
 * not stop the run; it sets a flag that fails the whole read at the end.
 */
#include "functions/classification/Classifier.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

class PixelClassification final : public Classification {
 public:
  PixelClassification(const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                      std::unique_ptr<Classifier> classifier)
      : m_inputs{rasters.first},
        m_classCount(static_cast<double>(definition.classes.size())),
        m_definitionSource(definition.source),
        m_needsFiniteValues(!IsSpectral(definition.kind)),
        m_classifier(std::move(classifier)) {
    // The bands of the second raster follow those of the first, so the classifier sees them as one
    // stack.
    if (rasters.second.raster) m_inputs.push_back(rasters.second);
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    RETURN_IF_FAILED(m_classifier->PrepareOnce());
    // Atomic, so that runs handled at the same time may clear it. It only ever changes from true
    // to false.
    std::atomic<bool> allHaveClasses = true;
    RETURN_IF_FAILED(MapRunsAcrossBands(m_inputs, request, out, /*outputs=*/1,
                                        Store::TruncateWrap.With(Store::NaN::Invalid), [&](const Run<double>& run) {
                                          // Has to come first, because ClassifyValid picks the
                                          // pixels by the mask.
                                          if (m_needsFiniteValues) MaskInfiniteValues(run);
                                          if (!ClassifyValid(run)) allHaveClasses = false;
                                        }));
    if (allHaveClasses) return S_OK;
    return ChainError(E_FAIL, {}, m_definitionSource, u"The classifier returns a class that is not in its list.");
  }

 private:
  // Makes pixels with NaN or infinity NoData. Spectral classifiers have their own rules for such numbers.
  static void MaskInfiniteValues(const Run<double>& run) {
    double isNumber[pixelsPerRun];  // x - x is NaN if x is NaN or infinite
    std::fill_n(isNumber, run.count, 0.0);
    for (std::int32_t band = 0; band < run.inputs; ++band) {
      const double* const values = run.In(band);
      // Adds 0 for a finite value. One NaN sticks in the sum, so a single bad band is enough to
      // mask the pixel.
      for (std::int64_t i = 0; i < run.count; ++i) isNumber[i] += values[i] - values[i];
    }
    for (std::int64_t i = 0; i < run.count; ++i) isNumber[i] = isNumber[i] == 0 ? 1 : 0;
    detail::MaskZeros(isNumber, run.first, run.count, run.mask);
  }

  // Hands the run over as it is if all pixels are valid. Otherwise the valid ones are packed
  // together, classified and scattered back, and the output of the others is left untouched.
  bool ClassifyValid(const Run<double>& run) const {  // returns false if the definition lacks a resulting class
    double* const classes = run.Out();
    if (run.mask.AllValid(run.first, run.count)) {
      m_classifier->Classify({run.In(0), run.stride, run.count, run.inputs}, classes);
      return AreClasses(classes, run.count);
    }
    std::vector<std::int32_t> indices;
    for (std::int64_t i = 0; i < run.count; ++i)
      if (run.mask.IsValid(run.first + i)) indices.push_back(static_cast<std::int32_t>(i));
    const auto count = std::ssize(indices);
    // 3 valid pixels with 4 bands take 12 values with a stride of 3, followed by 3 classes. After
    // the copy, `next` points to the room for the classes.
    std::vector<double> valid(indices.size() * static_cast<std::size_t>(run.inputs + 1));  // 1 for the classes
    double* next = valid.data();
    for (std::int32_t band = 0; band < run.inputs; ++band)
      for (const std::int32_t index : indices) *next++ = run.In(band)[index];
    m_classifier->Classify({valid.data(), /*stride=*/count, count, run.inputs}, next);
    for (std::int64_t i = 0; i < count; ++i) classes[indices[static_cast<std::size_t>(i)]] = next[i];
    return AreClasses(next, count);
  }

  // With 5 classes, 0 to 4 pass and 5 fails. NaN passes too, since both comparisons are false for
  // it.
  bool AreClasses(const double* classes, std::int64_t count) const {
    std::int64_t invalidCount = 0;
    for (std::int64_t i = 0; i < count; ++i) invalidCount += classes[i] < 0 || classes[i] >= m_classCount;
    return invalidCount == 0;
  }

  std::vector<Input> m_inputs;
  // Kept as double, to be compared with the classes directly.
  const double m_classCount;
  const String m_definitionSource;
  const bool m_needsFiniteValues;
  const std::unique_ptr<Classifier> m_classifier;
};

}  // namespace

std::unique_ptr<Classification> ClassifyPixels(const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                                               std::unique_ptr<Classifier> classifier) {
  return std::make_unique<PixelClassification>(rasters, definition, std::move(classifier));
}

}  // namespace tovi
