// The catalog of the rasters that a function dataset consists of. A mosaic has its own catalog. Other functions pass on
// the catalog of their input; then this object stores which of its items are selected.
#pragma once

#include "dataset/DatasetPart.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"

namespace tovi {

struct IMosaicFunction;

class DatasetCatalog final : public DatasetPart<IImageCatalog, IMosaicDataset> {
 public:
  using DatasetPart::DatasetPart;

  void UpdateFromFunction();  // copies the catalog and its filter from the function, after Bind
  bool HasItems() const;

  HRESULT get_Name(BSTR* out) override;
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

 protected:
  void* Find(const GUID& wanted) noexcept override;

 private:
  ComPtr<IImageCatalog> InputCatalog() const;
  ComPtr<IMosaicFunction> MosaicWithItems() const;  // the mosaic whose items the catalog lists; or null
  HRESULT Unpack(TextView variable, Variant& item);
  ComPtr<QueryFilter> CombinedFilter(IQueryFilter* filter);
  template <class Edit>
  HRESULT EditFilter(Edit&& edit);
  template <class UseCatalog, class UseTable>
  HRESULT WithItems(UseCatalog&& useCatalog, UseTable&& useTable);

  mutable std::mutex m_mutex;  // protects the following members
  ComPtr<IImageCatalog> m_inputCatalog;
  ComPtr<QueryFilter> m_itemFilter;  // set by the function or by a host
  bool m_hasHostFilter = false;      // then Bind does not replace it
};

}  // namespace tovi
