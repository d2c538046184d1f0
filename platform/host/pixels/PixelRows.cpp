/*
 * Moves pixels between the typed memory of blocks and plain arrays of double or float, converts
 * blocks to other pixel types, turns NoData values into cleared mask bits, and copies windows.
 * VisitPixelType maps a block's runtime type to a typed lambda, so that the inner loops are
 * compiled per type. Runs are given as a first pixel and a count within the band and may continue
 * across rows. A calculation loads a run, works on the array and stores it again; the mask of the
 * block decides which pixels are written, so it must be set before the store. NoData masking only
 * clears bits, so several calls on one band add up.
 */
#include "platform/host/pixels/PixelRows.h"

#include "platform/host/pixels/NoDataRange.h"

namespace tovi {

// The __restrict qualifiers promise that the arrays don't overlap; a caller that breaks this gets
// undefined results.
template <class From, class To>
static ALSO_FOR_AVX2 void CastAll(const From* __restrict from, To* __restrict to, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<To>(from[i]);
}

template <class Real>
void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Real* out) {
  VisitPixelType(block.Type(), [&](auto tag) { CastAll(block.Pixels<decltype(tag)>(band) + first, out, count); });
}
// The templates are defined here and not in a header, so other sources can link only to these two
// instantiations.
template void LoadPixels(const PixelBlock&, std::int32_t, std::int64_t, std::int64_t, double*);
template void LoadPixels(const PixelBlock&, std::int32_t, std::int64_t, std::int64_t, float*);

template <class Real>
void LoadPixelsOrNaN(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Real* out) {
  LoadPixels(block, band, first, count, out);
  // The whole run was loaded without regard to the mask, so that loop stays free of branches.
  // Invalid pixels are overwritten only now, and a fully valid run skips this pass.
  const BitMask mask = block.Mask(band);
  if (mask.AllValid(first, count)) return;
  for (std::int64_t i = 0; i < count; ++i)
    if (!mask.IsValid(first + i)) out[i] = std::numeric_limits<Real>::quiet_NaN();
}
template void LoadPixelsOrNaN(const PixelBlock&, std::int32_t, std::int64_t, std::int64_t, double*);
template void LoadPixelsOrNaN(const PixelBlock&, std::int32_t, std::int64_t, std::int64_t, float*);

template <class T, Store::Rounding rounding, bool wraps>
static ALSO_FOR_AVX2 void StoreAll(const double* __restrict values, T* __restrict pixels, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) pixels[i] = detail::RoundAndFit<T>(values[i], rounding, wraps);
}

// `values` starts at the run, but `pixels` and `mask` start at the band, so value i belongs to
// pixel first + i. Invalid pixels keep their old contents.
template <class T, Store::Rounding rounding, bool wraps>
static void StoreValid(const double* values, T* pixels, const BitMask& mask, std::int64_t first, std::int64_t count) {
  if (mask.AllValid(first, count)) return StoreAll<T, rounding, wraps>(values, pixels + first, count);
  const std::uint8_t* bits = mask.GetBits();
  for (std::int64_t i = 0; i < count; ++i) {
    // Stores whole bytes of valid pixels at once, without testing each pixel.
    if (((first + i) & 7) == 0) {
      // With first = 4 and count = 20, pixels 4 to 7 are tested singly. At i = 4 the run reaches
      // byte 1 of the mask; if bytes 1 and 2 are both 0xFF, end becomes 20 and all 16 pixels are
      // stored in one call. If only byte 1 is full, end is 12 and pixel 16 is tested singly.
      std::int64_t end = i;
      while (end + 8 <= count && bits[(first + end) >> 3] == 0xFF) end += 8;
      // Does nothing if the byte at i was not full, because end is then still i.
      StoreAll<T, rounding, wraps>(values + i, pixels + first + i, end - i);
      i = end;
      // Without this, the test below would look at the pixel after the run and might write it.
      if (i == count) break;
    }
    if (mask.IsValid(first + i)) pixels[first + i] = detail::RoundAndFit<T>(values[i], rounding, wraps);
  }
}

// Returns the loop that was compiled for a rule's rounding and overflow.
template <class T>
static auto ChooseStore(const Store& rule) {
  using enum Store::Rounding;
  // Floating-point types get only the last instantiation. Integers also reach it, when they round
  // to nearest without wrapping.
  if constexpr (std::is_integral_v<T>) {
    const bool wraps = rule.overflow == Store::Overflow::Wrap;
    if (rule.rounding == Truncate) return wraps ? &StoreValid<T, Truncate, true> : &StoreValid<T, Truncate, false>;
    if (rule.rounding == HalfTruncate)
      return wraps ? &StoreValid<T, HalfTruncate, true> : &StoreValid<T, HalfTruncate, false>;
    if (wraps) return &StoreValid<T, Nearest, true>;
  }
  return &StoreValid<T, Nearest, false>;
}

template <class From, class To>
static ALSO_FOR_AVX2 void LimitAll(const From* __restrict values, To* __restrict limited, std::int64_t count,
                                   detail::Limiter limit) {
  for (std::int64_t i = 0; i < count; ++i) limited[i] = static_cast<To>(limit(values[i]));
}

// Only NaN differs from itself. The mask is passed by value but is a view, so clearing bits
// changes the block.
template <class From>
static ALSO_FOR_AVX2 void MaskNaNs(const From* values, BitMask mask, std::int64_t first, std::int64_t count) {
  std::int64_t found = 0;  // most runs have no NaN, and this loop is fast
  for (std::int64_t i = 0; i < count; ++i) found += values[i] != values[i];
  if (found == 0) return;
  for (std::int64_t i = 0; i < count; ++i)
    if (values[i] != values[i]) mask.SetInvalid(first + i);
}

// Masking NaNs comes first, because the stores then skip those pixels. After that there are three
// ways: doubles that need no limiting go straight to the store, floating-point targets with a
// fully valid run are limited in place of the store, and everything else passes through a small
// buffer.
template <class Real>
void StorePixels(const Real* values, PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count,
                 const Store& rule) {
  const BitMask mask = block.Mask(band);
  if (rule.nan == Store::NaN::Invalid || (rule.nan == Store::NaN::InvalidInInteger && IsInteger(block.Type())))
    MaskNaNs(values, mask, first, count);
  const detail::Limiter limit(rule, QueryMinMax(block.Type()));
  VisitPixelType(block.Type(), [&](auto tag) {
    auto* const pixels = block.Pixels<decltype(tag)>(band);
    const auto store = ChooseStore<decltype(tag)>(rule);
    if constexpr (std::is_same_v<Real, double>)
      if (!limit.ChangesValues()) return store(values, pixels, mask, first, count);
    if constexpr (std::is_floating_point_v<decltype(tag)>)  // not rounded
      if (mask.AllValid(first, count)) return LimitAll(values, pixels + first, count, limit);
    // The buffer keeps limited values on the stack, whatever the length of the run: 1200 values
    // are handled as 512, 512 and 176.
    constexpr std::int64_t step = 512;
    double limited[step];
    for (std::int64_t done = 0; done < count; done += step) {
      const std::int64_t part = std::min(step, count - done);
      LimitAll(values + done, limited, part, limit);
      store(limited, pixels, mask, first + done, part);
    }
  });
}
template void StorePixels(const double*, PixelBlock&, std::int32_t, std::int64_t, std::int64_t, const Store&);
template void StorePixels(const float*, PixelBlock&, std::int32_t, std::int64_t, std::int64_t, const Store&);

// An empty map means that each band maps to itself. A band beyond the end of the map gives -1,
// which callers take as "no source" and skip.
static std::int32_t SourceBand(std::span<const std::int32_t> map, std::int32_t band) {
  return map.empty() ? band : band < static_cast<std::int32_t>(map.size()) ? map[static_cast<std::size_t>(band)] : -1;
}

// Returns how many numbers a pixel has: two if it is complex, the series length if it is a series.
static std::int64_t ElementsPerPixel(const PixelBlock& block) {
  return std::int64_t{block.SeriesLength()} * (IsComplex(block.Type()) ? 2 : 1);
}

// Looks at every pixel rather than stopping at the first hit, because a loop without an early exit
// can be vectorised.
template <class T, class IsMissing>
[[gnu::flatten]] static ALSO_FOR_AVX2 bool IsAnyMissing(const T* pixels, std::int64_t count, IsMissing isMissing) {
  int any = 0;
  for (std::int64_t i = 0; i < count; ++i) any |= isMissing(pixels[i]);
  return any;
}

// Makes pixels of a band invalid if `isMissing` is true for their value. This must hold for all values of a series, and
// for the real part of a complex pixel whose imaginary part is 0.
template <class T, class IsMissing>
static void MaskWhere(PixelBlock& block, std::int32_t band, IsMissing isMissing) {
  const T* pixels = block.Pixels<T>(band);
  BitMask mask = block.Mask(band);
  const std::int64_t count = block.Count(), elements = ElementsPerPixel(block);
  // With one number per pixel, each run is first checked as a whole, and single bits are touched
  // only in runs with a hit.
  if (elements == 1) {
    for (std::int64_t first = 0; first < count; first += pixelsPerRun) {
      const std::int64_t end = std::min(count, first + pixelsPerRun);
      if (IsAnyMissing(pixels + first, end - first, isMissing))  // rarely true
        for (std::int64_t i = first; i < end; ++i)
          if (isMissing(pixels[i])) mask.SetInvalid(i);
    }
    return;
  }
  const bool complex = IsComplex(block.Type());
  // Complex numbers are stored as pairs of real and imaginary part. A complex series of length 3
  // has 6 elements, and k takes the values 0, 2 and 4.
  const std::int64_t step = complex ? 2 : 1;
  for (std::int64_t i = 0; i < count; ++i) {
    const T* const pixel = pixels + i * elements;
    bool all = true;
    for (std::int64_t k = 0; k < elements && all; k += step)
      all = isMissing(pixel[k]) && (!complex || pixel[k + 1] == T{0});
    if (all) mask.SetInvalid(i);
  }
}

// Masks the extreme values of the floating-point range, which are NoData. Texts round them, and overviews contain means
// of them and valid values.
static void MaskNoDataMagnitudes(PixelBlock& block, std::int32_t band) {
  // Visits the type of the parts, so complex blocks are handled too. The negated comparison is
  // also true for NaN, which is therefore masked as well; integer types are left alone.
  VisitPixelType(RealPixelType(block.Type()), [&](auto tag) {
    using T = decltype(tag);
    if constexpr (std::is_floating_point_v<T>)
      MaskWhere<T>(block, band, [](T v) { return !(std::fabs(v) < static_cast<T>(noDataMagnitude)); });
  });
}

// `range` is that of the pixel type: U4 ends at 15, although it is stored in a byte.
template <class To, class From>
static ALSO_FOR_AVX2 void ConvertElements(const From* __restrict source, std::int64_t sourceStep, To* __restrict target,
                                          std::int64_t targetStep, std::int64_t count, PixelRange range,
                                          bool fitsAlways) {
  // The target type can hold every source value, so neither rounding nor clamping is needed.
  if (fitsAlways) {
    for (std::int64_t i = 0; i < count; ++i) target[i * targetStep] = static_cast<To>(source[i * sourceStep]);
    return;
  }
  for (std::int64_t i = 0; i < count; ++i) {
    const From value = source[i * sourceStep];
    if constexpr (std::is_floating_point_v<To>) {
      target[i * targetStep] = static_cast<To>(value);
    } else {
      // Halves round up: 2.5 becomes 3 and -2.5 becomes -2. For U4, 17.2 becomes 17 and is then
      // clamped to 15. NaN needs its own case, since it passes through clamp unchanged, and
      // casting it or an out-of-range number to an integer is undefined.
      double number = static_cast<double>(value);
      if constexpr (std::is_floating_point_v<From>) number = std::floor(number + 0.5);
      target[i * targetStep] = std::isnan(number) ? To{0} : static_cast<To>(std::clamp(number, range.low, range.high));
    }
  }
}

// The block must be complex, because two numbers are read per value. The result has the same size,
// bands and series length.
ComPtr<PixelBlock> Amplitudes(const PixelBlock& complex) {
  auto amplitudes =
      PixelBlock::Create(complex.Width(), complex.Height(), complex.Bands(), rstF64, complex.SeriesLength());
  const std::int64_t count = complex.Count() * complex.SeriesLength();
  for (std::int32_t band = 0; band < complex.Bands(); ++band) {
    double* const out = amplitudes->Pixels<double>(band);
    VisitPixelType(RealPixelType(complex.Type()), [&](auto tag) {
      const auto* const parts = complex.Pixels<decltype(tag)>(band);
      for (std::int64_t i = 0; i < count; ++i) {
        const double real = parts[2 * i], imaginary = parts[2 * i + 1];
        out[i] = std::sqrt(real * real + imaginary * imaginary);
      }
    });
    // The new block starts all valid, so intersecting gives it exactly the source's mask.
    amplitudes->Mask(band).Intersect(complex.Mask(band));
  }
  return amplitudes;
}

// Intersecting can only clear bits, so the mask is first set to all valid; without inputs it stays
// so. The band written must not be one of the inputs, because its own mask would be lost in that
// step. All masks must have the same size.
void IntersectMasks(std::span<const BandOfBlock> inputs, PixelBlock& out, std::int32_t band) {
  BitMask mask = out.Mask(band);
  mask.SetAllValid();
  for (const BandOfBlock& input : inputs) mask.Intersect(input.block.Mask(input.band));
}

// Checks everything before the first write, so a failed call leaves the target unchanged. Equal
// types are copied as bytes; different ones need real numbers as their parts. Target bands without
// a source band keep their pixels and mask.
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
    // Counted in numbers, not bytes. A complex source and a real target keep just the real parts.
    const std::int64_t sourceStep = IsComplex(source.Type()) ? 2 : 1, targetStep = IsComplex(target.Type()) ? 2 : 1;
    const PixelRange range = QueryMinMax(target.Type());
    const bool fitsAlways = Holds(RealPixelType(target.Type()), RealPixelType(source.Type()));
    VisitPixelType(RealPixelType(source.Type()), [&](auto sourceTag) {
      VisitPixelType(RealPixelType(target.Type()), [&](auto targetTag) {
        const auto* s = source.Pixels<decltype(sourceTag)>(from);
        auto* t = target.Pixels<decltype(targetTag)>(band);
        ConvertElements(s, sourceStep, t, targetStep, pixels, range, fitsAlways);
        if (targetStep == 2) {  // the imaginary parts
          if (sourceStep == 2) ConvertElements(s + 1, 2, t + 1, 2, pixels, range, fitsAlways);
          else
            for (std::int64_t i = 0; i < pixels; ++i) t[2 * i + 1] = 0;
        }
      });
    });
    // ConvertElements has turned NaN into 0, which would look like a real value, so these pixels
    // become invalid. This must follow the copying of the mask, which would undo it. Series are
    // excluded because their elements don't correspond to mask bits one to one.
    if (IsFloating(source.Type()) && IsInteger(target.Type()) && source.SeriesLength() == 1)
      VisitPixelType(source.Type(),
                     [&](auto tag) { MaskNaNs(source.Pixels<decltype(tag)>(from), target.Mask(band), 0, pixels); });
  }
  return S_OK;
}

// Answers from the types alone if possible, and otherwise scans the valid pixels up to the first
// one that wouldn't fit.
bool CanStorePixels(rstPixelType type, const PixelBlock& block) {
  if (Holds(type, block.Type())) return true;
  const PixelRange range = QueryMinMax(type);
  double values[pixelsPerRun];
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
      const std::int64_t count = std::min(pixelsPerRun, block.Count() - first);
      LoadPixelsOrNaN(block, band, first, count, values);
      // For U8, 300 fails the range and 12.5 the test for whole numbers. For F32, whole numbers
      // must survive exactly, so 16777217 fails because it would become 16777216, while a fraction
      // such as 0.1 may lose precision.
      const auto isChanged = [&](double value) {
        return value < range.low || value > range.high || (IsInteger(type) && value != std::trunc(value)) ||
               (type == rstF32 && value == std::trunc(value) && value != static_cast<float>(value));
      };
      // Invalid pixels were loaded as NaN, and the self-comparison skips them.
      if (std::any_of(values, values + count, [&](double value) { return value == value && isChanged(value); }))
        return false;
    }
  return true;
}

// A single value holds for all bands. If an array is too short, its last element is repeated: with
// two elements, band 5 gets the second. A null or empty array gives an empty variant.
Variant NoDataElement(const VARIANT& noData, std::int32_t band) {
  if (!(noData.vt & VT_ARRAY)) return noData;
  const std::size_t count = noData.parray ? noData.parray->Count() : 0;
  return count == 0 ? Variant() : ArrayElement(noData, std::min(static_cast<std::size_t>(band), count - 1));
}
// Collapses equal values to a single one, the form that NoDataElement applies to all bands. An
// empty list also passes the test, hence the check before front().
Variant JoinNoData(std::vector<Variant> values) {
  const auto isFirst = [&](const Variant& value) { return IsEqual(value, values.front()); };
  if (std::all_of(values.begin(), values.end(), isFirst)) return values.empty() ? Variant() : values.front();
  Variant array = MakeArray(VT_VARIANT, values.size());
  // Detaching hands each value over to the array, so the list no longer frees it.
  std::transform(values.begin(), values.end(), ArrayElements<VARIANT>(array, VT_VARIANT).begin(),
                 [](Variant& value) { return value.Detach(); });
  return array;
}
// The result follows the order of `bands`: from the array 1, 2, 3 the bands 2 and 0 select 3, 1,
// and the bands 1 and 1 select the single value 2.
Variant SelectNoData(const VARIANT& noData, std::span<const std::int32_t> bands) {
  if (!(noData.vt & VT_ARRAY)) return noData;
  return JoinNoData(ListOf(bands, [&](std::int32_t band) { return NoDataElement(noData, band); }));
}
// Returns false if the band's element is not numeric or can't be converted.
bool NoDataOfBand(const VARIANT& noData, std::int32_t band, double& out) {
  const Variant value = NoDataElement(noData, band);
  return IsNumeric(value) && To(value, out);
}

void MaskValue(PixelBlock& block, std::int32_t band, double value, bool hasValue, bool nanToo) {
  VisitPixelType(RealPixelType(block.Type()), [&](auto tag) {
    using T = decltype(tag);
    if constexpr (std::is_floating_point_v<T>) {
      // Floating-point pixels are compared with a range around the value rather than for equality.
      // The range is used only if the value is a number.
      const PixelRange range = NoDataRange(value, block.Type());
      const T low = static_cast<T>(range.low), high = static_cast<T>(range.high);
      const bool hasNumber = hasValue && !std::isnan(value);
      // No range comparison can match NaN, so NaN as the NoData value becomes a request to mask
      // NaNs.
      nanToo = nanToo || (hasValue && std::isnan(value));
      if (hasNumber && nanToo) MaskWhere<T>(block, band, [=](T v) { return ((v >= low) & (v <= high)) | (v != v); });
      else if (hasNumber) MaskWhere<T>(block, band, [=](T v) { return (v >= low) & (v <= high); });
      else if (nanToo) MaskWhere<T>(block, band, [](T v) { return v != v; });
    } else if (hasValue && value >= static_cast<double>(std::numeric_limits<T>::min()) &&
               value <= static_cast<double>(std::numeric_limits<T>::max()) && value == std::trunc(value)) {
      // Reached only for a whole number within the limits of T. Others, such as -9999 or 0.5 for
      // an unsigned byte, can't occur in the pixels, and casting them could produce a value that
      // does. NaN fails the comparisons too, and `nanToo` has no effect on integers.
      MaskWhere<T>(block, band, [wanted = static_cast<T>(value)](T v) { return v == wanted; });
    }
  });
}

// The map leads from a band of the block to the band whose NoData value applies. Bands without a
// mapping or a numeric value are skipped.
void MaskNoData(const VARIANT& noData, PixelBlock& block, std::span<const std::int32_t> bandMap) {
  for (std::int32_t band = 0; band < block.Bands(); ++band) {
    const std::int32_t from = SourceBand(bandMap, band);
    double value = 0;
    if (from < 0 || !NoDataOfBand(noData, from, value)) continue;
    // An infinite NoData value stands for all extreme magnitudes of either sign, not just for
    // infinity itself.
    if (std::isinf(value)) MaskNoDataMagnitudes(block, band);
    else MaskValue(block, band, value, /*hasValue=*/true, /*nanToo=*/false);
  }
}

// Both bands must have the same pixel type and series length, because bytes are copied and one
// pixel size serves for both offsets. The copied rows must not overlap in memory, as memcpy
// requires.
void CopyBandWindow(const BandOfBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                    std::int32_t band, std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height) {
  const PixelBlock& from = source.block;
  // `left` and `top` are the columns and rows to skip, while width and height remain ends counted
  // from the unclipped origin. With column = -3, sourceColumn = 0, width = 10, a target 8 wide and
  // a source 20 wide, left is 3 and width stays 10, so source columns 3 to 9 go to target columns
  // 0 to 6.
  const std::int32_t left = std::max({0, -column, -sourceColumn}), top = std::max({0, -row, -sourceRow});
  width = std::min({width, target.Width() - column, from.Width() - sourceColumn});
  height = std::min({height, target.Height() - row, from.Height() - sourceRow});
  if (left >= width || top >= height) return;
  const std::size_t size = from.BytesPerPixel();
  for (std::int32_t r = top; r < height; ++r) {
    const std::int64_t firstInSource = std::int64_t{sourceRow + r} * from.Width() + sourceColumn + left;
    const std::int64_t firstInTarget = std::int64_t{row + r} * target.Width() + column + left;
    std::memcpy(target.Pixels(band) + static_cast<std::size_t>(firstInTarget) * size,
                from.Pixels(source.band) + static_cast<std::size_t>(firstInSource) * size,
                static_cast<std::size_t>(width - left) * size);
  }
  // Gets the origins without `left` and `top`, because Copy clips the window itself.
  target.Mask(band).Copy(from.Mask(source.band), column, row, sourceColumn, sourceRow, width, height);
}

// Copies band by band; if the target has more bands than the source, the additional ones stay
// unchanged.
void CopyWindow(const PixelBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height) {
  for (std::int32_t band = 0; band < std::min(source.Bands(), target.Bands()); ++band)
    CopyBandWindow({source, band}, sourceColumn, sourceRow, target, band, column, row, width, height);
}

}  // namespace tovi
