// The description of a raster's storage. Extents are copied in and out, all other objects are shared.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/host/tables/RecordSet.h"

namespace tovi {

class RasterInfo final : public Persisted<IRasterInfo3, IRasterInfoImpl, IClone, IItemPaths2, IPersistProperties> {
 public:
  RasterInfo();
  ~RasterInfo() override;

  HRESULT get_Origin(IMapPoint** out) override;
  HRESULT put_Origin(IMapPoint* point) override { return SetMember(m_origin, point); }
  HRESULT get_BlockWidth(std::int32_t* out) override { return SetOut(m_blockWidth, out); }
  HRESULT put_BlockWidth(std::int32_t value) override { return SetMember(m_blockWidth, value); }
  HRESULT get_BlockHeight(std::int32_t* out) override { return SetOut(m_blockHeight, out); }
  HRESULT put_BlockHeight(std::int32_t value) override { return SetMember(m_blockHeight, value); }
  HRESULT get_FirstPyramidLevel(std::int32_t* out) override { return SetOut(m_firstPyramidLevel, out); }
  HRESULT put_FirstPyramidLevel(std::int32_t value) override { return SetMember(m_firstPyramidLevel, value); }
  HRESULT get_MaximumPyramidLevel(std::int32_t* out) override { return SetOut(m_maximumPyramidLevel, out); }
  HRESULT put_MaximumPyramidLevel(std::int32_t value) override { return SetMember(m_maximumPyramidLevel, value); }
  HRESULT get_GeodataXform(IGeodataXform** out) override { return CopyToOut(m_transform, out); }
  HRESULT put_GeodataXform(IGeodataXform* transform) override { return SetMember(m_transform, transform); }
  HRESULT get_SpatialReference(ISpatialReference** out) override;
  HRESULT get_Extent(IEnvelope** out) override;
  HRESULT put_Extent(IEnvelope* extent) override { return CloneAs(extent, &m_extent); }
  HRESULT get_NativeSpatialReference(ISpatialReference** out) override { return CopyToOut(m_nativeReference, out); }
  HRESULT put_NativeSpatialReference(ISpatialReference* reference) override {
    return SetMember(m_nativeReference, reference);
  }
  HRESULT get_NativeExtent(IEnvelope** out) override;
  HRESULT put_NativeExtent(IEnvelope* extent) override { return CloneAs(extent, &m_nativeExtent); }
  HRESULT get_CellSize(IPnt** out) override;
  HRESULT put_CellSize(IPnt* size) override;
  HRESULT get_Width(std::int32_t* out) override;
  HRESULT get_Height(std::int32_t* out) override;
  HRESULT get_BandCount(std::int32_t* out) override { return SetOut(m_bandCount, out); }
  HRESULT put_BandCount(std::int32_t value) override { return SetMember(m_bandCount, value); }
  HRESULT get_PixelType(rstPixelType* out) override { return SetOut(m_pixelType, out); }
  HRESULT put_PixelType(rstPixelType value) override;
  HRESULT get_NoData(VARIANT* out) override;
  HRESULT put_NoData(const VARIANT& value) override;
  HRESULT get_ComputesOnAnyGrid(VARIANT_BOOL* out) override { return SetOut(m_computesOnAnyGrid, out); }
  HRESULT put_ComputesOnAnyGrid(VARIANT_BOOL value) override { return SetMember(m_computesOnAnyGrid, value); }
  HRESULT get_ComputesOnlyRequestedBands(VARIANT_BOOL* out) override {
    return SetOut(m_computesOnlyRequestedBands, out);
  }
  HRESULT put_ComputesOnlyRequestedBands(VARIANT_BOOL value) override {
    return SetMember(m_computesOnlyRequestedBands, value);
  }

  HRESULT get_Format(BSTR* out) override { return CopyToOut(m_format, out); }
  HRESULT put_Format(const char16_t* text) override;
  HRESULT InitFromRaster(IUnknown* raster) override;
  HRESULT RemoveStatisticsAndHistograms() override;
  HRESULT get_LODInfos(IRasterLODInfos** out) override { return CopyToOut(m_lodInfos, out); }
  HRESULT put_LODInfos(IRasterLODInfos* infos) override { return SetMember(m_lodInfos, infos); }
  HRESULT get_Colormap(IUnknown** out) override { return CopyToOut(m_colormap, out); }
  HRESULT put_Colormap(IUnknown* colormap) override { return SetMember(m_colormap, colormap); }
  HRESULT get_AttributeTable(IUnknown** out) override;
  HRESULT put_AttributeTable(IUnknown* table) override {
    m_attributeTable = table;
    m_tableInDocument = nullptr;
    m_rowCountInDocument = 0;
    return S_OK;
  }
  HRESULT get_Statistics(std::int32_t band, IRasterStatistics** out) override;
  HRESULT put_Statistics(std::int32_t band, IRasterStatistics* statistics) override;
  HRESULT get_Histogram(std::int32_t band, IRasterHistogram** out) override;
  HRESULT put_Histogram(std::int32_t band, IRasterHistogram* histogram) override;

  HRESULT get_AttachedObject(IUnknown** out) override { return CopyToOut(m_attachedObject, out); }
  HRESULT put_AttachedObject(IUnknown* object) override { return SetMember(m_attachedObject, object); }
  HRESULT get_ValuePair(IPnt** out) override;
  HRESULT put_ValuePair(IPnt* pair) override;
  HRESULT get_PyramidResamplingType(std::int32_t* out) override { return SetOut(m_pyramidResamplingType, out); }
  HRESULT put_PyramidResamplingType(std::int32_t value) override { return SetMember(m_pyramidResamplingType, value); }
  HRESULT get_PacketSize(std::int32_t* out) override { return SetOut(m_packetSize, out); }
  HRESULT put_PacketSize(std::int32_t value) override;
  HRESULT get_CompressionQuality(std::int32_t* out) override { return SetOut(m_compressionQuality, out); }
  HRESULT put_CompressionQuality(std::int32_t value) override { return SetMember(m_compressionQuality, value); }
  HRESULT get_Properties(IPropertySet** out) override { return CopyToOut(m_properties, out); }
  HRESULT put_Properties(IPropertySet* properties) override { return SetMember(m_properties, properties); }
  HRESULT get_MdInfo(IUnknown** out) override;
  HRESULT put_MdInfo(IUnknown* info) override { return SetMember(m_mdInfo, info); }
  HRESULT get_AttributeTableRowCount(std::int32_t* out) override;
  HRESULT get_AttributeTableRowLimit(std::int32_t* out) override { return SetOut(m_attributeTableRowLimit, out); }
  HRESULT put_AttributeTableRowLimit(std::int32_t value) override { return SetMember(m_attributeTableRowLimit, value); }

  HRESULT get_CompressionType(BSTR* out) override { return CopyToOut(m_compressionType, out); }
  HRESULT put_CompressionType(const char16_t* text) override { return SetMember(m_compressionType, View(text)); }
  HRESULT GetNativeCellSize(double* x, double* y) override;

  // These replace paths in the transform, because a raster info has no other paths.
  HRESULT GetPaths(IStringArray**) override { return E_NOTIMPL; }
  HRESULT ReplacePaths(IStringArray* old, IStringArray* replacements) override;
  HRESULT GetPathsEx(IItemPathOptions*, IStringArray**) override { return E_NOTIMPL; }

  HRESULT SaveProperties(IPropertySet* set) override {
    return PassToTransformAndStatistics(&IPersistProperties::SaveProperties, set);
  }
  HRESULT LoadProperties(IPropertySet* set) override {
    return PassToTransformAndStatistics(&IPersistProperties::LoadProperties, set);
  }

  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone* source) override;
  // Two raster infos are equal only if they are the same object.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsIdentical(other, out); }

  HRESULT IsDirty() override { return -1; }  // always, because changes are not tracked
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
  // The native cell size and ComputesOnlyRequestedBands are not stored.
  void Persist(Archive& archive) override;

 private:
  HRESULT PassToTransformAndStatistics(HRESULT (IPersistProperties::*operation)(IPropertySet*), IPropertySet* set);
  void CopyStorageProperties(const RasterView& view);

  void PersistStream(Archive& archive);
  void PersistXml(Archive& archive);
  void PersistJSON(Archive& archive);
  void PersistNoData(Archive& archive);

  ComPtr<IGeodataXform> m_transform;
  ComPtr<IEnvelope> m_extent, m_nativeExtent;
  ComPtr<ISpatialReference> m_nativeReference;
  ComPtr<IMapPoint> m_origin;
  ComPtr<IUnknown> m_attributeTable, m_colormap, m_mdInfo, m_attachedObject;
  ComPtr<IRasterLODInfos> m_lodInfos;
  ComPtr<IPropertySet> m_properties;
  std::vector<ComPtr<IRasterStatistics>> m_statistics;  // element i belongs to band i
  std::vector<ComPtr<IRasterHistogram>> m_histograms;
  Variant m_noData;  // one value, or an array with one for each band
  NumberPair m_cellSize, m_nativeCellSize;
  std::optional<NumberPair> m_valuePair;  // two numbers that only hosts use
  std::int32_t m_bandCount = 0, m_blockWidth = 2048, m_blockHeight = 256;
  std::int32_t m_firstPyramidLevel = 1, m_maximumPyramidLevel = 30;
  rstPixelType m_pixelType = rstUnknown;
  VARIANT_BOOL m_computesOnAnyGrid = VARIANT_FALSE, m_computesOnlyRequestedBands = VARIANT_FALSE;
  String m_format, m_compressionType;
  // A resampling type of -1 means that none is stated.
  std::int32_t m_pyramidResamplingType = -1, m_packetSize = 4, m_compressionQuality = 0;
  std::int32_t m_attributeTableRowLimit = 0;
  // The table as read from a document, which has only the first rows of a large one.
  ComPtr<IRecordSet> m_tableInDocument;
  std::int32_t m_rowCountInDocument = 0;
};

}  // namespace tovi
