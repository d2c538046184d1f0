/*
 * Presents the items behind a function dataset, such as the rasters of a mosaic, as a catalog that
 * the host can query and filter. Items come from the catalog of a collection function, which
 * UpdateFromFunction stores, or else from the table of a mosaic, which is looked up when needed.
 * WithItems makes this choice for most queries. The stored catalog and its filter are shared under
 * m_mutex, whereas a mosaic keeps its own clause and geometry. UpdateFromFunction has to run again
 * when the function of the chain changes, or the old catalog stays in use.
 */
#include "dataset/DatasetCatalog.h"

#include "dataset/FunctionRasterDataset.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/multidimensional/CatalogClauses.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"
#include "platform/toolkit/catalogs/MultidimensionalRasterFunction.h"
#include "platform/toolkit/catalogs/SimpleCollectionFunction.h"

namespace tovi {

constexpr std::int32_t tableCatalog = 7;  // the catalog type of a mosaic's table

// Accepts null and returns E_FAIL for it, so callers can pass the result of MosaicWithItems
// directly. A table of another class gives E_UNEXPECTED.
static HRESULT TableOf(IMosaicFunction* mosaic, ComPtr<BasicTable>& out) {
  ComPtr<ITable> table;
  if (!mosaic) return E_FAIL;
  RETURN_IF_FAILED(mosaic->get_Catalog(&table));
  out = table.Query<BasicTable>();
  return out ? S_OK : E_UNEXPECTED;
}

// Which interfaces are found depends on the current chain. IMosaicDataset needs a function that is
// a mosaic itself; the others need only items. A multidimensional source with an inner mosaic
// therefore has the others, but not IMosaicDataset.
void* DatasetCatalog::Find(const GUID& wanted) noexcept {
  void* const found = AggregatedObject::Find(wanted);
  if (!found) return nullptr;
  const bool isSupported =
      wanted == IMosaicDataset::iid ? m_dataset.Chain().function.Query<IMosaicFunction>() != nullptr : HasItems();
  return isSupported ? found : nullptr;
}

void DatasetCatalog::UpdateFromFunction() {
  const std::lock_guard lock(m_mutex);
  // Cleared before the new function is examined, so that nothing remains of the old one if the new
  // function has no catalog.
  m_inputCatalog = nullptr;
  // A filter that came from the previous function is dropped, but one that the host has set
  // through EditFilter outlives the change.
  if (!m_hasHostFilter) m_itemFilter = nullptr;
  const auto function = m_dataset.Chain().function.Query<ISimpleCollectionFunction>();
  // The catalog is stored even if the host has set a filter. Only the function's own filter is
  // skipped then.
  if (!function || function->get_Catalog(&m_inputCatalog) != S_OK || m_hasHostFilter) return;
  ComPtr<IQueryFilter> filter;
  // A function without a filter is no error: m_itemFilter stays null, and the items are not
  // restricted.
  if (Succeeded(function->get_QueryFilter(&filter)) && filter) m_itemFilter = MakeQueryFilter(TermsOf(filter));
}

// Returns the function itself if it is a mosaic, or the mosaic that a multidimensional source has for its slices.
ComPtr<IMosaicFunction> DatasetCatalog::MosaicWithItems() const {
  // The function itself comes first. The result is null if there is neither kind of mosaic, and
  // HasItems and TableOf rely on that.
  if (const auto mosaic = m_dataset.Chain().function.Query<IMosaicFunction>()) return mosaic;
  ComPtr<IUnknown> inner;
  if (const auto source = m_dataset.Chain().function.Query<IMultidimensionalRasterFunctionImpl>())
    source->get_MosaicFunction(&inner);
  return inner.Query<IMosaicFunction>();
}

// Returns a counted reference, so the catalog stays alive for the caller after the lock is
// released, even if UpdateFromFunction replaces it meanwhile.
ComPtr<IImageCatalog> DatasetCatalog::InputCatalog() const {
  const std::lock_guard lock(m_mutex);
  return m_inputCatalog;
}

bool DatasetCatalog::HasItems() const { return InputCatalog() || MosaicWithItems(); }

// The getters of the clause and the geometry pass null and use the result at once, so it must be
// an object even without a filter from the caller.
ComPtr<QueryFilter> DatasetCatalog::CombinedFilter(IQueryFilter* filter) {
  const std::lock_guard lock(m_mutex);
  return CombineQueryFilters(m_itemFilter, filter);
}

// Changes some terms and keeps the rest, so a new clause does not remove the geometry. The first
// edit starts from the function's filter and, by setting m_hasHostFilter, keeps UpdateFromFunction
// from replacing the result later. If `edit` throws, the earlier filter remains.
template <class Edit>
HRESULT DatasetCatalog::EditFilter(Edit&& edit) {
  return Guard([&] {
    const std::lock_guard lock(m_mutex);
    QueryFilter::Terms terms = TermsOf(m_itemFilter);
    edit(terms);
    m_hasHostFilter = true;
    m_itemFilter = MakeQueryFilter(std::move(terms));
  });
}

// Calls `useCatalog` with the input's catalog or, if there is none, `useTable` with the mosaic's table.
template <class UseCatalog, class UseTable>
HRESULT DatasetCatalog::WithItems(UseCatalog&& useCatalog, UseTable&& useTable) {
  return Guard([&]() -> HRESULT {
    // The lock is already released when the callback runs. Callbacks need this, because they call
    // CombinedFilter, which locks m_mutex itself.
    if (const auto catalog = InputCatalog()) return useCatalog(*catalog);
    ComPtr<BasicTable> table;
    RETURN_IF_FAILED(TableOf(MosaicWithItems(), table));
    return useTable(*table);
  });
}

HRESULT DatasetCatalog::get_Name(BSTR* out) { return m_dataset.get_Name(out); }

HRESULT DatasetCatalog::get_CatalogType(std::int32_t* out) {
  if (!out) return E_POINTER;
  *out = 0;
  // The result is ignored on purpose: a dataset without items has the type 0, and the call still
  // succeeds.
  WithItems([&](IImageCatalog& catalog) { return catalog.get_CatalogType(out); },
            [&](BasicTable&) { return SetOut(tableCatalog, out); });
  return S_OK;
}

HRESULT DatasetCatalog::get_WhereClause(BSTR* out) {
  // Shows the clause in effect, which may come from the function and not from the host. The setter
  // below changes only the filter in this object, not the function.
  if (InputCatalog()) return CopyToOut(CombinedFilter(/*filter=*/nullptr)->terms.whereClause, out);
  const auto mosaic = MosaicWithItems();
  return mosaic ? mosaic->get_WhereClause(out) : E_FAIL;
}
HRESULT DatasetCatalog::put_WhereClause(const char16_t* clause) {
  if (InputCatalog()) return EditFilter([&](QueryFilter::Terms& terms) { terms.whereClause = View(clause); });
  const auto mosaic = MosaicWithItems();
  return mosaic ? mosaic->put_WhereClause(clause) : E_FAIL;
}

HRESULT DatasetCatalog::get_FilterGeometry(IGeometry** out) {
  if (InputCatalog()) return CopyToOut(CombinedFilter(/*filter=*/nullptr)->terms.geometry, out);
  const auto mosaic = MosaicWithItems();
  // What the catalog calls its filter geometry is the clip geometry of a mosaic.
  return mosaic ? mosaic->get_ClipGeometry(out) : E_FAIL;
}
HRESULT DatasetCatalog::putref_FilterGeometry(IGeometry* geometry) {
  if (InputCatalog()) return EditFilter([&](QueryFilter::Terms& terms) { terms.geometry = geometry; });
  const auto mosaic = MosaicWithItems();
  return mosaic ? mosaic->putref_ClipGeometry(geometry) : E_FAIL;
}

HRESULT DatasetCatalog::get_MosaicMethod(VARIANT* out) {
  if (!out) return E_POINTER;
  if (const auto catalog = InputCatalog()) return catalog->get_MosaicMethod(out);
  *out = {};
  const auto mosaic = MosaicWithItems();
  if (!mosaic) return E_FAIL;
  rstMosaicOperatorType type{};
  RETURN_IF_FAILED(mosaic->get_MosaicOperator(&type));
  // The value has one of two forms: the number of a built-in operator or, for a custom one, the
  // operator object. put_MosaicMethod tells them apart by the type of the variant.
  if (type != rstMosaicCustom) return VariantCopy(out, Variant(static_cast<std::int32_t>(type)));
  ComPtr<IMosaicOperator> object;
  RETURN_IF_FAILED(mosaic->get_CustomMosaicOperator(&object));
  return VariantCopy(out, Variant(object));
}
HRESULT DatasetCatalog::put_MosaicMethod(const VARIANT& value) {
  if (const auto catalog = InputCatalog()) return catalog->put_MosaicMethod(value);
  const auto mosaic = MosaicWithItems();
  if (!mosaic) return E_FAIL;
  if (value.vt == VT_I4) return mosaic->put_MosaicOperator(static_cast<rstMosaicOperatorType>(value.lVal));
  // Values of other types, including integers that are not VT_I4, change nothing. S_FALSE counts
  // as success, so callers that test only for failure do not notice.
  if (value.vt != VT_UNKNOWN) return S_FALSE;
  return mosaic->putref_CustomMosaicOperator(ObjectOf<IMosaicOperator>(value));
}

// Without a filter, and for items without footprints, returns the extent of the dataset.
HRESULT DatasetCatalog::GetExtent(IQueryFilter* filter, IEnvelope** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!filter) return CopyToOut(MakeEnvelope(m_dataset.About().extent, m_dataset.About().reference), out);
    return WithItems(
        [&](IImageCatalog& catalog) { return catalog.GetExtent(CombinedFilter(filter), out); },
        [&](BasicTable& items) -> HRESULT {
          WKSEnvelope extent;
          RETURN_IF_FAILED(items.FindExtent(filter, extent));
          const std::int32_t shape = items.TableFields()->IndexOf(toviFieldGeometry);
          // The items may have another spatial reference than the dataset, so their extent is
          // projected to match the reference that is returned with it. An empty extent, as when no
          // item passes the filter, has nothing to project and is returned as it is.
          if (shape >= 0 && !extent.IsEmpty())
            RETURN_IF_FAILED(Project(extent, (*items.TableFields())[shape].reference, m_dataset.About().reference));
          return CopyToOut(MakeEnvelope(shape < 0 ? m_dataset.About().extent : extent, m_dataset.About().reference),
                           out);
        });
  });
}

HRESULT DatasetCatalog::GetMultidimensionalInfo(IQueryFilter* filter, const char16_t* variable,
                                                const char16_t* dimensions, IMultidimensionalInfo** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  return WithItems(
      [&](IImageCatalog& catalog) {
        return catalog.GetMultidimensionalInfo(CombinedFilter(filter), variable, dimensions, out);
      },
      [&](BasicTable& items) -> HRESULT {
        CubeInfo cube;
        // The caller's variable comes first, then the name of the table for a dataset without a
        // path, and then the name of the dataset. If that name cannot be read, it stays empty.
        String name(View(variable));
        // An unsaved dataset has no path, and its name would be generated, so this uses the name of the table.
        if (name.empty() && m_dataset.About().path.empty()) name = items.Name();
        if (BString datasetName; name.empty() && Succeeded(m_dataset.get_Name(&datasetName))) name = datasetName.Text();
        const HRESULT result = ComputeMultidimensionalInfo(&items, filter, name, View(dimensions), cube);
        // Other success codes are passed on without an object, so callers must not take success
        // alone as proof that `out` is set.
        return result == S_OK ? CopyToOut(Make<MultidimensionalInfo>(std::move(cube)), out) : result;
      });
}

HRESULT DatasetCatalog::get_Fields(IFields** out) {
  if (!out) return E_POINTER;
  return WithItems([&](IImageCatalog& catalog) { return catalog.get_Fields(out); },
                   [&](BasicTable& items) { return items.get_Fields(out); });
}

HRESULT DatasetCatalog::GetItemProperties(std::int32_t identifier, IPropertySet** out) {
  // The prefix tovi:: is necessary, because within this class the method hides the free function
  // of the same name. The same holds for the other calls with this prefix below.
  return WithItems([&](IImageCatalog& catalog) { return catalog.GetItemProperties(identifier, out); },
                   [&](BasicTable& items) { return tovi::GetItemProperties(items, identifier, out); });
}

HRESULT DatasetCatalog::GetItemCount(IQueryFilter* filter, std::int32_t* out) {
  if (!out) return E_POINTER;
  // Only the catalog gets the combined filter. For a table, the caller's filter is used alone,
  // because m_itemFilter belongs to the input catalog.
  return WithItems([&](IImageCatalog& catalog) { return catalog.GetItemCount(CombinedFilter(filter), out); },
                   [&](BasicTable& items) -> HRESULT {
                     std::int64_t count = 0;
                     RETURN_IF_FAILED(items.RowCount(filter, &count));
                     // Tables count rows with 64 bits, but the interface returns 32. For
                     // 3,000,000,000 rows this reports an error, where a plain conversion would
                     // give a negative number.
                     return std::in_range<std::int32_t>(count) ? SetOut(static_cast<std::int32_t>(count), out)
                                                               : E_VALUE_32BIT;
                   });
}

HRESULT DatasetCatalog::GetItemIDs(IQueryFilter* filter, ILongArray** out) {
  return WithItems([&](IImageCatalog& catalog) { return catalog.GetItemIDs(CombinedFilter(filter), out); },
                   [&](BasicTable& items) { return tovi::GetItemIDs(items, filter, out); });
}

// Items of a packed variable contain the stored integers. This applies the variable's scale and offset to them.
HRESULT DatasetCatalog::Unpack(TextView name, Variant& item) {
  const CubeInfo* const cube = m_dataset.About().slices ? &m_dataset.About().slices->cube : nullptr;
  const CubeVariable* const variable = cube ? cube->Find(name) : nullptr;
  const ComPtr<IPropertySet> attributes = variable ? variable->properties.Set() : nullptr;
  // These values leave the item unchanged, so variables without the attributes, or names that the
  // cube does not contain, need no case of their own.
  double scale = 1, offset = 0;
  GetDoubleProperty(attributes, u"scale_factor", scale);
  GetDoubleProperty(attributes, u"add_offset", offset);
  const auto compute = [&](double number, std::int32_t operation) -> HRESULT {
    // For pixel types up to rstF32, the operand is passed as a float, and for later ones as a
    // double.
    const Variant operand =
        m_dataset.About().pixelType <= rstF32 ? Variant(static_cast<float>(number)) : Variant(number);
    ComPtr<Raster> result;
    ComPtr<IName> fullName;
    RETURN_IF_FAILED(ApplyFunction({u"ArithmeticFunction",
                                    {{u"Raster", item}, {u"Raster2", operand}, {u"Operation", operation}},
                                    m_dataset.About().pixelType},
                                   result));
    RETURN_IF_FAILED(Query<IDataset>(result->view.Dataset()->Identity())->get_FullName(&fullName));
    // The item becomes the name of the new dataset. A second call thus builds on the result of the
    // first.
    item = Variant(fullName);
    return S_OK;
  };
  constexpr std::int32_t sum = 1, product = 3;  // codes of the argument "Operation"
  // The order matters: the scale applies to the stored number, and the offset to the product. A
  // stored 200 with scale 0.01 and offset 273 gives 2 + 273 = 275; adding first would give 4.73.
  // Steps that would change nothing are left out.
  if (scale != 1) RETURN_IF_FAILED(compute(scale, product));
  return offset == 0 ? S_OK : compute(offset, sum);
}

HRESULT DatasetCatalog::GetFieldValues(IQueryFilter* filter, const char16_t* field, std::int32_t maximum,
                                       IVariantArray** out) {
  return WithItems(
      [&](IImageCatalog& catalog) { return catalog.GetFieldValues(CombinedFilter(filter), field, maximum, out); },
      [&](BasicTable& items) {
        // Lets the free function unpack items without knowing this dataset. The catalog's branch
        // has no such step, and returns the values as the catalog gives them.
        const auto unpack = [&](TextView variable, Variant& item) { return Unpack(variable, item); };
        return tovi::GetFieldValues(items, filter, View(field), maximum, unpack, out);
      });
}

HRESULT DatasetCatalog::GetItemRaster(std::int32_t identifier, VARIANT* out) {
  return WithItems([&](IImageCatalog& catalog) { return catalog.GetItemRaster(identifier, out); },
                   [&](BasicTable& items) { return tovi::GetItemRaster(items, identifier, out); });
}

HRESULT DatasetCatalog::get_Catalog(IFeatureClass** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  ComPtr<BasicTable> items;
  // Uses only the table of a mosaic. A dataset whose items come from an input catalog, with no
  // mosaic, gets E_FAIL here, although the queries above work for it.
  RETURN_IF_FAILED(TableOf(MosaicWithItems(), items));
  return CopyToOut(items.Query<IFeatureClass>(), out);
}

}  // namespace tovi
