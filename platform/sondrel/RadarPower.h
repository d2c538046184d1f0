// Formulas for the power of radar samples. A raster's samples are powers, amplitudes or complex pairs; its key "Unit"
// tells which.
//
//   MapPower(*samples, powers, out, Store::RoundClamp, [&](const PowerRun& run) {
//     for (double& power : run.power) power *= factor;
//     return S_OK;
//   });
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Raster.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {

// Consecutive pixels of one row, with the powers that the formula changes. Those of invalid pixels are dropped.
struct PowerRun {
  std::int32_t band, column, row;  // of the block
  std::span<double> power;
  BitMask mask;  // of the block's band

  bool IsValid(std::size_t i) const {
    return mask.IsValid(std::int64_t{row} * mask.GetWidth() + column + static_cast<std::int64_t>(i));
  }
};

// Whether the real samples of a raster are powers; all others are amplitudes. Complex samples are pairs in any case.
bool HoldsPowers(const Raster& raster);
// Whether the image as a whole, or one of its bands, states a unit with that word, like "Amplitude" in "Amplitude DB".
bool StatesUnit(const Raster& raster, TextView word);
bool HoldsDecibels(const Raster& raster);  // also when nobody states them

// Real pixels of the output get the new power, by the rule, and complex ones the sample with that power and its own
// phase. The output is valid where the samples are.
HRESULT MapPower(const PixelBlock& samples, bool arePowers, PixelBlock& out, const Store& rule,
                 FunctionRef<HRESULT(const PowerRun&)> formula);

// Puts the NoData of radar rasters where the block is invalid, for readers that look at values only.
void WriteRadarNoData(PixelBlock& block);

}  // namespace tovi
