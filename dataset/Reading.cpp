// The road by which pixels leave a function dataset.
#include "dataset/FunctionRasterDataset.h"
#include "module/ErrorInformation.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

std::vector<std::int32_t> FunctionRasterDataset::MapBands(const Raster& raster, bool& inOrder) const {
  std::vector<std::int32_t> map;
  inOrder = m_picksBands || raster.BandCount() == m_about.bandCount;
  for (std::int32_t i = 0; i < raster.BandCount(); ++i) {
    const BandOf& band = raster.view.bands[static_cast<std::size_t>(i)];
    const bool own = band.dataset.Get() == this;
    map.push_back(m_picksBands ? i : own ? band.index : -1);
    inOrder = inOrder && map.back() == i;
  }
  return map;
}

HRESULT FunctionRasterDataset::ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster,
                                          PixelBlock& block) {
  if (!m_chain.function) return E_FAIL;
  if (IsCancelled()) return RaiseErrorInfo(*this, 0, RasterErrorMessage(E_CANCELLED));
  const ReadScope scope;
  const auto topLeft = Make<Pnt>(static_cast<double>(column), static_cast<double>(row));
  bool inOrder = false;
  const std::vector<std::int32_t> map = MapBands(raster, inOrder);

  // The function writes straight into the reader's block when that shows all bands in order. Otherwise it computes all
  // of them, and those asked for are taken.
  ComPtr<PixelBlock> all;
  ComPtr<Raster> reader = const_cast<Raster*>(&raster);
  if (!inOrder || m_isMoved) reader = raster.Copy();
  if (m_isMoved) reader->view.grid.reference = m_ownReference;
  if (!inOrder) {
    all = PixelBlock::Create(block.Width(), block.Height(), m_about.bandCount, block.Type(), block.SeriesLength());
    reader->view.bands = FullRaster()->view.bands;
  }
  const HRESULT result = m_chain.function->Read(topLeft, reader, inOrder ? &block : all.Get());
  if (Failed(result)) {
    BString name;
    m_chain.function->get_Name(&name);
    return ChainError(result, name, {}, u"Function Read Error");
  }
  if (all) RETURN_IF_FAILED(Convert(*all, block, map));
  if (!IsEmpty(raster.view.noData)) MaskNoData(raster.view.noData, block);
  return S_OK;
}

HRESULT FunctionRasterDataset::ReadBlock(std::int32_t column, std::int32_t row, std::int32_t level,
                                         IPixelBlock* block) {
  const ComPtr<PixelBlock> pixels = Query<PixelBlock>(block);
  if (level != 0 || !pixels) return E_INVALIDARG;
  return Guard([&] {
    return FullRaster()->Read(std::int64_t{column} * pixels->Width(), std::int64_t{row} * pixels->Height(), *pixels);
  });
}

}  // namespace tovi
