// The entry point of the library that calls OpenCV: `quarnelOpenCv`, which OpenCv::Load finds by its name.
#include <opencv2/core.hpp>

#include "platform/opencv/bridge/Forest.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

static HRESULT LoadForest(std::span<const std::uint8_t> bytes, std::int32_t variables, TextView source,
                          std::unique_ptr<const RandomTrees>& out) {
  auto forest = std::make_unique<Forest>(variables);
  if (const HRESULT result = forest->Load(bytes); Failed(result))
    return ChainError(result, {}, source, u"The trees cannot be read.");
  out = std::move(forest);
  return S_OK;
}

static void Invert(std::int32_t size, const float* matrix, float* inverse) {
  const cv::Mat given(size, size, CV_32F, const_cast<float*>(matrix));
  cv::Mat result(size, size, CV_32F, inverse);
  cv::invert(given, result, cv::DECOMP_LU);
}

static void FindEigenvectors(std::int32_t size, const double* matrix, double* vectors) {
  const cv::Mat given(size, size, CV_64F, const_cast<double*>(matrix));
  cv::Mat eigenvalues, result(size, size, CV_64F, vectors);
  cv::eigen(given, eigenvalues, result);
}

}  // namespace tovi

extern "C" __attribute__((visibility("default"))) const tovi::OpenCv quarnelOpenCv{
    .loadTrees = tovi::LoadForest, .invert = tovi::Invert, .findEigenvectors = tovi::FindEigenvectors};
