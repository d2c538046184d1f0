// Forests trained with OpenCV, and the bytes of models as definitions hold them.
#pragma once

#include <opencv2/ml.hpp>
#include <string>

namespace tovi::test {

// Trees over rows of samples; the answers are labels when they are whole numbers.
inline cv::Ptr<cv::ml::RTrees> TrainTrees(const cv::Mat& samples, const cv::Mat& answers, int trees) {
  const auto model = cv::ml::RTrees::create();
  model->setMaxDepth(5);
  model->setMinSampleCount(2);
  model->setTermCriteria({cv::TermCriteria::MAX_ITER, trees, 0});
  cv::theRNG().state = 7;
  model->train(samples, cv::ml::ROW_SAMPLE, answers);
  return model;
}

inline std::string TextOfModel(const cv::ml::RTrees& model) {
  cv::FileStorage file("model.yml", cv::FileStorage::WRITE | cv::FileStorage::MEMORY);
  file << "opencv_ml_rtrees"
       << "{";
  model.write(file);
  file << "}";
  return file.releaseAndGetString();
}

// The members that hold the bytes, for the JSON of a definition.
inline std::string MembersOfModel(const std::string& bytes) {
  constexpr const char* digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    unsigned group = 0;
    for (std::size_t k = i; k < i + 3; ++k)
      group = group << 8 | (k < bytes.size() ? static_cast<unsigned char>(bytes[k]) : 0U);
    for (const int shift : {18, 12, 6, 0}) text += digits[group >> shift & 63];
  }
  return R"("SizeOfByteArray": )" + std::to_string(bytes.size()) + R"(, "ByteArrayAsArrayOfStrings": [")" + text +
         R"("])";
}

}  // namespace tovi::test
