#include "platform/pelmora/function/Series.h"

#include <algorithm>
#include <numeric>

#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

constexpr std::int64_t mostBytes = std::int64_t{32} << 20;  // of series at a time, for each reading thread

// Floats hold all values of the smaller types.
rstPixelType WorkingType(rstPixelType type) {
  return type == rstU32 || type == rstS32 || type == rstF64 ? rstF64 : rstF32;
}

// One band of a part, computed from the series of one band.
HRESULT Compute(const PixelBlock& series, std::int32_t bandOfSeries, PixelBlock& part, std::int32_t firstBand,
                std::int32_t outputs, const Store& rule, FunctionRef<void(const SeriesRun&)> formula) {
  const BitMask valid = series.Mask(bandOfSeries);
  part.Mask(firstBand).Copy(valid, 0, 0, 0, 0, series.Width(), series.Height());
  constexpr std::int64_t step = 64, fewest = 256;
  return ParallelParts(part.Count(), step, fewest, [&](std::int64_t first, std::int64_t end) -> HRESULT {
    std::vector<double> results(static_cast<std::size_t>(outputs * runLength));
    for (; first < end; first += runLength) {
      if (IsCancelled()) return E_CANCELLED;
      const std::int64_t count = std::min(runLength, end - first);
      const std::uint8_t* const values =
          series.Pixels(bandOfSeries) + static_cast<std::size_t>(first) * series.BytesPerPixel();
      const BitMask mask = part.Mask(firstBand);
      formula({first, count, values, series.Type() == rstF32, static_cast<std::size_t>(series.SeriesLength()), outputs,
               results.data(), mask});
      // The first band comes last: the others copy its mask, which storing may change.
      for (std::int32_t k = outputs - 1; k >= 0; --k) {
        const auto bytes = static_cast<std::size_t>(first / 8);
        if (k > 0) std::copy_n(mask.GetBits() + bytes, MaskBytes(count), part.Mask(firstBand + k).GetBits() + bytes);
        StorePixels(results.data() + k * count, part, firstBand + k, first, count, rule);
      }
    }
    return S_OK;
  });
}

}  // namespace

SeriesAxis AxisOf(const Raster& input, TextView dimension, const Raster* reader) {
  SeriesAxis axis;
  const ComPtr<MultidimensionalInfo> info = input.Slices();
  if (!info) return axis;
  const CubeInfo& cube = info->cube;
  SliceDefinition asked = reader ? reader->view.slices : SliceDefinition();
  std::erase_if(asked.entries, [&](const SliceDefinition::Entry& entry) {
    return std::ranges::any_of(cube.variables, [&](const CubeVariable& variable) {
      const CubeDimension* const along = variable.Find(dimension);
      return along && along->AnswersTo(entry.dimension);
    });
  });
  const std::vector<Slice> first = MatchSlices(cube, asked).Slices(1);
  if (first.empty()) return axis;
  const CubeVariable& variable = cube.variables[first[0].variable];
  axis.slices = {.entries = {{.variable = variable.name}}};
  for (std::size_t i = 0; i < variable.dimensions.size(); ++i) {
    const CubeDimension& other = variable.dimensions[i];
    if (other.AnswersTo(dimension)) axis.values = other.values;
    else axis.slices.entries.push_back({variable.name, other.name, {other.values[first[0].values[i]]}});
  }
  // The input may show only some of its dataset's slices.
  if (!input.view.slices.entries.empty())
    axis.slices.entries.push_back({variable.name, String(dimension), axis.values});
  for (const DimensionValue& value : axis.values) axis.positions.push_back(PositionOf(value));
  return axis;
}

std::span<const double> SeriesRun::ValuesOf(std::int64_t i, std::vector<double>& room) const {
  const std::size_t start = static_cast<std::size_t>(i) * length;
  if (!isSingle) return {static_cast<const double*>(series) + start, length};
  const float* const values = static_cast<const float*>(series) + start;
  std::copy_n(values, length, room.data());
  return room;
}

HRESULT MapSeriesRuns(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                      const Store& rule, SeriesBands bands, FunctionRef<void(const SeriesRun&)> formula) {
  if (!input.raster) return E_PENDING;
  if (!IsReal(input.PixelType()) || !IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
  out.Clear();
  const bool isEach = bands == SeriesBands::Each;
  const std::int32_t inputBands = isEach ? std::min(out.Bands(), input.BandCount()) : 1;
  if (axis.Length() == 0 || out.Count() == 0 || inputBands == 0) return S_OK;

  Input source = input;
  std::vector<std::int32_t> chosen(static_cast<std::size_t>(inputBands));
  std::iota(chosen.begin(), chosen.end(), 0);
  source.raster = input.raster->WithBands(chosen);
  RasterView& view = source.raster->view;
  view.slices = axis.slices;
  view.slicesAreFixed = view.hasNaNGaps = true;
  view.pixelType = WorkingType(view.pixelType);

  const auto length = static_cast<std::int32_t>(axis.Length());
  const std::int64_t pixelBytes =
      std::int64_t{length} * inputBands * static_cast<std::int64_t>(PixelSize(view.pixelType));
  const std::int64_t mostPixels = std::max<std::int64_t>(mostBytes / pixelBytes, 1);
  const auto width = static_cast<std::int32_t>(std::min<std::int64_t>(out.Width(), mostPixels));
  const auto height = static_cast<std::int32_t>(std::clamp<std::int64_t>(mostPixels / width, 1, out.Height()));
  for (std::int32_t top = 0; top < out.Height(); top += height)
    for (std::int32_t left = 0; left < out.Width(); left += width) {
      const std::int32_t columns = std::min(width, out.Width() - left), rows = std::min(height, out.Height() - top);
      const auto series = PixelBlock::Create(columns, rows, inputBands, view.pixelType, length);
      const HRESULT result =
          source.Read({request.column + left, request.row + top, request.output, request.grid}, *series);
      if (Failed(result)) return result;
      const auto part = PixelBlock::Create(columns, rows, out.Bands(), out.Type());
      for (std::int32_t band = 0; band < inputBands; ++band)
        RETURN_IF_FAILED(Compute(*series, band, *part, band, isEach ? 1 : out.Bands(), rule, formula));
      for (std::int32_t band = inputBands; isEach && band < out.Bands(); ++band) part->Mask(band).SetAllInvalid();
      CopyWindow(*part, 0, 0, out, left, top, columns, rows);
    }
  return S_OK;
}

}  // namespace tovi
