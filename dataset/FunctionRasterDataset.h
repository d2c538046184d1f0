// The raster dataset whose pixels a chain of functions computes on every read. It has a file like any other, which
// holds the chain.
#pragma once

#include "dataset/StoredChain.h"

namespace tovi {

class FunctionRasterDataset final
    : public Extended<BasicRasterDataset, IFunctionRasterDataset, ITemporaryDataset, IPersistStream> {
 public:
  ~FunctionRasterDataset() override;

  const StoredChain& Chain() const { return m_chain; }

  HRESULT putref_DatasetName(IUnknown* name) override;
  HRESULT Init(IRasterFunction* function, IUnknown* arguments) override;
  HRESULT get_Function(IRasterFunction** out) override { return HandOut(m_chain.function, out); }
  HRESULT putref_Function(IRasterFunction* function) override { return m_chain.function = function, S_OK; }
  HRESULT get_Arguments(IUnknown** out) override { return HandOut(m_chain.arguments, out); }
  HRESULT putref_Arguments(IUnknown* arguments) override { return m_chain.arguments = arguments, S_OK; }
  HRESULT get_Properties(IPropertySet** out) override { return HandOut(m_chain.properties, out); }
  HRESULT putref_Properties(IPropertySet* properties) override;
  HRESULT get_RasterInfo(IRasterInfo3** out) override { return HandOut(m_info, out); }

  // Reading.cpp
  HRESULT ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster, PixelBlock& block) override;
  using BasicRasterDataset::ReadPixels;

  HRESULT Refresh() override;
  String BandName(std::int32_t index) const override { return m_bandNames[static_cast<std::size_t>(index)]; }
  ComPtr<IRasterStatistics> Statistics(std::int32_t band) const override;
  ComPtr<IRasterHistogram> Histogram(std::int32_t band) const override;
  ComPtr<IUnknown> AttributeTable() const override;
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override;

  // Files.cpp
  HRESULT OpenFromPath(const char16_t* path) override;
  HRESULT get_FullName(IName** out) override;
  HRESULT get_IsTemporary(VARIANT_BOOL* out) override { return *out = ToVariantBool(m_isTemporary), S_OK; }
  HRESULT MakePermanent() override;
  HRESULT MakePermanentAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) override;
  HRESULT GetClassID(GUID* out) override { return *out = CLSID_FunctionRasterDataset, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }

  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.FunctionRasterDataset\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 private:
  // The dataset's bands that a raster shows, in the raster's order; -1 for a band of another dataset.
  std::vector<std::int32_t> MapBands(const Raster& raster, bool& inOrder) const;
  HRESULT TakeDescription();
  HRESULT NameBands();
  HRESULT WriteFile(const String& path);
  HRESULT LoadBandStatistics(IStream* stream);

  StoredChain m_chain;
  ComPtr<IRasterInfo3> m_info;
  std::vector<String> m_bandNames;
  bool m_picksBands = false;  // the function computes the bands that its reader asks for
  bool m_isTemporary = true;  // not saved as a file of its own
};

}  // namespace tovi
