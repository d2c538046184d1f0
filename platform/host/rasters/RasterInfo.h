// The description of a raster, which a function's Bind produces and a function dataset takes over. The class belongs to
// the class library; the layer creates it by its identifier.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

// Levels of detail: numbers for cell sizes, which readers use as keys of their caches.
struct IRasterLODInfos : Interface<> {
  static constexpr GUID iid = "2EE0F992-E4CB-429D-B663-7A12213B0CD1"_guid;
  virtual HRESULT get_BaseLevel(std::int32_t* out) = 0;                       // the number of the first level
  virtual HRESULT GetLevel(double x, double y, std::int32_t* out) = 0;        // for reads with this cell size
  virtual HRESULT GetCellSize(std::int32_t level, double* x, double* y) = 0;  // E_FAIL if there is no such level
};
struct IRasterLODInfos2 : Interface<IRasterLODInfos> {
  static constexpr GUID iid = "85BC9BC4-A306-45CF-A2EF-2C9603D7B13D"_guid;
  virtual HRESULT GetLevelEx(double x, double y, std::int32_t reserved, std::int32_t* out) = 0;
};
struct IRasterLODInfos3 : Interface<IRasterLODInfos2> {
  static constexpr GUID iid = "B30FB91C-0F5F-47A5-B5E2-2F2CDBCB5331"_guid;
  // Converts the cell sizes to another spatial reference, for a raster with that extent.
  virtual HRESULT Reproject(ISpatialReference* reference, IEnvelope* extent) = 0;
  // Defined by a host's own kind of levels; all others return S_FALSE.
  virtual HRESULT FirstHostOperation(VARIANT* value) = 0;
  virtual HRESULT SecondHostOperation(VARIANT* value) = 0;
};

// A number on which a host's own kind of levels may depend.
struct ILODSourceValue : Interface<> {
  static constexpr GUID iid = "1C89A62D-C2BD-436F-95F5-627DCE972C07"_guid;
  virtual HRESULT put_SourceValue(double value) = 0;
};
// Implemented by levels that are taken from another object, and pass the number on to it if it has ILODSourceValue.
struct ISimpleRasterLODInfoImpl : Interface<> {
  static constexpr GUID iid = "218C244F-F3D2-4106-A114-80144347358A"_guid;
  virtual HRESULT SetSourceValue(double value) = 0;  // S_FALSE if there is no source that takes it
};

// Creates the levels of a stored raster: its own cell size and those of its overviews, from fine to coarse.
ComPtr<IRasterLODInfos> MakeRasterLODInfos(std::vector<NumberPair> cellSizes);

struct IRasterInfo : Interface<> {
  static constexpr GUID iid = "94058B85-ACF1-49BA-A2A7-A9CCC6F4C26A"_guid;
  virtual HRESULT get_Origin(IMapPoint** out) = 0;  // by default the extent's upper left corner
  virtual HRESULT put_Origin(IMapPoint* point) = 0;
  virtual HRESULT get_BlockWidth(std::int32_t* out) = 0;
  virtual HRESULT put_BlockWidth(std::int32_t value) = 0;
  virtual HRESULT get_BlockHeight(std::int32_t* out) = 0;
  virtual HRESULT put_BlockHeight(std::int32_t value) = 0;
  // The levels of the overviews. There are none if the first level is above the maximum.
  virtual HRESULT get_FirstPyramidLevel(std::int32_t* out) = 0;
  virtual HRESULT put_FirstPyramidLevel(std::int32_t value) = 0;
  virtual HRESULT get_MaximumPyramidLevel(std::int32_t* out) = 0;
  virtual HRESULT put_MaximumPyramidLevel(std::int32_t value) = 0;
  virtual HRESULT get_GeodataXform(IGeodataXform** out) = 0;
  virtual HRESULT put_GeodataXform(IGeodataXform* transform) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;  // the transform's, else the native one
  virtual HRESULT get_Extent(IEnvelope** out) = 0;                    // returns a copy, and put keeps one
  virtual HRESULT put_Extent(IEnvelope* extent) = 0;
  virtual HRESULT get_NativeSpatialReference(ISpatialReference** out) = 0;
  virtual HRESULT put_NativeSpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT get_NativeExtent(IEnvelope** out) = 0;  // before the transform
  virtual HRESULT put_NativeExtent(IEnvelope* extent) = 0;
  virtual HRESULT get_CellSize(IPnt** out) = 0;
  virtual HRESULT put_CellSize(IPnt* size) = 0;
  virtual HRESULT get_Width(std::int32_t* out) = 0;  // E_PENDING without extent or cell size, as for the height
  virtual HRESULT get_Height(std::int32_t* out) = 0;
  virtual HRESULT get_BandCount(std::int32_t* out) = 0;
  virtual HRESULT put_BandCount(std::int32_t value) = 0;
  virtual HRESULT get_PixelType(rstPixelType* out) = 0;
  virtual HRESULT put_PixelType(rstPixelType value) = 0;  // E_INVALIDARG outside the codes 0 to 22
  virtual HRESULT get_NoData(VARIANT* out) = 0;
  virtual HRESULT put_NoData(const VARIANT& value) = 0;
  // Whether the function computes on its reader's grid; "Flag1" in documents.
  virtual HRESULT get_ComputesOnAnyGrid(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ComputesOnAnyGrid(VARIANT_BOOL value) = 0;
  virtual HRESULT get_ComputesOnlyRequestedBands(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_ComputesOnlyRequestedBands(VARIANT_BOOL value) = 0;
};

struct IRasterInfo2 : Interface<IRasterInfo> {
  static constexpr GUID iid = "28E745A8-0617-4EB0-B8BD-272A945ED117"_guid;
  virtual HRESULT get_Format(BSTR* out) = 0;
  virtual HRESULT put_Format(const char16_t* text) = 0;  // "CACHE/PNG" and the like also set the compression type
  virtual HRESULT InitFromRaster(IUnknown* raster) = 0;
  virtual HRESULT RemoveStatisticsAndHistograms() = 0;
  virtual HRESULT get_LODInfos(IRasterLODInfos** out) = 0;
  virtual HRESULT put_LODInfos(IRasterLODInfos* infos) = 0;
  virtual HRESULT get_Colormap(IUnknown** out) = 0;
  virtual HRESULT put_Colormap(IUnknown* colormap) = 0;
  virtual HRESULT get_AttributeTable(IUnknown** out) = 0;  // null and S_FALSE if there is none
  virtual HRESULT put_AttributeTable(IUnknown* table) = 0;
  virtual HRESULT get_Statistics(std::int32_t band, IRasterStatistics** out) = 0;  // E_INVALIDARG if out of range
  // Lower bands without statistics get empty ones; the same applies to histograms.
  virtual HRESULT put_Statistics(std::int32_t band, IRasterStatistics* statistics) = 0;
  virtual HRESULT get_Histogram(std::int32_t band, IRasterHistogram** out) = 0;
  virtual HRESULT put_Histogram(std::int32_t band, IRasterHistogram* histogram) = 0;
};

struct IRasterInfo3 : Interface<IRasterInfo2> {
  static constexpr GUID iid = "DB36E6A7-50F4-46F6-B87F-D2754698F391"_guid;
  virtual HRESULT get_AttachedObject(IUnknown** out) = 0;  // tells hosts more, like IValueResampler
  virtual HRESULT put_AttachedObject(IUnknown* object) = 0;
  virtual HRESULT get_ValuePair(IPnt** out) = 0;  // two numbers for hosts; null and S_FALSE if there are none
  virtual HRESULT put_ValuePair(IPnt* pair) = 0;
  virtual HRESULT get_PyramidResamplingType(std::int32_t* out) = 0;
  virtual HRESULT put_PyramidResamplingType(std::int32_t value) = 0;
  virtual HRESULT get_PacketSize(std::int32_t* out) = 0;          // tiles along each side of a packet, in a tile cache
  virtual HRESULT put_PacketSize(std::int32_t value) = 0;         // at least 1
  virtual HRESULT get_CompressionQuality(std::int32_t* out) = 0;  // of LERC, the largest error in millionths
  virtual HRESULT put_CompressionQuality(std::int32_t value) = 0;
  virtual HRESULT get_Properties(IPropertySet** out) = 0;
  virtual HRESULT put_Properties(IPropertySet* properties) = 0;
  virtual HRESULT get_MdInfo(IUnknown** out) = 0;  // the multidimensional info; null and S_FALSE if missing or empty
  virtual HRESULT put_MdInfo(IUnknown* info) = 0;
  virtual HRESULT get_AttributeTableRowCount(std::int32_t* out) = 0;
  // How long an attribute table may be to be stored completely in documents. Of longer ones, only some rows are stored.
  virtual HRESULT get_AttributeTableRowLimit(std::int32_t* out) = 0;
  virtual HRESULT put_AttributeTableRowLimit(std::int32_t value) = 0;
};

struct IRasterInfoImpl : Interface<> {
  static constexpr GUID iid = "E8B449E5-3B14-4A50-BC6C-EA58327ED92D"_guid;
  virtual HRESULT get_CompressionType(BSTR* out) = 0;
  virtual HRESULT put_CompressionType(const char16_t* text) = 0;
  virtual HRESULT GetNativeCellSize(double* x, double* y) = 0;
};

inline constexpr GUID CLSID_RasterInfo = "4F1E5FCA-2334-4280-B109-17B3CAF9290E"_guid;

struct IRasterInfos : Interface<> {
  static constexpr GUID iid = "8FE2A546-C990-4AE3-BA5F-2E6737944414"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Element(std::int32_t index, IRasterInfo** out) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT Add(IRasterInfo* info) = 0;
  virtual HRESULT Insert(std::int32_t index, IRasterInfo* info) = 0;  // -1 appends
};

// A list of objects, whatever their interface.
struct IXMLObjectArrayImpl : Interface<> {
  static constexpr GUID iid = "87EDD101-3431-4518-823D-F62D10CCABF6"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Object(std::int32_t index, IUnknown** out) = 0;
  virtual HRESULT RemoveObject(IUnknown* object) = 0;  // S_FALSE if it is not in the list
  virtual HRESULT AddObject(IUnknown* object) = 0;
};
inline constexpr GUID CLSID_RasterInfos = "F01B2CC6-A685-456D-B23F-909596DFD9A2"_guid;

// Removes what is no longer true after the pixels have changed; the attribute table stays.
void RemoveColormapStatsHistograms(IRasterInfo3* info);
// Declares that the output is computed slice by slice, even if the input computes only whole series of pixels.
void RemoveTranspose(IRasterInfo3* info);

}  // namespace tovi
