// The interface of datasets to the rasters that they are made of. Function datasets have it if their function mosaics a
// catalog, or passes on the catalog of its input.
#pragma once

#include "platform/host/tables/BasicTable.h"

namespace tovi {

struct IMultidimensionalInfo;
class MultidimensionalInfo;
class Raster;

// Identifiers have 32 bits: E_VALUE_32BIT for a larger one. A null filter selects all items.
struct IImageCatalog : Interface<> {
  static constexpr GUID iid = "8606C338-6DB1-416F-A561-C4727177D4B3"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT get_CatalogType(std::int32_t* out) = 0;  // 7 if there is a table of items, else 0
  // These settings apply to all reads of the dataset until they are changed.
  virtual HRESULT get_WhereClause(BSTR* out) = 0;
  virtual HRESULT put_WhereClause(const char16_t* clause) = 0;
  virtual HRESULT get_FilterGeometry(IGeometry** out) = 0;
  virtual HRESULT putref_FilterGeometry(IGeometry* geometry) = 0;
  virtual HRESULT get_MosaicMethod(VARIANT* out) = 0;  // the code of a mosaic operator, or the object of a custom one
  virtual HRESULT put_MosaicMethod(const VARIANT& value) = 0;  // S_FALSE for any other value
  virtual HRESULT GetExtent(IQueryFilter* filter, IEnvelope** out) = 0;
  // See ComputeMultidimensionalInfo.
  virtual HRESULT GetMultidimensionalInfo(IQueryFilter* filter, const char16_t* variable, const char16_t* dimensions,
                                          IMultidimensionalInfo** out) = 0;
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT GetItemProperties(std::int32_t identifier, IPropertySet** out) = 0;  // all fields except blobs
  virtual HRESULT GetItemCount(IQueryFilter* filter, std::int32_t* out) = 0;
  // Sorted as the filter's options say; by default, in the order of the search.
  virtual HRESULT GetItemIDs(IQueryFilter* filter, ILongArray** out) = 0;
  // Returns the values for at most `maximum` items, or all if it is 0, in the order of GetItemIDs. "Raster" may also
  // refer to a field of paths: then the values are open datasets, or paths that cannot be opened.
  virtual HRESULT GetFieldValues(IQueryFilter* filter, const char16_t* field, std::int32_t maximum,
                                 IVariantArray** out) = 0;
  // Returns the value of the item's raster field or, if the field contains a path, the open dataset.
  virtual HRESULT GetItemRaster(std::int32_t identifier, VARIANT* out) = 0;
  virtual HRESULT Reserved() = 0;  // E_NOTIMPL
};

// Implemented by datasets that show a mosaic.
struct IMosaicDataset : Interface<> {
  static constexpr GUID iid = "73B65B1D-3314-444D-A1E1-64BAE578DF7A"_guid;
  virtual HRESULT get_Catalog(IFeatureClass** out) = 0;  // its rows are the items
};

// Returns the slices that the items of a raster's catalog form; null without a catalog or without dimensions.
HRESULT DescribeItems(const ComPtr<Raster>& raster, ComPtr<MultidimensionalInfo>& out);

// Returns a filter that combines both with AND; either may be null. Options and output reference are those of `b`, or
// else of `a`.
ComPtr<QueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b);

// Implement the methods of IImageCatalog with the same names for a table of items.
HRESULT GetItemIDs(BasicTable& items, IQueryFilter* filter, ILongArray** out);
// `adaptItem` is called for each raster that was opened from a path, with the variable to which its slice belongs, if
// any. It can replace the raster, for example by one with unpacked values.
HRESULT GetFieldValues(BasicTable& items, IQueryFilter* filter, TextView field, std::int32_t maximum,
                       const std::function<HRESULT(TextView variable, Variant& item)>& adaptItem, IVariantArray** out);
HRESULT GetItemProperties(BasicTable& items, std::int32_t identifier, IPropertySet** out);
HRESULT GetItemRaster(BasicTable& items, std::int32_t identifier, VARIANT* out);

}  // namespace tovi
