#include "dataset/FunctionRasterDataset.h"

#include <algorithm>
#include <set>

#include "dataset/FunctionRasterDatasetName.h"
#include "platform/vorlish/Names.h"

namespace tovi {

FunctionRasterDataset::~FunctionRasterDataset() = default;

// ---- initialisation

HRESULT FunctionRasterDataset::putref_DatasetName(IUnknown* name) {
  if (!m_isTemporary) return E_FAIL;
  return Guard([&]() -> HRESULT {
    m_about.path.clear();
    if (const auto own = Query<FunctionRasterDatasetName>(name)) {
      BString browseName;
      own->get_BrowseName(&browseName);
      m_about.path = own->CompleteName();
      m_browseName = browseName.Text();
    }
    return m_chain.function && m_chain.arguments ? Refresh() : S_OK;
  });
}

HRESULT FunctionRasterDataset::Init(IRasterFunction* newFunction, IUnknown* newArguments) {
  // The caller may hand over the very members that are released first.
  const ComPtr<IRasterFunction> function = newFunction;
  const ComPtr<IUnknown> arguments = newArguments;
  ReleaseBands();
  m_chain.function = nullptr;
  m_chain.arguments = nullptr;
  if (!function || !arguments) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    m_chain.function = function;
    m_chain.arguments = arguments;
    RETURN_IF_FAILED(function->Bind(arguments));
    RETURN_IF_FAILED(function->get_RasterInfo(&m_info));
    if (!m_info) return E_INVALIDARG;
    rstPixelType own = rstUnknown, described = rstUnknown;
    m_info->get_PixelType(&described);
    function->get_PixelType(&own);
    if (own >= 0 && own != described) {
      m_info->put_PixelType(own);
      Variant noData;
      m_info->get_NoData(&noData);
      if (!IsEmpty(noData)) m_info->put_NoData(GetNoDataValue(own));
    }
    RETURN_IF_FAILED(TakeDescription());
    return NameBands();
  });
}

HRESULT FunctionRasterDataset::TakeDescription() {
  Description about;
  ComPtr<IEnvelope> extent, nativeExtent;
  VARIANT_BOOL onAnyGrid = VARIANT_FALSE, picksBands = VARIANT_FALSE;
  std::int32_t columns = 0, rows = 0;
  m_info->get_Width(&columns);
  m_info->get_Height(&rows);
  m_info->get_BandCount(&about.bandCount);
  m_info->get_PixelType(&about.pixelType);
  m_info->get_Extent(&extent);
  m_info->get_NativeExtent(&nativeExtent);
  m_info->get_SpatialReference(&about.reference);
  m_info->get_GeodataXform(&about.transform);
  m_info->get_NoData(&about.noData);
  m_info->get_BlockWidth(&about.blockWidth);
  m_info->get_BlockHeight(&about.blockHeight);
  m_info->get_Flag1(&onAnyGrid);
  m_info->get_Flag2(&picksBands);
  // An output without cells, bands or type is one byte cell, so that a host can show it.
  if (columns < 1 || rows < 1 || about.bandCount < 1) {
    columns = std::max(columns, 1);
    rows = std::max(rows, 1);
    about.bandCount = std::max(about.bandCount, 1);
    if (about.pixelType == rstUnknown) about.pixelType = rstU8;
  }
  WKSEnvelope native = CoordsOf(nativeExtent), map = CoordsOf(extent);
  if (native.IsEmpty()) native = map;
  if (native.IsEmpty()) native = map = {0, 0, 1, 1};
  const bool moves = IsRealTransform(about.transform);
  if (!moves) {
    native = map;
    about.transform = MakeIdentityTransform(about.reference);
  }
  about.native = {native, columns, rows, moves ? ReferenceOf(nativeExtent) : about.reference};
  about.extent = map;
  if (moves) {
    const ComPtr<IEnvelope> placed = MakeEnvelope(native);
    if (Succeeded(about.transform->TransformExtent(toviNativeToMap, placed))) about.extent = CoordsOf(placed);
  }
  about.format = u"ZFR";
  about.path = m_about.path;
  about.isComputed = true;
  about.computesOnAnyGrid = onAnyGrid == VARIANT_TRUE;
  m_picksBands = picksBands == VARIANT_TRUE;
  m_about = std::move(about);
  return S_OK;
}

// "Band_1" and so on, unless a property names the band. When two names are equal, none counts.
HRESULT FunctionRasterDataset::NameBands() {
  m_bandNames.clear();
  std::set<String, StringLess> names;
  for (std::int32_t band = 0; band < m_about.bandCount; ++band) {
    Variant named;
    String name = FormatString(u"Band_%ld", band + 1);
    if (GetBandProperty(c_name_BandName, band, &named) == S_OK && named.vt == VT_BSTR && !View(named.bstrVal).empty())
      name = View(named.bstrVal);
    names.insert(name);
    m_bandNames.push_back(std::move(name));
  }
  if (names.size() < m_bandNames.size())
    for (std::int32_t band = 0; band < m_about.bandCount; ++band)
      m_bandNames[static_cast<std::size_t>(band)] = FormatString(u"Band_%ld", band + 1);
  return S_OK;
}

HRESULT FunctionRasterDataset::Refresh() { return Init(m_chain.function, m_chain.arguments); }

HRESULT FunctionRasterDataset::putref_Properties(IPropertySet* properties) {
  return Guard(
      [&] { return m_chain.properties = properties ? ComPtr<IPropertySet>(properties) : MakePropertySet(), S_OK; });
}

// ---- what is known about the output

ComPtr<IRasterStatistics> FunctionRasterDataset::Statistics(std::int32_t band) const {
  ComPtr<IRasterStatistics> statistics;
  if (m_info) m_info->get_Statistics(band, &statistics);
  return statistics;
}
ComPtr<IRasterHistogram> FunctionRasterDataset::Histogram(std::int32_t band) const {
  ComPtr<IRasterHistogram> histogram;
  if (m_info) m_info->get_Histogram(band, &histogram);
  return histogram;
}

ComPtr<IUnknown> FunctionRasterDataset::AttributeTable() const {
  ComPtr<IUnknown> table;
  if (m_info) m_info->get_AttributeTable(&table);
  return table;
}
HRESULT FunctionRasterDataset::GetProperty(const char16_t* name, VARIANT* out) {
  if (m_chain.properties && m_chain.properties->GetProperty(name, out) == S_OK && !IsEmpty(*out)) return S_OK;
  const auto chain = m_chain.function.Query<IRasterKeyProperties>();
  return chain ? chain->GetProperty(name, out) : BasicRasterDataset::GetProperty(name, out);
}
HRESULT FunctionRasterDataset::GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) {
  const auto chain = m_chain.function.Query<IRasterKeyProperties>();
  return chain ? chain->GetBandProperty(name, band, out) : BasicRasterDataset::GetBandProperty(name, band, out);
}

const Class& FunctionRasterDatasetClass() {
  static constexpr Class row{CLSID_FunctionRasterDataset, u"FunctionRasterDataset",
                             CreateObject<FunctionRasterDataset>};
  return row;
}

}  // namespace tovi
