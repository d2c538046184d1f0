#include "platform/host/rasters/SeriesBlocks.h"

#include <algorithm>
#include <cstring>

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

// One pixel in the type of a block, as bytes.
std::vector<std::uint8_t> PixelOf(double value, rstPixelType type) {
  std::vector<std::uint8_t> bytes(PixelSize(type));
  VisitPixelType(type, [&](auto pixel) {
    pixel = StoreValue<decltype(pixel)>(value, Store::RoundClamp);
    std::memcpy(bytes.data(), &pixel, sizeof pixel);
  });
  return bytes;
}

std::vector<std::vector<std::uint8_t>> GapsOf(const RasterView& view, const PixelBlock& block) {
  std::vector<std::vector<std::uint8_t>> gaps;
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    gaps.push_back(PixelOf(GapValue(view, block.Type(), band), block.Type()));
  return gaps;
}

// The selected slices in order, of the dataset that has any.
std::vector<SliceDefinition> SelectedSlices(const RasterView& view) {
  std::vector<SliceDefinition> definitions;
  for (const BandOf& band : view.bands) {
    const ComPtr<MultidimensionalInfo>& info = band.dataset->About().slices;
    if (!info) continue;
    for (const Slice& slice : MatchSlices(info->cube, view.slices).Slices())
      definitions.push_back(info->cube.DefinitionOf(slice));
    break;
  }
  return definitions;
}

template <std::size_t size>
void Interleave(const std::uint8_t* from, std::uint8_t* to, std::size_t stride, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i)
    std::memcpy(to + static_cast<std::size_t>(i) * stride, from + i * size, size);
}

// Puts a plain block into place k of the series.
void PutSlice(const PixelBlock& slice, std::int32_t k, std::span<const std::vector<std::uint8_t>> gaps,
              PixelBlock& series) {
  const std::size_t size = PixelSize(series.Type()), stride = series.BytesPerPixel();
  for (std::int32_t band = 0; band < series.Bands(); ++band) {
    const std::uint8_t* const from = slice.Pixels(band);
    std::uint8_t* const to = series.Pixels(band) + static_cast<std::size_t>(k) * size;
    switch (size) {
      case 1: Interleave<1>(from, to, stride, series.Count()); break;
      case 2: Interleave<2>(from, to, stride, series.Count()); break;
      case 4: Interleave<4>(from, to, stride, series.Count()); break;
      default:
        for (std::int64_t i = 0; i < series.Count(); ++i)
          std::memcpy(to + static_cast<std::size_t>(i) * stride, from + static_cast<std::size_t>(i) * size, size);
    }
    const BitMask valid = slice.Mask(band);
    const std::vector<std::uint8_t>& gap = gaps[static_cast<std::size_t>(band)];
    if (!valid.AllValid())
      for (std::int64_t i = 0; i < series.Count(); ++i)
        if (!valid.IsValid(i)) std::memcpy(to + static_cast<std::size_t>(i) * stride, gap.data(), gap.size());
    series.Mask(band).Union(valid);
  }
}

// PickSlices for pixels of that size.
template <std::size_t size>
void Pick(const PixelBlock& series, const CellOffset& place, std::span<const Slice> slices,
          std::span<const std::vector<std::uint8_t>> gaps, PixelBlock& block) {
  const std::int64_t left = std::max<std::int64_t>(place.column, 0), top = std::max<std::int64_t>(place.row, 0);
  const std::int64_t right = std::min<std::int64_t>(place.column + series.Width(), block.Width());
  const std::int64_t bottom = std::min<std::int64_t>(place.row + series.Height(), block.Height());
  const std::size_t stride = series.BytesPerPixel();
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    const std::uint8_t* const gap = gaps[static_cast<std::size_t>(band)].data();
    const BitMask from = series.Mask(band);
    BitMask to = block.Mask(band);
    for (std::int64_t y = top; y < bottom; ++y) {
      std::int64_t source = (y - place.row) * series.Width() + left - place.column, target = y * block.Width() + left;
      const std::uint8_t* values = series.Pixels(band) + static_cast<std::size_t>(source) * stride;
      std::uint8_t* out = block.Pixels(band) + static_cast<std::size_t>(target) * block.BytesPerPixel();
      for (std::int64_t x = left; x < right; ++x, ++source, ++target, values += stride) {
        bool isValid = false;
        for (const Slice& slice : slices) {
          const std::uint8_t* const value = values + static_cast<std::size_t>(std::max(slice.index, 0)) * size;
          const bool hasValue = from.IsValid(source) && std::memcmp(value, gap, size) != 0;
          std::memcpy(out, hasValue ? value : gap, size);
          out += size;
          isValid = isValid || hasValue;
        }
        if (isValid) to.SetValid(target);
        else to.SetInvalid(target);
      }
    }
  }
}

}  // namespace

double GapValue(const RasterView& view, rstPixelType type, std::int32_t band) {
  double value = 0;
  if (view.hasNaNGaps && IsFloating(type)) return std::numeric_limits<double>::quiet_NaN();
  return NoDataOfBand(view.noData, band, value) || To(GetNoDataValue(type), value) ? value : 0;
}

HRESULT ReadSliceBySlice(const Raster& raster, std::int64_t column, std::int64_t row, PixelBlock& block, bool beyond) {
  const std::vector<SliceDefinition> slices = SelectedSlices(raster.view);
  if (slices.size() != static_cast<std::size_t>(block.SeriesLength())) return E_INVALIDARG;
  const auto gaps = GapsOf(raster.view, block);
  block.Clear();
  const auto plain = PixelBlock::Create(block.Width(), block.Height(), block.Bands(), block.Type());
  const ComPtr<Raster> one = raster.Copy();
  std::int32_t k = 0;
  for (const SliceDefinition& slice : slices) {
    one->view.slices = slice;
    plain->SetAllValid();
    RETURN_IF_FAILED(one->Read(column, row, *plain, beyond));
    PutSlice(*plain, k++, gaps, block);
  }
  return S_OK;
}

void PickSlices(const PixelBlock& series, const CellOffset& place, std::span<const Slice> slices,
                const RasterView& view, PixelBlock& block) {
  switch (PixelSize(block.Type())) {
    case 1: return Pick<1>(series, place, slices, GapsOf(view, block), block);
    case 2: return Pick<2>(series, place, slices, GapsOf(view, block), block);
    case 4: return Pick<4>(series, place, slices, GapsOf(view, block), block);
    case 8: return Pick<8>(series, place, slices, GapsOf(view, block), block);
    default: return Pick<16>(series, place, slices, GapsOf(view, block), block);
  }
}

}  // namespace tovi
