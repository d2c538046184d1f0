// The raster dataset whose pixels a chain of functions computes on every read. It has a file like any other, which
// holds the chain.
#pragma once

#include "dataset/ComputedTiles.h"
#include "dataset/StoredChain.h"
#include "platform/host/datasets/SaveAs.h"
#include "platform/host/datasets/WorkspaceEvents.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/RasterElement.h"
#include "platform/pelmora/catalogs/ImageCatalog.h"
#include "platform/pelmora/chains/FunctionDatasetFiles.h"
#include "platform/pelmora/function/FunctionInterfaces.h"
#include "platform/runtime/ConnectionPoint.h"

namespace tovi {

class FunctionRasterDatasetName;
class Relocation;
struct IMosaicFunction;
struct SaveOptions;

using FunctionRasterDatasetBase =
    Extended<BasicRasterDataset, IFunctionRasterDataset2, IRasterDataset4, INativeTypeInfo, IMetadataEdit,
             IRasterDatasetImpl, IRasterDatasetInfo, IRasterDatasetEdit3, ITemporaryDataset, IGeoDatasetSchemaEdit2,
             IRasterDatasetPrivate, ISaveAs2, ISaveAsImpl, IFunctionRasterDatasetImpl, IRasterPyramid4,
             IPixelConversion, IItemPaths, IMultiresolutionRasterDataset, IDatasetComponent, IWorkspaceEvents,
             IRasterWorkspaceEventControl, IRasterDatasetOperation, IPersistStream, IDocumentVersionSupport,
             IXMLSerialize, IXMLVersionSupport, IRasterDatasetContainer, IImageCatalog, IMosaicDataset>;

class FunctionRasterDataset final : public EventSource<FunctionRasterDatasetBase>, public PersistedFields {
 public:
  static constexpr GUID iid = "5B6E7C7A-0C5D-4F2E-9C0B-3E0D1F6A7B58"_guid;

  FunctionRasterDataset();
  ~FunctionRasterDataset() override;

  const StoredChain& Chain() const { return m_chain; }

  HRESULT Init(IRasterFunction* function, IUnknown* arguments) override;
  HRESULT Init() override { return Rebind(); }
  HRESULT Inner(IUnknown** out) override { return HandOut(Identity(), out); }
  HRESULT InnerItem(std::int32_t index, IRasterBand** out) override { return Item(index, out); }
  HRESULT get_Function(IRasterFunction** out) override { return HandOut(m_chain.function, out); }
  HRESULT putref_Function(IRasterFunction* function) override;
  HRESULT get_Arguments(IUnknown** out) override { return HandOut(m_chain.arguments, out); }
  HRESULT putref_Arguments(IUnknown* arguments) override;
  HRESULT get_Properties(IPropertySet** out) override { return HandOut(m_chain.properties, out); }
  HRESULT putref_Properties(IPropertySet* properties) override;
  HRESULT get_RasterInfo(IRasterInfo3** out) override { return HandOut(m_info, out); }
  HRESULT get_ItemDescription(BSTR* out) override;
  bool HasCatalog() const override;
  HRESULT Refresh() override;
  HRESULT RefreshFromFunction() override;
  HRESULT Update() override { return UpdateFromChain(true); }
  HRESULT UpdateTableItem(VARIANT_BOOL value) override;

  // Naming.cpp
  HRESULT putref_DatasetName(IUnknown* name) override;
  HRESULT get_FullName(IName** out) override;
  HRESULT NameInDocuments(ComPtr<IName>& out) override;
  HRESULT get_Name(BSTR* out) override;
  HRESULT get_CompleteName(BSTR* out) override;
  HRESULT put_BrowseName(const char16_t* text) override;
  HRESULT get_Workspace(IWorkspace** out) override;
  HRESULT put_Workspace(IWorkspace* workspace) override;
  HRESULT put_Shared(VARIANT_BOOL value) override;
  HRESULT get_DataElement(IElementResult** out) override;
  HRESULT get_WorkspaceDataset(IDataset** out) override;

  // Caches.cpp
  HRESULT RefreshCache() override;
  HRESULT ClearCache() override;
  HRESULT get_IsCacheStale(VARIANT_BOOL* out) override;
  HRESULT GetFiles(IGeometry* area, IStringArray** out) override;
  HRESULT get_FileList(IStringArray** out) override;

  // Members.cpp
  HRESULT get_MemberDatasets(IArray** out) override;
  HRESULT get_MemberDatasetNames(IArray** out) override;
  HRESULT FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) override;
  HRESULT FindMemberFunctionsByName(const char16_t* name, IArray** out) override;
  HRESULT FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) override;
  HRESULT Simplify() override;
  HRESULT GetCellSizeRange(double* smallest, double* largest) override;
  HRESULT ReleaseRasterCountLimit() override;
  HRESULT RestoreRasterCountLimit() override;

  // Catalog.cpp
  HRESULT get_CatalogType(std::int32_t* out) override;
  HRESULT get_WhereClause(BSTR* out) override;
  HRESULT put_WhereClause(const char16_t* clause) override;
  HRESULT get_FilterGeometry(IGeometry** out) override;
  HRESULT putref_FilterGeometry(IGeometry* geometry) override;
  HRESULT get_MosaicMethod(VARIANT* out) override;
  HRESULT put_MosaicMethod(const VARIANT& value) override;
  HRESULT GetExtent(IQueryFilter* filter, IEnvelope** out) override;
  HRESULT GetMultidimensionalInfo(IQueryFilter* filter, const char16_t* variable, const char16_t* dimensions,
                                  IMultidimensionalInfo** out) override;
  HRESULT get_Fields(IFields** out) override;
  HRESULT GetItemProperties(std::int32_t identifier, IPropertySet** out) override;
  HRESULT GetItemCount(IQueryFilter* filter, std::int32_t* out) override;
  HRESULT GetItemIDs(IQueryFilter* filter, ILongArray** out) override;
  HRESULT GetFieldValues(IQueryFilter* filter, const char16_t* field, std::int32_t maximum,
                         IVariantArray** out) override;
  HRESULT GetItemRaster(std::int32_t identifier, VARIANT* out) override;
  HRESULT Reserved() override { return E_NOTIMPL; }
  HRESULT get_Catalog(IFeatureClass** out) override;

  // Pyramids.cpp
  HRESULT get_MaximumPyramidLevel(std::int32_t* out) override;
  HRESULT get_FirstPyramidLevel(std::int32_t* out) override;
  HRESULT get_Present(VARIANT_BOOL* out) override;
  HRESULT put_MinimumSize(IPnt* size) override;
  HRESULT get_MinimumSize(IPnt** out) override;
  HRESULT Create() override;
  HRESULT get_PyramidLevel(std::int32_t* out) override { return get_MaximumPyramidLevel(out); }
  HRESULT get_PyramidResamplingMethod(std::int32_t* out) override;
  HRESULT Build(std::int32_t levels, std::int32_t resampling) override;
  HRESULT DeletePyramids() override;
  HRESULT BuildAs(IRasterStorageDef* storage) override;
  HRESULT get_StorageDef(IRasterStorageDef** out) override;
  HRESULT BuildPyramids(std::int32_t levels, std::int32_t resampling, std::int32_t, std::int32_t, VARIANT_BOOL,
                        IUnknown*) override {
    return Build(levels, resampling);
  }

  // Placement.cpp
  HRESULT get_IsGeoreferenced(VARIANT_BOOL* out) override;
  HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
  HRESULT AlterSpatialReference(ISpatialReference* reference) override;
  HRESULT get_CanAlterGeodataXform(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
  HRESULT AlterGeodataXform(IGeodataXform* transform) override;
  HRESULT ComputeFootprint(std::int32_t pointsOfSide, IGeometry** footprint) override {
    return footprint ? ComputeFootprintAndCenter(pointsOfSide, footprint, nullptr) : E_POINTER;
  }
  HRESULT ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) override;

  // Reading.cpp
  HRESULT ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster, PixelBlock& block) override;
  using BasicRasterDataset::ReadPixels;
  HRESULT ReadBlock(std::int32_t column, std::int32_t row, std::int32_t level, IPixelBlock* block) override;
  HRESULT WriteBlock(std::int32_t column, std::int32_t row, std::int32_t level, IPixelBlock* block) override;
  HRESULT get_PixelConverter(IPixelConverter** out) override { return HandOut(m_converter, out); }
  HRESULT putref_PixelConverter(IPixelConverter* converter) override;
  HRESULT CanResample(VARIANT_BOOL* out) override { return Answer(ToVariantBool(m_about.computesOnAnyGrid), out); }

  // KeyProperties.cpp: the dataset's own set counts, then what the chain knows.
  String BandName(std::int32_t index) const override;
  HRESULT get_PropertySet(IPropertySet** out) override;
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override;
  HRESULT RemoveProperty(const char16_t* name) override;
  HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override;
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override;
  HRESULT SetBandProperty(const char16_t* name, std::int32_t band, const VARIANT& value) override;
  HRESULT RemoveBandProperty(const char16_t* name, std::int32_t band) override;
  HRESULT GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) override;

  // Statistics.cpp
  ComPtr<IRasterStatistics> Statistics(std::int32_t band) const override;
  ComPtr<IRasterHistogram> Histogram(std::int32_t band) const override;
  HRESULT PutStatistics(std::int32_t band, IRasterStatistics* statistics) override;
  HRESULT PutHistogram(std::int32_t band, IRasterHistogram* histogram) override;
  HRESULT PutNoData(std::int32_t band, const VARIANT& value) override;
  HRESULT AlterStatistics(std::span<const std::int32_t> bands, const Sampling& sampling) override;
  HRESULT ComputeStatistics(std::int32_t level) override;
  HRESULT ComputeStatisticsForBands(const VARIANT& bands) override;
  HRESULT DeleteStatsHistograms() override;
  HRESULT AlterColormap(IUnknown* colormap) override;
  HRESULT DeleteColormap() override;
  HRESULT ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                 VARIANT_BOOL secondPass) override;
  HRESULT AlterNoDataValue(const VARIANT& value) override;
  ComPtr<IUnknown> Colormap() const override;

  HRESULT DescribeBand(std::int32_t band, IRasterInfo3& source);  // FunctionRasterBand.cpp

  // AttributeTables.cpp
  ComPtr<IUnknown> AttributeTable() const override;
  HRESULT get_AttributeTable(ITable** out) override;
  HRESULT CreateAttributeTableName(BSTR* out) override;
  HRESULT BuildAttributeTable() override;
  HRESULT BuildAttributeTableFromUVCM(IDoubleArray* values, IDoubleArray* counts) override;

  // Identity.cpp
  HRESULT Close() override;
  HRESULT Reopen() override;
  HRESULT get_IsPermanent(VARIANT_BOOL* out) override { return Answer(ToVariantBool(!m_isTemporary), out); }
  HRESULT put_IsPermanent(VARIANT_BOOL value) override;
  HRESULT CanDelete(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
  HRESULT Delete() override;
  HRESULT CanRename(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
  HRESULT Rename(const char16_t* name) override;
  HRESULT DeleteSelf() override { return Delete(); }
  HRESULT OnCreateDataset(IDataset*) override { return S_OK; }
  HRESULT OnDeleteDataset(const char16_t*) override { return S_OK; }
  HRESULT OnCloseWorkspace() override;
  HRESULT put_WorkspaceEventsEnabled(VARIANT_BOOL value) override;
  HRESULT get_WorkspaceEventsEnabled(VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(m_listener != nullptr), out);
  }
  HRESULT get_NativeType(IUnknown** out) override { return Answer(nullptr, out, S_FALSE); }   // a folder has no types
  HRESULT get_CanEditMetadata(VARIANT_BOOL* out) override { return AnswerWhetherFile(out); }  // it lies beside that

  // Copying.cpp
  HRESULT CanCopy(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
  HRESULT Copy(const char16_t* name, IWorkspace* workspace, IDataset** out) override;
  HRESULT CopyRasterDataset(const char16_t* name, IWorkspace* workspace, IDataset** out) override {
    return Copy(name, workspace, out);
  }
  HRESULT SaveAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) override;
  HRESULT CanSaveAs(const char16_t* format, VARIANT_BOOL* out) override;
  HRESULT SaveAsRasterDataset(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                              IRasterStorageDef* storage, IRasterDataset** out) override;
  HRESULT SaveAsRasterDatasetEx(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                IRasterStorageDef* storage, IPropertySet* properties, IRasterDataset** out) override;
  HRESULT GetRasterInfoFlag(VARIANT_BOOL* out) override { return m_info ? m_info->get_PicksBands(out) : E_FAIL; }
  HRESULT CopyToFolder(const char16_t* folder, VARIANT_BOOL reserved, IDataset** out) override;
  HRESULT ExportToFolder(const char16_t* folder, VARIANT_BOOL reserved, VARIANT* product, IDataset** out) override;
  HRESULT CreateCopyWithNewPaths(IDataset** out) override;
  HRESULT GetPaths(IStringArray** out) override;
  HRESULT ReplacePaths(IStringArray* old, IStringArray* replacements) override;

  // Products.cpp
  HRESULT get_Category(BSTR* out) override;
  HRESULT get_Subsets(IEnumDataset** out) override;
  HRESULT get_IsContainer(VARIANT_BOOL* out) override { return Answer(VARIANT_TRUE, out); }
  HRESULT get_ItemCount(std::int32_t* out) override;
  HRESULT get_ItemName(std::int32_t index, BSTR* out) override;
  HRESULT get_ItemPath(std::int32_t index, BSTR* out) override;
  HRESULT get_ItemDatasetName(std::int32_t index, IName** out) override;
  HRESULT OpenItem(std::int32_t index, IRasterDataset** out) override;
  HRESULT OpenItemByName(const char16_t* name, IRasterDataset** out) override;

  // Files.cpp
  HRESULT OpenFromPath(const char16_t* path) override;
  HRESULT get_Changed(VARIANT_BOOL* out) override;
  HRESULT get_IsTemporary(VARIANT_BOOL* out) override { return Answer(ToVariantBool(m_isTemporary), out); }
  HRESULT MakePermanent() override;
  HRESULT MakePermanentAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out) override;
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_FunctionRasterDataset, out); }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override { return LoadFromStream(stream, nullptr, VARIANT_FALSE); }
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }
  void Persist(Archive& archive) override;
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, u"FunctionRasterDataset"); }
  HRESULT Deserialize(IXMLSerializeData* data) override;
  HRESULT IsSupportedAtVersion(std::int32_t version, VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(version >= firstDocumentVersion), out);
  }
  HRESULT ConvertToSupportedObject(std::int32_t, IUnknown** out) override { return Answer(nullptr, out); }
  HRESULT get_MinNamespaceSupported(BSTR* out) override {
    return HandOut(View(MapVersionToNamespace(firstDocumentVersion)), out);
  }
  HRESULT LoadFromStream(IStream* stream, IUnknown* name, VARIANT_BOOL isPermanent) override;
  HRESULT get_DefaultFormat(BSTR* out) override { return HandOut(u"ZFR", out); }
  HRESULT SaveToWorkspace(const char16_t* name, IWorkspace* workspace) override;
  HRESULT PrepareLoadedArguments(IUnknown*, IUnknown*) override { return S_OK; }
  HRESULT SaveAsWithMetadata(const char16_t* name, IWorkspace* workspace, IDataset** out) override;
  HRESULT FirstHostOperation() override { return S_FALSE; }
  HRESULT SecondHostOperation() override { return S_FALSE; }
  HRESULT UpdateFunctionChain() override { return UpdateFromChain(false); }
  HRESULT put_LODInfoValue(double value) override;

  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.FunctionRasterDataset\""; }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }

 protected:
  void* Find(const GUID& wanted) noexcept override {
    if (wanted == IRasterDatasetContainer::iid && !IsContainer()) return nullptr;
    if (wanted == IImageCatalog::iid && !HasCatalog()) return nullptr;
    if (wanted == IMosaicDataset::iid && !IsMosaic()) return nullptr;
    return wanted == iid ? this : EventSource::Find(wanted);
  }
  HRESULT Describe(IMetadataDocument& document) override;         // Metadata.cpp
  ComPtr<BasicRasterBand> MakeBand(std::int32_t index) override;  // FunctionRasterBand.cpp

 private:
  static constexpr std::int32_t firstDocumentVersion = 4;

  HRESULT UpdateFromChain(bool commits);
  void TakeProperties(std::int32_t invalid);
  bool ReadsItself();
  HRESULT SpreadSliceRules();
  HRESULT Rebind();           // the same function to the same arguments
  HRESULT ReserveFunction();  // a copy of it when another dataset reads it
  void Raise(const char16_t* event, IUnknown* value);
  void LetGo();  // of the chain and the bands; the place stays

  // The dataset's one name object. Without a file or a place of its own, it has a new path in the temporary folder.
  ComPtr<FunctionRasterDatasetName> Name();
  ComPtr<FunctionRasterDatasetName> MakeName() const;
  String Place();
  void DescribeIn(FunctionRasterDatasetName& name) const;
  void TellName();  // of the chain and the name to show
  void LeaveWorkspace();

  HRESULT ReadAllBands(IPnt* topLeft, Raster& reader, std::span<const std::int32_t> map, PixelBlock& block);
  HRESULT ComputeInOwnType(IPnt* topLeft, Raster& reader, PixelBlock& block);
  HRESULT Compute(IPnt* topLeft, Raster& reader, PixelBlock& block);
  HRESULT ReadFunction(IPnt* topLeft, Raster& reader, PixelBlock& block);
  ComPtr<IRawBlocks> RawBlockSource();  // null unless the function's blocks are those of its input
  // The dataset's bands that a raster shows, in the raster's order; -1 for a band of another dataset.
  std::vector<std::int32_t> MapBands(const Raster& raster, bool& inOrder) const;
  HRESULT TakeDescription();
  bool IsThematic();
  void NameBands();
  // The function datasets of the chain with their functions, the innermost first and this one last.
  HRESULT ForCaches(const std::function<HRESULT(FunctionRasterDataset&, IRasterFunction2*)>& use);
  HRESULT ForStoredRasters(const std::function<HRESULT(const BasicRasterDataset&)>& use);
  ComPtr<IMultiresolutionRasterDataset> FirstMultiresolutionInput();
  // Brings the file up to date, when there is one, or the row of the table in which the dataset is an item.
  HRESULT Commit() {
    if (m_isTemporary) return WriteTableItem();
    return m_about.path.empty() ? S_OK : WriteFile(m_about.path);
  }
  HRESULT WriteTableItem();
  HRESULT KeepProperties() { return m_product.path.empty() ? Commit() : KeepProduct(); }
  HRESULT RefreshEdited();  // after a change of what is kept with the properties

  HRESULT CheckBand(const char16_t* name, std::int32_t band) const;
  ComPtr<IPropertySet> BandSet(std::int32_t band) const;  // the dataset's own properties of a band, or null

  // The raster info among the properties; null when there is none and none is made.
  ComPtr<IRasterInfo3> StoredInfo(bool make);
  ComPtr<IRasterInfo3> InfoInArguments() const;
  ComPtr<IRasterInfo3> StatedInfo();  // what a host has stated about the result, or null
  void TakeStoredTransform(IRasterInfo3& stored);
  std::vector<std::int32_t> AllBands() const;
  HRESULT ComputeBands(std::span<const std::int32_t> bands, const Sampling& sampling);
  HRESULT KeepStatistics();
  Variant NoDataWith(std::int32_t band, const Variant& value) const;  // the other bands keep theirs
  void PrepareStatistics(VARIANT_BOOL anew);
  HRESULT EditProductRasters(const std::function<void(IRasterDatasetEdit3&)>& edit);

  HRESULT OpenChainFile(const String& path);
  HRESULT KeepProduct();
  static HRESULT ChainFilePath(const char16_t* name, IWorkspace* workspace, const char16_t* format, String& out);
  HRESULT CheckIsNoInput(const String& path) const;
  HRESULT WriteFile(const String& path);
  HRESULT LoadBandStatistics(IStream* stream);
  HRESULT SavePixels(const char16_t* name, IWorkspace* workspace, const SaveOptions& options, IDataset** out);

  HRESULT CopyAs(const char16_t* name, IWorkspace* workspace, const char16_t* format, IDataset** out);
  HRESULT CopyWithData(Relocation& relocation, ComPtr<FunctionRasterDataset>& out);
  String CopyCatalog(Relocation& relocation) const;

  // A raster inside a file of several, or that file as a whole.
  struct Product {
    String path, item;
    bool isWhole = false;
    bool isHypercube = false;  // its rasters are the variables of a multidimensional source
    bool hasNamesake = false;  // whose side file has the plain name
    String Path() const;
    String ShownName() const;
    String SideFile() const;  // keeps what was computed about it
  };
  bool IsContainer() const { return m_product.isWhole && m_chain.function; }  // not while it is closed
  HRESULT OpenProduct(TextView path);
  bool OpenSideFile(Product& product);
  HRESULT BindProduct(const Product& product);
  std::vector<String> ItemNames() const;

  void TakeCatalog();  // of the function, when it passes one on
  bool IsMosaic() const;
  ComPtr<IMosaicFunction> ItemMosaic() const;
  HRESULT Unpack(TextView variable, Variant& item);
  ComPtr<QueryFilter> CombinedFilter(IQueryFilter* filter);
  template <class Edit>
  HRESULT EditCatalogFilter(Edit&& edit);
  template <class AskCatalog, class AskTable>
  HRESULT AskItems(AskCatalog&& askCatalog, AskTable&& askTable);

  StoredChain m_chain;
  ComPtr<IImageCatalog> m_catalog;            // of the function's input, which the function passes on
  std::shared_ptr<const void> m_reservation;  // of the function, while it is bound for this dataset
  Product m_product;
  ComPtr<IRasterInfo3> m_info;
  std::vector<String> m_bandNames;
  rstPixelType m_computedType = rstUnknown;  // of the function's pixels; unknown for that of each reader
  bool m_masksNoData = false;                // the function leaves pixels valid that have the NoData number
  bool m_picksBands = false;                 // the function computes the bands that its reader asks for
  bool m_worksByBlock = false;               // the function computes whole tiles, which are kept
  ComputedTiles m_tiles;
  bool m_isMoved = false;                    // to another place on the map than the function's
  ComPtr<ISpatialReference> m_ownReference;  // of the function's place then
  bool m_isTemporary = true;                 // not saved as a file of its own
  bool m_deleteOnRelease = false;

  std::recursive_mutex m_mutex;  // of the following, which are made when somebody asks
  ComPtr<FunctionRasterDatasetName> m_name;
  String m_ownFile;     // that it was read from or written to; others may lie at its place
  String m_pathOfName;  // the dataset's path when the name was last looked at
  ComPtr<IWorkspace> m_workspace;
  String m_placeInWorkspace;
  ComPtr<IRawBlocks> m_rawBlockSource;
  ComPtr<QueryFilter> m_catalogFilter;   // what the function, or a host, selects from the catalog
  bool m_hasOwnFilter = false;           // it is a host's
  std::int32_t m_savedRasterLimit = -1;  // of the mosaic, while it is lifted

  bool m_isShared = true;
  ComPtr<IPixelConverter> m_converter;
  ComPtr<IConnectionHelper> m_listener;  // to the workspaces of the members
  PointPair m_minimumPyramidSize{256, 256};
};

}  // namespace tovi
