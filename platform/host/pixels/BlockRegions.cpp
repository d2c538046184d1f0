#include "platform/host/pixels/BlockRegions.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

bool CopyPixelBlockRegion(const PixelBlock& source, PixelBlock& destination, std::int32_t rowOffset,
                          std::int32_t columnOffset, RegionCopy mode, std::int32_t bandLimit) {
  const bool crops = mode == RegionCopy::Crop;
  if (rowOffset < 0 || columnOffset < 0 || (!crops && mode != RegionCopy::Paste)) return false;
  if (source.BytesPerPixel() != destination.BytesPerPixel()) return false;
  if (bandLimit <= 0 && source.Bands() != destination.Bands()) return false;
  const std::int32_t bands = bandLimit > 0 ? bandLimit : source.Bands();
  if (bands > std::min(source.Bands(), destination.Bands())) return false;

  const std::int32_t fromColumn = crops ? columnOffset : 0, fromRow = crops ? rowOffset : 0;
  const std::int32_t toColumn = crops ? 0 : columnOffset, toRow = crops ? 0 : rowOffset;
  const std::int32_t width = std::min(source.Width() - fromColumn, destination.Width() - toColumn);
  const std::int32_t height = std::min(source.Height() - fromRow, destination.Height() - toRow);
  for (std::int32_t band = 0; band < bands; ++band) {
    if (crops) destination.Mask(band).SetAllInvalid();
    if (width <= 0 || height <= 0) continue;
    CopyBandWindow({source, band}, fromColumn, fromRow, destination, band, toColumn, toRow, width, height);
    if (band > 0) destination.Mask(band).Copy(source.Mask(0), toColumn, toRow, fromColumn, fromRow, width, height);
  }
  return true;
}

}  // namespace tovi
