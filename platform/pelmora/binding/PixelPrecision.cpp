#include "platform/pelmora/binding/PixelPrecision.h"

#include <algorithm>
#include <cmath>

#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {
namespace {

// Steps of an expression compute in a wider type than their inputs have, which makes these no more precise.
bool AreSingles(BasicRasterDataset& dataset, std::set<const BasicRasterDataset*>& known) {
  if (dataset.About().isEndless || !known.insert(&dataset).second) return false;
  if (dataset.About().pixelType != rstF64 || !dataset.About().isComputed) return dataset.About().pixelType == rstF32;
  FunctionParts parts;
  GetFunctionParts(dataset.Identity(), parts);
  const auto function = parts.function.Query<BasicFunction>();
  if (!function) return false;
  const Promise& promise = function->Promised();
  const bool isStep = promise.pixelType == rstUnknown;
  if (!isStep && !AreOfInput(promise.numbers)) return false;
  return std::ranges::any_of(function->Inputs(), [&](const ComPtr<Raster>& input) {
    return std::ranges::any_of(input->view.bands, [&](const BandOf& band) { return AreSingles(*band.dataset, known); });
  });
}

}  // namespace

bool AreSingles(const Raster& pixels) {
  if (pixels.view.pixelType != rstF64) return pixels.view.pixelType == rstF32;
  std::set<const BasicRasterDataset*> known;
  return std::ranges::any_of(pixels.view.bands,
                             [&](const BandOf& band) { return band.dataset && AreSingles(*band.dataset, known); });
}

double AsPixelOf(const Raster& pixels, double number) { return AsPixelsOf(pixels, {number}).front(); }

std::vector<double> AsPixelsOf(const Raster& pixels, std::vector<double> numbers) {
  if (!AreSingles(pixels)) return numbers;
  for (double& number : numbers)
    if (const double single = static_cast<float>(number); !std::isinf(single)) number = single;
  return numbers;
}

}  // namespace tovi
