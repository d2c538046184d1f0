// Functions that find features, for tests of those that use them: the rows of a table given as argument are the
// features of the cells in which their points lie. They form a library of their own, because cursors copy functions by
// their class.
#include "module/ObjectMap.h"
#include "platform/pelmora/catalogs/Vectorization.h"
#include "platform/pelmora/function/Opening.h"

namespace tovi {
namespace {

class PassingFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(u"Raster", m_input));
    return binding.Describe(m_input);
  }
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

 private:
  Input m_input;
};

template <class... Interfaces>
class TableReader : public Extended<BasicFunction, Interfaces...> {
 public:
  using Extended<BasicFunction, Interfaces...>::Extended;

  HRESULT Bind(IUnknown* arguments) override {
    RETURN_IF_FAILED(BasicFunction::Bind(arguments));
    m_values = Query<BasicFunctionArguments>(arguments);
    return OpenTable(m_values->Value(u"Table"), m_table);
  }
  HRESULT get_Fields(IFields** out) override {
    *out = nullptr;
    return m_values->Get<bool>(u"HidesFields") ? S_OK : m_table->get_Fields(out);
  }
  HRESULT get_VectorizationProperties(IPropertySet** out) override {
    return HandOut(ObjectOf<IPropertySet>(m_values->Value(u"Settings")), out);
  }
  HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) override {
    const Grid& grid = Query<Raster>(raster)->view.grid;
    ComPtr<ICursor> features;
    ComPtr<IRow> row;
    RowMap found;
    RETURN_IF_FAILED(m_table->Search(nullptr, VARIANT_FALSE, &features));
    while (features->Next(&row) == S_OK) {
      ComPtr<IGeometry> shape;
      double x = 0, y = 0;
      row.Query<IFeatureRow>()->get_Shape(&shape);
      shape.Query<IMapPoint>()->get_X(&x);
      shape.Query<IMapPoint>()->get_Y(&y);
      const double column = std::floor((x - grid.extent.xmin) / grid.CellWidth());
      const double line = std::floor((grid.extent.ymax - y) / grid.CellHeight());
      if (column < window.firstColumn || column >= window.endColumn) continue;
      if (line < window.firstRow || line >= window.endRow) continue;
      const auto feature = row.Query<Row>();
      found.emplace(feature->identifier, feature->ShareValues());
    }
    if (found.empty()) {
      *out = nullptr;
      return S_OK;
    }
    return HandOut(MakeRecordSet(MakeMemoryTable(m_table.Query<BasicTable>()->TableFields(), {}, found)), out);
  }

 protected:
  ComPtr<BasicFunctionArguments> m_values;
  ComPtr<ITable> m_table;
};

constexpr FunctionClass aboutTiles{.clsid = "BD47B6B9-E06A-49C1-B0C0-4BD93E2D5B99"_guid,
                                   .name = u"TestTileFunction",
                                   .title = u"Tiles",
                                   .description = u"",
                                   .make = MakeFunction<PassingFunction>};
class TileFunction final : public TableReader<IVectorizationFunction> {
 public:
  TileFunction() : TableReader(aboutTiles) {}
};

constexpr FunctionClass aboutQueries{.clsid = "0FC3061B-A792-4019-89EC-F194531A9418"_guid,
                                     .name = u"TestQueryFunction",
                                     .title = u"Queries",
                                     .description = u"",
                                     .make = MakeFunction<PassingFunction>};
class QueryFunction : public TableReader<IVectorizationFunction2> {
 public:
  explicit QueryFunction(const FunctionClass& about = aboutQueries) : TableReader(about) {}

  HRESULT GetRecords(IQueryFilter* filter, IPropertySet* properties, IRecordSet** out) override {
    // The properties come back as the only feature, so that tests see them.
    std::int64_t base = 0;
    To(PropertyOf(properties, u"_BaseOID"), base);
    const auto fields = MakeFields({{.name = u"Base", .type = toviFieldDouble}, {.name = u"Clause"}});
    const auto values = std::make_shared<const RowValues>(
        RowValues{Variant(static_cast<double>(base)), Variant(TermsOf(filter).whereClause)});
    return properties ? HandOut(MakeRecordSet(MakeMemoryTable(fields, {}, {{1, values}})), out)
                      : HandOut(MakeRecordSet(m_table.Query<BasicTable>()), out);
  }
  HRESULT BeginQuery(IQueryFilter* filter, IPropertySet*) override {
    m_filter = filter;
    return m_table->Search(filter, VARIANT_FALSE, &m_rows);
  }
  HRESULT NextRow(IRowValues* row) override {
    ComPtr<IRow> next;
    const HRESULT result = m_rows->Next(&next);
    return result == S_OK ? Query<Row>(row)->TakeValues(*next.Query<Row>()) : result;
  }
  HRESULT get_Count(std::int64_t* out) override { return m_table->RowCount(m_filter, out); }
  HRESULT get_SelectedIdentifiers(IIdentifierSet** out) override {
    ComPtr<ISelectedRows> selection;
    RETURN_IF_FAILED(m_table->Select(m_filter, 1, 1, nullptr, &selection));
    return selection->get_Identifiers(out);
  }
  HRESULT EndQuery() override {
    m_rows = nullptr;
    return S_OK;
  }

 private:
  ComPtr<IQueryFilter> m_filter;
  ComPtr<ICursor> m_rows;
};

constexpr FunctionClass aboutMerges{.clsid = "822A88EE-92A2-4386-B000-10A32CBA2918"_guid,
                                    .name = u"TestMergeFunction",
                                    .title = u"Merges",
                                    .description = u"",
                                    .make = MakeFunction<PassingFunction>};
class MergeFunction final : public Extended<QueryFunction, IMergeFunction> {
 public:
  MergeFunction() : Extended(aboutMerges) {}

  HRESULT get_Fields(IFields** out) override {  // always the same collection
    if (!m_fields) RETURN_IF_FAILED(CloneAs(m_table.Query<BasicTable>()->TableFields().Get(), &m_fields));
    return HandOut(m_fields, out);
  }
  HRESULT get_FootprintFeatureClass(IFeatureClass** out) override {
    return HandOut(m_table.Query<IFeatureClass>(), out);
  }

 private:
  ComPtr<Fields> m_fields;
};

template <class T, const FunctionClass& about>
constexpr Class row{about.clsid, about.name, CreateObject<T>};

const ObjectMapEntry tiles(row<TileFunction, aboutTiles>);
const ObjectMapEntry queries(row<QueryFunction, aboutQueries>);
const ObjectMapEntry merges(row<MergeFunction, aboutMerges>);

}  // namespace
}  // namespace tovi
