/*
 * Classifies samples with a random forest. PrepareOnce loads the model into a Lazy member and
 * reports a failed load or labels that do not suit the definition. Classify takes the built model
 * from that member without building it, so a successful PrepareOnce has to come first.
 */
#include "functions/classification/Classifier.h"
#include "platform/opencv/OpenCv.h"
#include "platform/parallel/Lazy.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Random forest, whose labels are positions of classes. The first read loads the model, because it can be large.
class TreeClassifier final : public Classifier {
 public:
  explicit TreeClassifier(const ClassifierDefinition& definition) : m_definition(definition) {}

  HRESULT PrepareOnce() const override {
    const Trees* trees = nullptr;
    return m_trees.Get(trees, [this](Trees& newTrees) -> HRESULT {
      RETURN_IF_FAILED(LoadTrees(m_definition.modelBytes, m_definition.bandCount, m_definition.source, newTrees));
      // The labels can only be compared with the definition once the trees are loaded, because the
      // trees supply them.
      const String fault = RefusalOfLabels(m_definition, newTrees->Labels());
      return fault.empty() ? S_OK : ChainError(E_FAIL, {}, m_definition.source, fault);
    });
  }

  void Classify(const Samples& samples, double* classes) const override {
    // One block holds the features one after another: with 3 samples, feature 1 fills positions 3
    // to 5. This is why the stride is the sample count.
    std::vector<float> values(static_cast<std::size_t>(samples.count * samples.features));
    std::vector<float> results(static_cast<std::size_t>(samples.count));
    for (std::int32_t feature = 0; feature < samples.features; ++feature)
      std::transform(samples.Feature(feature), samples.Feature(feature) + samples.count,
                     values.data() + feature * samples.count, [](double value) { return static_cast<float>(value); });
    (*m_trees.IfBuilt())->Predict(values.data(), /*stride=*/samples.count, samples.count, results.data());
    // Drops the fraction, so a label of 2.7 gives class 2.
    std::ranges::transform(results, classes, [](float label) { return std::trunc(label); });
  }

 private:
  using Trees = std::unique_ptr<const RandomTrees>;

  // A reference, so the definition must outlive the classifier.
  const ClassifierDefinition& m_definition;
  Lazy<Trees> m_trees;
};

}  // namespace

std::unique_ptr<Classifier> MakeTreeClassifier(const ClassifierDefinition& definition) {
  return std::make_unique<TreeClassifier>(definition);
}

}  // namespace tovi
