// Runs of pixels as floating-point numbers. Conversion to double is exact for every real type up to 32 bits, so "load,
// compute, store" gives the same result as a loop for each pair of types, and a formula is written only once.
#pragma once

#include "platform/host/pixels/PixelBlock.h"
#include "platform/host/pixels/Store.h"

// Compiles a function also for AVX2. The version to run is chosen when the library is loaded. Both give the same bits.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define ALSO_FOR_AVX2 __attribute__((target_clones("avx2", "default")))
#else
#define ALSO_FOR_AVX2
#endif

namespace tovi {

// Loads `count` values from pixel `first` on, continuing across rows. The block must have real pixels. `Real` is double
// or float.
template <class Real>
void LoadPixels(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Real* out);
// Like LoadPixels, with NaN for invalid pixels.
template <class Real>
void LoadPixelsOrNaN(const PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count, Real* out);
// Stores values in the valid pixels, and leaves the others unchanged. The rule may make pixels invalid.
template <class Real>
void StorePixels(const Real* values, PixelBlock& block, std::int32_t band, std::int64_t first, std::int64_t count,
                 const Store& rule);

// The number of pixels to process at a time: few enough for the L1 cache, and a multiple of 64, so that masks are split
// at whole words.
inline constexpr std::int64_t pixelsPerRun = 2048;

struct BandOfBlock {
  const PixelBlock& block;
  std::int32_t band;
};

// Makes the output valid only in pixels where all inputs are valid.
void IntersectMasks(std::span<const BandOfBlock> inputs, PixelBlock& out, std::int32_t band);

// Returns the amplitudes of a block with complex pixels, as F64 with the same validity.
ComPtr<PixelBlock> Amplitudes(const PixelBlock& complex);

// Copies values and validity of `source` into `target`, a block of the same size, and converts the type. Values are
// rounded with floor(v + 0.5) and limited to the type's range. NaN becomes an invalid integer. Complex pixels are
// converted to their real part, and real ones have the imaginary part 0. `bandMap` contains the source band of each
// target band, or -1 to leave it unchanged. If it is empty, the bands correspond.
HRESULT Convert(const PixelBlock& source, PixelBlock& target, std::span<const std::int32_t> bandMap = {});

// Returns whether the type can store all valid pixels of a block with real pixels. F32 may round
// fractions, but not whole numbers.
bool CanStorePixels(rstPixelType type, const PixelBlock& block);

// Values that are this far from 0 are always NoData.
inline constexpr double noDataMagnitude = 1e30;

// Makes pixels invalid if their value is NoData: one value, or an array with one per band. Never makes a pixel valid.
// An infinite NoData value means all floating-point values beyond `noDataMagnitude`. `bandMap` contains the index in
// `noData` for each band of the block, or -1 to leave the band unchanged. If it is empty, the bands correspond.
void MaskNoData(const VARIANT& noData, PixelBlock& block, std::span<const std::int32_t> bandMap = {});
// Returns the NoData value of a band, in its own type. The last element of an array applies to all further bands. Empty
// if there is none.
Variant NoDataElement(const VARIANT& noData, std::int32_t band);
// Joins the NoData values of bands, some of which may be empty: one value if all are equal, else an array.
Variant JoinNoData(std::vector<Variant> values);
// Returns the NoData value or array for a raster that shows only these bands, in this order.
Variant SelectNoData(const VARIANT& noData, std::span<const std::int32_t> bands);
// Returns the NoData value of a band as a number. False, with `out` unchanged, if there is none.
bool NoDataOfBand(const VARIANT& noData, std::int32_t band, double& out);
// Makes pixels of a band invalid: with `hasValue` those that equal `value`, and with `nanToo` those that are NaN.
void MaskValue(PixelBlock& block, std::int32_t band, double value, bool hasValue, bool nanToo);

// Copies a window at (sourceColumn, sourceRow) of the source, with its masks, to (column, row) of the target, clipped
// to both blocks. Both must have the same type. Further bands of the target are unchanged.
void CopyWindow(const PixelBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height);
void CopyBandWindow(const BandOfBlock& source, std::int32_t sourceColumn, std::int32_t sourceRow, PixelBlock& target,
                    std::int32_t band, std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height);

}  // namespace tovi
