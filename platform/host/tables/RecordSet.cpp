/*
 * Keeps a table in memory and moves it to and from streams, XML and JSON. Init only notes a source
 * table; its rows are copied by Load(), which the getters of the table and the cursor and the
 * writing methods call first. Reading builds a whole new table and then swaps it in through
 * SetTable, so a failed read leaves the current one in place. XML goes through the JSON methods,
 * while streams have their own binary form in WriteRows and ReadRows.
 */
#include "platform/host/tables/RecordSet.h"

#include "platform/parallel/HeldLock.h"

namespace tovi {
namespace {

constexpr std::int16_t version = 1;

// Writes the count, then for each row its identifier and its values in field order. Nothing marks
// where a row ends, so ReadRows must know the number of fields from the field list saved before.
HRESULT WriteRows(ITable* table, IStream* stream) {
  std::int64_t count = 0;
  RETURN_IF_FAILED(table->RowCount(/*filter=*/nullptr, &count));
  RETURN_IF_FAILED(Write(stream, count));
  return ForEachRow(*table, /*filter=*/nullptr, [&](IRow& next) -> HRESULT {
    const ComPtr<Row> row = Query<Row>(&next);
    RETURN_IF_FAILED(Write(stream, row->identifier));
    for (const Variant& value : row->Values()) RETURN_IF_FAILED(WriteVariant(stream, value));
    return S_OK;
  });
}

HRESULT ReadRows(const Fields& fields, IStream* stream, RowMap& rows) {
  std::int64_t count = 0;
  RETURN_IF_FAILED(Read(stream, count));
  // Each row needs at least its identifier and the type of each value.
  const std::uint64_t smallest = sizeof(std::int64_t) + static_cast<std::uint64_t>(fields.Count()) * sizeof(VARTYPE);
  // With two fields a row needs at least 8 + 2 * 2 = 12 bytes, so 100 remaining bytes allow at
  // most 8 rows. Dividing the remaining bytes, instead of multiplying the count, cannot overflow.
  if (count < 0 || static_cast<std::uint64_t>(count) > BytesLeft(stream) / smallest) return E_FAIL;
  for (; count > 0; --count) {
    std::int64_t identifier = 0;
    RowValues values(static_cast<std::size_t>(fields.Count()));
    RETURN_IF_FAILED(Read(stream, identifier));
    for (Variant& value : values) RETURN_IF_FAILED(ReadVariant(stream, value));
    // Negative identifiers stand for rows without one, so no stored row may have them.
    if (identifier < 0) return E_FAIL;
    rows.emplace_hint(rows.end(), identifier, std::make_shared<const RowValues>(std::move(values)));
  }
  return S_OK;
}

class RecordSet final : public DocumentObject<IRecordSet, IRecordSetFill> {
 public:
  explicit RecordSet(ComPtr<BasicTable> table = MakeMemoryTable(Make<Fields>()))
      : DocumentObject(CLSID_RecordSet, u"RecordSet", /*firstVersion=*/0), m_table(std::move(table)) {}

  HRESULT get_Table(ITable** out) override {
    *out = nullptr;
    RETURN_IF_FAILED(Load());
    return CopyToOut(m_table, out);
  }
  HRESULT get_Fields(IFields** out) override { return m_table->get_Fields(out); }
  HRESULT get_Cursor(VARIANT_BOOL recycling, ICursor** out) override {
    *out = nullptr;
    RETURN_IF_FAILED(Load());
    return m_table->Search(/*filter=*/nullptr, recycling, out);
  }

  HRESULT Create(IFields* fields) override {
    return Guard([&]() -> HRESULT {
      ComPtr<Fields> copy;
      RETURN_IF_FAILED(CloneAs(fields, &copy));
      if (!copy) return E_INVALIDARG;
      const std::lock_guard lock(m_mutex);
      // Drops a copy still pending from an earlier Init, which would otherwise fill the new table
      // with rows of the old source.
      m_sourceToCopy = nullptr;
      m_table = MakeMemoryTable(copy);
      return S_OK;
    });
  }
  // The limit is read when Load copies the rows, so it can also be set after Init, but does not
  // change rows already copied.
  HRESULT put_RowLimit(std::int64_t count) override { return SetMember(m_rowLimit, count); }
  HRESULT Init(ITable* source, IQueryFilter* filter) override {
    if (!source) return E_INVALIDARG;
    ComPtr<IFields> fields;
    RETURN_IF_FAILED(source->get_Fields(&fields));
    // Must come before the source is noted, because Create resets m_sourceToCopy.
    RETURN_IF_FAILED(Create(fields));
    m_sourceToCopy = source;
    m_filter = filter;
    return S_OK;
  }
  HRESULT Load() override {
    const HeldLock lock(m_mutex);
    // If the copy fails, the source and the filter stay set, and the next call tries again. Once
    // it succeeds, later calls do nothing until the next Init.
    if (m_sourceToCopy) RETURN_IF_FAILED(CopyRows(m_sourceToCopy, m_filter, m_rowLimit, m_table));
    m_sourceToCopy = nullptr;
    m_filter = nullptr;
    return S_OK;
  }
  HRESULT CreateRowBuffer(IRowValues** out) override { return m_table->CreateRowBuffer(out); }
  HRESULT Insert(VARIANT_BOOL buffering, ICursor** out) override { return m_table->Insert(buffering, out); }

  HRESULT Save(IStream* stream, bool clearDirty) override {
    RETURN_IF_FAILED(Load());
    RETURN_IF_FAILED(Write(stream, version));
    RETURN_IF_FAILED(m_table->TableFields()->Save(stream, clearDirty));
    return WriteRows(m_table, stream);
  }
  HRESULT Load(IStream* stream) override {
    return Guard([&]() -> HRESULT {
      std::int16_t storedVersion = 0;
      const auto fields = Make<Fields>();
      RowMap rows;
      RETURN_IF_FAILED(Read(stream, storedVersion));
      if (storedVersion > version) return E_FAIL;
      RETURN_IF_FAILED(fields->Load(stream));
      RETURN_IF_FAILED(ReadRows(*fields, stream, rows));
      SetTable(MakeMemoryTable(fields, /*name=*/{}, std::move(rows)));
      return S_OK;
    });
  }
  // XML contains the JSON as a text.
  HRESULT Serialize(IXMLSerializeData* data) override {
    return Guard([&]() -> HRESULT {
      const auto json = MakeJSONObject();
      String text;
      RETURN_IF_FAILED(SerializeJSONObject(/*options=*/nullptr, json));
      RETURN_IF_FAILED(TextOf(json.Query<IUnknown>(), text));
      RETURN_IF_FAILED(data->put_TypeName(TypeName().c_str()));
      return data->AddString(u"JSON", text.c_str());
    });
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    return Guard([&]() -> HRESULT {
      std::int32_t index = 0;
      BString text;
      // Find must return exactly S_OK; other success codes such as S_FALSE also count as not
      // found.
      if (data->Find(u"JSON", &index) != S_OK) return E_FAIL;
      RETURN_IF_FAILED(data->GetString(index, &text));
      const auto json = ParseJSONObject(text);
      return json ? DeserializeJSONObject(/*options=*/nullptr, json) : E_FAIL;
    });
  }
  HRESULT SerializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
    RETURN_IF_FAILED(Load());
    return WriteTable(m_table, json);
  }
  HRESULT DeserializeJSONObject(IPropertySet*, IJSONObjectEx* json) override {
    ComPtr<BasicTable> table;
    RETURN_IF_FAILED(ReadTable(json, table));
    SetTable(std::move(table));
    return S_OK;
  }

 private:
  void SetTable(ComPtr<BasicTable> table) {
    const std::lock_guard lock(m_mutex);
    m_sourceToCopy = nullptr;
    m_table = std::move(table);
  }

  std::mutex m_mutex;
  ComPtr<BasicTable> m_table;
  ComPtr<ITable> m_sourceToCopy;  // null after its rows were copied
  ComPtr<IQueryFilter> m_filter;
  std::int64_t m_rowLimit = 0;
};

}  // namespace

ComPtr<IRecordSet> MakeRecordSet(ComPtr<BasicTable> table) { return Make<RecordSet>(std::move(table)); }

const ClassRegistration RecordSetClass{CLSID_RecordSet, u"RecordSet", CreateObject<RecordSet>};

}  // namespace tovi
