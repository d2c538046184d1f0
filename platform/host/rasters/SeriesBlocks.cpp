#include "platform/host/rasters/SeriesBlocks.h"

#include <bit>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/pixels/Transpose.h"

namespace tovi {

// Returns one pixel in the type of a block, as bytes.
static std::vector<std::uint8_t> PixelOf(double value, rstPixelType type) {
  std::vector<std::uint8_t> bytes(PixelSize(type));
  VisitPixelType(type, [&](auto pixel) {
    pixel = StoreValue<decltype(pixel)>(value, Store::RoundClamp);
    std::memcpy(bytes.data(), &pixel, sizeof pixel);
  });
  return bytes;
}

// Returns the pixel of a missing slice ("gap") for each band.
static std::vector<std::vector<std::uint8_t>> GapsOf(const RasterView& view, const PixelBlock& block) {
  return ListOf(block.Bands(), [&](std::int32_t band) {
    return PixelOf(ValueOfMissingSlice(view, block.Type(), band), block.Type());
  });
}

// Calls `use` with the size of a pixel as a constant, for the compiler.
template <class Use>
static void WithPixelSize(rstPixelType type, const Use& use) {
  switch (PixelSize(type)) {
    case 1: return use(std::integral_constant<std::size_t, 1>());
    case 2: return use(std::integral_constant<std::size_t, 2>());
    case 4: return use(std::integral_constant<std::size_t, 4>());
    case 8: return use(std::integral_constant<std::size_t, 8>());
    default: return use(std::integral_constant<std::size_t, 16>());
  }
}

// Copies blocks of one slice each into a series, from index `first` on. Invalid pixels become gaps.
static void PutSlices(std::span<const ComPtr<PixelBlock>> slices, std::int32_t first,
                      std::span<const std::vector<std::uint8_t>> gaps, PixelBlock& series) {
  for (std::int32_t band = 0; band < series.Bands(); ++band)
    WithPixelSize(series.Type(), [&](auto size) {
      using Pixel = std::array<std::uint8_t, size>;
      Pixel gap;
      std::ranges::copy(gaps[static_cast<std::size_t>(band)], gap.begin());
      std::array<const Pixel*, slicesAtOnce> rows;
      for (std::size_t k = 0; k < slices.size(); ++k) {
        Pixel* const pixels = slices[k]->Pixels<Pixel>(band);
        const BitMask valid = slices[k]->Mask(band);
        if (!valid.AllValid())
          for (std::int64_t i = 0; i < series.Count(); ++i)
            if (!valid.IsValid(i)) pixels[i] = gap;
        series.Mask(band).Union(valid);
        rows[k] = pixels;
      }
      TransposeRows(rows.data(), static_cast<std::int32_t>(slices.size()), series.Count(),
                    series.Pixels<Pixel>(band) + first, series.SeriesLength());
    });
}

// Copies numbers to a narrower type. False if it cannot hold all of them exactly.
template <class Real, class Narrow>
static ALSO_FOR_AVX2 bool CopyExactly(const Real* __restrict numbers, std::int64_t count, Narrow* __restrict out) {
  using Bits = std::conditional_t<sizeof(Real) == 4, std::uint32_t, std::uint64_t>;
  constexpr Real low = std::numeric_limits<Narrow>::min(), high = std::numeric_limits<Narrow>::max();
  Bits differing = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    const Real raised = numbers[i] > low ? numbers[i] : low;
    out[i] = static_cast<Narrow>(raised < high ? raised : high);
    differing |= std::bit_cast<Bits>(static_cast<Real>(out[i])) ^ std::bit_cast<Bits>(numbers[i]);
  }
  return differing == 0;
}

// The same for valid pixels only.
template <class Real, class Narrow>
static bool CopyExactly(const PixelBlock& from, std::int32_t band, Narrow* out) {
  const Real* const numbers = from.Pixels<Real>(band);
  const BitMask mask = from.Mask(band);
  for (std::int64_t first = 0; first < from.Count(); first += pixelsPerRun) {
    const std::int64_t end = std::min(first + pixelsPerRun, from.Count());
    if (CopyExactly(numbers + first, end - first, out + first)) continue;
    for (std::int64_t i = first; i < end; ++i)
      if (mask.IsValid(i) && !CopyExactly(numbers + i, 1, out + i)) return false;
  }
  return true;
}

template <class Real>
static bool CopyExactly(const PixelBlock& from, std::int32_t band, PixelBlock& to, std::int32_t target) {
  bool isExact = false;
  VisitPixelType(to.Type(), [&]<class Narrow>(Narrow) {
    if constexpr (std::is_integral_v<Narrow> && sizeof(Narrow) < sizeof(Real))
      isExact = CopyExactly<Real>(from, band, to.Pixels<Narrow>(target));
  });
  return isExact;
}

template <class Real>
static void TransposeSlices(const PixelBlock& slices, std::int32_t bands, std::int32_t band, std::int64_t first,
                            PixelBlock& series) {
  constexpr std::int64_t most = 1024;  // pixels at once, so that some slices fit into the processor's cache
  std::vector<Real> numbers(static_cast<std::size_t>(slicesAtOnce * most));
  std::array<const Real*, slicesAtOnce> rows;
  for (std::size_t k = 0; k < rows.size(); ++k) rows[k] = numbers.data() + k * most;
  for (std::int64_t done = 0; done < series.Count(); done += most) {
    const std::int64_t count = std::min(most, series.Count() - done);
    Real* const out = series.Pixels<Real>(band) + done * series.SeriesLength();
    for (std::int32_t slice = 0; slice < series.SeriesLength(); slice += slicesAtOnce) {
      const std::int32_t together = std::min(slicesAtOnce, series.SeriesLength() - slice);
      for (std::int32_t k = 0; k < together; ++k)
        LoadPixelsOrNaN(slices, (slice + k) * bands + band, first + done, count, numbers.data() + k * most);
      TransposeRows(rows.data(), together, count, out + slice, series.SeriesLength());
    }
  }
}

std::vector<SliceDefinition> SelectedSlices(const RasterView& view) {
  for (const BandOf& band : view.bands)
    if (const ComPtr<MultidimensionalInfo>& info = band.dataset->About().slices)
      return ListOf(MatchSlices(info->cube, view.slices).Slices(),
                    [&](const Slice& slice) { return info->cube.DefinitionOf(slice); });
  return {};
}

double ValueOfMissingSlice(const RasterView& view, rstPixelType type, std::int32_t band) {
  double value = 0;
  if (view.missingSlicesAreNaN && IsFloating(type)) return std::numeric_limits<double>::quiet_NaN();
  return NoDataOfBand(view.noData, band, value) || To(GetNoDataValue(type), value) ? value : 0;
}

HRESULT ReadSliceBySlice(const Raster& raster, std::int64_t column, std::int64_t row, PixelBlock& block,
                         bool readsOutside) {
  const std::vector<SliceDefinition> slices = SelectedSlices(raster.view);
  if (slices.size() != static_cast<std::size_t>(block.SeriesLength())) return E_INVALIDARG;
  const auto gaps = GapsOf(raster.view, block);
  for (std::int32_t band = 0; band < block.Bands(); ++band) block.Mask(band).SetAllInvalid();
  std::vector<ComPtr<PixelBlock>> sliceBlocks(std::min<std::size_t>(slices.size(), slicesAtOnce));
  for (ComPtr<PixelBlock>& each : sliceBlocks)
    each = PixelBlock::ForReading(block.Width(), block.Height(), block.Bands(), block.Type());
  const ComPtr<Raster> slice = raster.Copy();
  for (std::size_t first = 0; first < slices.size(); first += sliceBlocks.size()) {
    const std::span group = std::span(sliceBlocks).first(std::min(sliceBlocks.size(), slices.size() - first));
    for (std::size_t k = 0; k < group.size(); ++k) {
      slice->view.slices = slices[first + k];
      group[k]->SetAllValid();
      RETURN_IF_FAILED(slice->Read(column, row, *group[k], readsOutside));
    }
    PutSlices(group, static_cast<std::int32_t>(first), gaps, block);
  }
  return S_OK;
}

void SliceStack::Put(std::int32_t index, const PixelBlock& slice) {
  for (std::int32_t band = 0; band < m_bands; ++band) {
    const std::int32_t target = index * m_bands + band;
    const bool isCopied = slice.Type() == rstF32 ? CopyExactly<float>(slice, band, *m_pixels, target)
                                                 : CopyExactly<double>(slice, band, *m_pixels, target);
    if (!isCopied && m_pixels->Type() != slice.Type()) {
      const auto wide = PixelBlock::ForReading(slice.Width(), slice.Height(), m_pixels->Bands(), slice.Type());
      Convert(*m_pixels, *wide);
      m_pixels = wide;
    }
    if (!isCopied)
      CopyBandWindow({slice, band}, /*sourceColumn=*/0, /*sourceRow=*/0, *m_pixels, target, /*column=*/0, /*row=*/0,
                     slice.Width(), slice.Height());
    else m_pixels->Mask(target).Copy(slice.Mask(band), 0, 0, 0, 0, slice.Width(), slice.Height());
  }
}

void SliceStack::GetSeries(std::int32_t firstRow, PixelBlock& series) const {
  const std::int64_t first = std::int64_t{firstRow} * series.Width();
  for (std::int32_t band = 0; band < series.Bands(); ++band) {
    if (series.Type() == rstF32) TransposeSlices<float>(*m_pixels, m_bands, band, first, series);
    else TransposeSlices<double>(*m_pixels, m_bands, band, first, series);
    BitMask mask = series.Mask(band);
    mask.SetAllInvalid();
    OwnMask ofSlice(mask.GetWidth(), mask.GetHeight());
    for (std::int32_t slice = 0; slice < series.SeriesLength() && !mask.AllValid(); ++slice) {
      ofSlice.Copy(m_pixels->Mask(slice * m_bands + band), 0, 0, 0, firstRow, mask.GetWidth(), mask.GetHeight());
      mask.Union(ofSlice);
    }
  }
}

CompressedSeries::CompressedSeries(const PixelBlock& series)
    : m_width(series.Width()), m_height(series.Height()), m_length(series.SeriesLength()) {
  WithPixelSize(series.Type(), [&](auto size) { Compress<size>(series); });
}

template <std::size_t size>
void CompressedSeries::Compress(const PixelBlock& series) {
  for (std::int32_t band = 0; band < series.Bands(); ++band) {
    Band& compressed = m_bands.emplace_back();
    compressed.runs.reserve(static_cast<std::size_t>(series.Count()) + 1);
    const BitMask mask = series.Mask(band);
    const std::uint8_t* value = series.Pixels(band);
    for (std::int64_t i = 0; i < series.Count(); ++i) {
      if (!mask.IsValid(i)) value += series.BytesPerPixel();
      else
        for (std::int32_t k = 1; k <= m_length; ++k, value += size) {
          if (k < m_length && std::memcmp(value, value + size, size) == 0) continue;
          compressed.ends.push_back(k);
          compressed.values.insert(compressed.values.end(), value, value + size);
        }
      compressed.runs.push_back(compressed.ends.size());
    }
    compressed.ends.shrink_to_fit();
    compressed.values.shrink_to_fit();
  }
}

std::size_t CompressedSeries::Bytes() const {
  std::size_t bytes = sizeof *this;
  for (const Band& band : m_bands)
    bytes += band.runs.size() * sizeof band.runs[0] + band.ends.size() * sizeof band.ends[0] + band.values.size();
  return bytes;
}

void CompressedSeries::Pick(const CellOffset& place, std::span<const Slice> slices, const RasterView& view,
                            PixelBlock& block) const {
  WithPixelSize(block.Type(), [&](auto size) { PickValues<size>(place, slices, view, block); });
}

template <std::size_t size>
void CompressedSeries::PickValues(const CellOffset& place, std::span<const Slice> slices, const RasterView& view,
                                  PixelBlock& block) const {
  const std::int64_t left = std::max<std::int64_t>(place.column, 0), top = std::max<std::int64_t>(place.row, 0);
  const std::int64_t right = std::min<std::int64_t>(place.column + m_width, block.Width());
  const std::int64_t bottom = std::min<std::int64_t>(place.row + m_height, block.Height());
  const auto gaps = GapsOf(view, block);
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    const Band& compressed = m_bands[static_cast<std::size_t>(band)];
    const std::uint8_t* const gap = gaps[static_cast<std::size_t>(band)].data();
    BitMask mask = block.Mask(band);
    for (std::int64_t y = top; y < bottom; ++y) {
      std::int64_t target = y * block.Width() + left;
      std::uint8_t* out = block.Pixels(band) + static_cast<std::size_t>(target) * block.BytesPerPixel();
      const std::size_t* run = compressed.runs.data() + (y - place.row) * m_width + left - place.column;
      for (std::int64_t x = left; x < right; ++x, ++target, ++run) {
        const std::int32_t* const ends = compressed.ends.data();
        const bool hasRunPerSlice = run[1] - run[0] == static_cast<std::size_t>(m_length);
        bool isValid = false;
        for (const Slice& slice : slices) {
          const std::int32_t k = std::max(slice.index, 0);  // -1 for a variable with a single slice
          const std::uint8_t* value = gap;
          if (run[0] < run[1]) {
            const std::size_t found =
                hasRunPerSlice ? run[0] + static_cast<std::size_t>(k)
                               : static_cast<std::size_t>(std::upper_bound(ends + run[0], ends + run[1], k) - ends);
            value = compressed.values.data() + found * size;
          }
          std::memcpy(out, value, size);
          out += size;
          isValid = isValid || std::memcmp(value, gap, size) != 0;
        }
        if (isValid) mask.SetValid(target);
        else mask.SetInvalid(target);
      }
    }
  }
}

}  // namespace tovi
