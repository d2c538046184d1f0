// Support vector machines in the format of libsvm (Chang and Lin, "LIBSVM", 2011).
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
  std::vector<double> vectors;                       // all features of the first vector, then those of the next
  std::vector<double> coefficients;                  // classCount - 1 for each vector, in the same order
  std::vector<double> rho;                           // for each pair of classes: 0 and 1, 0 and 2, …, 1 and 2, …
  std::vector<double> probA, probB;                  // for each pair; empty if the model has no probabilities
  std::vector<std::int32_t> labels, vectorsOfClass;  // for each class; empty if the model does not contain them
};

// Returns false for a precomputed kernel, and for a classifier that does not tell which vectors belong to which class.
bool CanPredict(const SvmModel& model);

// Predicts `count` samples at once; feature f of sample i is values[f * stride + i]. The result is the label of the
// class that wins most pairs (the first one if there are several), or the predicted value of a regression. With
// one_class, it is 1 for a member of the class and -1 for an outlier. All results are NaN if the model cannot predict.
// Thread-safe.
void svm_predict(const SvmModel& model, const double* values, std::int64_t stride, std::int64_t count, double* results);

}  // namespace tovi
