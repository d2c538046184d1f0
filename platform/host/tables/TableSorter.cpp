/*
 * Sorts the rows of a search in memory. SortRows reads them all, each with one key per sort field,
 * and lets a callback that offers sort values replace the keys by integers. A merge sort then
 * orders the rows, by the callback's comparison or by CompareValues, and a SortedCursor hands them
 * out. The keys must be complete before the sort, which looks at nothing else in a row.
 */
#include "platform/host/tables/TableSorter.h"

#include "platform/host/tables/BasicTable.h"
#include "platform/parallel/FunctionRef.h"

namespace tovi {
namespace {

// The values are shared with the row that was read, so sorting moves pointers. `keys` runs
// parallel to the positions in SortRows.
struct SortedRow {
  std::int64_t identifier;
  std::shared_ptr<const RowValues> values;
  std::vector<Variant> keys;
};

class SortedCursor final : public BasicCursor {
 public:
  SortedCursor(ComPtr<BasicTable> table, IQueryFilter* filter, std::vector<SortedRow> rows)
      : BasicCursor(std::move(table), filter), m_rows(std::move(rows)) {}

 private:
  HRESULT FindNext(Row& row) override {
    if (m_next == m_rows.size()) return S_FALSE;
    row.SetRow(m_rows[m_next].identifier, m_rows[m_next].values);
    ++m_next;
    return S_OK;
  }

  std::vector<SortedRow> m_rows;
  std::size_t m_next = 0;
};

// Gives 0 where no order is known, as for a number beside a text that To can't convert. An empty
// value against a filled one gives 0 - 1 = -1 and comes first; two empty ones are equal.
int CompareValues(const Variant& a, const Variant& b) {
  const bool hasA = !IsEmpty(a), hasB = !IsEmpty(b);
  if (!hasA || !hasB) return hasA - hasB;
  if (a.vt == VT_BSTR && b.vt == VT_BSTR) return CompareNoCase(View(a.bstrVal), View(b.bstrVal));
  double x = 0, y = 0;
  return To(a, x) && To(b, y) ? (x > y) - (x < y) : 0;
}

// A merge sort, because the standard algorithms have undefined behaviour if a comparison is not transitive.
void Sort(std::span<SortedRow> rows, std::span<SortedRow> spare,
          FunctionRef<bool(const SortedRow&, const SortedRow&)> areReversed) {
  if (rows.size() < 2) return;
  const std::size_t half = rows.size() / 2;
  Sort(rows.first(half), spare.first(half), areReversed);
  Sort(rows.subspan(half), spare.subspan(half), areReversed);
  std::size_t a = 0, b = half;
  for (SortedRow& target : spare) {
    // The right half only wins if the pair is strictly reversed, which keeps equal rows in their
    // order. Once `a` reaches `half`, the left half is used up and must not be compared.
    const bool takesB = a == half || (b < rows.size() && areReversed(rows[a], rows[b]));
    target = std::move(rows[takesB ? b++ : a++]);
  }
  // The caller merges from `rows`, so the result has to go back there.
  std::move(spare.begin(), spare.end(), rows.begin());
}

// If the callback computes sort keys, replaces the values by these.
HRESULT MakeKeys(const Fields& fields, std::int32_t field, std::size_t index, ITableSortValueCallBack* values,
                 std::vector<SortedRow>& rows) {
  std::int32_t type = VT_I4, size = 4;  // of a key, in bytes
  const HRESULT described = values ? values->DescribeSortValue(&fields[field], &type, &size) : S_FALSE;
  RETURN_IF_FAILED(described);
  if (described != S_OK) return S_OK;
  for (SortedRow& row : rows) {
    std::int32_t key = 0;
    const HRESULT computed = values->ComputeSortValue(row.keys[index], field, &key);
    RETURN_IF_FAILED(computed);
    // S_FALSE gives an empty key, which stays distinct from a computed 0.
    row.keys[index] = computed == S_OK ? Variant(key) : Variant();
  }
  return S_OK;
}

}  // namespace

HRESULT SortRows(ITable* source, IQueryFilter* filter, TextView names, ITableSortCallBack* callback, ICursor** out,
                 bool isReversed) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<BasicTable> table = Query<BasicTable>(source);
    if (!table) return E_INVALIDARG;
    const Fields& fields = *table->TableFields();
    std::vector<std::int32_t> positions =
        ListOf(Split(names, u","), [&](TextView name) { return fields.IndexOf(name); });
    // Keys are numbered after this step: for "A,X,B" without a field X, B has key 1.
    std::erase(positions, -1);
    std::vector<SortedRow> rows;
    RETURN_IF_FAILED(ForEachRow(*table, filter, [&](IRow& next) -> HRESULT {
      const ComPtr<Row> row = Query<Row>(&next);
      if (!row) return E_INVALIDARG;
      SortedRow& sorted = rows.emplace_back(SortedRow{row->identifier, row->ShareValues(), {}});
      for (const std::int32_t field : positions) row->get_Value(field, &sorted.keys.emplace_back());
      return S_OK;
    }));
    const ComPtr<ITableSortValueCallBack> values = Query<ITableSortValueCallBack>(callback);
    for (std::size_t i = 0; i < positions.size(); ++i)
      RETURN_IF_FAILED(MakeKeys(fields, positions[i], i, values, rows));
    // A comparison can only return a bool, so a failure is kept here and reported once the sort
    // has run to its end.
    HRESULT failure = S_OK;
    const auto areReversed = [&](const SortedRow& a, const SortedRow& b) {
      std::int32_t order = 0;
      for (std::size_t i = 0; i < positions.size() && order == 0; ++i) {
        if (!callback) order = CompareValues(a.keys[i], b.keys[i]);
        else if (const HRESULT result =
                     callback->Compare(a.keys[i], b.keys[i], positions[i], static_cast<std::int32_t>(i), &order);
                 Failed(result))
          failure = result;
      }
      return order > 0;
    };
    std::vector<SortedRow> spare(rows.size());
    Sort(rows, spare, areReversed);
    RETURN_IF_FAILED(failure);
    // Equal rows are turned round as well, and then come in the opposite order of the search.
    if (isReversed) std::ranges::reverse(rows);
    return CopyToOut(Make<SortedCursor>(table, filter, std::move(rows)), out);
  });
}

}  // namespace tovi
