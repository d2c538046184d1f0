// Reads blocks of a Gram-Schmidt sharpened image. A window of colour cells around the block is sharpened to a whole
// multiple of their number, and the block is resampled from that.
//
// One transform serves the whole image, or slice, when the images' statistics are known: stored with them, enforced, or
// gathered to find the weights. Otherwise each block has the transform of its surroundings, and blocks can differ in
// tone.
#pragma once

#include <functional>

#include "functions/bands/PanSharpenGramSchmidt.h"
#include "functions/bands/PansharpeningInputs.h"
#include "platform/host/rasters/LazyBySlice.h"

namespace tovi {

class GramSchmidtReader {
 public:
  // Takes "Weights" and "EnforceGlobal". The inputs must outlive the reader.
  HRESULT Bind(const Binding& binding, const PansharpeningInputs& inputs);
  HRESULT Read(const Request& request, PixelBlock& out) const;

  // Told once of weights that were not given but estimated. Slices have weights of their own, which nobody is told.
  std::function<void(const std::vector<double>&)> onWeights;

 private:
  // What holds for the whole image, or slice.
  struct Model {
    std::vector<double> weights;
    double maximum;                               // of results; 0 when the inputs' ranges are not known
    std::optional<PanSharpenGramSchmidt> global;  // none: local statistics
  };
  // Panchromatic cells for each colour cell.
  struct Ratio {
    std::int32_t across, down;
  };
  // Colour cells, counted on the grid of their raster.
  struct Window {
    std::int64_t left, top, right, bottom;

    std::int32_t Width() const { return static_cast<std::int32_t>(right - left); }
    std::int32_t Height() const { return static_cast<std::int32_t>(bottom - top); }
    Window Grown(std::int64_t dx, std::int64_t dy) const;  // never beyond the raster's left or upper edge
    Window Padded() const;                                 // to multiples of 8, to the right and downward
  };

  const Grid& ColourGrid() const { return m_inputs->colour.raster->view.grid; }
  std::optional<Ratio> ChooseRatio(const WKSEnvelope& box, std::int32_t width, std::int32_t height) const;
  std::optional<Window> CellsUnder(const WKSEnvelope& box) const;
  Grid GridOf(const Window& window, Ratio ratio) const;
  HRESULT ReadWindow(const Input& input, const Raster& reader, const Grid& grid, ComPtr<PixelBlock>& out) const;
  HRESULT ReadSurroundings(const Raster& reader, Window& window, ComPtr<PixelBlock>& colour) const;
  HRESULT CheckTypes() const;
  HRESULT BuildModel(const Request& asked, const Input& colourSlice, const Input& panSlice, Model& model) const;
  HRESULT EstimateWeights(const Request& asked, const Distribution& colour, const Distribution& pan,
                          std::vector<double>& out) const;

  const PansharpeningInputs* m_inputs = nullptr;
  std::vector<double> m_weights;  // empty: to be estimated
  bool m_enforcesGlobal = false;
  LazyBySlice<Model> m_models;
};

}  // namespace tovi
