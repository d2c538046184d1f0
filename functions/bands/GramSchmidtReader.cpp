/*
 * Sharpens a colour raster with the detail of a panchromatic one, block by block. Bind must run
 * first, since it keeps the inputs and any given weights. Read chooses how many output pixels go
 * along a colour cell, and passes on the plain colour raster where nothing is gained. Otherwise it
 * takes a model for the pair of slices, with weights and, if whole-image statistics are known, a
 * global transform; without these, the transform comes from the cells around the block. Both
 * rasters are read on grids aligned to the colour cells, sharpened there, and resampled to the
 * block.
 */
#include "functions/bands/GramSchmidtReader.h"

#include <bit>
#include <cmath>
#include <numeric>

#include "platform/host/rasters/MemoryDataset.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/pelmora/function/InputSample.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

constexpr std::int32_t largestRatio = 16;  // beyond it the colours say too little about a panchromatic cell
constexpr std::int64_t localSide = 256;    // colour cells along a side that make local statistics stable
constexpr std::int32_t tileSide = 1024;    // of passes over a whole image

// Scales to the sum 1; false when the sum is not positive.
bool Normalise(std::vector<double>& weights) {
  const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
  // Written so that NaN fails too. On failure the weights are left as they were.
  if (!(sum > 0 && std::isfinite(sum))) return false;
  for (double& weight : weights) weight /= sum;
  return true;
}

// What is known about the values of a whole image.
struct Knowledge {
  // The two are filled independently: stored statistics can supply a maximum although their
  // distribution is rejected.
  std::optional<Distribution> distribution;
  std::optional<double> maximum;
};

// Where the raster's bands stand in their stored rows of covariances: a function that picked them says so.
std::vector<std::int32_t> SourceIndexes(const Raster& raster) {
  std::vector<std::int32_t> named, own;
  for (const BandOf& band : raster.view.bands) {
    // The size of `own` is the position of the current band, so `own` must grow only at the end of
    // the loop.
    const Variant value = raster.BandProperty(c_name_SourceBandIndex, static_cast<std::int32_t>(own.size()));
    std::int32_t index = 0;
    // An index equal to the previous one is dropped. Three bands that all report 0 give one name
    // for three bands, which the size check below then rejects.
    if (!IsEmpty(value) && To(value, index) && (named.empty() || index != named.back())) named.push_back(index);
    own.push_back(band.index);
  }
  return named.size() == own.size() ? named : own;
}

// Of one band with each of the raster's; empty when they are not stored.
std::vector<double> StoredCovariances(const Raster& raster, const BandStatistics& statistics) {
  std::vector<double> row;
  for (const std::int32_t index : SourceIndexes(raster)) {
    // One index outside the stored row discards the whole row, because a shorter one would no
    // longer line up with the raster's bands.
    if (!raster.view.Dataset() || index < 0 || index >= std::ssize(statistics.covariances)) return {};
    row.push_back(statistics.covariances[static_cast<std::size_t>(index)]);
  }
  return row;
}

// Bands that were stacked from several files bring rows that speak of other neighbours, and these don't mirror.
bool IsSymmetric(const BandMatrix& covariance) {
  constexpr double tolerance = 1e-6;  // of the correlation; files keep a limited number of digits
  for (std::size_t a = 0; a < covariance.size(); ++a)
    for (std::size_t b = 0; b < a; ++b) {
      // Dividing a covariance by this scale gives a correlation. With variances of 100 and 400 the
      // scale is 200, so the mirrored values may differ by 0.0002. A NaN counts as asymmetric.
      const double scale = std::sqrt(covariance[a][a] * covariance[b][b]);
      if (!(std::abs(covariance[a][b] - covariance[b][a]) <= tolerance * scale)) return false;
    }
  return true;
}

// Stored statistics serve when they come from at least every second pixel and their covariances fit their deviations.
Knowledge StoredKnowledge(const Raster& raster) {
  const auto bands = static_cast<std::size_t>(raster.BandCount());
  std::vector<BandStatistics> stored(bands);
  Knowledge known;
  for (std::size_t band = 0; band < bands; ++band) {
    if (!GetStoredStatistics(raster, static_cast<std::int32_t>(band), stored[band])) return {};
    // Starting from -1 means that a raster with only negative maxima ends below zero, and its
    // maximum is then dropped as unknown.
    known.maximum = std::max(known.maximum.value_or(-1), stored[band].maximum);
  }
  if (*known.maximum < 0) known.maximum.reset();

  Distribution distribution;
  for (std::size_t band = 0; band < bands; ++band) {
    const BandStatistics& statistics = stored[band];
    // From here on, a rejected band returns `known` with its maximum but without a distribution,
    // so callers must test the two separately.
    if (statistics.skipFactorX > 2 || statistics.skipFactorY > 2) return known;
    std::vector<double> row{statistics.standardDeviation * statistics.standardDeviation};
    if (bands > 1) row = StoredCovariances(raster, statistics);
    // The band's own entry in the row must be its variance. For a deviation of 12.5, a stored
    // 156.25 passes, but 160 has the root 12.65 and is rejected. This catches rows whose indexes
    // don't match the raster's bands.
    if (row.empty() || !(std::abs(std::sqrt(row[band]) - statistics.standardDeviation) <= 0.1)) return known;
    distribution.means.push_back(statistics.mean);
    distribution.covariance.push_back(std::move(row));
  }
  if (IsSymmetric(distribution.covariance)) known.distribution = std::move(distribution);
  return known;
}

// Reads the whole raster in tiles, which is costly, so BuildModel calls it only if no stored
// distribution serves. It replaces a stored maximum as well as the distribution.
HRESULT LearnFromPixels(const Input& input, Knowledge& known) {
  Moments moments(input.BandCount());
  const HRESULT result = ReadTiles(*input.raster, {}, input.PixelType(), {tileSide, tileSide},
                                   [&](std::int32_t, std::int32_t, PixelBlock& tile) {
                                     moments.Add(tile);
                                     return S_OK;
                                   });
  if (Failed(result)) return ChainError(result, {}, input.argument, u"The raster cannot be read.");
  known = {moments.Summarise(), moments.Maximum()};
  return S_OK;
}

// The largest number with as many bits: 11-bit data stay 11-bit data.
double FillBits(double value) {
  // Rounds to a whole number, and the cap keeps the conversion within 64 bits. A value of 1500
  // needs 11 bits, which gives 2047; 0 needs none and stays 0.
  const auto whole = static_cast<std::uint64_t>(std::min(value + 0.5, 1e18));
  return std::ldexp(1.0, static_cast<int>(std::bit_width(whole))) - 1;
}

}  // namespace

// Only the left and top edges are limited, to 0. The right and bottom ones may pass the raster's
// last column and row.
GramSchmidtReader::Window GramSchmidtReader::Window::Grown(std::int64_t dx, std::int64_t dy) const {
  return {std::max<std::int64_t>(left - dx, 0), std::max<std::int64_t>(top - dy, 0), right + dx, bottom + dy};
}

// Rounds width and height up to multiples of 8, so 10 cells become 16. Left and top stay in place,
// so offsets counted from them remain valid.
GramSchmidtReader::Window GramSchmidtReader::Window::Padded() const {
  return {left, top, left + (right - left + 7) / 8 * 8, top + (bottom - top + 7) / 8 * 8};
}

HRESULT GramSchmidtReader::Bind(const Binding& binding, const PansharpeningInputs& inputs) {
  // Only the address is kept, so the inputs must outlive this reader.
  m_inputs = &inputs;
  m_enforcesGlobal = PansharpeningSwitches::EnforceGlobal(binding.arguments);
  constexpr const char16_t* name = u"Weights";
  // Without given weights m_weights stays empty, which tells BuildModel to estimate them.
  if (!binding.arguments.Has(name)) return S_OK;
  m_weights = NumbersOf(binding.arguments.Value(name));
  const auto bands = static_cast<std::size_t>(inputs.colour.BandCount());
  if (m_weights.size() < bands) return binding.Refuse(name, E_INVALIDARG, u"Each band needs a weight.");
  // Surplus weights go before the scaling, so that those in use sum to 1: for three bands, 1, 1,
  // 2, 5 becomes 0.25, 0.25, 0.5.
  m_weights.resize(bands);
  return Normalise(m_weights) ? S_OK : binding.Refuse(name, E_INVALIDARG, u"The sum of the weights must be positive.");
}

// All of the panchromatic detail when the reader can show more than half of it, else half; none when it shows no more
// than the colour cells do.
std::optional<GramSchmidtReader::Ratio> GramSchmidtReader::ChooseRatio(const WKSEnvelope& box, std::int32_t width,
                                                                       std::int32_t height) const {
  const Grid &colour = ColourGrid(), &pan = m_inputs->pan.raster->view.grid;
  WKSEnvelope panBox = pan.extent;
  if (Failed(Project(panBox, pan.reference, colour.reference))) return std::nullopt;
  const auto along = [](double colourCell, double panCell, double readerCell) {
    // Adding 0.8 before truncating rounds up from a fraction of 0.2: a quotient of 3.1 gives 3,
    // but 3.2 gives 4. A result of 0, also for NaN, rules out sharpening.
    const double full = std::trunc(colourCell / panCell + 0.8);
    if (!(full >= 1 && full <= largestRatio)) return 0;
    // With colour cells of 2 and panchromatic cells of 0.5, `full` is 4. Reader cells of 0.5 show
    // 4 and get ratio 4, cells of 1 show 2 and get 2, and cells of 2 show 1 and get 1. The 0.001
    // keeps rounding from adding a cell.
    const double shown = std::ceil(colourCell / readerCell - 0.001);
    const std::int32_t whole = static_cast<std::int32_t>(full), half = whole / 2;
    return shown > half ? whole : shown > 1 ? half : 1;
  };
  const Ratio ratio{along(colour.CellWidth(), panBox.Width() / pan.columns, box.Width() / width),
                    along(colour.CellHeight(), panBox.Height() / pan.rows, box.Height() / height)};
  const bool sharpens = ratio.across > 0 && ratio.down > 0 && (ratio.across > 1 || ratio.down > 1);
  return sharpens ? std::optional(ratio) : std::nullopt;
}

// None when the box misses the raster.
std::optional<GramSchmidtReader::Window> GramSchmidtReader::CellsUnder(const WKSEnvelope& box) const {
  const Grid& grid = ColourGrid();
  constexpr double slack = 1e-6;  // of a cell: an edge that rounding has moved takes in no further cell
  const double left = std::floor((box.xmin - grid.extent.xmin) / grid.CellWidth() + slack);
  const double right = std::ceil((box.xmax - grid.extent.xmin) / grid.CellWidth() - slack);
  const double top = std::floor((grid.extent.ymax - box.ymax) / grid.CellHeight() + slack);
  const double bottom = std::ceil((grid.extent.ymax - box.ymin) / grid.CellHeight() - slack);
  if (!(right > 0 && bottom > 0 && left < grid.columns && top < grid.rows)) return std::nullopt;
  const auto within = [](double cell, std::int32_t count) {
    return static_cast<std::int64_t>(std::clamp<double>(cell, 0, count));
  };
  // The right and bottom edges are exclusive. A box narrower than the slack could otherwise end
  // where it starts, so at least one cell is taken before the limits of the raster apply.
  return Window{within(left, grid.columns), within(top, grid.rows), within(std::max(right, left + 1), grid.columns),
                within(std::max(bottom, top + 1), grid.rows)};
}

// Rows count downwards from ymax. The ratio divides cells without moving the extent, so a window
// of 10 by 10 cells at ratio 4 has 40 by 40 pixels, and whole groups of 4 by 4 cover each colour
// cell.
Grid GramSchmidtReader::GridOf(const Window& window, Ratio ratio) const {
  const Grid& grid = ColourGrid();
  const auto x = [&](std::int64_t column) { return grid.extent.xmin + static_cast<double>(column) * grid.CellWidth(); };
  const auto y = [&](std::int64_t row) { return grid.extent.ymax - static_cast<double>(row) * grid.CellHeight(); };
  return {{x(window.left), y(window.bottom), x(window.right), y(window.top)},
          window.Width() * ratio.across,
          window.Height() * ratio.down,
          grid.reference};
}

HRESULT GramSchmidtReader::ReadWindow(const Input& input, const Raster& reader, const Grid& grid,
                                      ComPtr<PixelBlock>& out) const {
  // The grid and resampling are changed on a copy, as the caller's reader is still needed with its
  // own.
  const ComPtr<Raster> windowReader = reader.Copy();
  windowReader->view.grid = grid;
  windowReader->view.resampling = rstBilinear;
  out = PixelBlock::Create(grid.columns, grid.rows, input.BandCount(), input.PixelType());
  return input.Read({0, 0, windowReader, grid}, *out);
}

// Grows the window until it has enough cells for statistics of its own, and once more if most of them are invalid.
HRESULT GramSchmidtReader::ReadSurroundings(const Raster& reader, Window& window, ComPtr<PixelBlock>& colour) const {
  const std::int64_t columns = window.Width(), rows = window.Height(), wanted = localSide * localSide;
  // Cells to add on each side, rounded up: from 100 to 256 takes 78. It is 0 when the side is long
  // enough.
  const auto toReach = [](std::int64_t side, std::int64_t now) {
    return std::max<std::int64_t>(side - now + 1, 0) / 2;
  };
  if (columns < localSide && rows < localSide)
    window = window.Grown(toReach(localSide, columns), toReach(localSide, rows));
  else if (columns < localSide) window = window.Grown(toReach(wanted / rows, columns), 0);
  else if (rows < localSide) window = window.Grown(0, toReach(wanted / columns, rows));
  window = window.Padded();
  RETURN_IF_FAILED(ReadWindow(m_inputs->colour, reader, GridOf(window, {1, 1}), colour));
  if (colour->Mask(0).CountValidBits() >= wanted / 2) return S_OK;
  // The caller's window changes along with the block, because Read places the panchromatic pixels
  // and the offsets by it.
  window = window.Grown(localSide / 4, localSide / 4).Padded();
  return ReadWindow(m_inputs->colour, reader, GridOf(window, {1, 1}), colour);
}

HRESULT GramSchmidtReader::CheckTypes() const {
  const auto check = [](const Input& input, TextView step) {
    if (PanSharpenGramSchmidt::CanSharpen(input.PixelType())) return S_OK;
    ChainError(E_FAIL, {}, {}, u"Error in PanSharpenGramSchmidt::Run(...): " + String(step));
    return ChainError(E_FAIL, {}, input.argument, u"Gram-Schmidt sharpens only pixels of U8, U16, S16, U32 and S32.");
  };
  RETURN_IF_FAILED(check(m_inputs->colour, u"copy color to GS block failed"));
  return check(m_inputs->pan, u"copy hi res pan block failed");
}

// The regression of the panchromatic band on the colour bands, without its negative weights.
HRESULT GramSchmidtReader::EstimateWeights(const Request& asked, const Distribution& colour, const Distribution& pan,
                                           std::vector<double>& out) const {
  const ComPtr<Raster> reader = m_inputs->pan.raster->Copy();
  reader->view.slices = asked.output->view.slices;
  const Grid& grid = reader->view.grid;
  const std::int64_t across = (std::int64_t{grid.columns} + tileSide - 1) / tileSide;
  // Each tile has a slot of its own, so parallel parts never write to the same element and need no
  // lock.
  std::vector<PanCovariance> tiles(
      static_cast<std::size_t>(across * ((std::int64_t{grid.rows} + tileSide - 1) / tileSide)));
  const auto accumulate = [&](std::int64_t first, std::int64_t end) -> HRESULT {
    for (std::int64_t tile = first; tile < end; ++tile) {
      if (IsCancelled()) return E_CANCELLED;
      WKSEnvelope box;
      // Tiles are numbered row by row. With 3 across, tile 4 starts at column 1024 and row 1024.
      RETURN_IF_FAILED(m_inputs->Locate({tile % across * tileSide, tile / across * tileSide, reader, grid}, tileSide,
                                        tileSide, box));
      const auto ratio = ChooseRatio(box, tileSide, tileSide);
      const auto cells = CellsUnder(box);
      if (!ratio || !cells) continue;
      const Window window = cells->Grown(1, 1).Padded();
      ComPtr<PixelBlock> coarse, fine;
      RETURN_IF_FAILED(ReadWindow(m_inputs->colour, *reader, GridOf(window, {1, 1}), coarse));
      RETURN_IF_FAILED(ReadWindow(m_inputs->pan, *reader, GridOf(window, *ratio), fine));
      tiles[static_cast<std::size_t>(tile)] =
          PanSharpenGramSchmidt::AccumulatePanMSCovar(*fine, *coarse, colour.means, pan.means[0]);
    }
    return S_OK;
  };
  RETURN_IF_FAILED(ParallelParts(std::ssize(tiles), 1, 1, accumulate));

  double count = 0;
  std::vector<double> withPan(colour.means.size());
  for (const PanCovariance& tile : tiles) {
    count += tile.count;
    for (std::size_t band = 0; band < tile.sums.size(); ++band) withPan[band] += tile.sums[band];
  }
  // The sums become covariances only after all tiles are added, so each tile counts by its number
  // of samples. The lower limit of 1 avoids a division by zero.
  for (double& sum : withPan) sum /= std::max(count, 1.0);
  out = PanSharpenGramSchmidt::ComputeMSToPanWeights(colour.covariance, withPan);
  for (double& weight : out) weight = std::max(weight, 0.0);
  if (Normalise(out)) return S_OK;
  return ChainError(E_FAIL, {}, u"Weights", u"No band goes with the panchromatic one, so the weights must be given.");
}

HRESULT GramSchmidtReader::BuildModel(const Request& asked, const Input& colourSlice, const Input& panSlice,
                                      Model& model) const {
  RETURN_IF_FAILED(CheckTypes());
  Knowledge pan = StoredKnowledge(*panSlice.raster), colour = StoredKnowledge(*colourSlice.raster);
  // Given weights without the global switch need no pass over the pixels: if stored statistics are
  // lacking, Read falls back to local ones. Estimating weights needs both distributions, which are
  // dereferenced below.
  if (m_enforcesGlobal || m_weights.empty()) {
    if (!pan.distribution) RETURN_IF_FAILED(LearnFromPixels(panSlice, pan));
    if (!colour.distribution) RETURN_IF_FAILED(LearnFromPixels(colourSlice, colour));
  }
  model.weights = m_weights;
  if (m_weights.empty()) {
    RETURN_IF_FAILED(EstimateWeights(asked, *colour.distribution, *pan.distribution, model.weights));
    // With slices, weights are estimated for one pair of slices at a time, so no single set would
    // hold for the whole raster.
    const bool hasSlices = m_inputs->pan.raster->Slices() || m_inputs->colour.raster->Slices();
    if (onWeights && !hasSlices) onWeights(model.weights);
  }
  if (pan.maximum && colour.maximum) model.maximum = FillBits(std::max(*pan.maximum, *colour.maximum));
  if (pan.distribution && colour.distribution)
    model.global.emplace(model.weights, *colour.distribution, *pan.distribution, model.maximum);
  return S_OK;
}

HRESULT GramSchmidtReader::Read(const Request& asked, PixelBlock& out) const {
  const Request request = m_inputs->WithReader(asked);
  WKSEnvelope box;
  RETURN_IF_FAILED(m_inputs->Locate(request, out.Width(), out.Height(), box));
  const auto ratio = ChooseRatio(box, out.Width(), out.Height());
  // Decided before the model is requested, so that reads too coarse to sharpen don't cause a pass
  // over the images.
  if (!ratio) return m_inputs->colour.Read(request, out);
  const Input colourSlice = m_inputs->colour.SliceOf(request), panSlice = m_inputs->pan.SliceOf(request);
  std::shared_ptr<const Model> model;
  RETURN_IF_FAILED(m_models.Get({colourSlice.raster, panSlice.raster}, model,
                                [&](Model& fresh) { return BuildModel(request, colourSlice, panSlice, fresh); }));
  const auto cells = CellsUnder(box);
  if (!cells) {
    out.Clear();
    return S_FALSE;
  }

  // The block needs the cells under it and one more to be resampled from, and those need one more to be interpolated.
  const Window sharpened = cells->Grown(1, 1);
  const Raster& reader = *request.output;
  Window window = sharpened.Grown(1, 1);
  ComPtr<PixelBlock> colour, pan;
  // ReadSurroundings may enlarge the window, so the panchromatic read and the offsets must come
  // after it.
  if (model->global) RETURN_IF_FAILED(ReadWindow(m_inputs->colour, reader, GridOf(window, {1, 1}), colour));
  else RETURN_IF_FAILED(ReadSurroundings(reader, window, colour));
  RETURN_IF_FAILED(ReadWindow(m_inputs->pan, reader, GridOf(window, *ratio), pan));

  const Grid grid = GridOf(sharpened, *ratio);
  const auto pixels = PixelBlock::Create(grid.columns, grid.rows, colour->Bands(), colour->Type());
  const PanSharpenGramSchmidt transform =
      model->global ? *model->global : PanSharpenGramSchmidt::OfBlocks(model->weights, *pan, *colour, model->maximum);
  // The offsets say where the sharpened part starts within the window, in fine pixels. If the
  // block's cells start at column 10, `sharpened` starts at 9 and an unenlarged window at 8, which
  // at ratio 4 gives 4. At the raster's left edge both start at 0, and so does the offset.
  transform.Run(*pan, *colour, static_cast<std::int32_t>(sharpened.left - window.left) * ratio->across,
                static_cast<std::int32_t>(sharpened.top - window.top) * ratio->down, *pixels);
  return ReadAligned(*MakeMemoryDataset(grid, pixels)->FullRaster(), &reader, request.column, request.row, out,
                     ReadGrid | ReadResampling);
}

}  // namespace tovi
