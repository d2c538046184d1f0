#include "platform/host/stored/MarkedOpacity.h"

#include <gdal_priv.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <string_view>
#include <vector>

#include "platform/host/pixels/PixelType.h"
#include "platform/host/products/BandNames.h"
#include "platform/host/stored/GdalTypes.h"

namespace tovi {
namespace {

// Opacity is nearly everywhere 0 or one other number, mostly the highest. Light changes from pixel to pixel, or is dim
// where it does not, as near infrared over water.
MarkedBand KindByNumbers(GDALRasterBand& band) {
  constexpr int mostBlocks = 48, mostColumns = 256, mostRows = 16, enough = 1000;
  int width = 0, height = 0;
  band.GetBlockSize(&width, &height);
  const int across = (band.GetXSize() - 1) / width + 1, blocks = across * ((band.GetYSize() - 1) / height + 1);
  std::map<double, int> counts;  // of numbers other than 0
  int seen = 0;
  for (int i = 0; i < std::min(blocks, mostBlocks) && seen < enough; ++i) {
    constexpr double goldenRatio = 0.6180339887498949;  // its multiples lie evenly, however many there are
    const int block = static_cast<int>(std::fmod(0.5 + i * goldenRatio, 1) * blocks);
    const int left = block % across * width, top = block / across * height;
    const int columns = std::min(width, band.GetXSize() - left), rows = std::min(height, band.GetYSize() - top);
    const int readColumns = std::min(columns, mostColumns), readRows = std::min(rows, mostRows);
    std::vector<double> numbers(static_cast<std::size_t>(readColumns) * static_cast<std::size_t>(readRows));
    if (band.RasterIO(GF_Read, left, top, columns, rows, numbers.data(), readColumns, readRows, GDT_Float64, 0, 0,
                      nullptr) != CE_None)
      break;
    for (const double number : numbers)
      if (number != 0) {
        ++counts[number];
        ++seen;
      }
  }
  if (seen == 0) return MarkedBand::Empty;
  const auto [number, count] = *std::ranges::max_element(counts, {}, &std::pair<const double, int>::second);
  const bool isBright = number > QueryMinMax(PixelTypeOf(band.GetRasterDataType())).high / 4;
  return isBright && count > seen / 2 ? MarkedBand::Opacity : MarkedBand::Light;
}

}  // namespace

MarkedBand LookAtMarkedBand(GDALDataset& dataset, int number) {
  GDALRasterBand& band = *dataset.GetRasterBand(number);
  const std::string_view format = dataset.GetDriverName();
  // In these formats the number of bands gives each its role, whatever it holds. What GDAL masks by may be opacity.
  const bool isByNumber = format == "MRF" || format == "GPKG";
  if (isByNumber && !(dataset.GetRasterBand(1)->GetMaskFlags() & GMF_ALPHA)) return MarkedBand::Light;
  if (ReadLight(FromUtf8(band.GetDescription())).kind) return MarkedBand::Light;
  const bool isForColours = format == "PNG" || format == "WEBP";  // which have no other fourth band
  const bool isStated = isForColours || (band.GetRasterDataType() != GDT_Byte && !isByNumber);
  return isStated ? MarkedBand::Opacity : KindByNumbers(band);
}

}  // namespace tovi
