#include "framework/QueriedFeatures.h"

#include "framework/RasterFunctionTable.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {
namespace {

// Runs queries for a function that can only process single tiles.
class TiledFeatures final : public Object<IVectorizationFunction2> {
 public:
  HRESULT Init(IRasterFunction* function, IUnknown* arguments) {
    ComPtr<IRasterFunction> copy;  // the table binds it
    RETURN_IF_FAILED(CopyFunction(function, copy));
    m_function = copy.Query<IVectorizationFunction>();
    return m_table->Init(/*name=*/u"", copy, arguments, /*properties=*/nullptr);
  }

  HRESULT GetFields(IFields** out) override { return m_table->get_Fields(out); }
  HRESULT GetVectorizationProperties(IPropertySet** out) override {
    return m_function->GetVectorizationProperties(out);
  }
  HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) override {
    return m_function->Vectorize(window, raster, out);
  }

  HRESULT GetRecords(IQueryFilter* filter, IPropertySet*, IRecordSet** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const ComPtr<BasicTable> records = MakeMemoryTable(m_table->TableFields());
      RETURN_IF_FAILED(CopyRows(m_table, filter, /*limit=*/0, records));
      return CopyToOut(MakeRecordSet(records), out);
    });
  }
  HRESULT BeginQuery(IQueryFilter* filter, IPropertySet*) override {
    m_filter = filter;
    return m_table->Search(filter, /*recycling=*/VARIANT_TRUE, &m_rows);
  }
  HRESULT NextRow(IRowValues* row) override {
    if (!m_rows) return E_PENDING;
    return Guard([&]() -> HRESULT {
      ComPtr<IRow> next;
      const HRESULT result = m_rows->Next(&next);
      const ComPtr<Row> target = Query<Row>(row);
      return result == S_OK && target ? target->CopyValuesOf(*next.Query<Row>()) : result;
    });
  }
  HRESULT get_Count(std::int64_t* out) override { return m_table->RowCount(m_filter, out); }
  HRESULT get_SelectedIdentifiers(IIdentifierSet** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const auto all = Make<IdentifierSet>();
      HRESULT result = S_OK;
      for (ComPtr<IRow> row; m_rows && (result = m_rows->Next(&row)) == S_OK;)
        all->values.insert(row.Query<Row>()->identifier);
      return Failed(result) ? result : CopyToOut(all, out);
    });
  }
  HRESULT EndQuery() override { return SetMember(m_rows, nullptr); }
  HRESULT GetClassID(GUID* out) override { return SetOut(GUID(), out); }

 private:
  const ComPtr<RasterFunctionTable> m_table = Make<RasterFunctionTable>();
  ComPtr<IVectorizationFunction> m_function;
  ComPtr<IQueryFilter> m_filter;
  ComPtr<ICursor> m_rows;
};

}  // namespace

ComPtr<IVectorizationFunction2> QueriedFeaturesOf(BasicRasterDataset& dataset) {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
  const auto chain = Query<IFunctionRasterDataset>(dataset.Identity());
  if (!chain || Failed(chain->get_Function(&function)) || Failed(chain->get_Arguments(&arguments))) return nullptr;
  if (const auto queries = function.Query<IVectorizationFunction2>()) return queries;
  const auto features = Make<TiledFeatures>();
  const bool findsFeatures = function.Query<IVectorizationFunction>() && Succeeded(features->Init(function, arguments));
  return findsFeatures ? ComPtr<IVectorizationFunction2>(features) : nullptr;
}

}  // namespace tovi
