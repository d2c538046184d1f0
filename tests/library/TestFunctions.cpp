// Functions that return features, for tests of their callers. The rows of a table argument are the features of the
// cells that contain their points. The functions have their own library, because cursors copy functions by class.
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {
namespace {

// HidesFields makes GetFields succeed without a collection, and Settings is handed out unchanged
// as the vectorization properties, so a test controls both through arguments.
struct Args : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, Raster)
  ARGUMENT_WITHOUT_ACCESSORS(ITable*, Table)
  ARGUMENT_WITHOUT_ACCESSORS(bool, HidesFields)
  ARGUMENT_WITHOUT_ACCESSORS(IPropertySet*, Settings)
};

// Passes the pixels of its raster through unchanged. The other arguments are only kept in public
// members, where the COM classes below find them once the function is bound.
class PassingFunction final : public RasterFunction {
 public:
  // Binding fails if the raster or the table cannot be opened. The input must be open before
  // Describe can take the output's description from it.
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(OpenTable(Args::Table.Value(binding.arguments), table));
    hidesFields = Args::HidesFields(binding.arguments);
    settings = Args::Settings(binding.arguments);
    return binding.Describe(m_input);
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

  ComPtr<ITable> table;
  bool hidesFields = false;
  ComPtr<IPropertySet> settings;

 private:
  Input m_input;
};

// Adds the vectorization methods to the function. They take their data from the bound
// PassingFunction, so they depend on a successful Bind.
template <class... Interfaces>
class TableReader : public FunctionObject<PassingFunction, Interfaces...> {
 public:
  using FunctionObject<PassingFunction, Interfaces...>::FunctionObject;

  HRESULT GetFields(IFields** out) override {
    *out = nullptr;
    // If fields are hidden, the result is S_OK with a null collection, a case that callers must
    // handle.
    return this->WhenBound([&](const auto& bound) { return bound.hidesFields ? S_OK : bound.table->get_Fields(out); });
  }
  HRESULT GetVectorizationProperties(IPropertySet** out) override {
    return this->WhenBound([&](const auto& bound) { return CopyToOut(bound.settings, out); });
  }
  // Returns the features whose points lie in the window, given in cells of the raster's grid. The
  // end column and end row are excluded, so adjacent windows never return the same feature twice.
  HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) override {
    const Grid& grid = Query<Raster>(raster)->view.grid;
    ComPtr<ICursor> features;
    ComPtr<IRow> row;
    RowMap found;
    // Rows must not be recycled, because their values are still shared by the result after the
    // cursor has moved on.
    RETURN_IF_FAILED(Table()->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &features));
    while (features->Next(&row) == S_OK) {
      ComPtr<IGeometry> shape;
      double x = 0, y = 0;
      // Each row needs a point as its shape, since the coordinates are read without a check.
      row.Query<IFeatureRow>()->get_Shape(&shape);
      shape.Query<IMapPoint>()->get_X(&x);
      shape.Query<IMapPoint>()->get_Y(&y);
      const double column = std::floor((x - grid.extent.xmin) / grid.CellWidth());
      const double line = std::floor((grid.extent.ymax - y) / grid.CellHeight());
      if (column < window.firstColumn || column >= window.endColumn) continue;
      if (line < window.firstRow || line >= window.endRow) continue;
      const auto feature = row.Query<Row>();
      // Features keep the identifiers of the table, so the same feature can be recognized across
      // calls.
      found.emplace(feature->identifier, feature->ShareValues());
    }
    // A window without features gives a null record set and S_OK, not an empty set.
    if (found.empty()) {
      *out = nullptr;
      return S_OK;
    }
    return CopyToOut(MakeRecordSet(MakeMemoryTable(Query<BasicTable>(Table().Get())->TableFields(), {}, found)), out);
  }

 protected:
  ComPtr<ITable> Table() const { return this->Bound()->table; }
};

// The three classes share PassingFunction and differ in name and in the interfaces that their
// entries at the end add.
constexpr FunctionClass aboutTiles{.name = u"TestTileFunction",
                                   .title = u"Tiles",
                                   .description = u"",
                                   .make = MakeFunction<PassingFunction>,
                                   .isListedForUsers = false};

constexpr FunctionClass aboutQueries{.name = u"TestQueryFunction",
                                     .title = u"Queries",
                                     .description = u"",
                                     .make = MakeFunction<PassingFunction>,
                                     .isListedForUsers = false};
// Serves queries in two ways: GetRecords answers in one call, while BeginQuery, NextRow and
// EndQuery step through a cursor that is kept in between.
class QueryFunction : public TableReader<IVectorizationFunction2> {
 public:
  using TableReader::TableReader;

  HRESULT GetRecords(IQueryFilter* filter, IPropertySet* properties, IRecordSet** out) override {
    // Returns the properties as the only feature, for the tests to check.
    std::int64_t base = 0;
    To(PropertyOf(properties, u"_BaseOID"), base);
    const auto fields = MakeFields({{.name = u"Base", .type = toviFieldDouble}, {.name = u"Clause"}});
    // The values follow the order of the fields. A _BaseOID of 1000 and the clause "a = 1" give
    // one row with 1000.0 and "a = 1".
    const auto values = std::make_shared<const RowValues>(
        RowValues{Variant(static_cast<double>(base)), Variant(TermsOf(filter).whereClause)});
    // Without properties, the whole table is returned and the filter is ignored.
    return properties ? CopyToOut(MakeRecordSet(MakeMemoryTable(fields, {}, {{1, values}})), out)
                      : CopyToOut(MakeRecordSet(Table().Query<BasicTable>()), out);
  }
  HRESULT BeginQuery(IQueryFilter* filter, IPropertySet*) override {
    // Kept for get_Count and get_SelectedIdentifiers, which run their own queries and so do not
    // move the cursor.
    m_filter = filter;
    return Table()->Search(filter, /*recycling=*/VARIANT_FALSE, &m_rows);
  }
  HRESULT NextRow(IRowValues* row) override {
    ComPtr<IRow> next;
    const HRESULT result = m_rows->Next(&next);
    // At the end of the rows, or on an error, the cursor's result is passed on and the caller's
    // row stays as it was.
    return result == S_OK ? Query<Row>(row)->CopyValuesOf(*next.Query<Row>()) : result;
  }
  HRESULT get_Count(std::int64_t* out) override { return Table()->RowCount(m_filter, out); }
  HRESULT get_SelectedIdentifiers(IIdentifierSet** out) override {
    ComPtr<ISelectedRows> selection;
    // The table ignores all parameters except the filter.
    RETURN_IF_FAILED(Table()->Select(m_filter, /*type=*/1, /*option=*/1, /*workspace=*/nullptr, &selection));
    return selection->get_Identifiers(out);
  }
  HRESULT EndQuery() override {
    // Only the cursor is released. The filter stays for counts and selections, but NextRow needs
    // another BeginQuery first.
    m_rows = nullptr;
    return S_OK;
  }

 private:
  ComPtr<IQueryFilter> m_filter;
  ComPtr<ICursor> m_rows;
};

constexpr FunctionClass aboutMerges{.name = u"TestMergeFunction",
                                    .title = u"Merges",
                                    .description = u"",
                                    .make = MakeFunction<PassingFunction>,
                                    .isListedForUsers = false};
class MergeFunction final : public Extended<QueryFunction, IMergeFunction> {
 public:
  using Extended::Extended;

  HRESULT GetFields(IFields** out) override {  // always returns the same collection
    // Cloned on the first call, so changes by callers do not reach the table's own fields, but
    // later calls do return them. HidesFields has no effect here.
    if (!m_fields) RETURN_IF_FAILED(CloneAs(Table().Query<BasicTable>()->TableFields().Get(), &m_fields));
    return CopyToOut(m_fields, out);
  }
  HRESULT GetRecordSets(IQueryFilter*, IPropertySet*, IEnumRecordSet**) override { return E_NOTIMPL; }
  HRESULT get_Text(BSTR*) override { return E_NOTIMPL; }
  HRESULT put_Text(const char16_t*) override { return E_NOTIMPL; }
  HRESULT get_Object(IUnknown**) override { return E_NOTIMPL; }
  HRESULT putref_Object(IUnknown*) override { return E_NOTIMPL; }
  HRESULT GetTimeExtent(IUnknown*, double*, double*) override { return E_NOTIMPL; }
  // The footprints are the features of the table argument itself.
  HRESULT get_FootprintFeatureClass(IFeatureClass** out) override {
    return CopyToOut(Table().Query<IFeatureClass>(), out);
  }

 private:
  ComPtr<Fields> m_fields;
};

const FunctionEntry<aboutTiles, Args, TableReader<IVectorizationFunction>> tiles;
const FunctionEntry<aboutQueries, Args, QueryFunction> queries;
const FunctionEntry<aboutMerges, Args, MergeFunction> merges;

}  // namespace
}  // namespace tovi
