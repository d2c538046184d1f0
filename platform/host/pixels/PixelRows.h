// Runs of pixels as numbers. Widening to double is exact for every real type up to 32 bits, so "load, compute, store"
// gives the same bits as a loop for each pair of types, and a formula is written once.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/host/pixels/Store.h"

// Makes a function for wide vectors too; which one runs is chosen when the library is loaded. Both give the same bits.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define FOR_WIDE_VECTORS __attribute__((target_clones("avx2", "default")))
#else
#define FOR_WIDE_VECTORS
#endif

namespace tovi {

// `count` values from pixel `first` on, running on across rows, of a block with real pixels. A `Real` is a double or a
// float.
template <class Real>
void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Real* out);
// Like LoadPixels, with NaN for invalid pixels.
template <class Real>
void LoadPixelsOrNaN(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Real* out);
// Writes the pixels whose validity bit is set and leaves the others as they are. The rule may make pixels invalid.
template <class Real>
void StorePixels(const Real* values, PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count,
                 const Store& rule);

// Pixels that one step of a kernel takes: few enough for the nearest cache, a multiple of 64 so that masks split at
// words.
inline constexpr std::int64_t runLength = 2048;

// One band of an input block.
struct BandOfBlock {
  const PixelBlock& block;
  std::int32_t band;
};

// Makes the output valid only where all inputs are.
void IntersectMasks(std::span<const BandOfBlock> inputs, PixelBlock& out, std::int32_t band);

// The amplitudes of a block of complex pixels, as F64 with the same validity.
ComPtr<PixelBlock> Amplitudes(const PixelBlock& complex);

// Values and validity of `source` into the type of `target`, a block of the same size: rounded with floor(v + 0.5) and
// limited to the type's range; NaN becomes an invalid integer; a complex pixel gives its real part, a real one has no
// imaginary part. `bandMap` names the source's band for each band of the target, -1 leaves one alone; empty is one to
// one.
HRESULT Convert(const PixelBlock& source, PixelBlock& target, std::span<const std::int32_t> bandMap = {});

// Whether the type has each valid pixel as it is. The block has real ones.
bool HoldsPixels(rstPixelType type, const PixelBlock& block);

// Only what marks missing pixels is as far from 0 as this.
inline constexpr double beyondMeasure = 1e30;

// Makes pixels invalid whose value is NoData: one value, or an array with one for each band. Never makes one valid. An
// infinite one stands for all floating numbers beyond measure.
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
