// How functions and hosts ask a dataset for the rasters that it is made of. Function datasets answer it when their
// function shows a mosaic of a catalog, or passes on the catalog of its input.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

struct IMultidimensionalInfo;
class MultidimensionalInfo;
class Raster;

// Identifiers have 32 bits: E_VALUE_32BIT for a larger one. Null filters select all items.
struct IImageCatalog : Interface<> {
  static constexpr GUID iid = "8606C338-6DB1-416F-A561-C4727177D4B3"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_CatalogType(std::int32_t* out) = 0;  // 7 with a table of items, else 0
  // What is put here counts for all reads of the dataset until something else is put.
  virtual HRESULT get_WhereClause(BSTR* out) = 0;
  virtual HRESULT put_WhereClause(const char16_t* clause) = 0;
  virtual HRESULT get_FilterGeometry(IGeometry** out) = 0;
  virtual HRESULT putref_FilterGeometry(IGeometry* geometry) = 0;
  virtual HRESULT get_MosaicMethod(VARIANT* out) = 0;  // the code of a mosaic operator, or its object when it is custom
  virtual HRESULT put_MosaicMethod(const VARIANT& value) = 0;  // S_FALSE for any other value
  virtual HRESULT GetExtent(IQueryFilter* filter, IEnvelope** out) = 0;
  // See ComputeMultidimensionalInfo.
  virtual HRESULT GetMultidimensionalInfo(IQueryFilter* filter, const char16_t* variable, const char16_t* dimensions,
                                          IMultidimensionalInfo** out) = 0;
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT GetItemProperties(std::int32_t identifier, IPropertySet** out) = 0;  // all fields without blobs
  virtual HRESULT GetItemCount(IQueryFilter* filter, std::int32_t* out) = 0;
  // In the order of the search, or in that of the filter's options.
  virtual HRESULT GetItemIDs(IQueryFilter* filter, ILongArray** out) = 0;
  // Of at most so many items, 0 for all, parallel to their identifiers. "Raster" also stands for a field of paths: then
  // the values are open datasets, or paths where nothing opens.
  virtual HRESULT GetFieldValues(IQueryFilter* filter, const char16_t* field, std::int32_t maximum,
                                 IVariantArray** out) = 0;
  virtual HRESULT GetItemRaster(std::int32_t identifier, VARIANT* out) = 0;
  virtual HRESULT Reserved() = 0;  // E_NOTIMPL
};

// Answered by datasets that show a mosaic.
struct IMosaicDataset : Interface<> {
  static constexpr GUID iid = "73B65B1D-3314-444D-A1E1-64BAE578DF7A"_guid;
  virtual HRESULT get_Catalog(IFeatureClass** out) = 0;  // whose rows are the items
};

// The slices that the items of a raster's catalog make up; null for other rasters, and for items without dimensions.
HRESULT DescribeItems(const ComPtr<Raster>& raster, ComPtr<MultidimensionalInfo>& out);

// A filter that requires both; either may be null. Options and output reference are those of `b`, else of `a`.
ComPtr<QueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b);

// The operations on a table of items.
HRESULT GetItemIDs(BasicTable& items, IQueryFilter* filter, ILongArray** out);
// `finish` gets each raster that was opened from a path, with the variable that it is a slice of, if any.
HRESULT GetFieldValues(BasicTable& items, IQueryFilter* filter, TextView field, std::int32_t maximum,
                       const std::function<HRESULT(TextView variable, Variant& item)>& finish, IVariantArray** out);
HRESULT GetItemProperties(BasicTable& items, std::int32_t identifier, IPropertySet** out);
HRESULT GetItemRaster(BasicTable& items, std::int32_t identifier, VARIANT* out);

}  // namespace tovi
