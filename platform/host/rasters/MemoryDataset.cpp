/*
 * Serves a block of pixels held in memory as a raster dataset. The factory passes the grid, block
 * and NoData value to a dataset that takes its description from them. Each read copies the
 * requested window and bands out of that block, then masks the NoData pixels.
 */
#include "platform/host/rasters/MemoryDataset.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

class MemoryDataset final : public NativeRasterDataset {
 public:
  MemoryDataset(const Grid& grid, ComPtr<PixelBlock> block, const Variant& noData, const String& path)
      : m_block(std::move(block)) {
    m_about.path = path;
    m_about.format = u"MEM";
    m_about.PutMapGrid(grid);
    // Taken from the member, because the initializer has already moved the parameter away.
    m_about.bandCount = m_block->Bands();
    m_about.blockWidth = grid.columns;
    m_about.blockHeight = grid.rows;
    m_about.pixelType = m_block->Type();
    m_about.noData = noData;
  }

  HRESULT ReadNative(const NativeWindow& window, std::span<const std::int32_t> bands,
                     PixelBlock& block) const override {
    block.Clear();
    const auto column = static_cast<std::int32_t>(window.column), row = static_cast<std::int32_t>(window.row);
    // The position in the request chooses the target band: for bands {2, 0}, source band 2 goes to
    // band 0 of the block, and source band 0 to band 1.
    for (std::size_t i = 0; i < bands.size(); ++i)
      CopyBandWindow({*m_block, bands[i]}, column, row, block, static_cast<std::int32_t>(i), /*column=*/0, /*row=*/0,
                     block.Width(), block.Height());
    MaskNoData(m_about.noData, block, bands);
    return S_OK;
  }

 private:
  ComPtr<PixelBlock> m_block;
};

}  // namespace

ComPtr<BasicRasterDataset> MakeMemoryDataset(const Grid& grid, ComPtr<PixelBlock> block, const Variant& noData,
                                             const String& path) {
  return Make<MemoryDataset>(grid, std::move(block), noData, path);
}

}  // namespace tovi
