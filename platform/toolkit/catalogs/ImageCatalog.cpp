/*
 * Answers queries about the items of a catalog from its table: identifiers, field values,
 * properties and rasters. Lists go through ForeachItem, which applies filter, order and limit, so
 * GetItemIDs and GetFieldValues agree on the order; single items go through FindItem. Paths in the
 * raster field are opened on the way out: GetFieldValues falls back to the path if that fails,
 * whereas GetItemRaster returns the error. CombineQueryFilters stands apart and merges two filters
 * into one.
 */
#include "platform/toolkit/catalogs/ImageCatalog.h"

#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/host/tables/TableSorter.h"
#include "platform/query/WhereClause.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

// Calls `use` for at most `most` items, in the order that the filter's options request.
static HRESULT ForeachItem(BasicTable& items, IQueryFilter* filter, std::size_t most,
                           const std::function<HRESULT(Row&, std::int32_t)>& use) {
  const ComPtr<IPropertySet> options = TermsOf(filter).options;
  String order;
  bool isAscending = true;
  GetPropertyText(options, u"_order_by", order);
  GetBoolProperty(options, u"_ascending", isAscending);
  ComPtr<ICursor> cursor;
  // Rows are sorted only if `_order_by` names something. They are kept after the next call of
  // Next, so the cursor must not recycle them.
  RETURN_IF_FAILED(order.empty() ? items.Search(filter, /*recycling=*/VARIANT_FALSE, &cursor)
                                 : SortRows(&items, filter, order, /*callback=*/nullptr, &cursor, !isAscending));
  std::vector<ComPtr<Row>> rows;
  HRESULT result = S_OK;
  // The limit is tested before Next, so no row beyond it is fetched. At the end of the rows Next
  // returns S_FALSE, which is no failure and passes the check below.
  for (ComPtr<IRow> row; rows.size() < most && (result = cursor->Next(&row)) == S_OK;) rows.push_back(row.Query<Row>());
  RETURN_IF_FAILED(result);
  // `use` never runs between two calls of Next; the price is that all selected rows are in memory
  // at once.
  for (const ComPtr<Row>& row : rows) {
    // 2147483647 is the largest identifier that passes. A larger one ends the whole call, after
    // `use` has already run for the rows before it.
    if (!std::in_range<std::int32_t>(row->identifier))
      return ChainError(E_VALUE_32BIT, {}, NumberToText(row->identifier), u"The identifier does not fit 32 bits.");
    RETURN_IF_FAILED(use(*row, static_cast<std::int32_t>(row->identifier)));
  }
  return S_OK;
}

// Turns any success code other than S_OK into E_INVALIDARG, because the callers test only for
// failure and then use the row.
static HRESULT FindItem(BasicTable& items, std::int32_t identifier, ComPtr<IRow>& out) {
  const HRESULT found = items.GetRow(identifier, &out);
  return found == S_OK || Failed(found) ? found : E_INVALIDARG;
}

// Returns the dataset that a value refers to, or the value itself if it cannot be opened.
static Variant DatasetAt(const Variant& source) {
  ComPtr<Raster> raster;
  if (source.vt != VT_BSTR) return source;
  if (Failed(OpenRaster(source, raster)) || !raster->view.Dataset()) {
    // The path itself is the answer now, so an error recorded while opening it must not linger for
    // the caller.
    ClearErrors();
    return source;
  }
  return Variant(raster->view.Dataset()->Identity());
}

HRESULT DescribeItems(const ComPtr<Raster>& raster, ComPtr<MultidimensionalInfo>& out) {
  out = nullptr;
  if (!raster.Query<IRasterCollectionMarker>()) return S_OK;
  ComPtr<IMultidimensionalInfo> found;
  const auto catalog = Query<IImageCatalog>(raster->view.Dataset()->Identity());
  // Without a catalog `found` stays null and the call still succeeds.
  RETURN_IF_FAILED(catalog ? catalog->GetMultidimensionalInfo(/*filter=*/nullptr, /*variable=*/nullptr,
                                                              /*dimensions=*/nullptr, &found)
                           : S_OK);
  out = InformationOf(found);
  return S_OK;
}

ComPtr<QueryFilter> CombineQueryFilters(IQueryFilter* a, IQueryFilter* b) {
  const QueryFilter::Terms first = TermsOf(a), second = TermsOf(b);
  // Starts from the second filter, so only terms that it lacks, or that both restrict, need work
  // below.
  QueryFilter::Terms both = second;
  both.whereClause = CombineQueryExpression(first.whereClause, second.whereClause);
  // An empty list takes the fields of the other; "A" and "B,C" become "A,B,C".
  if (both.subFields.empty()) both.subFields = first.subFields;
  else if (!first.subFields.empty()) both.subFields = first.subFields + u"," + second.subFields;
  if (!both.options) both.options = first.options;
  if (!both.outputReference) both.outputReference = first.outputReference;
  const auto firstSet = first.identifiers.Query<IdentifierSet>(), secondSet = second.identifiers.Query<IdentifierSet>();
  // Null identifiers mean no restriction, whereas an empty set selects nothing. {1, 2, 5} and {2,
  // 5, 9} give {2, 5}; disjoint sets give an empty set, which must not be replaced by null.
  if (!secondSet) both.identifiers = first.identifiers;
  else if (firstSet) {
    const auto common = Make<IdentifierSet>();
    std::ranges::set_intersection(firstSet->values, secondSet->values,
                                  std::inserter(common->values, common->values.end()));
    both.identifiers = common;
  }
  if (!second.geometry) {
    both.geometry = first.geometry;
    both.relation = first.relation;
  } else if (first.geometry) {
    ComPtr<IGeometry> moved;
    // The intersection needs both shapes on one map, so the first is moved to the reference of the
    // second. If that fails, its coordinates are used as they are.
    if (Failed(ProjectShape(first.geometry, ReferenceOf(second.geometry), moved))) moved = first.geometry;
    both.geometry = IntersectAreas(second.geometry, moved);
    if (!both.geometry) {  // they do not intersect
      // A null geometry would lift the spatial restriction. Instead the second one stays, and the
      // empty identifier set makes the filter select nothing.
      both.geometry = second.geometry;
      both.identifiers = Make<IdentifierSet>();
    }
  }
  return MakeQueryFilter(std::move(both));
}

HRESULT GetItemIDs(BasicTable& items, IQueryFilter* filter, ILongArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    std::vector<std::int32_t> identifiers;
    RETURN_IF_FAILED(ForeachItem(items, filter, SIZE_MAX, [&](Row&, std::int32_t identifier) {
      identifiers.push_back(identifier);
      return S_OK;
    }));
    return CopyToOut(MakeLongArray(identifiers), out);
  });
}

HRESULT GetFieldValues(BasicTable& items, IQueryFilter* filter, TextView field, std::int32_t maximum,
                       const std::function<HRESULT(TextView variable, Variant& item)>& adaptItem, IVariantArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const Fields& fields = *items.TableFields();
    std::int32_t position = fields.IndexOf(field);
    // A field that is really called Raster wins; only without one does the name stand for the
    // field that FindRasterField returns.
    const bool isPath = position < 0 && EqualNoCase(field, u"Raster");
    if (isPath) position = FindRasterField(fields);
    if (position < 0) return E_INVALIDARG;
    const std::int32_t variableField = fields.IndexOf(c_name_Variable);
    const ComPtr<IVariantArray> values = MakeVariantArray();
    const std::size_t most = maximum > 0 ? static_cast<std::size_t>(maximum) : SIZE_MAX;
    RETURN_IF_FAILED(ForeachItem(items, filter, most, [&](Row& row, std::int32_t) -> HRESULT {
      Variant value;
      RETURN_IF_FAILED(row.get_Value(position, &value));
      if (!isPath) return values->Add(value);
      Variant item = DatasetAt(ItemSource(items, row, position)), variable;
      // An item that is still a path is not adapted. If the variable is absent or cannot be read,
      // the item is returned as it is.
      if (item.vt == VT_UNKNOWN && variableField >= 0 && row.get_Value(variableField, &variable) == S_OK)
        RETURN_IF_FAILED(adaptItem(To<String>(variable), item));
      return values->Add(item);
    }));
    return CopyToOut(values, out);
  });
}

HRESULT GetItemProperties(BasicTable& items, std::int32_t identifier, IPropertySet** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IRow> row;
    RETURN_IF_FAILED(FindItem(items, identifier, row));
    const ComPtr<IPropertySet> properties = MakePropertySet();
    const Fields& fields = *items.TableFields();
    for (std::int32_t i = 0; i < fields.Count(); ++i) {
      Variant value;
      // A value that cannot be read is left out and does not fail the call.
      if (fields[i].type != toviFieldBlob && row->get_Value(i, &value) == S_OK)
        properties->SetProperty(fields[i].name.c_str(), value);
    }
    return CopyToOut(properties, out);
  });
}

HRESULT GetItemRaster(BasicTable& items, std::int32_t identifier, VARIANT* out) {
  if (!out) return E_POINTER;
  return Guard([&]() -> HRESULT {
    const std::int32_t field = FindRasterField(*items.TableFields());
    if (field < 0) return E_INVALIDARG;
    ComPtr<IRow> row;
    RETURN_IF_FAILED(FindItem(items, identifier, row));
    // A field of this type holds the raster itself, so there is no path to open.
    if ((*items.TableFields())[field].type == toviFieldRaster) return row->get_Value(field, out);
    const Variant source = ItemSource(items, *row.Query<Row>(), field);
    ComPtr<Raster> raster;
    RETURN_IF_FAILED(OpenRaster(source, raster));
    // VariantCopy clears its target first, so `out` must be an initialised VARIANT.
    return VariantCopy(out, Variant(raster->view.Dataset()->Identity()));
  });
}

}  // namespace tovi
