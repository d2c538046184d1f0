// Sharpens colour bands with a panchromatic image, pixel by pixel on the reader's grid: only the colours are
// interpolated. The relation between the two images is computed once, from a sample of the whole image or slice.
//
// Let I be the weighted sum of the colours, and P the panchromatic value, adjusted to the mean and the standard
// deviation of I. Then a band M becomes M + P - I or M * P / I. With the Gram-Schmidt transform it becomes
// M + s (P - I), where s is the band's share of I.
#pragma once

#include "functions/bands/PansharpeningFunctionArguments.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/toolkit/kernels/PanSharpenGramSchmidt.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {

class Pansharpener {
 public:
  // Reads the images and the other arguments. Returns `codeForTooFewBands` if there are too few bands.
  HRESULT Bind(Binding& binding, toviPansharpeningType type, HRESULT codeForTooFewBands);
  HRESULT Read(const Request& hostRequest, PixelBlock& out) const;
  // Returns both images for the Gram-Schmidt transform, otherwise none.
  std::vector<ComPtr<Raster>> InputsNeedingStatistics() const;

  // Called once if the weights were estimated, except for slices, because the weights differ between slices.
  std::function<void(const std::vector<double>&)> onWeightsEstimated;

 private:
  HRESULT ReadWeights(const Binding& binding);
  void ChooseLargestSharpenedCell(const Binding& binding);
  // Computes the distribution of all bands in the cells of the colours. The last band is the panchromatic one.
  HRESULT SampleDistribution(const Request& request, Distribution& out) const;
  HRESULT ComputeModel(const Request& request, PanSharpenGramSchmidt& model) const;
  void Sharpen(const Run<double>& run, const PanSharpenGramSchmidt& model) const;

  PansharpeningInputs m_inputs;
  toviPansharpeningType m_type{};
  std::vector<Operand> m_operands;  // the weighted bands and, last, the panchromatic one; the first bands are sharpened
  std::vector<double> m_weights;    // empty if they have to be estimated
  PixelRange m_resultRange{};
  double m_valueOfZeroReflectance = 0;  // ratios are computed from the differences from it
  bool m_usesAllPixels = false;
  double m_largestSharpenedCell = 0;  // in cells of the colours; 0 if there is no limit
  LazyBySlice<PanSharpenGramSchmidt> m_models;
};

}  // namespace tovi
