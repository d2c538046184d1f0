#include "platform/toolkit/inputs/Series.h"

#include <pthread.h>

#include <numeric>

#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/rasters/SeriesBlocks.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/host/stored/CubeDataset.h"
#include "platform/host/stored/UncachedRead.h"
#include "platform/parallel/Budget.h"
#include "platform/runtime/UsableMemory.h"

namespace tovi {
namespace {

// Bytes of the series that each thread reads at a time. They fit into the processor's caches, unless a file would then
// have to decompress the same block for several parts.
constexpr std::int64_t usualBytes = std::int64_t{63} << 18;  // a little less than 16 MiB
// Bytes of the series that are assembled at a time, if a part is stored slice by slice.
constexpr std::int64_t mostTransposedBytes = 4 << 20;
std::int64_t SeriesMemory() { return UsableMemory() / 8; }
// The largest parts.
std::int64_t MostBytes() { return std::min(std::int64_t{256} << 20, SeriesMemory()); }
// Parts above this size share a budget, which is enough for four threads with the largest parts, or for one on a small
// machine.
std::int64_t MostBytesWithoutBudget() {
  return std::min(std::int64_t{64} << 20, SeriesMemory() / GetProcessorCount());  // each thread may have one
}
Budget* NewBudget() { return new Budget(std::min(std::int64_t{1} << 30, SeriesMemory())); }

// Floats represent all values of the smaller types exactly.
rstPixelType TypeOfSeries(rstPixelType type) {
  return type == rstU32 || type == rstS32 || type == rstF64 ? rstF64 : rstF32;
}

// The blocks that the input decompresses or computes as a whole, on the grid that is read.
struct SourceBlocks {
  std::int32_t width = 0, height = 0;  // 0: any part will do
  std::int64_t column = 0, row = 0;    // position of the output's first pixel, relative to the first block
  bool areOfSlices = false;            // each slice is read separately, often from its own file
};

bool ReadsSliceBySlice(const BasicRasterDataset& dataset, const RasterView& view) {
  const ComPtr<MultidimensionalInfo>& slices = dataset.About().slices;
  return slices && slices->layout != LayoutSeries && !dataset.ReadsSeries(view, view.pixelType);
}

SourceBlocks BlocksOf(const Raster& source, const Request& request) {
  const BasicRasterDataset* const dataset = source.view.Dataset();
  if (!dataset) return {};
  const BasicRasterDataset::Description& about = dataset->About();
  SourceBlocks blocks{.areOfSlices = ReadsSliceBySlice(*dataset, source.view)};
  if (HasChunks(*dataset)) {
    blocks.width = about.blockWidth;
    blocks.height = about.blockHeight;
  } else if (blocks.areOfSlices) {
    constexpr double usualTile = 256;  // of raster files
    blocks.width = static_cast<std::int32_t>(about.tileSize.x > 0 ? about.tileSize.x : usualTile);
    blocks.height = static_cast<std::int32_t>(about.tileSize.x > 0 ? std::max(about.tileSize.y, 1.0) : usualTile);
  }
  if (blocks.width == 0) return blocks;
  const Grid &native = about.native, &read = request.grid;
  const double columns = (read.extent.xmin - native.extent.xmin) / native.CellWidth();
  const double rows = (native.extent.ymax - read.extent.ymax) / native.CellHeight();
  const auto isSame = [](double a, double b) { return std::fabs(a - b) <= std::fabs(b) * 1e-6; };
  if (!isSame(read.CellWidth(), native.CellWidth()) || !isSame(read.CellHeight(), native.CellHeight()))
    return {.areOfSlices = blocks.areOfSlices};
  blocks.column = request.column + std::llround(columns);
  blocks.row = request.row + std::llround(rows);
  return blocks;
}

// Returns the size of the parts in which the series of a block are read: about `wantedBytes`, or at least one source
// block if it fits into `mostBytes`.
TileSize PartSizeFor(const PixelBlock& out, std::int64_t pixelBytes, const SourceBlocks& blocks,
                     std::int64_t wantedBytes, std::int64_t mostBytes) {
  const std::int64_t wantedPixels = std::max<std::int64_t>(wantedBytes / pixelBytes, 1);
  const auto width = static_cast<std::int32_t>(std::min<std::int64_t>(out.Width(), wantedPixels));
  const auto height = static_cast<std::int32_t>(std::clamp<std::int64_t>(wantedPixels / width, 1, out.Height()));
  const std::int32_t blockWidth = std::min(blocks.width, out.Width()),
                     blockHeight = std::min(blocks.height, out.Height());
  if (width >= blockWidth && height >= blockHeight) return {width, height};
  const std::int64_t mostPixels = std::max<std::int64_t>(mostBytes / pixelBytes, 1),
                     blockPixels = std::int64_t{blockWidth} * blockHeight;
  if (blockPixels > mostPixels) {
    // Equal parts can reuse the same memory.
    const auto columns = static_cast<std::int32_t>(std::min<std::int64_t>(blockWidth, mostPixels));
    const auto rows = static_cast<std::int32_t>(mostPixels / columns), parts = (blockHeight + rows - 1) / rows;
    return {columns, (blockHeight + parts - 1) / parts};
  }
  const std::int64_t across = std::max<std::int64_t>(wantedPixels / blockPixels, 1) * blockWidth;
  return {static_cast<std::int32_t>(std::min<std::int64_t>(across, out.Width())), blockHeight};
}

// Returns the number of columns or rows of the part that begins at `first`: at most `size`. If possible, the part ends
// at the border of a source block, so that the next part does not need the same block.
std::int32_t PartLength(std::int32_t first, std::int32_t size, std::int32_t total, std::int32_t blockSize,
                        std::int64_t offsetInBlocks) {
  if (total - first <= size) return total - first;
  const std::int64_t beyondBorder = blockSize > 0 ? (offsetInBlocks + first + size) % blockSize : 0;
  return beyondBorder >= 0 && beyondBorder < size ? size - static_cast<std::int32_t>(beyondBorder) : size;
}

// Computes all bands of a part from the series in the first band of each input.
HRESULT Compute(std::span<const ComPtr<PixelBlock>> inputs, PixelBlock& part, const Store& rule,
                FunctionRef<void(const SeriesRun&)> formula) {
  const std::int32_t outputs = part.Bands();
  std::vector<BandOfBlock> bands;
  for (const ComPtr<PixelBlock>& input : inputs) bands.push_back({*input, /*band=*/0});
  IntersectMasks(bands, part, /*band=*/0);
  constexpr std::int64_t step = 64, fewest = 256;
  return ParallelParts(part.Count(), step, fewest, [&](std::int64_t first, std::int64_t end) -> HRESULT {
    std::vector<double> results(static_cast<std::size_t>(outputs * pixelsPerRun));
    std::vector<PixelSeries> series(inputs.size());
    for (; first < end; first += pixelsPerRun) {
      if (IsCancelled()) return E_CANCELLED;
      const std::int64_t count = std::min(pixelsPerRun, end - first);
      for (std::size_t k = 0; k < inputs.size(); ++k) {
        const PixelBlock& input = *inputs[k];
        series[k] = {input.Pixels(0) + static_cast<std::size_t>(first) * input.BytesPerPixel(), input.Type() == rstF32,
                     static_cast<std::size_t>(input.SeriesLength())};
      }
      const BitMask mask = part.Mask(0);
      formula({first, count, series, outputs, results.data(), mask});
      // The first band is stored last, because storing may change its mask, which the other bands copy.
      for (std::int32_t k = outputs - 1; k >= 0; --k) {
        const auto firstByte = static_cast<std::size_t>(first / 8);
        if (k > 0) std::copy_n(mask.GetBits() + firstByte, MaskBytes(count), part.Mask(k).GetBits() + firstByte);
        StorePixels(results.data() + k * count, part, k, first, count, rule);
      }
    }
    return S_OK;
  });
}

// Returns the input as a raster whose blocks contain the series of its first bands.
Input SeriesOf(const Input& input, const SeriesAxis& axis, std::int32_t bands) {
  Input source = input;
  std::vector<std::int32_t> chosen(static_cast<std::size_t>(bands));
  std::iota(chosen.begin(), chosen.end(), 0);
  source.raster = input.raster->WithBands(chosen);
  RasterView& view = source.raster->view;
  view.slices = axis.slices;
  view.slicesAreFixed = view.missingSlicesAreNaN = true;
  view.pixelType = TypeOfSeries(view.pixelType);
  return source;
}

}  // namespace

SeriesAxis AxisOf(const Raster& input, TextView dimension, const Raster* reader) {
  SeriesAxis axis;
  const ComPtr<MultidimensionalInfo> info = input.Slices();
  if (!info) return axis;
  const CubeInfo& cube = info->cube;
  const auto isAlong = [&](const SliceDefinition::Entry& entry) {
    return std::ranges::any_of(cube.variables, [&](const CubeVariable& variable) {
      const CubeDimension* const along = variable.Find(dimension);
      return along && along->IsCalled(entry.dimension);
    });
  };
  SliceDefinition requested = reader ? reader->view.slices : SliceDefinition();
  // If the output keeps the dimension, its entry may be the only one that names the variable.
  for (SliceDefinition::Entry& entry : requested.entries)
    if (isAlong(entry) && cube.Find(entry.variable)) entry = {.variable = entry.variable};
  std::erase_if(requested.entries, isAlong);
  const std::vector<Slice> first = MatchSlices(cube, requested).Slices(/*limit=*/1);
  if (first.empty()) return axis;
  const CubeVariable& variable = cube.variables[first[0].variable];
  axis.slices = {.entries = {{.variable = variable.name}}};
  for (std::size_t i = 0; i < variable.dimensions.size(); ++i) {
    const CubeDimension& other = variable.dimensions[i];
    if (other.IsCalled(dimension)) {
      axis.values = other.values;
      axis.positions = PositionsOf(other);
    } else {
      axis.slices.entries.push_back({variable.name, other.name, {other.values[first[0].values[i]]}});
    }
  }
  // The input may show only some slices of its dataset.
  if (!input.view.slices.entries.empty())
    axis.slices.entries.push_back({variable.name, String(dimension), axis.values});
  return axis;
}

SeriesAxis AllSlicesOf(const Input& input, const Request& request) {
  SeriesAxis all;
  all.values.resize(1);
  const ComPtr<MultidimensionalInfo> info = input.raster->Slices();
  if (!info) {
    all.slices = input.raster->view.slices;
    return all;
  }
  SliceDefinition requested;
  if (request.reader)
    for (const SliceDefinition::Entry& entry : request.reader->view.slices.entries)
      if (const String& nameInInput = input.InputNameOf(entry.variable); info->cube.Find(nameInInput))
        requested.entries.push_back({nameInInput});
  const std::vector<Slice> first = MatchSlices(info->cube, requested).Slices(/*limit=*/1);
  if (first.empty()) return all;
  const CubeVariable& variable = info->cube.variables[first[0].variable];
  all.slices.entries.push_back({variable.name});
  // The input may show only some slices of its dataset.
  if (!input.raster->view.slices.entries.empty())
    for (const CubeDimension& dimension : variable.dimensions)
      all.slices.entries.push_back({variable.name, dimension.name, dimension.values});
  all.values.resize(static_cast<std::size_t>(std::max<std::int64_t>(variable.SliceCount(), 1)));
  return all;
}

// Returns the slices of one raster that belong to those of a variable that several rasters share.
static SeriesAxis AxisForShared(const CubeInfo& cube, const String& ownName, const CubeInfo& shared) {
  SeriesAxis axis;
  SliceDefinition selection;
  for (const CubeDimension& dimension : shared.variables[0].dimensions)
    selection.entries.push_back({ownName, dimension.name, dimension.values});
  axis.slices = Resolve(cube, selection);
  std::map<std::int32_t, std::size_t> places;  // positions in the series, by the index of the slice
  for (const Slice& slice : MatchSlices(cube, axis.slices).Slices()) places.emplace(slice.index, places.size());
  axis.values.resize(places.size());
  bool isInOrder = true;
  for (const Slice& slice : MatchSlices(shared, {}).Slices()) {
    SliceDefinition sharedSlice = shared.DefinitionOf(slice);
    for (SliceDefinition::Entry& entry : sharedSlice.entries) entry.variable = ownName;
    const std::vector<Slice> found = MatchSlices(cube, sharedSlice).Slices(/*limit=*/1);
    const std::size_t place = found.empty() ? 0 : places[found[0].index];
    isInOrder = isInOrder && place == axis.order.size();
    axis.order.push_back(place);
  }
  if (isInOrder && axis.order.size() == axis.Length()) axis.order.clear();
  return axis;
}

std::vector<SeriesAxis> SharedSeriesOf(const InputList<const Input>& inputs, const MergeRules& rules,
                                       String& variable) {
  std::vector<ComPtr<MultidimensionalInfo>> described;
  std::vector<const CubeInfo*> cubes;
  for (const Input* input : inputs) {
    if (!described.emplace_back(input->raster->Slices())) return {};
    cubes.push_back(&described.back()->cube);
  }
  CubeInfo shared = MergeCubes(cubes, rules);
  std::erase_if(shared.variables, [](const CubeVariable& each) { return each.SliceCount() == 0; });
  if (shared.variables.empty()) return {};
  shared.variables.resize(1);
  variable = shared.variables[0].name;
  std::vector<SeriesAxis> axes;
  for (std::size_t i = 0; i < inputs.size(); ++i)
    axes.push_back(AxisForShared(*cubes[i], inputs[i]->InputNameOf(variable), shared));
  return axes;
}

std::span<const double> PixelSeries::Of(std::int64_t i, std::vector<double>& buffer) const {
  const std::size_t start = static_cast<std::size_t>(i) * length;
  if (!areFloats) return {static_cast<const double*>(values) + start, length};
  std::copy_n(static_cast<const float*>(values) + start, length, buffer.data());
  return buffer;
}

namespace {

// A forked process has none of the threads that hold shares.
Budget* budget = NewBudget();
const int renewsBudgetAfterFork = pthread_atfork(nullptr, nullptr, [] { budget = NewBudget(); });

using SeriesBlocks = std::span<const ComPtr<PixelBlock>>;  // one for each input

// An input, and how its series are read.
struct SeriesSource {
  Input input;                          // from SeriesOf
  rstPixelType ownType;                 // the input's own type
  std::vector<SliceDefinition> slices;  // read one by one; empty if the input returns whole series
};

// Reads all slices in one window of the requested block.
HRESULT ReadStack(const SeriesSource& source, const Request& request, const PixelWindow& window, SliceStack& out) {
  const Input slice = source.input.Copy();
  const auto block = PixelBlock::ForReading(window.width, window.height, slice.BandCount(), slice.PixelType());
  const Request part{request.column + window.column, request.row + window.row, request.reader, request.grid};
  const UncachedRead uncached(out.Bytes());  // GDAL's cache would drop a file's block before the next part needs it
  for (std::size_t i = 0; i < source.slices.size(); ++i) {
    if (IsCancelled()) return E_CANCELLED;
    slice.raster->view.slices = source.slices[i];
    block->SetAllValid();
    RETURN_IF_FAILED(slice.Read(part, *block));
    out.Put(static_cast<std::int32_t>(i), *block);
  }
  return S_OK;
}

// Reads the series of a block, part by part. Calls `processPart` for each, with its position in the block.
HRESULT ReadParts(std::span<const SeriesInput> inputs, std::int32_t bands, const Request& request,
                  const PixelBlock& out, std::int64_t wantedBytes,
                  FunctionRef<HRESULT(SeriesBlocks series, std::int32_t left, std::int32_t top)> processPart) {
  std::vector<SeriesSource> sources;
  std::int64_t pixelBytes = 0, seriesBytes = 0;  // of one pixel's series: as they are read, and as they are processed
  SourceBlocks blocks;                           // of the first file that has any
  // Only reads of files get a share of the budget, because they never wait for another thread that may want one.
  bool areFiles = true, areOfSlices = true;
  for (const auto& [input, axis] : inputs) {
    const Input series = SeriesOf(input, axis, bands);
    const SourceBlocks inputBlocks = BlocksOf(*series.raster, request);
    const std::int64_t numbers = std::ssize(axis.values) * bands;
    SeriesSource& source = sources.emplace_back(SeriesSource{series, input.PixelType(), {}});
    if (inputBlocks.areOfSlices) source.slices = SelectedSlices(series.raster->view);
    if (inputBlocks.areOfSlices && source.slices.size() != axis.Length()) return E_INVALIDARG;
    seriesBytes += numbers * static_cast<std::int64_t>(PixelSize(series.PixelType()));
    pixelBytes += numbers * static_cast<std::int64_t>(
                                PixelSize(inputBlocks.areOfSlices ? input.PixelType() : series.PixelType()));
    if (blocks.width == 0) blocks = inputBlocks;
    areFiles = areFiles && inputBlocks.width > 0 && !inputBlocks.areOfSlices;
    areOfSlices = areOfSlices && inputBlocks.areOfSlices;
  }
  const std::int64_t mostWithoutBudget = MostBytesWithoutBudget();
  if (blocks.areOfSlices) wantedBytes = mostWithoutBudget;  // each part reads all slices, often from as many files
  const TileSize size = PartSizeFor(out, pixelBytes, blocks, wantedBytes, areFiles ? MostBytes() : mostWithoutBudget);
  Budget::Share share;
  if (const std::int64_t bytes = std::int64_t{size.width} * size.height * pixelBytes;
      areFiles && bytes > mostWithoutBudget)
    RETURN_IF_FAILED(budget->Reserve(bytes, share));
  std::vector<ComPtr<PixelBlock>> series;
  const auto processRows = [&](const PixelWindow& window, std::span<const std::optional<SliceStack>> stacks,
                               std::int32_t firstRow) -> HRESULT {
    // Allocating memory for a large part costs as much as reading it.
    if (series.empty() || series[0]->Width() != window.width || series[0]->Height() != window.height) {
      series.clear();
      for (std::size_t k = 0; k < inputs.size(); ++k)
        series.push_back(PixelBlock::ForReading(window.width, window.height, bands, sources[k].input.PixelType(),
                                                static_cast<std::int32_t>(inputs[k].axis.Length())));
    }
    const Request part{request.column + window.column, request.row + window.row, request.reader, request.grid};
    for (std::size_t k = 0; k < inputs.size(); ++k) {
      series[k]->SetAllValid();
      if (stacks[k]) stacks[k]->GetSeries(firstRow, *series[k]);
      else RETURN_IF_FAILED(sources[k].input.Read(part, *series[k]));
    }
    return processPart(series, window.column, window.row);
  };
  std::int32_t rows = 0, columns = 0;
  for (std::int32_t top = 0; top < out.Height(); top += rows) {
    rows = PartLength(top, size.height, out.Height(), blocks.height, blocks.row);
    for (std::int32_t left = 0; left < out.Width(); left += columns) {
      columns = PartLength(left, size.width, out.Width(), blocks.width, blocks.column);
      std::vector<std::optional<SliceStack>> stacks(sources.size());
      for (std::size_t k = 0; k < sources.size(); ++k) {
        if (sources[k].slices.empty()) continue;
        stacks[k].emplace(columns, rows, bands, static_cast<std::int32_t>(sources[k].slices.size()),
                          sources[k].ownType);
        RETURN_IF_FAILED(ReadStack(sources[k], request, {left, top, columns, rows}, *stacks[k]));
      }
      const auto rowsAtOnce = areOfSlices ? static_cast<std::int32_t>(std::clamp<std::int64_t>(
                                                mostTransposedBytes / (seriesBytes * columns), 1, rows))
                                          : rows;
      for (std::int32_t row = 0; row < rows; row += rowsAtOnce)
        RETURN_IF_FAILED(processRows({left, top + row, columns, std::min(rowsAtOnce, rows - row)}, stacks, row));
    }
  }
  return S_OK;
}

// Put stores the results of one pixel in a band, and returns whether the pixel is valid there.
class ResultStore {
 public:
  ResultStore(const Request& request, PixelBlock& out, const Store& rule) : m_out(out), m_rule(rule) {
    const bool isSeries = out.SeriesLength() > 1;
    for (std::int32_t band = 0; isSeries && band < out.Bands(); ++band)
      m_gaps.push_back(request.reader ? ValueOfMissingSlice(request.reader->view, out.Type(), band)
                                      : To<double>(GetNoDataValue(out.Type())));
  }

  bool Put(std::int32_t band, std::int64_t pixel, std::span<const double> results) const {
    bool hasAny = false;
    VisitPixelType(m_out.Type(), [&]<class T>(T) {
      T* const to = m_out.Pixels<T>(band) + pixel * std::ssize(results);
      if (m_gaps.empty()) {
        hasAny = results[0] == results[0];  // not NaN
        if (hasAny) to[0] = StoreValue<T>(results[0], m_rule);
        return;
      }
      const T gap = StoreValue<T>(m_gaps[static_cast<std::size_t>(band)], Store::RoundClamp);
      for (std::size_t i = 0; i < results.size(); ++i) {
        const bool isNumber = results[i] == results[i];
        to[i] = isNumber ? StoreValue<T>(results[i], m_rule) : gap;
        // A result that equals the NoData value would be read as a missing one.
        if constexpr (std::is_floating_point_v<T>)
          if (isNumber && to[i] == gap) to[i] = std::nextafter(gap, gap > 0 ? T{0} : T{1});
        hasAny = hasAny || isNumber;
      }
    });
    return hasAny;
  }

 private:
  PixelBlock& m_out;
  const Store& m_rule;
  std::vector<double> m_gaps;  // the NoData value of each band, if the block contains series
};

// Copies the series of one pixel as double.
void LoadSeries(const PixelBlock& block, std::int32_t band, std::int64_t pixel, std::span<double> out) {
  VisitPixelType(block.Type(), [&]<class T>(T) {
    std::copy_n(block.Pixels<T>(band) + pixel * std::ssize(out), out.size(), out.data());
  });
}

}  // namespace

HRESULT MapSeriesRuns(std::span<const SeriesInput> inputs, const Request& request, PixelBlock& out, const Store& rule,
                      FunctionRef<void(const SeriesRun&)> formula) {
  bool hasSeries = true;
  for (const auto& [input, axis] : inputs) {
    if (!input.raster) return E_PENDING;
    if (!IsReal(input.PixelType())) return E_NOTIMPL;
    hasSeries = hasSeries && axis.Length() > 0 && input.BandCount() > 0;
  }
  if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  out.Clear();
  if (!hasSeries || out.Count() == 0) return S_OK;

  const auto compute = [&](SeriesBlocks series, std::int32_t left, std::int32_t top) -> HRESULT {
    const PixelBlock& shape = *series.front();
    const auto part = PixelBlock::Create(shape.Width(), shape.Height(), out.Bands(), out.Type());
    RETURN_IF_FAILED(Compute(series, *part, rule, formula));
    CopyWindow(*part, /*sourceColumn=*/0, /*sourceRow=*/0, out, left, top, shape.Width(), shape.Height());
    return S_OK;
  };
  return ReadParts(inputs, /*bands=*/1, request, out, usualBytes, compute);
}

HRESULT MapSeriesOfAllBands(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                            const Store& rule, FunctionRef<void(const SeriesTable&, SeriesTable&)> formula) {
  if (!input.raster) return E_PENDING;
  if (!IsReal(input.PixelType()) || !IsReal(out.Type())) return E_NOTIMPL;
  out.Clear();
  if (axis.Length() == 0 || out.Count() == 0 || input.BandCount() == 0) return S_OK;
  const ResultStore store(request, out, rule);
  const auto compute = [&](SeriesBlocks blocks, std::int32_t left, std::int32_t top) -> HRESULT {
    const PixelBlock& series = *blocks.front();
    const auto bands = static_cast<std::size_t>(out.Bands());
    std::vector<std::uint8_t> isValid(static_cast<std::size_t>(series.Count()) * bands);  // band after band of a pixel
    const auto placeOf = [&](std::int64_t i) {
      return (top + i / series.Width()) * out.Width() + left + i % series.Width();
    };
    RETURN_IF_FAILED(ParallelWork(series.Count(), [&](std::int64_t first, std::int64_t end) -> HRESULT {
      SeriesTable values(series.Bands(), axis.Length()),
          results(out.Bands(), static_cast<std::size_t>(out.SeriesLength()));
      for (std::int64_t i = first; i < end; ++i) {
        if (IsCancelled()) return E_CANCELLED;
        if (!series.Mask(0).IsValid(i)) continue;
        for (std::int32_t band = 0; band < series.Bands(); ++band) LoadSeries(series, band, i, values[band]);
        std::ranges::fill(results.numbers, std::numeric_limits<double>::quiet_NaN());
        formula(values, results);
        std::uint8_t* const valid = isValid.data() + static_cast<std::size_t>(i) * bands;
        for (std::int32_t band = 0; band < out.Bands(); ++band)
          valid[band] = store.Put(band, placeOf(i), results[band]);
      }
      return S_OK;
    }));
    for (std::int32_t band = 0; band < out.Bands(); ++band) {
      BitMask mask = out.Mask(band);
      for (std::int64_t i = 0; i < series.Count(); ++i)
        if (isValid[static_cast<std::size_t>(i) * bands + static_cast<std::size_t>(band)]) mask.SetValid(placeOf(i));
    }
    return S_OK;
  };
  const SeriesInput one{input, axis};
  // Threads that share a part wait while the next one is read, and files are read faster in few large parts.
  const bool isShared = AllowedThreads(GetProcessorCount()) > 1;
  return ReadParts({&one, 1}, input.BandCount(), request, out, isShared ? MostBytesWithoutBudget() : usualBytes,
                   compute);
}

}  // namespace tovi
