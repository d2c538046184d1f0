// The bands of datasets. A band stores no data: it calls its dataset, which it keeps alive.
#pragma once

#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

struct IRasterBand : Interface<> {
  static constexpr GUID iid = "31E6C041-EC46-11D1-8D21-0000F8780535"_guid;
  virtual HRESULT HasTable(VARIANT_BOOL* out) = 0;  // S_FALSE if there is none; `out` may be null
  virtual HRESULT get_HasStatistics(VARIANT_BOOL* out) = 0;
  virtual HRESULT ComputeStatsAndHist() = 0;  // reads every pixel
  virtual HRESULT get_Statistics(IRasterStatistics** out) = 0;
  virtual HRESULT get_AttributeTable(ITable** out) = 0;  // null and S_FALSE if there is none
  virtual HRESULT get_Histogram(IRasterHistogram** out) = 0;
  virtual HRESULT get_RasterDataset(IRasterDataset** out) = 0;
  virtual HRESULT get_Bandname(BSTR* out) = 0;
  virtual HRESULT get_RepresentationType(std::int32_t* out) = 0;  // 0: thematic, 1: measurements
  virtual HRESULT get_ReservedFlag(VARIANT_BOOL* out) = 0;
  virtual HRESULT ReservedOperation() = 0;
};

struct IEnumRasterBand : Interface<> {
  static constexpr GUID iid = "4D1B7C62-93A8-4E57-B0D6-5F2C8A91E3B4"_guid;
  virtual HRESULT Next(IRasterBand** out) = 0;  // null and S_FALSE after the last
  virtual HRESULT Reset() = 0;
};

struct IRasterBandImpl : Interface<> {
  static constexpr GUID iid = "C86BCE16-FAB5-429D-AFC8-6B706804577E"_guid;
  virtual HRESULT get_HasHistogram(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_BandIndex(std::int32_t* out) = 0;  // in the band's dataset, even if a raster holds the band
};

struct IRasterBandEdit : Interface<> {
  static constexpr GUID iid = "7E3A5D19-2C64-4B8F-A1E7-90D4C6B25F38"_guid;
  virtual HRESULT SetStatistics(IRasterStatistics* statistics) = 0;
  virtual HRESULT SetHistogram(IRasterHistogram* histogram) = 0;
  virtual HRESULT ComputeStatistics(std::int32_t level) = 0;  // from one pixel in 2^level × 2^level
};
struct IRasterBandEdit2 : Interface<IRasterBandEdit> {
  static constexpr GUID iid = "09931854-A240-46ED-A9C0-E15DD777F805"_guid;
  // Reads one pixel in skipX × skipY. Leaves out pixels with the values in `ignored`. The second pass computes the
  // histograms of types with more than 8 bits.
  virtual HRESULT ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                         VARIANT_BOOL secondPass) = 0;
};

struct IRasterBandColormap : Interface<> {
  static constexpr GUID iid = "B5F0286D-71C3-4A9E-8D42-E63A17C9F0B1"_guid;
  virtual HRESULT HasColormap(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_Colormap(IUnknown** out) = 0;
  virtual HRESULT AlterColormap(IUnknown* colormap) = 0;
};

// The pixels of this band, on its dataset's grid.
struct IRawPixels : Interface<> {
  static constexpr GUID iid = "2A96E4F7-58BD-4C13-97A0-3B8D1F6E74C5"_guid;
  virtual HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** out) = 0;
  virtual HRESULT Read(IPnt* topLeft, IPixelBlock* block) = 0;
  virtual HRESULT Write(IPnt* topLeft, IPixelBlock* block) = 0;
  // Brackets a series of reads. The cache is a raster of the band; ReturnCache returns how many are still in use.
  virtual HRESULT AcquireCache(IUnknown** out) = 0;
  virtual HRESULT ReturnCache(IUnknown* cache, std::int32_t* left) = 0;
  virtual HRESULT get_NumCacheRefs(std::int32_t* out) = 0;
};

// The name of a band opens its dataset, and finds the band there.
struct IRasterBandName : Interface<> {
  static constexpr GUID iid = "BC25E121-168B-11D2-8D25-0000F8780535"_guid;
  virtual HRESULT get_DatasetName(IDatasetName** out) = 0;
  virtual HRESULT putref_DatasetName(IDatasetName* name) = 0;
};
inline constexpr GUID CLSID_RasterBandName = "BC25E113-168B-11D2-8D25-0000F8780535"_guid;

// Returns the NoData value of a band from a value that may be an array. Empty if there is none, or if it is -999999999,
// with which hosts declare that there is none.
Variant DeclaredNoData(const VARIANT& noData, std::int32_t band);

// All operations return E_FAIL after the dataset has released the band, because it was closed or has fewer bands now.
class BasicRasterBand
    : public Object<IRasterBand, IDataset, IGeoDataset2, IRasterProps, IRasterDataset, INativeTypeInfo, IRasterBandImpl,
                    IRasterBandEdit2, IRasterBandColormap, IRasterPyramid, IRawPixels, IMultidimensionalRasterBand,
                    IMultidimensionalDataset> {
 public:
  BasicRasterBand(BasicRasterDataset& dataset, std::int32_t index) : m_dataset(&dataset), m_index(index) {}
  ~BasicRasterBand() override;

  HRESULT HasTable(VARIANT_BOOL* out) override;
  HRESULT get_HasStatistics(VARIANT_BOOL* out) override;
  HRESULT ComputeStatsAndHist() override { return ComputeStatistics(/*level=*/0); }
  HRESULT get_Statistics(IRasterStatistics** out) override;
  HRESULT get_AttributeTable(ITable** out) override;
  HRESULT get_Histogram(IRasterHistogram** out) override;
  HRESULT get_RasterDataset(IRasterDataset** out) override;
  HRESULT get_Bandname(BSTR* out) override;
  HRESULT get_RepresentationType(std::int32_t* out) override;
  HRESULT get_ReservedFlag(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out); }
  HRESULT ReservedOperation() override { return E_NOTIMPL; }
  HRESULT get_HasHistogram(VARIANT_BOOL* out) override;
  HRESULT get_BandIndex(std::int32_t* out) override { return SetOut(m_index, out); }

  // As a dataset
  HRESULT get_Name(BSTR* out) override { return get_Bandname(out); }
  HRESULT get_FullName(IName** out) override;
  HRESULT get_BrowseName(BSTR* out) override;
  HRESULT put_BrowseName(const char16_t* text) override;
  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviRasterDataset, out); }
  HRESULT get_Category(BSTR* out) override { return CopyToOut(u"Raster Band", out); }
  HRESULT get_Subsets(IEnumDataset** out) override { return SetOut(nullptr, out); }
  HRESULT get_Workspace(IWorkspace** out) override { return CallDataset(&IDataset::get_Workspace, out); }
  HRESULT get_PropertySet(IPropertySet** out) override;
  HRESULT CanCopy(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out); }
  HRESULT Copy(const char16_t*, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
  HRESULT CanDelete(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out, S_FALSE); }
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT CanRename(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out); }
  HRESULT Rename(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_Format(BSTR* out) override { return CallDataset(&IRasterDataset::get_Format, out); }
  HRESULT get_SensorType(BSTR* out) override { return SetOut(nullptr, out); }
  HRESULT get_CompressionType(BSTR* out) override { return CallDataset(&IRasterDataset::get_CompressionType, out); }
  HRESULT CreateDefaultRaster(IRaster** out) override;
  HRESULT OpenFromPath(const char16_t*) override { return E_NOTIMPL; }
  HRESULT ComputeStatisticsForBands(const VARIANT& bands) override {
    return CallDataset(&IRasterDataset::ComputeStatisticsForBands, bands);
  }
  HRESULT get_CompleteName(BSTR* out) override;
  HRESULT OpenFromFile(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_NativeType(IUnknown** out) override { return SetOut(nullptr, out, S_FALSE); }

  // Extent, size and type are those of the dataset; only a raster can change them.
  HRESULT get_SpatialReference(ISpatialReference** out) override {
    return CallDataset(&IGeoDataset::get_SpatialReference, out);
  }
  HRESULT get_Extent(IEnvelope** out) override { return CallDataset(&IGeoDataset::get_Extent, out); }
  HRESULT get_GeodataXform(IGeodataXform** out) override { return CallDataset(&IGeoDataset2::get_GeodataXform, out); }
  HRESULT get_NativeSpatialReference(ISpatialReference** out) override {
    return CallDataset(&IGeoDataset2::get_NativeSpatialReference, out);
  }
  HRESULT get_NativeExtent(IEnvelope** out) override { return CallDataset(&IGeoDataset2::get_NativeExtent, out); }
  HRESULT get_Width(std::int32_t* out) override;
  HRESULT put_Width(std::int32_t) override { return E_NOTIMPL; }
  HRESULT get_Height(std::int32_t* out) override;
  HRESULT put_Height(std::int32_t) override { return E_NOTIMPL; }
  HRESULT put_Extent(IEnvelope*) override { return E_NOTIMPL; }
  HRESULT putref_SpatialReference(ISpatialReference*) override { return E_NOTIMPL; }
  HRESULT get_PixelType(rstPixelType* out) override;
  HRESULT put_PixelType(rstPixelType) override { return E_NOTIMPL; }
  HRESULT get_NoDataValue(VARIANT* out) override;
  HRESULT put_NoDataValue(const VARIANT& value) override;  // an empty value removes it
  HRESULT get_MeanCellSize(IPnt** out) override;

  // Returns what the source stores for a variable; computes nothing.
  HRESULT GetStatistics(const char16_t* variable, IRasterStatistics** out) override;
  HRESULT GetHistogram(const char16_t*, IRasterHistogram** out) override { return SetOut(nullptr, out, S_FALSE); }
  HRESULT putref_MultidimensionalInfo(IMultidimensionalInfo* info) override {
    return CallDataset(&IMultidimensionalDataset::putref_MultidimensionalInfo, info);
  }
  HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) override {
    return CallDataset(&IMultidimensionalDataset::get_MultidimensionalInfo, out);
  }
  HRESULT get_IsMultidimensional(VARIANT_BOOL* out) override {
    return CallDataset(&IMultidimensionalDataset::get_IsMultidimensional, out);
  }

  HRESULT SetStatistics(IRasterStatistics* statistics) override;
  HRESULT SetHistogram(IRasterHistogram* histogram) override;
  HRESULT ComputeStatistics(std::int32_t level) override;
  HRESULT ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                 VARIANT_BOOL secondPass) override;
  HRESULT HasColormap(VARIANT_BOOL* out) override;
  HRESULT get_Colormap(IUnknown** out) override;
  HRESULT AlterColormap(IUnknown* colormap) override {
    return CallDataset(&IRasterDatasetEdit::AlterColormap, colormap);
  }

  // Pyramids are built for all bands together.
  HRESULT get_Present(VARIANT_BOOL* out) override;
  HRESULT put_MinimumSize(IPnt* size) override { return CallDataset(&IRasterPyramid::put_MinimumSize, size); }
  HRESULT get_MinimumSize(IPnt** out) override { return CallDataset(&IRasterPyramid::get_MinimumSize, out); }
  HRESULT Create() override { return CallDataset(&IRasterPyramid::Create); }

  HRESULT CreatePixelBlock(IPnt* size, IPixelBlock** out) override;
  HRESULT Read(IPnt* topLeft, IPixelBlock* block) override;
  HRESULT Write(IPnt*, IPixelBlock*) override { return E_NOTIMPL; }
  HRESULT AcquireCache(IUnknown** out) override;
  HRESULT ReturnCache(IUnknown* cache, std::int32_t* left) override;
  HRESULT get_NumCacheRefs(std::int32_t* out) override { return SetOut(m_cacheCount, out); }

 protected:
  // Calls `operation`, unless the dataset has released the band.
  template <class Operation>
  HRESULT UnlessReleased(Operation&& operation) const {
    return m_isReleased ? E_FAIL : Guard([&]() -> HRESULT { return operation(); });
  }

 private:
  friend class BasicRasterDataset;

  // Calls an operation of the dataset; E_NOTIMPL if it lacks the interface.
  template <class I, class... Parameters, class... Values>
  HRESULT CallDataset(HRESULT (I::*operation)(Parameters...), Values&&... values) const {
    const auto dataset = m_dataset.Query<I>();
    return UnlessReleased([&] { return dataset ? (dataset.Get()->*operation)(values...) : E_NOTIMPL; });
  }
  ComPtr<Raster> RasterOfBand() const;
  HRESULT MakeFullName(ComPtr<IName>& out);

  const ComPtr<BasicRasterDataset> m_dataset;
  const std::int32_t m_index;
  std::atomic<bool> m_isReleased{false};
  std::atomic<std::int32_t> m_cacheCount{0};
  String m_browseName;
  std::mutex m_nameMutex;
  ComPtr<IName> m_fullName;
};

}  // namespace tovi
