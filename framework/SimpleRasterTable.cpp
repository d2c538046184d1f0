/*
 * Presents the rows of an IRasterRowSource as a table whose identifiers are row numbers. Init must
 * come first: it takes the fields and the row count, which stay fixed from then on. GetRow and the
 * cursor both fetch values through ReadRow, which asks the source for each field of the row.
 * Search prepares a cursor with the filter before handing it out, and the cursor then steps
 * through the row numbers, jumping over those that the filter does not list.
 */
#include "framework/SimpleRasterTable.h"

#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// The source takes 32-bit row numbers, so 2147483648 is refused here instead of being cut off in a
// cast.
HRESULT CheckIdentifier(std::int64_t identifier) {
  if (std::in_range<std::int32_t>(identifier)) return S_OK;
  return ChainError(E_VALUE_32BIT, u"SimpleRasterTable", NumberToText(identifier), u"The identifier is too large.");
}

class SimpleRasterTableCursor final : public BasicCursor {
 public:
  SimpleRasterTableCursor(ComPtr<SimpleRasterTable> table, IQueryFilter* filter, bool recycles)
      : BasicCursor(table, filter, recycles), m_owner(std::move(table)), m_count(m_owner->Count()) {}

  HRESULT Prepare(IQueryFilter* filter) {
    RETURN_IF_FAILED(m_rowFilter.Prepare(*m_owner, filter));
    if (const IdentifierSet* listed = m_rowFilter.Identifiers())
      for (const std::int64_t identifier : listed->values) RETURN_IF_FAILED(CheckIdentifier(identifier));
    return S_OK;
  }

 private:
  HRESULT FindNext(Row& row) override {
    while (HasNext()) {
      // The position advances even if reading fails, so the next call goes on with the following
      // row.
      RETURN_IF_FAILED(m_owner->ReadRow(m_next++, row));
      if (m_rowFilter.Accepts(row)) return S_OK;
    }
    return S_FALSE;
  }
  // Skips rows whose identifiers the filter does not list.
  bool HasNext() {
    if (const IdentifierSet* listed = m_rowFilter.Identifiers()) {
      const auto next = listed->values.lower_bound(m_next);
      // With 10 rows and the list {2, 7}, m_next goes from 0 to 2, from 3 to 7, and from 8 to 10,
      // which ends the search. A listed 12 also ends it, without an error.
      m_next = next == listed->values.end() ? m_count : *next;
    }
    return m_next < m_count;
  }

  ComPtr<SimpleRasterTable> m_owner;
  std::int64_t m_count, m_next = 0;
  RowFilter m_rowFilter;
};

}  // namespace

HRESULT SimpleRasterTable::Init(const char16_t* name, IRasterRowSource* source) {
  if (!source) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    RETURN_IF_FAILED(source->get_Fields(&fields));
    RETURN_IF_FAILED(source->get_RowCount(&count));
    const auto knownFields = fields.Query<Fields>();
    if (!knownFields) return E_FAIL;
    // Members are set only after the source has answered and its fields have proved to be of the
    // library's own class.
    m_fields = knownFields;
    m_count = count;
    m_source = source;
    m_name = m_browseName = View(name);
    return S_OK;
  });
}

HRESULT SimpleRasterTable::ReadRow(std::int64_t identifier, Row& row) const {
  if (!m_source || identifier < 0 || identifier >= m_count) return E_FAIL;
  const auto values = std::make_shared<RowValues>(static_cast<std::size_t>(m_fields->Count()));
  for (std::int32_t field = 0; field < m_fields->Count(); ++field)
    RETURN_IF_FAILED(
        m_source->get_Value(static_cast<std::int32_t>(identifier), field, &(*values)[static_cast<std::size_t>(field)]));
  // The row changes only when all its values have been read.
  row.SetRow(identifier, values);
  return S_OK;
}

HRESULT SimpleRasterTable::GetRow(std::int64_t identifier, IRow** out) {
  return GuardOut(out, [&]() -> HRESULT {
    RETURN_IF_FAILED(CheckIdentifier(identifier));
    const auto row = Make<Row>(m_fields, this);
    RETURN_IF_FAILED(ReadRow(identifier, *row));
    return CopyToOut(row, out);
  });
}

HRESULT SimpleRasterTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto cursor = Make<SimpleRasterTableCursor>(this, filter, recycling != VARIANT_FALSE);
    RETURN_IF_FAILED(cursor->Prepare(filter));
    return CopyToOut(cursor, out);
  });
}

const ObjectMapEntry entry({CLSID_SimpleRasterTable, u"SimpleRasterTable", CreateObject<SimpleRasterTable>});

}  // namespace tovi
