// Runs of pixels as numbers. Widening to double is exact for every real type up to 32 bits, so "load, compute, store"
// gives the same bits as a loop for each pair of types, and a formula is written once.
#pragma once

#include <algorithm>
#include <cmath>

#include "platform/host/pixels/PixelBlock.h"

// Makes a function for wide vectors too; which one runs is chosen when the library is loaded. Both give the same bits.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define FOR_WIDE_VECTORS __attribute__((target_clones("avx2", "default")))
#else
#define FOR_WIDE_VECTORS
#endif

namespace tovi {

// How a result becomes an integer pixel. Floating types take the value as it is, F32 to the nearest float.
enum class Store {
  RoundClamp,    // floor(v + 0.5), limited to the type's range; NaN gives 0
  RoundWrap,     // floor(v + 0.5) as a 32-bit integer (64-bit for U32), of which the low bits are kept
  TruncateWrap,  // the same, towards zero
  // Out of the intermediate integer's range, and for NaN, the wrapping rules take its most negative value.
};

// `count` values from pixel `first` on, running on across rows, of a block with real pixels.
void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, double* out);
void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, float* out);
// Writes the pixels whose validity bit is set and leaves the others as they are.
void StorePixels(const double* values, PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count,
                 Store rule);

// Pixels that one step of a kernel takes: few enough for the nearest cache, a multiple of 64 so that masks split at
// words.
inline constexpr std::int64_t runLength = 2048;

// One band of an input block.
struct BandOfBlock {
  const PixelBlock& block;
  std::int32_t band;
};

// Calls `compute(values, first, count, results)` for the runs of a band and stores the results: values[i] are those of
// input i, and `first` is the run's first pixel. Only valid pixels are stored, so the output's mask is settled before;
// `compute` may still make pixels of its run invalid. Inputs have the output's size.
template <std::size_t N, class Compute>
void MapPixels(const BandOfBlock (&inputs)[N], PixelBlock& out, std::int32_t band, Store rule, Compute&& compute) {
  double values[N][runLength], results[runLength];
  const std::int64_t total = out.Count();
  for (std::int64_t first = 0; first < total; first += runLength) {
    const std::int64_t count = std::min(runLength, total - first);
    for (std::size_t i = 0; i < N; ++i) LoadPixels(inputs[i].block, inputs[i].band, first, count, values[i]);
    compute(values, first, count, results);
    StorePixels(results, out, band, first, count, rule);
  }
}

// Makes the output valid only where all inputs are.
void IntersectMasks(std::span<const BandOfBlock> inputs, PixelBlock& out, std::int32_t band);

// One value into the type of a pixel, without a branch or a call, so that loops vectorise.
template <class T>
T StoreValue(double v, Store rule) {
  if constexpr (std::is_floating_point_v<T>) {
    return static_cast<T>(v);
  } else {
    using Wide = std::conditional_t<std::is_same_v<T, std::uint32_t>, std::int64_t, std::int32_t>;
    if (rule != Store::TruncateWrap) v += 0.5;
    if (rule == Store::RoundClamp) {
      constexpr double low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
      v = v == v ? v : 0;
      v = v > low ? v : low;
      v = v < high ? v : high;
    } else {
      constexpr double least = static_cast<double>(std::numeric_limits<Wide>::min());
      v = ((v >= least) & (v < -least)) ? v : least;
    }
    Wide whole = static_cast<Wide>(v);
    if (rule != Store::TruncateWrap) whole -= v < static_cast<double>(whole);  // towards minus infinity
    return static_cast<T>(whole);
  }
}

// Values and validity of `source` into the type of `target`, a block of the same size: rounded with floor(v + 0.5) and
// limited to the type's range; NaN becomes an invalid integer; a complex pixel gives its real part, a real one has no
// imaginary part. `bandMap` names the source's band for each band of the target, -1 leaves one alone; empty is one to
// one.
HRESULT Convert(const PixelBlock& source, PixelBlock& target, std::span<const std::int32_t> bandMap = {});

// Makes pixels invalid whose value is NoData: one value, or an array with one for each band. Never makes one valid.
void MaskNoData(const VARIANT& noData, PixelBlock& block, std::span<const std::int32_t> bandMap = {});
// What a band has of it, in its own kind: the last element of an array counts for all bands after it. Empty for none.
Variant NoDataElement(const VARIANT& noData, std::int32_t band);
// What bands have together, some of them perhaps none: one value when they share it, else an array.
Variant JoinNoData(std::vector<Variant> values);
// What is left of it for a raster that shows only these bands, in this order.
Variant SelectNoData(const VARIANT& noData, std::span<const std::int32_t> bands);
// The NoData value of a band; NaN-safe `out` only when there is a number.
bool NoDataOfBand(const VARIANT& noData, std::int32_t band, double& out);
// Makes the pixels of a band invalid that equal `value`, and with `nanToo` those that are no number.
void MaskValue(PixelBlock& block, std::int32_t band, double value, bool hasValue, bool nanToo);

// Copies the source's window at (sourceColumn, sourceRow) with its masks to (column, row) of the target, cut to both.
// Both blocks have one type; surplus bands of the target stay as they are.
void CopyWindow(const PixelBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height);
void CopyBandWindow(const BandOfBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                    std::int32_t band, std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height);

}  // namespace tovi
