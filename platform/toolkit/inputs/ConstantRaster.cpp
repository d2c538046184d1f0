#include "platform/toolkit/inputs/ConstantRaster.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

class ConstantDataset final : public BasicRasterDataset {
 public:
  ConstantDataset(const Grid& grid, std::span<const double> values, rstPixelType type)
      : m_values(values.begin(), values.end()) {
    m_about.format = u"MEM";
    m_about.PutMapGrid(grid);
    m_about.bandCount = static_cast<std::int32_t>(values.size());
    m_about.blockWidth = 2048;
    m_about.blockHeight = 256;
    m_about.pixelType = type == rstUnknown ? SmallestType(values) : type;
    m_about.isComputed = m_about.isUnbounded = true;
    m_about.cells = Cells::OfReaderOnAnyMap;
  }

  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster& raster, PixelBlock& block) override {
    block.SetAllValid();
    const auto width = block.Width();
    std::vector<double> row(static_cast<std::size_t>(width));
    for (std::int32_t band = 0; band < std::min(block.Bands(), raster.BandCount()); ++band) {
      const std::int32_t index = raster.view.bands[static_cast<std::size_t>(band)].index;
      std::fill(row.begin(), row.end(), m_values[static_cast<std::size_t>(index)]);
      if (block.Count() > 0) StorePixels(row.data(), block, band, /*first=*/0, width, Store::RoundClamp);
      const std::size_t rowBytes = row.size() * block.BytesPerPixel();
      for (std::size_t r = 1; r < static_cast<std::size_t>(block.Height()); ++r)
        std::copy_n(block.Pixels(band), rowBytes, block.Pixels(band) + r * rowBytes);
      if (std::isnan(row.front())) block.Mask(band).SetAllInvalid();
    }
    return S_OK;
  }

 private:
  static rstPixelType SmallestType(std::span<const double> values) {
    for (const rstPixelType type : {rstU8, rstS8, rstU16, rstS16, rstU32, rstS32, rstF32}) {
      const PixelRange range = QueryMinMax(type);
      const bool holds = std::all_of(values.begin(), values.end(), [&](double v) {
        return type == rstF32 ? static_cast<double>(static_cast<float>(v)) == v
                              : v >= range.low && v <= range.high && v == std::trunc(v);
      });
      if (holds) return type;
    }
    return rstF64;
  }

  std::vector<double> m_values;
};

}  // namespace

ComPtr<Raster> MakeConstantRaster(const Grid& grid, std::span<const double> values, rstPixelType type) {
  return Make<ConstantDataset>(grid, values, type)->FullRaster();
}

bool IsConstantRaster(const Raster& raster) {
  const RasterView& view = raster.view;
  return !view.bands.empty() && !view.filter && !MovesPixels(view.transform) &&
         std::ranges::all_of(view.bands, [](const BandOf& band) {
           return dynamic_cast<const ConstantDataset*>(band.dataset.Get()) != nullptr;
         });
}

}  // namespace tovi
