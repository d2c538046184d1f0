// The raster dataset whose pixels a chain of functions computes on every read.
#pragma once

#include "platform/pelmora/FunctionDataset.h"

namespace tovi {

class FunctionRasterDataset final : public Extended<BasicRasterDataset, IFunctionRasterDataset> {
 public:
  ~FunctionRasterDataset() override;

  HRESULT Init(IRasterFunction* function, IUnknown* arguments) override;
  HRESULT get_Function(IRasterFunction** out) override { return HandOut(m_function, out); }
  HRESULT putref_Function(IRasterFunction* function) override { return m_function = function, S_OK; }
  HRESULT get_Arguments(IUnknown** out) override { return HandOut(m_arguments, out); }
  HRESULT putref_Arguments(IUnknown* arguments) override { return m_arguments = arguments, S_OK; }
  HRESULT get_Properties(IPropertySet** out) override { return HandOut(m_properties, out); }
  HRESULT putref_Properties(IPropertySet* properties) override;
  HRESULT get_RasterInfo(IRasterInfo3** out) override { return HandOut(m_info, out); }

  HRESULT ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster, PixelBlock& block) override;
  using BasicRasterDataset::ReadPixels;
  HRESULT Refresh() override;
  String BandName(std::int32_t index) const override { return m_bandNames[static_cast<std::size_t>(index)]; }
  ComPtr<IRasterStatistics> Statistics(std::int32_t band) const override;
  ComPtr<IRasterHistogram> Histogram(std::int32_t band) const override;
  ComPtr<IUnknown> AttributeTable() const override;
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override;

  HRESULT GetClassID(GUID* out) override { return *out = CLSID_FunctionRasterDataset, S_OK; }
  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.FunctionRasterDataset\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 private:
  // The dataset's bands that a raster shows, in the raster's order; -1 for a band of another dataset.
  std::vector<std::int32_t> MapBands(const Raster& raster, bool& inOrder) const;
  HRESULT TakeDescription();
  HRESULT NameBands();

  ComPtr<IRasterFunction> m_function;
  ComPtr<IUnknown> m_arguments;
  ComPtr<IPropertySet> m_properties;
  ComPtr<IRasterInfo3> m_info;
  std::vector<String> m_bandNames;
  bool m_picksBands = false;  // the function computes the bands that its reader asks for
};

}  // namespace tovi
