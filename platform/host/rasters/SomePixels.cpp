#include "platform/host/rasters/SomePixels.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

std::vector<double> ReadSomePixels(const Raster& raster) {
  constexpr std::int32_t places = 8, mostColumns = 256, mostRows = 16;
  const Grid& grid = raster.view.grid;
  const auto block = PixelBlock::Create(std::min(grid.columns, mostColumns), std::min(grid.rows, mostRows),
                                        raster.BandCount(), rstF64);
  std::vector<double> values(static_cast<std::size_t>(block->Count())), all;
  for (std::int32_t i = 0; i < places; ++i) {
    // Multiples of these steps cover a square evenly, whatever their number.
    const auto place = [&](double step, std::int32_t free) {
      return std::llround(std::fmod(0.5 + i * step, 1) * free);
    };
    if (Failed(raster.Read(place(0.755, grid.columns - block->Width()), place(0.57, grid.rows - block->Height()),
                           *block))) {
      ClearErrors();  // the caller that needs these pixels gets the error
      break;
    }
    for (std::int32_t band = 0; band < block->Bands(); ++band) {
      LoadPixelsOrNaN(*block, band, 0, block->Count(), values.data());
      std::ranges::remove_copy_if(values, std::back_inserter(all), [](double value) { return std::isnan(value); });
    }
  }
  return all;
}

}  // namespace tovi
