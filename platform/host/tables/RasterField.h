// Rasters as values in the rows of a table, which make it a catalog.
#pragma once

#include "platform/host/datasets/Names.h"

namespace tovi {

struct IRaster;
struct IRasterDataset;

// The value of a field of type raster: the name of a dataset, or an open one.
struct IRasterFieldValue : Interface<> {
  static constexpr GUID iid = "6B2D0243-7100-4E3F-AA02-5EC12DAF6980"_guid;
  virtual HRESULT get_RasterDatasetName(IName** out) = 0;  // for an open dataset, the name that leads to it
  virtual HRESULT putref_RasterDatasetName(IName* name) = 0;
  virtual HRESULT get_RasterDataset(IRasterDataset** out) = 0;  // opened on demand
  virtual HRESULT putref_RasterDataset(IRasterDataset* dataset) = 0;
  virtual HRESULT putref_Raster(IRaster* raster) = 0;  // including the settings of its view
};
inline constexpr GUID CLSID_RasterFieldValue = "93D0B191-6BF1-418F-AB89-6F290278C245"_guid;

// Implemented by tables with a field of type raster.
struct IRasterItemTable : Interface<> {
  static constexpr GUID iid = "BA56286B-9344-4E5C-8EEE-119583764885"_guid;
  virtual HRESULT get_RasterFieldIndex(std::int32_t* out) = 0;
  virtual HRESULT get_RasterFieldName(BSTR* out) = 0;
};
// The rows of these tables implement ICatalogItem and ICatalogRowName.
struct ICatalogItem : Interface<> {
  static constexpr GUID iid = "6E0577D2-8FE5-44D6-B18C-222687A19025"_guid;
  virtual HRESULT get_RasterDataset(IRasterDataset** out) = 0;  // E_FAIL for a row without a raster
};
struct ICatalogRowName : Interface<> {
  static constexpr GUID iid = "0422812A-9FA5-4C79-AD52-E7C132BC5102"_guid;
  virtual HRESULT get_DatasetName(IName** out) = 0;  // S_FALSE for a row without a raster
};

}  // namespace tovi
