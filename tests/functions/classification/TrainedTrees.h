// Trains random forests with OpenCV.
#pragma once

#include <opencv2/ml.hpp>
#include <string>

#include "tests/functions/classification/ModelBytes.h"

namespace tovi::test {

// Trains trees with rows of samples. The answers are labels if they are integers.
inline cv::Ptr<cv::ml::RTrees> TrainTrees(const cv::Ptr<cv::ml::TrainData>& data, int trees) {
  const auto model = cv::ml::RTrees::create();
  model->setMaxDepth(5);
  model->setMinSampleCount(2);
  model->setTermCriteria({cv::TermCriteria::MAX_ITER, trees, 0});
  cv::theRNG().state = 7;
  model->train(data);
  return model;
}
inline cv::Ptr<cv::ml::RTrees> TrainTrees(const cv::Mat& samples, const cv::Mat& answers, int trees) {
  return TrainTrees(cv::ml::TrainData::create(samples, cv::ml::ROW_SAMPLE, answers), trees);
}

inline std::string TextOfModel(const cv::ml::RTrees& model) {
  cv::FileStorage file("model.yml", cv::FileStorage::WRITE | cv::FileStorage::MEMORY);
  file << "opencv_ml_rtrees"
       << "{";
  model.write(file);
  file << "}";
  return file.releaseAndGetString();
}

}  // namespace tovi::test
