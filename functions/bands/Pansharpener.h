// Gives colours the detail of a panchromatic image, pixel by pixel on the reader's grid: only the colours are
// interpolated. How the two images go together is learnt once, from a sample of the whole image, or slice.
//
// With I the weighted sum of the colours and P the panchromatic value, brought to the mean and deviation of I, a band M
// becomes M + P - I or M * P / I. By the Gram-Schmidt transform it becomes M + s (P - I), where s is its share of I.
#pragma once

#include "functions/bands/PansharpeningFunctionArguments.h"
#include "platform/host/rasters/LazyBySlice.h"
#include "platform/pelmora/kernels/PanSharpenGramSchmidt.h"
#include "platform/pelmora/loops/Maps.h"

namespace tovi {

class Pansharpener {
 public:
  // Takes the images, "Weights", "EnforceGlobal" and "MaximumPansharpeningCellsize". Too few bands are refused with the
  // code.
  HRESULT Bind(Binding& binding, toviPansharpeningType type, HRESULT forTooFewBands);
  HRESULT Read(const Request& asked, PixelBlock& out) const;
  // By the Gram-Schmidt transform, both images.
  std::vector<ComPtr<Raster>> InputsNeedingStatistics() const;

  // Told once of weights that were not given but estimated. Slices have weights of their own, which nobody is told.
  std::function<void(const std::vector<double>&)> onWeights;

 private:
  HRESULT TakeWeights(const Binding& binding);
  void LimitCells(const Binding& binding);
  // Of the colours, the infrared band and, last, the panchromatic one, averaged over the cells of the colours.
  HRESULT Sample(const Request& request, Distribution& out) const;
  HRESULT Learn(const Request& request, PanSharpenGramSchmidt& model) const;
  void Sharpen(const Run<double>& run, const PanSharpenGramSchmidt& model) const;

  PansharpeningInputs m_inputs;
  toviPansharpeningType m_type{};
  std::vector<Operand> m_operands;  // the weighted bands, of which the first ones are sharpened, and the panchromatic
  std::vector<double> m_weights;    // empty: to be estimated
  PixelRange m_range{};             // of results
  double m_darkness = 0;            // the number from which ratios count
  bool m_learnsFromAll = false;
  double m_largestCell = 0;  // that is sharpened, in cells of the colours; 0 for all
  LazyBySlice<PanSharpenGramSchmidt> m_models;
};

}  // namespace tovi
