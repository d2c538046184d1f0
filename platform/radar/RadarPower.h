// Formulas for the power of radar samples. The samples of a raster are powers, amplitudes or complex numbers, according
// to its key "Unit".
//
//   MapPower(*samples, HoldsPowers(raster), out, Store::RoundClamp, [&](const PowerRun& run) {
//     for (double& power : run.power) power *= factor;
//     return S_OK;
//   });
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Raster.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {

// Consecutive pixels of a row, with the powers that the formula changes. Results of invalid pixels are ignored.
struct PowerRun {
  std::int32_t band, column, row;  // of the block
  std::span<double> power;
  BitMask mask;  // of the block's band

  bool IsValid(std::size_t i) const {
    return mask.IsValid(std::int64_t{row} * mask.GetWidth() + column + static_cast<std::int64_t>(i));
  }
};

// Returns whether the real samples of a raster are powers. All others are amplitudes. Complex samples do not need this.
bool HoldsPowers(const Raster& raster);
// Returns whether the image or one of its bands states a unit with this word, like "Amplitude" in "Amplitude DB".
bool StatesUnit(const Raster& raster, TextView word);
bool HoldsDecibels(const Raster& raster);

// Applies a formula to the power of each sample. Real pixels of the output get the new power, stored by `rule`, and
// complex ones the sample with this power and its own phase. The output is valid if the samples are.
HRESULT MapPower(const PixelBlock& samples, bool arePowers, PixelBlock& out, const Store& rule,
                 FunctionRef<HRESULT(const PowerRun&)> formula);

// Stores the NoData value of radar rasters in invalid pixels, for readers that ignore the mask.
void WriteRadarNoData(PixelBlock& block);

}  // namespace tovi
