// Interfaces with which hosts edit, copy and close raster datasets, and build pyramids. Functions rarely need them.
#pragma once

#include "platform/host/datasets/StorageDef.h"
#include "platform/host/rasters/RasterDataset.h"

namespace tovi {

struct ITable;

struct IRasterDataset4 : Interface<> {
  static constexpr GUID iid = "CEB04628-FE3E-4244-AD06-FBB0754E0016"_guid;
  virtual HRESULT Close() = 0;                         // releases the functions and the data that it reads
  virtual HRESULT Reopen() = 0;                        // updates a dataset that is still open
  virtual HRESULT get_ItemDescription(BSTR* out) = 0;  // a sentence for users
};

// Edits the statistics, histograms and colormap of all bands of a dataset. The reserved methods keep the order that
// hosts expect; no dataset implements them.
struct IRasterDatasetEdit : Interface<> {
  static constexpr GUID iid = "BA86A917-98EC-4994-B692-760ABEDCC306"_guid;
  virtual HRESULT ReservedEdit1() { return E_NOTIMPL; }
  virtual HRESULT ReservedEdit2() { return E_NOTIMPL; }
  virtual HRESULT ReservedEdit3() { return E_NOTIMPL; }
  virtual HRESULT ComputeStatistics(std::int32_t level) = 0;  // from one pixel in 2^level × 2^level
  virtual HRESULT DeleteStatsHistograms() = 0;
  virtual HRESULT AlterColormap(IUnknown* colormap) = 0;
  virtual HRESULT DeleteColormap() = 0;
};
struct IRasterDatasetEdit2 : Interface<IRasterDatasetEdit> {
  static constexpr GUID iid = "24217915-7F69-4317-B0E0-908400E578C4"_guid;
  virtual HRESULT ReservedEdit4() { return E_NOTIMPL; }
  virtual HRESULT ReservedEdit5() { return E_NOTIMPL; }
  virtual HRESULT ReservedEdit6() { return E_NOTIMPL; }
  virtual HRESULT ReservedEdit7() { return E_NOTIMPL; }
  virtual HRESULT ReservedEdit8() { return E_NOTIMPL; }
};
struct IRasterDatasetEdit3 : Interface<IRasterDatasetEdit2> {
  static constexpr GUID iid = "8E68E3DA-30D6-492B-B12E-CA2669A106EF"_guid;
  // Reads one pixel in skipX × skipY. The second pass computes the histograms of types with more than 8 bits.
  virtual HRESULT ComputeStatsHistograms(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                         VARIANT_BOOL secondPass) = 0;
};

// Changes the georeferencing of a dataset.
struct IGeoDatasetSchemaEdit : Interface<> {
  static constexpr GUID iid = "6B267C02-28CC-11D3-9F67-00C04F6BDF0C"_guid;
  virtual HRESULT get_CanAlterSpatialReference(VARIANT_BOOL* out) = 0;
  // Assigns it without reprojecting coordinates.
  virtual HRESULT AlterSpatialReference(ISpatialReference* reference) = 0;
};
struct IGeoDatasetSchemaEdit2 : Interface<IGeoDatasetSchemaEdit> {
  static constexpr GUID iid = "0A6A2FAA-047D-4792-8732-D766D496BECA"_guid;
  virtual HRESULT get_CanAlterGeodataXform(VARIANT_BOOL* out) = 0;
  virtual HRESULT AlterGeodataXform(IGeodataXform* transform) = 0;
  virtual HRESULT ReservedSchemaEdit1() { return E_NOTIMPL; }
  virtual HRESULT ReservedSchemaEdit2() { return E_NOTIMPL; }
};

// Overviews of all stored rasters that a dataset reads. Each level has half the columns and rows of the previous one.
struct IRasterPyramid : Interface<> {
  static constexpr GUID iid = "81BD0A10-6FB6-11D3-A407-0004AC1B1D86"_guid;
  virtual HRESULT get_Present(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_MinimumSize(IPnt* size) = 0;  // the last level that Create builds fits into this size
  virtual HRESULT get_MinimumSize(IPnt** out) = 0;
  virtual HRESULT Create() = 0;  // by nearest neighbour for classes; interpolates measurements
};
struct IRasterPyramid2 : Interface<IRasterPyramid> {
  static constexpr GUID iid = "F4E73742-71C1-425E-B889-E4FAD1EA63D0"_guid;
  virtual HRESULT get_PyramidLevel(std::int32_t* out) = 0;
  virtual HRESULT get_PyramidResamplingMethod(std::int32_t* out) = 0;       // -1 if unknown
  virtual HRESULT Build(std::int32_t levels, std::int32_t resampling) = 0;  // -1 levels: down to a single block
};
struct IRasterPyramid3 : Interface<IRasterPyramid2> {
  static constexpr GUID iid = "31ED1FA3-3850-4CE2-9CE4-0D40701024D6"_guid;
  virtual HRESULT DeletePyramids() = 0;
};
struct IRasterPyramid4 : Interface<IRasterPyramid3> {
  static constexpr GUID iid = "6BA57454-B8B9-4889-91C8-E1DC3539FF17"_guid;
  virtual HRESULT BuildAs(IRasterStorageDef* storage) = 0;  // Build, with levels and resampling from `storage`
};

// Operations on a whole dataset, as tools call them. The last four arguments of BuildPyramids are for formats that have
// such options.
struct IRasterDatasetOperation : Interface<> {
  static constexpr GUID iid = "DE8327BB-E318-4810-AC49-D0343D0BC571"_guid;
  virtual HRESULT BuildPyramids(std::int32_t levels, std::int32_t resampling, std::int32_t compression,
                                std::int32_t quality, VARIANT_BOOL flag, IUnknown* tracker) = 0;
  virtual HRESULT ReservedOperation1() { return E_NOTIMPL; }
  virtual HRESULT ReservedOperation2() { return E_NOTIMPL; }
  virtual HRESULT ReservedOperation3() { return E_NOTIMPL; }
  virtual HRESULT ReservedOperation4() { return E_NOTIMPL; }
  virtual HRESULT ReservedOperation5() { return E_NOTIMPL; }
};

struct IRasterDatasetInfo : Interface<> {
  static constexpr GUID iid = "681DCDF0-A80B-402F-842A-DE2421B82C2C"_guid;
  virtual HRESULT get_StorageDef(IRasterStorageDef** out) = 0;  // a new one, with the dataset's block size and pyramids
  virtual HRESULT get_FileList(IStringArray** out) = 0;         // all files behind the pixels, with their sidecar files
};

struct IRasterDatasetPrivate : Interface<> {
  static constexpr GUID iid = "83370E8D-9F6B-11D2-9F35-00C04F8ED1D7"_guid;
  // A dataset that is no longer permanent deletes its file when it is released, unless it is saved again.
  virtual HRESULT get_IsPermanent(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_IsPermanent(VARIANT_BOOL value) = 0;
  virtual HRESULT InnerItem(std::int32_t index, IRasterBand** out) = 0;  // a band of that dataset; see Inner
  virtual HRESULT put_Shared(VARIANT_BOOL value) = 0;        // whether its workspace finds it before it has a file
  virtual HRESULT Init() = 0;                                // updates the description; writes nothing
  virtual HRESULT Inner(IUnknown** out) = 0;                 // the dataset itself, even if it is aggregated
  virtual HRESULT put_Workspace(IWorkspace* workspace) = 0;  // the folder where a temporary dataset will be saved
  virtual HRESULT get_Changed(VARIANT_BOOL* out) = 0;        // since it was last saved
  virtual HRESULT UpdateTableItem(VARIANT_BOOL value) = 0;  // saves the dataset; false does nothing and returns S_FALSE
};

struct IRasterDatasetImpl : Interface<> {
  static constexpr GUID iid = "38D0C7E1-18CB-49B2-B197-03E4F069EA10"_guid;
  virtual HRESULT CopyRasterDataset(const char16_t* name, IWorkspace* workspace, IDataset** out) = 0;  // IDataset::Copy
  virtual HRESULT get_IsGeoreferenced(VARIANT_BOOL* out) = 0;
  virtual HRESULT CreateAttributeTableName(BSTR* out) = 0;   // the name for a new attribute table
  virtual HRESULT get_AttributeTable(ITable** out) = 0;      // null and S_FALSE if there is none
  virtual HRESULT GetRasterInfoFlag(VARIANT_BOOL* out) = 0;  // whether only the requested bands are computed
  // Copies the dataset and the data that it reads into the folder. The copy is open and has no file of its own.
  virtual HRESULT CopyToFolder(const char16_t* folder, VARIANT_BOOL reserved, IDataset** out) = 0;
  // The same, including the files of a product. `product` holds a stream with the persisted product, and receives a new
  // one, whose product reads the copies.
  virtual HRESULT ExportToFolder(const char16_t* folder, VARIANT_BOOL reserved, VARIANT* product, IDataset** out) = 0;
  // Creates a table with "Value" and "Count" for a single integer band, from its pixels or from the given counts.
  virtual HRESULT BuildAttributeTable() = 0;
  virtual HRESULT BuildAttributeTableFromUVCM(IDoubleArray* values, IDoubleArray* counts) = 0;
  virtual HRESULT DeleteSelf() = 0;                    // IDataset::Delete
  virtual HRESULT CanResample(VARIANT_BOOL* out) = 0;  // whether pixels are computed on the reader's grid
  virtual HRESULT ReservedImplOperation() { return E_NOTIMPL; }
  // Returns an open copy without a file. It reads the same data, but gets its own caches.
  virtual HRESULT CreateCopyWithNewPaths(IDataset** out) = 0;
  virtual HRESULT AlterNoDataValue(const VARIANT& value) = 0;  // one number, one per band, or empty for none
};

// The range of cell sizes between which the pixels differ; 0 and 0 if unknown. Stored rasters do not implement it.
struct IMultiresolutionRasterDataset : Interface<> {
  static constexpr GUID iid = "CD075F9E-617A-4B50-8FF8-BA20A2A0E3DF"_guid;
  virtual HRESULT GetCellSizeRange(double* smallest, double* largest) = 0;
  // Lifts and restores the limit on how many rasters a mosaic in the chain reads for a block.
  virtual HRESULT ReleaseRasterCountLimit() = 0;
  virtual HRESULT RestoreRasterCountLimit() = 0;
};

}  // namespace tovi
