// A table over the rows of another object: every value is requested when a row is read.
#pragma once

#include "platform/host/tables/RowFilter.h"
#include "platform/host/tables/TableEditing.h"

namespace tovi {

// The source of the table; rows are numbered from 0.
struct IRasterRowSource : Interface<> {
  static constexpr GUID iid = "8C6980E8-569A-4975-8F68-C09C2FFB6F5C"_guid;
  // Init asks for these once and fails unless they are an object of the library's own Fields
  // class.
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT get_HasOID(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_OIDFieldName(BSTR* out) = 0;
  // Asked once, in Init; rows that the source gains later stay outside the table until Init runs
  // again.
  virtual HRESULT get_RowCount(std::int32_t* out) = 0;
  // Called once for each field whenever a row is read, with both numbers counted from 0.
  virtual HRESULT get_Value(std::int32_t row, std::int32_t field, VARIANT* out) = 0;
};

struct ISimpleRasterTable : Interface<> {
  static constexpr GUID iid = "66834B40-6DA2-4D55-891E-DE2260EEF186"_guid;
  // The table keeps a reference to the source. The name also becomes the browse name, and a null
  // source gives E_INVALIDARG.
  virtual HRESULT Init(const char16_t* name, IRasterRowSource* source) = 0;
};
inline constexpr GUID CLSID_SimpleRasterTable = "12A05862-3661-4B41-A2F6-0A607CE24925"_guid;

// Numbers that hosts store with a raster's table.
struct IRasterTable : Interface<> {
  static constexpr GUID iid = "7ACA3D04-0629-11D2-8D24-0000F8780535"_guid;
  virtual HRESULT get_Version(std::int32_t* out) = 0;
  virtual HRESULT get_Kind(std::int32_t* out) = 0;
  virtual HRESULT put_Kind(std::int32_t value) = 0;
};

// Identifiers are row numbers.
class SimpleRasterTable final : public Extended<BasicTable, ISimpleRasterTable, ITableCapabilities, IRasterTable> {
 public:
  std::int32_t Count() const { return m_count; }
  HRESULT ReadRow(std::int64_t identifier, Row& row) const;  // E_FAIL outside the table

  HRESULT Init(const char16_t* name, IRasterRowSource* source) override;

  // Passed on at each call, unlike the fields and the row count, which Init stores. Before Init,
  // the answer is E_FAIL.
  HRESULT get_HasOID(VARIANT_BOOL* out) override { return m_source ? m_source->get_HasOID(out) : E_FAIL; }
  HRESULT get_OIDFieldName(BSTR* out) override { return m_source ? m_source->get_OIDFieldName(out) : E_FAIL; }
  // Selecting needs identifiers, so this depends on whether the source has an OID field.
  HRESULT get_CanSelect(VARIANT_BOOL* out) override { return get_HasOID(out); }
  HRESULT get_AliasName(BSTR* out) override { return SetOut(nullptr, out, E_NOTIMPL); }
  HRESULT GetRow(std::int64_t identifier, IRow** out) override;
  // Without a filter, the stored count answers and no row is read; a filter leaves the counting to
  // the base class.
  HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) override {
    return filter ? Extended::RowCount(filter, out) : SetOut(m_count, out);
  }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override;
  using Extended::Search;
  // Gives the same cursor as Search, with the same checks of the filter.
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return Search(filter, recycling, out);
  }

  HRESULT get_Version(std::int32_t* out) override { return SetOut(1, out); }
  HRESULT get_Kind(std::int32_t* out) override { return SetOut(m_kind, out); }
  // Kept in this object only: it is not passed to the source, and Init does not reset it.
  HRESULT put_Kind(std::int32_t value) override { return SetMember(m_kind, value); }

  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviTable, out); }
  HRESULT get_Category(BSTR* out) override { return CopyToOut(u"Raster Attribute Table", out); }
  // The rows belong to the source, so the table can be neither deleted nor renamed.
  HRESULT Delete() override { return E_FAIL; }
  HRESULT Rename(const char16_t*) override { return E_FAIL; }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_SimpleRasterTable, out); }

 private:
  ComPtr<IRasterRowSource> m_source;
  // A count of 0 before Init makes ReadRow refuse every identifier.
  std::int32_t m_count = 0, m_kind = 1;
};

}  // namespace tovi
