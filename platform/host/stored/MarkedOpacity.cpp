#include "platform/host/stored/MarkedOpacity.h"

#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/host/products/BandNames.h"
#include "platform/host/stored/GdalTypes.h"

namespace tovi {

constexpr double mostOfOpacity = 0.2;  // largest share of pixels with unusual values in a band of opacity
constexpr const char* settledOption = "MARKED_BANDS_ARE_LIGHT";

// Returns the share of pixels that indicate light instead of opacity; empty if all are 0. Opacity is nearly everywhere
// 0 or one other number, mostly the highest, with few more if a part is translucent. Light changes from pixel to pixel,
// or is dim where it does not, like near infrared over water.
static std::optional<double> VarietyOf(GDALRasterBand& band, double leastOfFull) {
  constexpr int fewestBlocks = 3, mostBlocks = 48, mostColumns = 256, mostRows = 16, enough = 1000;
  constexpr std::size_t mostLevels = 4;
  int width = 0, height = 0;
  band.GetBlockSize(&width, &height);
  const int across = (band.GetXSize() - 1) / width + 1, blocks = across * ((band.GetYSize() - 1) / height + 1);
  std::map<double, int> counts;  // of values other than 0
  int seen = 0;
  for (int i = 0; i < std::min(blocks, seen < enough ? mostBlocks : fewestBlocks); ++i) {
    constexpr double goldenRatio = 0.6180339887498949;  // its multiples are spread evenly, however many there are
    const int block = static_cast<int>(std::fmod(0.5 + i * goldenRatio, 1) * blocks);
    const int left = block % across * width, top = block / across * height;
    const int columns = std::min(width, band.GetXSize() - left), rows = std::min(height, band.GetYSize() - top);
    const int readColumns = std::min(columns, mostColumns), readRows = std::min(rows, mostRows);
    std::vector<double> numbers(static_cast<std::size_t>(readColumns) * static_cast<std::size_t>(readRows));
    if (band.RasterIO(GF_Read, left, top, columns, rows, numbers.data(), readColumns, readRows, GDT_Float64, 0, 0,
                      nullptr) != CE_None)
      break;
    for (const double number : numbers)
      if (number != 0 && !std::isnan(number)) {
        ++counts[number];
        ++seen;
      }
  }
  if (seen == 0) return std::nullopt;
  std::vector<std::pair<int, double>> levels;
  for (const auto& [number, count] : counts) levels.emplace_back(count, number);
  std::ranges::sort(levels, std::greater());
  levels.resize(std::min(levels.size(), mostLevels));
  const auto [ofFull, full] = levels.front();
  if (full <= leastOfFull || ofFull <= seen / 2) return 1;
  int usual = 0;
  for (const auto& [count, number] : levels) usual += count;
  return 1 - static_cast<double>(usual) / seen;
}

MarkedBand LookAtMarkedBand(GDALDataset& dataset, int number) {
  GDALRasterBand& band = *dataset.GetRasterBand(number);
  const std::string_view format = dataset.GetDriverName();
  // In these formats, the number of bands determines the role of each, whatever it holds. Only a band that GDAL uses as
  // a mask may be opacity.
  const bool isByNumber = format == "MRF" || format == "GPKG";
  if (isByNumber && !(dataset.GetRasterBand(1)->GetMaskFlags() & GMF_ALPHA)) return {MarkedBand::Light};
  if (ReadLight(FromUtf8(band.GetDescription()))) return {MarkedBand::Light};
  if (format == "PNG" || format == "WEBP") return {MarkedBand::Opacity};  // these formats have no other fourth band
  // Bands of other types than bytes were marked on purpose, but tools copy the mark to tiles of any bands.
  const bool isByDefault = band.GetRasterDataType() == GDT_Byte || isByNumber;
  const std::optional<double> variety =
      VarietyOf(band, isByDefault ? QueryMinMax(PixelTypeOf(band.GetRasterDataType())).high / 4 : 0);
  if (!variety) return {MarkedBand::Empty};
  if (const String settled = RasterOpenOptions::InForce(settledOption); !settled.empty())
    return {settled == u"YES" ? MarkedBand::Light : MarkedBand::Opacity};
  return {*variety > mostOfOpacity ? MarkedBand::Light : MarkedBand::Opacity, variety};
}

bool JudgeTogether(std::span<ComPtr<Raster>> tiles) {
  std::vector<std::pair<std::size_t, bool>> marked;  // index, and whether it shows light
  double sum = 0;
  for (std::size_t i = 0; i < tiles.size(); ++i)
    if (const Variant variety = tiles[i]->Property(c_name_VarietyOfMarkedBand); !IsEmpty(variety)) {
      marked.emplace_back(i, To<double>(variety) > mostOfOpacity);
      sum += To<double>(variety);
    }
  const bool areLight = sum > mostOfOpacity * static_cast<double>(marked.size());
  RasterOpenOptions options;
  options.SetOption(FromUtf8(settledOption), areLight ? u"YES" : u"NO");
  bool areNew = false;
  for (const auto& [i, isLight] : marked) {
    ComPtr<Raster>& tile = tiles[i];
    const ComPtr<BasicRasterDataset> own = tile->view.Dataset();
    ComPtr<BasicRasterDataset> anew;
    if (isLight == areLight || own->About().isComputed || Failed(OpenRasterDataset(own->About().path, anew))) continue;
    tile = tile->Copy();
    for (BandOf& band : tile->view.bands) band.dataset = anew;
    areNew = true;
  }
  return areNew;
}

}  // namespace tovi
