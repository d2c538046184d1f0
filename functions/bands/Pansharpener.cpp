/*
 * Sharpens colour bands with a panchromatic band by one of several methods, chosen in Bind. Bind
 * opens the images, reads the weights and fixes the result range and the order of the operands.
 * Read returns the plain colours for large cells; otherwise it gets a model from m_models, keyed
 * by the images, and passes runs of pixels to Sharpen. A new model may need statistics, which
 * SampleDistribution gathers from tiles of the images. Empty weights mean throughout that they are
 * to be estimated.
 */
#include "functions/bands/Pansharpener.h"

#include <numeric>

#include "platform/host/rasters/Placement.h"
#include "platform/host/rasters/Resample.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/PackedValues.h"

namespace tovi {

constexpr std::int32_t tileSide = 128;     // in cells of the colours, for tiles of a sample
constexpr std::int32_t mostTiles = 8;      // along each side of a large image
constexpr std::int32_t largestRatio = 16;  // most panchromatic cells per side of a colour cell that a sample reads

// Scales the weights to a sum of 1; false if that is not possible.
static bool Normalise(std::vector<double>& weights) {
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  // Written so that a NaN sum fails too, as does the sum 0 of an empty list. The weights are then
  // left as they were. The weights 1, 1 and 2 become 0.25, 0.25 and 0.5.
  if (!(sum > 0 && std::isfinite(sum))) return false;
  for (double& weight : weights) weight /= sum;
  return true;
}

// Returns how many cells of `counted` lie along the width or the height of a cell of `covering`: the smaller number.
static double CountCells(const Grid& counted, const Grid& covering) {
  RasterView view;
  view.grid = covering;
  return Placement(view, counted).CellsPerPixel();
}

// Returns a part of a grid, with each cell divided into `ratio` cells along both sides.
static Grid CutGrid(const Grid& grid, std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height,
                    std::int32_t ratio = 1) {
  // Rows count down from the top edge. With cells of 2 and a left edge at 100, column 3 starts at
  // 106. The ratio changes the number of cells but not the extent.
  const double left = grid.extent.xmin + column * grid.CellWidth(), top = grid.extent.ymax - row * grid.CellHeight();
  return {{left, top - height * grid.CellHeight(), left + width * grid.CellWidth(), top},
          width * ratio,
          height * ratio,
          grid.reference};
}

// Returns the whole raster or, if it is large and `usesAllPixels` is false, small parts spread evenly over it.
static std::vector<ComPtr<Raster>> ChooseParts(const ComPtr<Raster>& raster, bool usesAllPixels) {
  const Grid& grid = raster->view.grid;
  constexpr std::int32_t mostCells = mostTiles * tileSide;
  // Up to 8 * 128 = 1024 cells along the longer side, the raster is used whole.
  if (usesAllPixels || std::max(grid.columns, grid.rows) <= mostCells) return {raster};
  std::vector<ComPtr<Raster>> parts;
  const std::int32_t width = std::min(tileSide, grid.columns), height = std::min(tileSide, grid.rows);
  for (std::int32_t i = 0; i < mostTiles; ++i)
    for (std::int32_t j = 0; j < mostTiles; ++j) {
      // Spreads the starts from 0 to the last one at which a tile still fits. For 3000 columns
      // that is 2872, so tile 1 starts at 410 and tile 7 at 2872. The product is taken in 64 bits,
      // because it could overflow 32 for very large rasters. Tiles overlap along a side shorter
      // than 1024 cells.
      const auto first = [](std::int32_t tile, std::int32_t lastStart) {
        return static_cast<std::int32_t>(std::int64_t{lastStart} * tile / (mostTiles - 1));
      };
      parts.push_back(raster->Copy());
      parts.back()->view.grid =
          CutGrid(grid, first(j, grid.columns - width), first(i, grid.rows - height), width, height);
    }
  return parts;
}

// Interpolated values keep their fractions.
static rstPixelType TypeWithFractions(rstPixelType type) { return Holds(rstF32, type) ? rstF32 : rstF64; }

static HRESULT ReadOnGrid(const Grid& grid, const Raster& raster, PixelBlock& out) {
  // The view is changed on a copy, so the raster that others read keeps its grid, resampling and
  // pixel type.
  const ComPtr<Raster> reader = raster.Copy();
  reader->view.grid = grid;
  reader->view.resampling = rstBilinear;
  reader->view.pixelType = out.Type();
  // The grid is cut from the colour image, so it can reach past the edge of the raster read here.
  constexpr bool beyondExtent = true;
  return reader->Read(/*column=*/0, /*row=*/0, out, beyondExtent);
}

// Negative weights become 0. If no colour is correlated with the panchromatic band, all get the same weight.
static std::vector<double> EstimateWeights(const Distribution& images) {
  // The panchromatic band is the last one, so the last row has its covariance with each of the
  // others.
  std::vector<double> withPan = images.covariance.back();
  withPan.pop_back();  // the variance of the panchromatic band
  std::vector<double> weights = PanSharpenGramSchmidt::ComputeMSToPanWeights(images.covariance, withPan);
  // Comes before the scaling, so that the remaining weights add up to 1: 0.6, -0.1 and 0.2 become
  // 0.75, 0 and 0.25.
  for (double& weight : weights) weight = std::max(weight, 0.0);
  if (!Normalise(weights)) weights.assign(weights.size(), 1.0 / static_cast<double>(weights.size()));
  return weights;
}

HRESULT Pansharpener::Bind(Binding& binding, toviPansharpeningType type, HRESULT codeForTooFewBands) {
  // Must be set first, as ReadWeights and ChooseLargestSharpenedCell depend on it.
  m_type = type;
  m_usesAllPixels = PansharpeningSwitches::EnforceGlobal(binding);
  RETURN_IF_FAILED(m_inputs.Open(binding, codeForTooFewBands));
  for (const Input* input : {&m_inputs.colour, &m_inputs.infrared, &m_inputs.pan})
    if (input->raster && !IsReal(input->PixelType())) return binding.Refuse(input->argument, E_PIXEL_TYPE);
  RETURN_IF_FAILED(m_inputs.Describe(binding));
  m_valueOfZeroReflectance = FindDarkValue(*m_inputs.colour.raster);
  RETURN_IF_FAILED(ReadWeights(binding));
  ChooseLargestSharpenedCell(binding);

  // Most scenes use 0 as NoData, so integer results must not be 0.
  const rstPixelType pixelType = m_inputs.colour.PixelType();
  m_resultRange = QueryMinMax(pixelType);
  if (m_type == toviPansharpeningGramSchmidt && IsInteger(pixelType)) m_resultRange.low = 1;

  // The result range above was taken from the original type. From here on the colours are read
  // with fractions, so that interpolation does not round them before the arithmetic.
  for (Input* input : {&m_inputs.colour, &m_inputs.infrared})
    if (input->raster) input->raster->view.pixelType = TypeWithFractions(input->PixelType());
  // Sharpen relies on this order: colours first, the panchromatic band last. The operands are made
  // after the pixel types are set.
  for (const Input* input : {&m_inputs.colour, &m_inputs.infrared, &m_inputs.pan})
    if (input->raster) m_operands.emplace_back(*input);
  return S_OK;
}

HRESULT Pansharpener::ReadWeights(const Binding& binding) {
  if (m_type == toviPansharpeningAdditive || m_type == toviPansharpeningRatio) return S_OK;  // always estimated
  constexpr const char16_t* name = u"Weights";
  m_weights = NumbersOf(binding.arguments.Value(name));
  if (m_weights.empty()) return S_OK;
  const auto colours = static_cast<std::size_t>(m_inputs.colour.BandCount()),
             weighted = static_cast<std::size_t>(m_inputs.WeightedBands());
  // One number stands for all bands. Later, resize fills missing weights with 0: three numbers for
  // three colours and an infrared band leave the infrared out of the simulated band.
  if (m_weights.size() == 1) m_weights.assign(weighted, m_weights.front());
  if (m_weights.size() < colours)
    return binding.Refuse(name, E_INVALIDARG,
                          FormatString(u"It has %d numbers, and the image has %d bands. One number applies to all.",
                                       m_weights.size(), colours));
  binding.WarnOfCount(name, m_weights.size(), weighted);
  m_weights.resize(weighted);
  // The sign is checked first, so weights with a negative number are never scaled.
  if (std::ranges::min(m_weights) >= 0 && Normalise(m_weights)) return S_OK;
  m_weights.clear();
  constexpr const char16_t* reason = u"None may be negative, and their sum must be positive.";
  if (m_type == toviPansharpeningGramSchmidt) return binding.Refuse(name, E_INVALIDARG, reason);
  binding.Warn(u"The given weights cannot be used, so they are estimated. " + String(reason));
  return S_OK;
}

// Readers with larger cells get the original colours. But if both images have nearly the same cell size, they are
// always combined, because sharpening is then used to change the colours, and not to add detail.
void Pansharpener::ChooseLargestSharpenedCell(const Binding& binding) {
  const Grid &pan = m_inputs.pan.raster->view.grid, &colour = m_inputs.colour.raster->view.grid;
  if (m_type == toviPansharpeningWeightedRatio || std::abs(1 - CountCells(colour, pan)) < 0.01) return;
  const double cell = std::min(colour.CellWidth(), colour.CellHeight());
  // Stored as a multiple of the colour cell. A limit of 5 with cells of 2 gives 2.5, and without a
  // given limit it is 1. Read takes values of 0 or less as no limit.
  m_largestSharpenedCell =
      PansharpeningFunctionArguments::MaximumPansharpeningCellsize.IfGiven(binding).value_or(cell) / cell;
}

HRESULT Pansharpener::SampleDistribution(const Request& request, Distribution& out) const {
  const Input colour = m_inputs.colour.SliceOf(request), pan = m_inputs.pan.SliceOf(request),
              infrared = m_inputs.infrared.SliceOf(request);
  const double panCells = CountCells(pan.raster->view.grid, colour.raster->view.grid);
  // A whole number of fine cells per colour cell, from 1 to 16: a count of 3.98 becomes 4, and 20
  // becomes 16.
  const auto ratio = static_cast<std::int32_t>(std::clamp<double>(std::round(panCells), 1, largestRatio));
  const std::vector<ComPtr<Raster>> parts = ChooseParts(colour.raster, m_usesAllPixels);
  const std::int32_t bands = m_inputs.WeightedBands() + 1;  // and the panchromatic band
  const auto add = [&](std::size_t part, std::int32_t column, std::int32_t row, const PixelBlock& colours,
                       Moments& sums) -> HRESULT {
    const std::int32_t width = colours.Width(), height = colours.Height();
    const Grid& grid = parts[part]->view.grid;
    const auto images = PixelBlock::Create(width, height, bands, rstF64);
    // Entry k names the source band for band k of `images`. With three colours and infrared the
    // list is 0, 1, 2, -1, -1 at first, then -1, -1, -1, 0, -1 for the infrared band.
    std::vector<std::int32_t> sourceBands(static_cast<std::size_t>(bands), -1);  // Convert skips bands with -1
    std::iota(sourceBands.begin(), sourceBands.begin() + colours.Bands(), 0);
    RETURN_IF_FAILED(Convert(colours, *images, sourceBands));
    if (infrared.raster) {
      const auto pixels = PixelBlock::Create(width, height, 1, rstF64);
      RETURN_IF_FAILED(ReadOnGrid(CutGrid(grid, column, row, width, height), *infrared.raster, *pixels));
      sourceBands.assign(sourceBands.size(), -1);
      sourceBands[sourceBands.size() - 2] = 0;  // the last band is panchromatic
      RETURN_IF_FAILED(Convert(*pixels, *images, sourceBands));
    }
    // Covers the same ground as the tile: at a ratio of 4, a tile of 128 cells per side needs 512
    // here.
    const auto fine = PixelBlock::Create(width * ratio, height * ratio, 1, TypeWithFractions(pan.PixelType()));
    RETURN_IF_FAILED(ReadOnGrid(CutGrid(grid, column, row, width, height, ratio), *pan.raster, *fine));
    PanSharpenGramSchmidt::AccumulatePanMSCovar(*fine, *images, sums);
    return S_OK;
  };
  Moments all(bands);
  // A tile gathers its own sums and touches the shared `all` just in the closure it returns.
  // Errors are thrown, because the return type has no room for a result code.
  const auto prepare = [&](std::size_t part, std::int32_t column, std::int32_t row, PixelBlock& tile) -> FinishTile {
    Moments sums(bands);
    if (const HRESULT result = add(part, column, row, tile, sums); Failed(result)) throw ResultError(result);
    return [&all, sums = std::move(sums)] {
      all.Add(sums);
      return S_OK;
    };
  };
  RETURN_IF_FAILED(PrepareTiles(parts, /*window=*/{}, rstF64, {tileSide, tileSide}, prepare));
  out = all.Summarise();
  return S_OK;
}

std::vector<ComPtr<Raster>> Pansharpener::InputsNeedingStatistics() const {
  // The other methods use no mean or deviation of the images, only weights.
  if (m_type != toviPansharpeningGramSchmidt) return {};
  return {m_inputs.colour.raster, m_inputs.pan.raster};
}

HRESULT Pansharpener::ComputeModel(const Request& request, PanSharpenGramSchmidt& model) const {
  model = PanSharpenGramSchmidt(m_weights);
  // Given weights are enough for the other methods. Gram-Schmidt goes on even then, because its
  // shares, gain and bias come from the distribution.
  if (!m_weights.empty() && m_type != toviPansharpeningGramSchmidt) return S_OK;
  Distribution images;
  const HRESULT result = SampleDistribution(request, images);
  if (Failed(result)) return ChainError(result, {}, m_inputs.pan.argument, u"The images cannot be compared.");
  std::vector<double> weights = m_weights;
  if (weights.empty()) {
    weights = EstimateWeights(images);
    // With slices, the estimate belongs to the slice of this request, so it is not reported for
    // keeping.
    const bool hasSlices = m_inputs.pan.raster->Slices() || m_inputs.colour.raster->Slices();
    if (onWeightsEstimated && !hasSlices) onWeightsEstimated(weights);
  }
  model = PanSharpenGramSchmidt(std::move(weights), images);
  return S_OK;
}

HRESULT Pansharpener::Read(const Request& hostRequest, PixelBlock& out) const {
  const Request request = m_inputs.WithReader(hostRequest);
  constexpr double tolerance = 1 + 1e-6;  // for cells that only differ by rounding
  // Counts colour cells along one side of a requested cell. With colour cells of 2, a limit of 1
  // and a request for cells of 4, the count is 2 and the colours are returned unsharpened.
  if (m_largestSharpenedCell > 0 &&
      CountCells(m_inputs.colour.raster->view.grid, request.grid) > m_largestSharpenedCell * tolerance)
    return m_inputs.colour.Read(request, out);

  const Input colour = m_inputs.colour.SliceOf(request), pan = m_inputs.pan.SliceOf(request),
              infrared = m_inputs.infrared.SliceOf(request);
  std::shared_ptr<const PanSharpenGramSchmidt> model;
  // Without an infrared image, the list repeats `pan`, because it must not contain null.
  RETURN_IF_FAILED(m_models.Get({colour.raster, pan.raster, infrared.raster ? infrared.raster : pan.raster}, model,
                                [&](PanSharpenGramSchmidt& newModel) { return ComputeModel(request, newModel); }));

  // With nearest neighbour, large colour cells would be visible as blocks.
  const ComPtr<Raster> reader = request.reader->Copy();
  // Changes the copy, so the reader of the request keeps its method. Methods that take all cells
  // are replaced by bilinear too.
  if (rstResamplingTypes& method = reader->view.resampling; method == rstNearest || TakesAllCells(method))
    method = rstBilinear;
  // Infrared is an operand but has no output band: it counts in the simulated band alone.
  return MapRunsAcrossBands(m_operands, {request.column, request.row, reader, request.grid}, out,
                            m_inputs.colour.BandCount(), Store::RoundClamp.Within(m_resultRange),
                            [&](const Run<double>& run) { Sharpen(run, *model); });
}

ALSO_FOR_AVX2 void Pansharpener::Sharpen(const Run<double>& run, const PanSharpenGramSchmidt& model) const {
  const std::int64_t count = run.count;
  const bool takesRatio = m_type == toviPansharpeningRatio || m_type == toviPansharpeningWeightedRatio;
  const double dark = m_valueOfZeroReflectance;
  double simulated[pixelsPerRun], detail[pixelsPerRun];
  model.ForwardTransform(run.In(0), run.stride, count, simulated);
  model.AdjustPanGainBias(run.In(run.inputs - 1), count, detail);
  if (takesRatio) {
    // Both bands are measured from the dark value. With dark 10, panchromatic 130 and simulated
    // 70, the factor is 120 / 60 = 2, and a colour of 40 becomes 30 * 2 + 10 = 70. Where the
    // simulated value equals dark, a factor of 1 keeps the colour and avoids a division by 0.
    for (std::int64_t i = 0; i < count; ++i)
      detail[i] = simulated[i] == dark ? 1 : (detail[i] - dark) / (simulated[i] - dark);
  } else {
    for (std::int64_t i = 0; i < count; ++i) detail[i] -= simulated[i];
  }
  for (std::int32_t band = 0; band < run.outputs; ++band) {
    const double* const colour = run.In(band);
    // Gram-Schmidt scales the difference for each band: a detail of 6 with a share of 0.5 adds 3.
    // The additive method adds the full difference, and the ratio methods do not use the share.
    const double share = m_type == toviPansharpeningGramSchmidt ? model.ShareOf(band) : 1;
    double* const out = run.Out(band);
    for (std::int64_t i = 0; i < count; ++i)
      out[i] = takesRatio ? (colour[i] - dark) * detail[i] + dark : colour[i] + share * detail[i];
  }
}

}  // namespace tovi
