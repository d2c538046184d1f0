/*
 * Runs a support vector machine over a batch of samples and gives each sample the position of its
 * class. MakeSupportVector checks the labels first and the model's completeness second, and builds
 * the classifier only if neither shows a fault, because Classify itself checks nothing.
 */
#include "functions/classification/Classifier.h"
#include "functions/classification/ClassifyFunctionArguments.h"

namespace tovi {
namespace {

// The labels of the model are positions of classes.
class SupportVector final : public Classifier {
 public:
  explicit SupportVector(const SvmModel& model) : m_model(model) {}

  void Classify(const Samples& samples, double* classes) const override {
    svm_predict(m_model, samples.values, samples.stride, samples.count, classes);
    for (std::int64_t i = 0; i < samples.count; ++i) classes[i] = std::trunc(classes[i] + 0.5);
  }

 private:
  // Refers to the model inside the definition, which must therefore outlive this classifier.
  const SvmModel& m_model;
};

}  // namespace

HRESULT MakeSupportVector(const Binding& binding, const ClassifierDefinition& definition,
                          std::unique_ptr<Classifier>& out) {
  String fault = RefusalOfLabels(definition, definition.supportVectors.labels);
  if (fault.empty() && !CanPredict(definition.supportVectors))
    fault = u"It lacks nr_sv, the number of support vectors of each class, or the vectors themselves.";
  if (!fault.empty()) return binding.Refuse(ClassifyFunctionArguments::Holder(binding), E_DEFINITION, fault);
  out = std::make_unique<SupportVector>(definition.supportVectors);
  return S_OK;
}

}  // namespace tovi
