// Statistics, histograms and colormaps of a function dataset. They are computed from the chain's pixels, shown in the
// raster info, and stored with the dataset's properties, so that its file has them too.
#include "dataset/FunctionRasterDataset.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/BandSummaries.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/RasterBand.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"

namespace tovi {

// A stored colormap without colours removes that of the chain.
static bool HasColors(const ComPtr<IUnknown>& colormap) {
  Variant colors;
  const auto table = colormap.Query<IRasterColormap>();
  return !table || Failed(table->get_Colors(&colors)) || colors.parray->Count() > 0;
}

// Copies statistics, histograms and NoData to the output. Invalid ones are removed from the stored info instead.
static void CopySummaries(IRasterInfo3& stored, std::int32_t invalid, IRasterInfo3& output) {
  const std::int32_t bands = CallGetter(&output, &IRasterInfo::get_BandCount);
  for (std::int32_t band = 0; band < bands; ++band) {
    if (ComPtr<IRasterStatistics> statistics; Succeeded(stored.get_Statistics(band, &statistics)) && statistics) {
      if (invalid & InvalidStatistics) stored.put_Statistics(band, nullptr);
      else output.put_Statistics(band, statistics);
    }
    if (ComPtr<IRasterHistogram> histogram; Succeeded(stored.get_Histogram(band, &histogram)) && histogram) {
      if (invalid & InvalidHistograms) stored.put_Histogram(band, nullptr);
      else output.put_Histogram(band, histogram);
    }
  }
  if (Variant noData; Succeeded(stored.get_NoData(&noData)) && !IsEmpty(noData)) output.put_NoData(noData);
}

// Each item of a mosaic is shown only at some cell sizes. If a sample is so coarse that no item would be shown, uses
// the items with the nearest cell size. This needs a copy of the function, because other threads may be reading the
// mosaic.
static HRESULT ChooseRasterToSample(FunctionRasterDataset& dataset, const StoredChain& chain, const Sampling& sampling,
                                    ComPtr<Raster>& out) {
  out = dataset.FullRaster();
  const auto mosaic = chain.function.Query<IMosaicFunction3>();
  if (!mosaic) return S_OK;
  const Grid& grid = out->view.grid;
  const NumberPair cell{grid.CellWidth() * sampling.skipX, grid.CellHeight() * sampling.skipY};
  ComPtr<ICursor> items;
  ComPtr<IRow> first;
  RETURN_IF_FAILED(mosaic->Search(MakeQueryFilter({}), MakePoint(cell.x, cell.y, grid.reference), &items));
  const HRESULT found = items->Next(&first);
  if (found == S_OK || Failed(found)) return found;
  double smallest = 0, largest = 0;
  const double cellSize = std::min(cell.x, cell.y);
  RETURN_IF_FAILED(dataset.GetCellSizeRange(&smallest, &largest));
  if (!(smallest > 0 && smallest <= largest)) smallest = largest = std::min(grid.CellWidth(), grid.CellHeight());
  if (cellSize >= smallest && cellSize <= largest) return S_OK;

  ComPtr<BasicFunction> copy;
  ComPtr<BasicRasterDataset> visible;
  RETURN_IF_FAILED(chain.function.Query<BasicFunction>()->Copy(copy));
  RETURN_IF_FAILED(copy.Query<IMosaicFunction3>()->put_MaxPSLimit(std::clamp(cellSize, smallest, largest)));
  RETURN_IF_FAILED(MakeFunctionDataset(copy.Query<IRasterFunction>(), chain.arguments, visible));
  out = visible->FullRaster();
  return S_OK;
}

ComPtr<IRasterInfo3> FunctionRasterDataset::InfoInProperties() {
  return ObjectOf<IRasterInfo3>(PropertyOf(m_chain.properties, rasterInfoProperty));
}
ComPtr<IRasterInfo3> FunctionRasterDataset::InfoInPropertiesOrNew() {
  if (auto stored = InfoInProperties()) return stored;
  auto newInfo = tovi::Create<IRasterInfo3>(CLSID_RasterInfo);
  SetProperty(rasterInfoProperty, Variant(newInfo));
  return newInfo;
}

// If the function itself has an argument with this name, the argument does not describe the dataset.
ComPtr<IRasterInfo3> FunctionRasterDataset::InfoInArguments() const {
  const auto arguments = m_chain.arguments.Query<BasicFunctionArguments>();
  const bool isForDataset = arguments && !arguments->FindRow(rasterInfoProperty);
  return isForDataset ? ObjectOf<IRasterInfo3>(arguments->Value(rasterInfoProperty)) : nullptr;
}

ComPtr<IRasterInfo3> FunctionRasterDataset::InfoInPropertiesOrArguments() {
  const ComPtr<IRasterInfo3> stored = InfoInProperties();
  return stored ? stored : InfoInArguments();
}

void FunctionRasterDataset::ApplyStoredProperties(std::int32_t invalid) {
  const ComPtr<IRasterInfo3> stored = InfoInProperties();
  if (invalid & InvalidKeyProperties) {
    m_chain.properties = MakePropertySet();
    if (stored) m_chain.properties->SetProperty(rasterInfoProperty, Variant(stored));
  }
  m_hasGeoreferenceOfHost = false;
  if (const ComPtr<IRasterInfo3> stated = InfoInPropertiesOrArguments()) CopySummaries(*stated, invalid, *m_info);
  if (!stored) return;
  ComPtr<IUnknown> colormap, table;
  if (Succeeded(stored->get_Colormap(&colormap)) && colormap)
    m_info->put_Colormap(HasColors(colormap) ? colormap.Get() : nullptr);
  if (stored->get_AttributeTable(&table) == S_OK) {
    m_info->put_AttributeTable(table);
    stored->put_AttributeTableRowLimit(INT32_MAX);  // documents hold no more rows than the limit
  }
  if (invalid & InvalidTransform) stored->put_GeodataXform(nullptr);
  ApplyStoredTransform(*stored);
}

HRESULT FunctionRasterDataset::get_RasterInfo(IRasterInfo3** out) {
  const ReadLock hold;
  return CopyToOut(m_info, out);
}

ComPtr<IRasterStatistics> FunctionRasterDataset::Statistics(std::int32_t band) const {
  const ReadLock hold;
  ComPtr<IRasterStatistics> statistics;
  if (m_info) m_info->get_Statistics(band, &statistics);
  return statistics;
}
ComPtr<IRasterHistogram> FunctionRasterDataset::Histogram(std::int32_t band) const {
  const ReadLock hold;
  ComPtr<IRasterHistogram> histogram;
  if (m_info) m_info->get_Histogram(band, &histogram);
  return histogram;
}

ComPtr<IUnknown> FunctionRasterDataset::Colormap() const {
  const ReadLock hold;
  return CallGetter(m_info, &IRasterInfo3::get_Colormap);
}
ComPtr<IUnknown> FunctionRasterDataset::AttributeTable() const {
  const ReadLock hold;
  return CallGetter(m_info, &IRasterInfo3::get_AttributeTable);
}

// ---- computing

HRESULT FunctionRasterDataset::ComputeBands(std::span<const std::int32_t> bands, const Sampling& sampling) {
  std::vector<BandSummary> summaries;
  ComPtr<Raster> raster;
  RETURN_IF_FAILED(ChooseRasterToSample(*this, Chain(), sampling, raster));
  raster->view.readsAllMosaicItems = true;
  // Statistics of a cube include all slices of its first variable.
  if (m_about.slices) raster->view.slices.entries = {{m_about.slices->cube.variables.front().name}};
  const HRESULT result = ComputeSummaries(*raster->WithBands(bands), sampling, summaries);
  if (result == E_CANCELLED) return result;
  if (Failed(result))
    return ChainError(result == E_HISTOGRAMS ? result : E_STATISTICS, m_about.path, {}, u"AlterStats Error");
  for (std::size_t i = 0; i < bands.size(); ++i) {
    m_info->put_Statistics(bands[i], MakeStatistics(summaries[i].statistics));
    if (!summaries[i].histogram.counts.empty()) m_info->put_Histogram(bands[i], MakeHistogram(summaries[i].histogram));
  }
  return S_OK;
}

HRESULT FunctionRasterDataset::ComputeAndStoreStatistics(std::span<const std::int32_t> bands,
                                                         const Sampling& sampling) {
  if (!m_info) return E_PENDING;
  return Guard([&]() -> HRESULT {
    std::vector<std::int32_t> validBands;
    for (const std::int32_t band : bands)
      if (band >= 0 && band < m_about.bandCount) validBands.push_back(band);
    if (!bands.empty() && (sampling.skipX < 1 || sampling.skipY < 1)) return E_INVALIDARG;
    if (!validBands.empty()) RETURN_IF_FAILED(ComputeBands(validBands, sampling));
    return StoreStatistics();
  });
}

// Copies the statistics and histograms of the output to the stored raster info.
HRESULT FunctionRasterDataset::StoreStatistics() {
  const ComPtr<IRasterInfo3> stored = InfoInPropertiesOrNew();
  for (std::int32_t band = 0; band < m_about.bandCount; ++band) {
    stored->put_Statistics(band, Statistics(band));
    stored->put_Histogram(band, Histogram(band));
  }
  return CommitProperties();
}

// Lets functions compute the statistics of their inputs that they need. Ignores errors, because later reads return
// them.
void FunctionRasterDataset::PrepareStatistics(VARIANT_BOOL anew) {
  const auto prepare = [&](IUnknown* object) {
    if (const auto function = Query<IRasterFunctionImpl>(object)) function->ComputeStatsHistogram(anew);
    return S_OK;
  };
  ForeachDatasetName(Chain().ToArray(), {.operate = prepare});
}

// If the dataset is an item of a product, applies the same operation to the rasters that the item reads.
HRESULT FunctionRasterDataset::EditProductRasters(const std::function<void(IRasterDatasetEdit3&)>& edit) {
  if (!m_product) return S_OK;
  ComPtr<IArray> members;
  RETURN_IF_FAILED(get_MemberDatasets(&members));
  for (const ComPtr<IUnknown>& member : ElementsOf(members))
    if (const auto editable = member.Query<IRasterDatasetEdit3>()) edit(*editable);
  return S_OK;
}

HRESULT FunctionRasterDataset::ComputeStatistics(std::int32_t level) {
  return Guard([&]() -> HRESULT {
    PrepareStatistics(/*anew=*/VARIANT_TRUE);
    RETURN_IF_FAILED(ComputeAndStoreStatistics(AllBands(), SamplingOfLevel(level)));
    return EditProductRasters([&](IRasterDatasetEdit3& member) { member.ComputeStatistics(level); });
  });
}
HRESULT FunctionRasterDataset::ComputeStatisticsForBands(const VARIANT& bands) {
  return Guard([&] {
    std::vector<std::int32_t> indices;
    for (const double band : NumbersOf(bands))
      if (std::int32_t index = 0; To(Variant(band), index)) indices.push_back(index);
    return indices.empty() ? E_INVALIDARG : ComputeAndStoreStatistics(indices, /*sampling=*/{});
  });
}
HRESULT FunctionRasterDataset::ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                                      VARIANT_BOOL secondPass) {
  return Guard([&]() -> HRESULT {
    PrepareStatistics(/*anew=*/secondPass);
    // A pansharpened item takes too long to read as a whole, so the statistics of its rasters are used.
    const std::vector<std::int32_t> bands =
        EqualNoCase(m_product.Item().item, u"Pansharpen") ? std::vector<std::int32_t>() : AllBands();
    RETURN_IF_FAILED(
        ComputeAndStoreStatistics(bands, {skipX, skipY, PlainNumbers(ignored), secondPass == VARIANT_TRUE}));
    return EditProductRasters(
        [&](IRasterDatasetEdit3& member) { member.ComputeStatsHistograms(skipX, skipY, ignored, secondPass); });
  });
}

HRESULT FunctionRasterDataset::DeleteStatsHistograms() {
  return Guard([&] {
    for (const ComPtr<IRasterInfo3>& info : {m_info, InfoInArguments(), InfoInProperties()})
      if (info) info->RemoveStatisticsAndHistograms();
    return RefreshAfterPropertyChange();
  });
}

HRESULT FunctionRasterDataset::AlterColormap(IUnknown* colormap) {
  if (!m_info) return E_FAIL;
  return Guard([&] {
    InfoInPropertiesOrNew()->put_Colormap(colormap);
    return RefreshAfterPropertyChange();
  });
}
HRESULT FunctionRasterDataset::DeleteColormap() { return AlterColormap(tovi::Create<IUnknown>(CLSID_RasterColormap)); }

// ---- statistics and NoData of single bands

HRESULT FunctionRasterDataset::PutStatistics(std::int32_t band, IRasterStatistics* statistics) {
  if (!m_info) return E_PENDING;
  RETURN_IF_FAILED(m_info->put_Statistics(band, statistics));
  return StoreStatistics();
}
HRESULT FunctionRasterDataset::PutHistogram(std::int32_t band, IRasterHistogram* histogram) {
  if (!m_info) return E_PENDING;
  RETURN_IF_FAILED(m_info->put_Histogram(band, histogram));
  return StoreStatistics();
}

Variant FunctionRasterDataset::NoDataWith(std::int32_t band, const Variant& value) const {
  std::vector<Variant> all;
  for (const std::int32_t i : AllBands()) all.push_back(i == band ? value : DeclaredNoData(m_about.noData, i));
  return JoinNoData(std::move(all));
}

HRESULT FunctionRasterDataset::PutNoData(std::int32_t band, const VARIANT& value) {
  if (!m_info) return E_PENDING;
  if (!IsEmpty(value) && !IsNumeric(value)) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const Variant wanted = DeclaredNoData(value, /*band=*/0);
    return IsEqual(wanted, DeclaredNoData(m_about.noData, band)) ? S_OK : AlterNoDataValue(NoDataWith(band, wanted));
  });
}

// Each band gets an element, which distinguishes a band without NoData from one whose NoData is not stated.
HRESULT FunctionRasterDataset::AlterNoDataValue(const VARIANT& value) {
  if (!m_info) return E_PENDING;
  if (!IsEmpty(value) && !IsNumeric(value) && !(value.vt & VT_ARRAY)) return E_INVALIDARG;
  return Guard([&] {
    Variant all = MakeArray(VT_VARIANT, static_cast<std::size_t>(m_about.bandCount));
    for (const std::int32_t band : AllBands())
      ArrayElements<VARIANT>(all, VT_VARIANT)[static_cast<std::size_t>(band)] = DeclaredNoData(value, band).Detach();
    const ComPtr<IRasterInfo3> stored = InfoInPropertiesOrNew();
    stored->put_NoData(all);
    stored->put_BandCount(m_about.bandCount);
    return RefreshAfterPropertyChange();
  });
}

}  // namespace tovi
