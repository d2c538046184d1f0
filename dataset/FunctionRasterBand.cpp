#include "dataset/FunctionRasterBand.h"

#include "dataset/FunctionRasterDataset.h"

namespace tovi {
namespace {

constexpr GUID CLSID_SAIFunction = "0BDC2211-71C1-48DA-9CF6-6903730E302D"_guid;

class FunctionRasterBand final : public Extended<BasicRasterBand, IFunctionRasterBand> {
 public:
  FunctionRasterBand(FunctionRasterDataset& dataset, std::int32_t index) : Extended(dataset, index), m_owner(dataset) {}

  HRESULT get_BandIndex(std::int32_t* out) override { return BasicRasterBand::get_BandIndex(out); }

  HRESULT get_BandKind(std::int32_t* out) override {
    const auto function = m_owner.Chain().function.Query<IPersistStream>();
    const bool isSAI = tovi::CallGetter(function, &IPersistStream::GetClassID) == CLSID_SAIFunction;
    return SetOut(isSAI ? toviSAIBand : toviPlainBand, out);
  }

  HRESULT put_Dataset(IRasterDataset* dataset) override {
    return IsSameObject(dataset, static_cast<IRasterDataset*>(&m_owner)) ? S_OK : E_INVALIDARG;
  }

  HRESULT InitFromRasterInfo(IUnknown* source) override {
    const auto info = Query<IRasterInfo3>(source);
    if (!info) return E_INVALIDARG;
    std::int32_t index = 0;
    get_BandIndex(&index);
    // Fails if the dataset has dropped this band, for example because it now has fewer bands.
    return UnlessReleased([&] { return m_owner.UpdateInfoOfBand(index, *info); });
  }

 private:
  FunctionRasterDataset& m_owner;
};

}  // namespace

ComPtr<BasicRasterBand> FunctionRasterDataset::MakeBand(std::int32_t index) {
  return Make<FunctionRasterBand>(*this, index);
}

// Bands read their statistics, colormap and NoData value from the raster info of the dataset, so this changes the info.
// The change lasts until the next Bind.
HRESULT FunctionRasterDataset::UpdateInfoOfBand(std::int32_t band, IRasterInfo3& source) {
  ComPtr<IRasterStatistics> statistics;
  ComPtr<IRasterHistogram> histogram;
  source.get_Statistics(band, &statistics);
  source.get_Histogram(band, &histogram);
  const ComPtr<IUnknown> colormap = CallGetter(&source, &IRasterInfo2::get_Colormap);
  Variant noData = CallGetter(&source, &IRasterInfo::get_NoData);
  RETURN_IF_FAILED(m_info->put_Statistics(band, statistics));
  RETURN_IF_FAILED(m_info->put_Histogram(band, histogram));
  RETURN_IF_FAILED(m_info->put_Colormap(colormap));
  m_about.noData = NoDataWith(band, DeclaredNoData(noData, band));
  return m_info->put_NoData(m_about.noData);
}

}  // namespace tovi
