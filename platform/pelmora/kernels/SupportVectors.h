// Support vector machines as libsvm trains them: Chang and Lin, "LIBSVM: a library for support vector machines" (2011).
#pragma once

#include <cstdint>
#include <vector>

namespace tovi {

struct SvmModel {
  enum class Type : std::int32_t { c_svc, nu_svc, one_class, epsilon_svr, nu_svr };
  enum class Kernel : std::int32_t { linear, polynomial, rbf, sigmoid, precomputed };

  Type type = Type::c_svc;
  Kernel kernel = Kernel::linear;
  std::int32_t degree = 0;
  double gamma = 0, coef0 = 0;
  std::int32_t classCount = 0, vectorCount = 0, features = 0;
  std::vector<double> vectors;                       // all features of the first, then of the next
  std::vector<double> coefficients;                  // likewise, classCount - 1 of each vector
  std::vector<double> rho;                           // of each pair of classes: 0 and 1, 0 and 2, …, 1 and 2, …
  std::vector<double> probA, probB;                  // of each pair; empty when the model gives no probabilities
  std::vector<std::int32_t> labels, vectorsOfClass;  // of each class; empty when the model does not say
};

// False for a precomputed kernel, and for a classifier that does not say which vectors belong to which class.
bool CanPredict(const SvmModel& model);

// So many samples at once; feature f of sample i is at values[f * stride + i]. The result is the label of the class
// that wins most pairs, the first of several, and for a regression the predicted value. All are NaN when the model
// cannot predict. Many threads may ask at once.
void svm_predict(const SvmModel& model, const double* values, std::int64_t stride, std::int64_t count, double* results);

}  // namespace tovi
