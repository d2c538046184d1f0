// Arguments with a table whose rows go along into documents, since it may be out of reach where those are read.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// What an argument for a table holds: the table, or any other object as it is stored.
HRESULT GetTableOrObject(const BasicFunctionArguments& arguments, const ArgumentRow& row, IUnknown** out);

namespace detail {

// The argument under which the rows are stored.
inline constexpr const char16_t* carriedRows = u"AttributeTableAsRecordSet";
HRESULT CarryRows(const char16_t* table, NamedValues& values);

}  // namespace detail

// Opens the table or, when that fails, its rows. Null and S_OK when neither is given; otherwise the failure is that of
// the table.
HRESULT OpenTableOrRows(const BasicFunctionArguments& arguments, const char16_t* table, ComPtr<ITable>& out);

// `table` is the argument that holds it. One of the interfaces declares the rows: ARGUMENT_ROW(…,
// AttributeTableAsRecordSet, …). They go with their table: a change of one removes the other.
template <const auto& table, class... Interfaces>
class TableArguments : public FunctionArguments<Interfaces...> {
  using Base = FunctionArguments<Interfaces...>;

 public:
  using Base::Base;

  HRESULT PutValue(const char16_t* name, const VARIANT& value) override {
    if (EqualNoCase(View(name), table.name)) Base::Remove(detail::carriedRows);
    return Base::PutValue(name, value);
  }
  HRESULT Remove(const char16_t* name) override {
    if (EqualNoCase(View(name), table.name)) Base::Remove(detail::carriedRows);
    return Base::Remove(name);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    RETURN_IF_FAILED(Base::DeserializeJSONObject(options, json));
    if (Base::Has(table.name) || Base::Has(detail::carriedRows)) return S_OK;
    const HRESULT result = ReadRows(json);
    return Failed(result) ? result : S_OK;
  }

 protected:
  // The rows as people list them, which has members that are no arguments. S_FALSE when there are none.
  virtual HRESULT ReadRows(IJSONObject* json) = 0;
  // The table of a function's JSON. Rows that stand there count before a place where they may be. S_FALSE when there is
  // neither.
  HRESULT UpdateTableFromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
    bool isThere = false;
    for (const char16_t* name : {table.name, detail::carriedRows}) {
      Variant written;
      isThere = TryGet(json, name, written) || isThere;
      RETURN_IF_FAILED(Base::UpdateFromJSON(name, json, mapper));
    }
    const Variant rows = Base::Value(detail::carriedRows);
    if (!ObjectOf<IUnknown>(rows) || ObjectOf<IUnknown>(Base::Value(table.name))) return isThere ? S_OK : S_FALSE;
    return PutValue(table.name, rows);
  }
  HRESULT ConvertValues(bool inDocument, NamedValues& out) const override {
    RETURN_IF_FAILED(Base::ConvertValues(inDocument, out));
    return detail::CarryRows(table.name, out);
  }
};

}  // namespace tovi
