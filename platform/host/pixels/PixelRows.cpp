#include "platform/host/pixels/PixelRows.h"

#include <algorithm>
#include <limits>

namespace tovi {
namespace {

template <class Out>
void Load(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Out* out) {
  VisitPixelType(block.Type(), [&](auto tag) {
    const auto* pixels = block.Pixels<decltype(tag)>(band) + first;
    for (std::int64_t i = 0; i < count; ++i) out[i] = static_cast<Out>(pixels[i]);
  });
}

template <Store rule, class T>
FOR_WIDE_VECTORS void StoreAll(const double* __restrict values, T* __restrict pixels, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) pixels[i] = StoreValue<T>(values[i], rule);
}

template <class T>
void StoreRun(const double* values, T* pixels, const BitMask& mask, std::int64_t first, std::int64_t count,
              Store rule) {
  const auto store = [&](auto ruleTag) {
    constexpr Store fixed = decltype(ruleTag)::value;
    const std::uint8_t* bits = mask.GetBits();
    std::int64_t i = 0;
    while (i < count) {
      // Whole bytes of valid pixels go without a test for each pixel.
      if (((first + i) & 7) == 0) {
        std::int64_t end = i;
        while (end + 8 <= count && bits[(first + end) >> 3] == 0xFF) end += 8;
        StoreAll<fixed>(values + i, pixels + first + i, end - i);
        i = end;
        if (i == count) break;
      }
      if (mask.IsValid(first + i)) pixels[first + i] = StoreValue<T>(values[i], fixed);
      ++i;
    }
  };
  if (rule == Store::RoundClamp) store(std::integral_constant<Store, Store::RoundClamp>{});
  else if (rule == Store::RoundWrap) store(std::integral_constant<Store, Store::RoundWrap>{});
  else store(std::integral_constant<Store, Store::TruncateWrap>{});
}

std::int32_t SourceBand(std::span<const std::int32_t> map, std::int32_t band) {
  return map.empty() ? band : band < static_cast<std::int32_t>(map.size()) ? map[static_cast<std::size_t>(band)] : -1;
}

// Numbers of a block's elements: two for each complex pixel, the series of a series pixel.
std::int64_t ElementsPerPixel(const PixelBlock& block) {
  return block.SeriesLength() * (IsComplex(block.Type()) ? 2 : 1);
}

// Limits of a type by its code, so that U4 ends at 15 although it is stored in a byte.
template <class To, class From>
void ConvertElements(const From* source, std::int64_t sourceStep, To* target, std::int64_t targetStep,
                     std::int64_t count, PixelRange range, bool holds) {
  if (holds) {
    for (std::int64_t i = 0; i < count; ++i) target[i * targetStep] = static_cast<To>(source[i * sourceStep]);
    return;
  }
  for (std::int64_t i = 0; i < count; ++i) {
    const From value = source[i * sourceStep];
    if constexpr (std::is_floating_point_v<To>) {
      target[i * targetStep] = static_cast<To>(value);
    } else {
      double number = static_cast<double>(value);
      if constexpr (std::is_floating_point_v<From>) number = std::floor(number + 0.5);
      target[i * targetStep] = std::isnan(number) ? To{0} : static_cast<To>(std::clamp(number, range.low, range.high));
    }
  }
}

}  // namespace

void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, double* out) {
  Load(block, band, first, count, out);
}
void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, float* out) {
  Load(block, band, first, count, out);
}

void StorePixels(const double* values, PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count,
                 Store rule) {
  const BitMask mask = block.Mask(band);
  VisitPixelType(block.Type(),
                 [&](auto tag) { StoreRun(values, block.Pixels<decltype(tag)>(band), mask, first, count, rule); });
}

void IntersectMasks(std::span<const BandOfBlock> inputs, PixelBlock& out, std::int32_t band) {
  BitMask mask = out.Mask(band);
  mask.SetAllValid();
  for (const BandOfBlock& input : inputs) mask.Intersect(input.block.Mask(input.band));
}

HRESULT Convert(const PixelBlock& source, PixelBlock& target, std::span<const std::int32_t> bandMap) {
  if (source.Width() != target.Width() || source.Height() != target.Height() ||
      source.SeriesLength() != target.SeriesLength())
    return E_INVALIDARG;
  const bool same = source.Type() == target.Type();
  if (!same && (!IsReal(RealPixelType(source.Type())) || !IsReal(RealPixelType(target.Type())))) return E_INVALIDARG;
  const std::int64_t pixels = source.Count() * source.SeriesLength();
  for (std::int32_t band = 0; band < target.Bands(); ++band) {
    const std::int32_t from = SourceBand(bandMap, band);
    if (from < 0 || from >= source.Bands()) continue;
    std::memcpy(target.Mask(band).GetBits(), source.Mask(from).GetBits(), MaskBytes(source.Count()));
    if (same) {
      std::memcpy(target.Pixels(band), source.Pixels(from),
                  static_cast<std::size_t>(source.Count()) * source.BytesPerPixel());
      continue;
    }
    const std::int64_t sourceStep = IsComplex(source.Type()) ? 2 : 1, targetStep = IsComplex(target.Type()) ? 2 : 1;
    const PixelRange range = QueryMinMax(target.Type());
    const bool holds = Holds(RealPixelType(target.Type()), RealPixelType(source.Type()));
    VisitPixelType(RealPixelType(source.Type()), [&](auto sourceTag) {
      VisitPixelType(RealPixelType(target.Type()), [&](auto targetTag) {
        const auto* s = source.Pixels<decltype(sourceTag)>(from);
        auto* t = target.Pixels<decltype(targetTag)>(band);
        ConvertElements(s, sourceStep, t, targetStep, pixels, range, holds);
        if (targetStep == 2) {  // the imaginary parts
          if (sourceStep == 2) ConvertElements(s + 1, 2, t + 1, 2, pixels, range, holds);
          else
            for (std::int64_t i = 0; i < pixels; ++i) t[2 * i + 1] = 0;
        }
      });
    });
    if (IsFloating(source.Type()) && IsInteger(target.Type()) && source.SeriesLength() == 1) {
      VisitPixelType(source.Type(), [&](auto tag) {
        const auto* values = source.Pixels<decltype(tag)>(from);
        BitMask mask = target.Mask(band);
        for (std::int64_t i = 0; i < pixels; ++i)
          if (values[i] != values[i]) mask.SetInvalid(i);
      });
    }
  }
  return S_OK;
}

Variant NoDataElement(const VARIANT& noData, std::int32_t band) {
  if (!(noData.vt & VT_ARRAY)) return noData;
  const std::size_t count = noData.parray ? noData.parray->Count() : 0;
  return count == 0 ? Variant() : ArrayElement(noData, std::min(static_cast<std::size_t>(band), count - 1));
}
Variant JoinNoData(std::vector<Variant> values) {
  const auto isFirst = [&](const Variant& value) { return IsEqual(value, values.front()); };
  if (std::all_of(values.begin(), values.end(), isFirst)) return values.empty() ? Variant() : values.front();
  Variant array = MakeArray(VT_VARIANT, values.size());
  std::transform(values.begin(), values.end(), ArrayElements<VARIANT>(array, VT_VARIANT).begin(),
                 [](Variant& value) { return value.Detach(); });
  return array;
}
Variant SelectNoData(const VARIANT& noData, std::span<const std::int32_t> bands) {
  if (!(noData.vt & VT_ARRAY)) return noData;
  std::vector<Variant> values;
  for (const std::int32_t band : bands) values.push_back(NoDataElement(noData, band));
  return JoinNoData(std::move(values));
}
bool NoDataOfBand(const VARIANT& noData, std::int32_t band, double& out) {
  const Variant value = NoDataElement(noData, band);
  return IsNumeric(value) && To(value, out);
}

void MaskValue(PixelBlock& block, std::int32_t band, double value, bool hasValue, bool nanToo) {
  VisitPixelType(RealPixelType(block.Type()), [&](auto tag) {
    using T = decltype(tag);
    T wanted{};
    if constexpr (std::is_floating_point_v<T>) {
      wanted = static_cast<T>(value);
      nanToo = nanToo || (hasValue && std::isnan(value));
    } else {
      hasValue = hasValue && value >= static_cast<double>(std::numeric_limits<T>::min()) &&
                 value <= static_cast<double>(std::numeric_limits<T>::max()) && value == std::trunc(value);
      if (hasValue) wanted = static_cast<T>(value);
      nanToo = false;
    }
    if (!hasValue && !nanToo) return;
    const T* pixels = block.Pixels<T>(band);
    BitMask mask = block.Mask(band);
    const std::int64_t count = block.Count(), elements = ElementsPerPixel(block);
    const bool complex = IsComplex(block.Type());
    const auto isNoData = [&](const T* pixel) {
      const bool match = (hasValue && *pixel == wanted) || (nanToo && *pixel != *pixel);
      return match && (!complex || pixel[1] == T{0});
    };
    if (elements == 1) {
      for (std::int64_t first = 0; first < count; first += runLength) {
        const std::int64_t end = std::min(count, first + runLength);
        int any = 0;  // nearly all runs hold no NoData, and this loop is fast
        if (nanToo)
          for (std::int64_t i = first; i < end; ++i) any |= (pixels[i] == wanted) | (pixels[i] != pixels[i]);
        else
          for (std::int64_t i = first; i < end; ++i) any |= pixels[i] == wanted;
        if (any)
          for (std::int64_t i = first; i < end; ++i)
            if (isNoData(pixels + i)) mask.SetInvalid(i);
      }
      return;
    }
    const std::int64_t step = complex ? 2 : 1;
    for (std::int64_t i = 0; i < count; ++i) {  // a series is NoData when all its values are
      bool all = true;
      for (std::int64_t k = 0; k < elements && all; k += step) all = isNoData(pixels + i * elements + k);
      if (all) mask.SetInvalid(i);
    }
  });
}

void MaskNoData(const VARIANT& noData, PixelBlock& block, std::span<const std::int32_t> bandMap) {
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    const std::int32_t from = SourceBand(bandMap, band);
    if (double value = 0; from >= 0 && NoDataOfBand(noData, from, value)) MaskValue(block, band, value, true, false);
  }
}

void CopyBandWindow(const BandOfBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                    std::int32_t band, std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height) {
  const PixelBlock& from = source.block;
  const std::int32_t left = std::max({0, -column, -sourceColumn}), top = std::max({0, -row, -sourceRow});
  width = std::min({width, target.Width() - column, from.Width() - sourceColumn});
  height = std::min({height, target.Height() - row, from.Height() - sourceRow});
  if (left >= width || top >= height) return;
  const std::size_t size = from.BytesPerPixel();
  for (std::int32_t r = top; r < height; ++r) {
    const std::int64_t source0 = std::int64_t{sourceRow + r} * from.Width() + sourceColumn + left;
    const std::int64_t target0 = std::int64_t{row + r} * target.Width() + column + left;
    std::memcpy(target.Pixels(band) + static_cast<std::size_t>(target0) * size,
                from.Pixels(source.band) + static_cast<std::size_t>(source0) * size,
                static_cast<std::size_t>(width - left) * size);
  }
  target.Mask(band).Copy(from.Mask(source.band), column, row, sourceColumn, sourceRow, width, height);
}

void CopyWindow(const PixelBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height) {
  for (std::int32_t band = 0; band < std::min(source.Bands(), target.Bands()); ++band)
    CopyBandWindow({source, band}, sourceColumn, sourceRow, target, band, column, row, width, height);
}

}  // namespace tovi
