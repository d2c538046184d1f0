/*
 * Walks through the items of a raster table, and returns the records that the function of each
 * item computes. Init or InitTile must come first: either one searches the table and leaves a
 * cursor, which Next, NextFunction and SumField all advance, so an item that one of them has
 * consumed is gone for the others. Init prepares a query with a filter for records, from which it
 * derives a coarser one for items. InitTile prepares the vectorizing of a window of a raster
 * instead. Items without a suitable function are skipped, and once the items are exhausted, calls
 * return E_PENDING until the next initialization.
 */
#include "framework/EnumRecordSet.h"

#include "framework/QueriedFeatures.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/catalogs/ItemClause.h"

namespace tovi {
namespace {

constexpr const char16_t* primaryItems = u"Category = 1";  // without overviews and hidden items

// Whether a clause only selects items, by their identifier "TrajectoryID", and not single records inside them.
bool SelectsOnlyItems(SqlNode& clause) {
  // `TrajectoryID = 5` qualifies, but `TrajectoryID = 5 AND Speed > 3` does not. An empty clause
  // names no column and gives false, so Init tests for it separately.
  const std::vector<String> columns = ColumnNames(clause);
  return columns.size() == 1 && EqualNoCase(columns[0], u"TrajectoryID");
}

class EnumRecordSet final : public Object<IEnumRecordSet, IEnumRecordSet2, IEnumRecordSetInit> {
 public:
  HRESULT Init(ITable* items, IQueryFilter* records, IPropertySet* properties) override;
  HRESULT InitTile(ITable* items, const PixelRectangle* window, IRaster* raster, IPropertySet* properties) override;

  HRESULT Next(IRecordSet** out) override;
  // The enumeration cannot be rewound. To start again, call Init or InitTile.
  HRESULT Reset() override { return m_itemCursor ? E_NOTIMPL : E_PENDING; }
  HRESULT NextFunction(IRow** row, IVectorizationFunction** out) override;
  HRESULT get_IsFiltered(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(m_isFiltered), out); }
  HRESULT SumField(const char16_t* name, std::int64_t* out) override;

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_EnumRecordSet, out); }

 private:
  // Sets the table and the cursor; the callers set the other members.
  HRESULT Search(ITable* items, QueryFilter::Terms terms);
  // Finds the next item whose function implements F; S_FALSE if there is none.
  template <class F>
  HRESULT NextItem(ComPtr<IRow>& row, ComPtr<F>& function);

  void NumberRecords(IRow& item);

  ComPtr<BasicTable> m_table;
  ComPtr<ICursor> m_itemCursor;  // null before the first item and after the last
  // A copy of the caller's filter, because NextFunction may clear its clause. Null after InitTile.
  ComPtr<QueryFilter> m_recordFilter;
  // After Init, a set of this object's own; after InitTile, the caller's set, which may be null.
  ComPtr<IPropertySet> m_properties;
  bool m_isFiltered = false;
  ComPtr<IRaster> m_rasterOfWindow;  // null unless the records of a window are requested
  PixelRectangle m_window{};
};

HRESULT EnumRecordSet::Search(ITable* items, QueryFilter::Terms terms) {
  m_table = Query<BasicTable>(items);
  if (!m_table) return E_INVALIDARG;
  // Tables without the category field are searched without this condition.
  if (FindCategoryField(*m_table->TableFields()) >= 0)
    terms.whereClause = CombineQueryExpression(primaryItems, terms.whereClause);
  terms.relation = toviShapesIntersect;
  terms.subFields = c_name_RasterField;
  // Without recycling, a row remains valid when the cursor moves on, which matters because
  // NextFunction hands rows to its caller.
  return items->Search(MakeQueryFilter(std::move(terms)), /*recycling=*/VARIANT_FALSE, &m_itemCursor);
}

HRESULT EnumRecordSet::Init(ITable* items, IQueryFilter* records, IPropertySet* properties) {
  if (!items) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    // The filter describes records, but the table contains items. Geometry is passed on unchanged,
    // while identifiers and the clause are translated.
    const QueryFilter::Terms recordTerms = TermsOf(records);
    std::optional<SqlNode> clause = ParseWhereClause(recordTerms.whereClause);
    if (!clause) return E_WHERE_CLAUSE;
    const bool choosesRecords = !Trim(recordTerms.whereClause).empty() && !SelectsOnlyItems(*clause);
    QueryFilter::Terms terms{.geometry = recordTerms.geometry};
    if (const auto identifiers = recordTerms.identifiers.Query<IdentifierSet>()) {
      const auto itemIdentifiers = Make<IdentifierSet>();  // a record's identifier begins with that of its item
      // The shift drops the part that numbers the records within an item: record (7 << recordBits)
      // + 12 leads to item 7. NumberRecords does the reverse.
      for (const std::int64_t record : identifiers->values) itemIdentifiers->values.insert(record >> recordBits);
      terms.identifiers = itemIdentifiers;
    }
    ComPtr<IFields> fields;
    RETURN_IF_FAILED(items->get_Fields(&fields));
    // Without a resulting clause, the items are not restricted by it. The complete clause still
    // reaches the functions in the record filter.
    if (const auto itemClause = MakeItemClause(*clause, *fields.Query<Fields>()))
      terms.whereClause = ToText(*itemClause);
    RETURN_IF_FAILED(Search(items, std::move(terms)));
    // A clause such as `TrajectoryID = 5` does not count as a filter here, because it leaves the
    // records inside the chosen items complete.
    m_isFiltered = recordTerms.geometry || recordTerms.identifiers || choosesRecords;
    m_rasterOfWindow = nullptr;
    m_recordFilter = nullptr;
    // Ensures that NumberRecords has a set to write to, even if the caller passes none.
    m_properties = MakePropertySet();
    RETURN_IF_FAILED(CloneAs(records, &m_recordFilter));
    return properties ? CloneAs(properties, &m_properties) : S_OK;
  });
}

HRESULT EnumRecordSet::InitTile(ITable* items, const PixelRectangle* window, IRaster* raster,
                                IPropertySet* properties) {
  const auto reader = Query<Raster>(raster);
  if (!items || !reader) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const Grid& grid = reader->view.grid;
    // Without a window, the whole raster is used.
    const PixelRectangle part =
        window ? *window : PixelRectangle{0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)};
    // An empty or inverted window returns before the search, so the state of an earlier
    // initialization is untouched.
    if (part.firstColumn >= part.endColumn || part.firstRow >= part.endRow) return S_FALSE;
    const double columns = std::trunc(part.endColumn - part.firstColumn + 0.5);  // rounds, like the next line
    const double rows = std::trunc(part.endRow - part.firstRow + 0.5);
    // Columns count from the left edge, but rows count downwards from the top. With cells of 10, a
    // top edge of 1000 and first row 20, the window begins at 800; 30 rows then end at 500.
    const double left = grid.extent.xmin + part.firstColumn * grid.CellWidth();
    const double top = grid.extent.ymax - part.firstRow * grid.CellHeight();
    const WKSEnvelope extent{left, top - rows * grid.CellHeight(), left + columns * grid.CellWidth(), top};
    RETURN_IF_FAILED(Search(items, {.geometry = MakeEnvelope(extent, grid.reference)}));
    m_isFiltered = true;
    m_rasterOfWindow = raster;
    // Keeps the window with its fractions. The rounded size only serves to find the items.
    m_window = part;
    m_recordFilter = nullptr;
    m_properties = properties;
    return S_OK;
  });
}

// Returns the function that computes the raster of an item.
template <class F>
ComPtr<F> FunctionOf(const BasicTable& items, Row& item) {
  // Returns null for an item that has no source or cannot be opened. NextItem then passes over it,
  // so a broken item does not end the enumeration.
  const Variant source = ItemSource(items, item, FindRasterField(*item.TableFields()));
  ComPtr<Raster> raster;
  ComPtr<IRasterFunction> function;
  if (IsEmpty(source) || Failed(OpenRaster(source, raster)) || !raster->view.Dataset()) return nullptr;
  const ComPtr<BasicRasterDataset> opened = raster->view.Dataset();
  // Queries for records take this path, and only the vectorizing of windows gets the function from
  // the dataset below.
  if constexpr (std::is_same_v<F, IVectorizationFunction2>) return QueriedFeaturesOf(*opened);
  if (const auto dataset = opened.Query<IFunctionRasterDataset>()) dataset->get_Function(&function);
  return function.Query<F>();
}

template <class F>
HRESULT EnumRecordSet::NextItem(ComPtr<IRow>& row, ComPtr<F>& function) {
  if (!m_itemCursor) return E_PENDING;
  HRESULT result = S_OK;
  // Compares with S_OK, because the end of the rows is S_FALSE, which is not a failure.
  while ((result = m_itemCursor->Next(&row)) == S_OK) {
    function = FunctionOf<F>(*m_table, *row.Query<Row>());
    if (function) return S_OK;
  }
  // A failure keeps the cursor and the filters, unlike the end of the items.
  if (Failed(result)) return result;
  // The end is reported once as S_FALSE. Dropping the cursor makes later calls return E_PENDING.
  m_itemCursor = nullptr;
  m_recordFilter = nullptr;
  m_properties = nullptr;
  m_rasterOfWindow = nullptr;
  return S_FALSE;
}

// Sets the first identifier for the records of an item, so that records of different items have different identifiers.
void EnumRecordSet::NumberRecords(IRow& item) {
  std::int64_t identifier = 0;
  item.get_OID(&identifier);
  // Item 7 gets 7 << recordBits. Each item overwrites the value in the same set, so this must
  // happen after NextItem and before the function receives the properties.
  if (m_properties) m_properties->SetProperty(u"_BaseOID", Variant(identifier << recordBits));
}

HRESULT EnumRecordSet::Next(IRecordSet** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IRow> item;
    // The raster of the window decides the mode, and thereby which interface an item's function
    // must have.
    if (m_rasterOfWindow) {
      ComPtr<IVectorizationFunction> function;
      const HRESULT result = NextItem(item, function);
      return result == S_OK ? function->Vectorize(m_window, m_rasterOfWindow, out) : result;
    }
    ComPtr<IVectorizationFunction2> function;
    if (const HRESULT result = NextItem(item, function); result != S_OK) return result;
    NumberRecords(*item);
    return function->GetRecords(m_recordFilter, m_properties, out);
  });
}

HRESULT EnumRecordSet::NextFunction(IRow** row, IVectorizationFunction** out) {
  return GuardOut(out, [&]() -> HRESULT {
    // Cleared first, so that the caller gets a null row at the end of the items and on failures.
    if (row) *row = nullptr;
    ComPtr<IRow> item;
    ComPtr<IVectorizationFunction2> function;
    if (const HRESULT result = NextItem(item, function); result != S_OK) return result;
    NumberRecords(*item);
    // A clause that only selects items is no longer needed.
    if (auto clause = m_recordFilter ? ParseWhereClause(m_recordFilter->terms.whereClause) : std::nullopt)
      if (SelectsOnlyItems(*clause)) m_recordFilter->terms.whereClause.clear();
    // The query has begun when the caller receives the function, with the filter and the first
    // identifier already applied.
    RETURN_IF_FAILED(function->BeginQuery(m_recordFilter, m_properties));
    if (row) CopyToOut(item, row);
    return CopyToOut(function, out);
  });
}

// Adds up a field over the remaining items without opening their rasters. This uses up the cursor,
// so another pass needs a new initialization.
HRESULT EnumRecordSet::SumField(const char16_t* name, std::int64_t* out) {
  if (!out) return E_POINTER;
  if (!m_itemCursor) return E_PENDING;
  return Guard([&]() -> HRESULT {
    std::int32_t field = -1;
    RETURN_IF_FAILED(m_itemCursor->FindField(name, &field));
    if (field < 0) return E_FAIL;
    // Three values of 1,000,000,000 already exceed 32 bits.
    std::int64_t sum = 0;
    ComPtr<IRow> row;
    HRESULT result = S_OK;
    while ((result = m_itemCursor->Next(&row)) == S_OK) {
      Variant value;
      RETURN_IF_FAILED(row->get_Value(field, &value));
      // Values of other types, including nulls, are left out of the sum.
      if (value.vt == VT_I4) sum += value.lVal;
    }
    return Failed(result) ? result : SetOut(sum, out);
  });
}

const ObjectMapEntry entry({CLSID_EnumRecordSet, u"EnumRecordSet", CreateObject<EnumRecordSet>});

}  // namespace
}  // namespace tovi
