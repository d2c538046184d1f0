// Arguments with a table whose rows are also saved, because the table may be missing when the document is opened.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// Returns the value of an argument for a table: the table, or any other object as it is stored.
HRESULT GetTableOrObject(const BasicFunctionArguments& arguments, const ArgumentRow& row, IUnknown** out);

namespace detail {

inline constexpr const char16_t* storedRowsName = u"AttributeTableAsRecordSet";  // the argument with the rows
HRESULT AddStoredRows(const char16_t* table, NamedValues& values);

}  // namespace detail

// Opens the table, or its stored rows if that fails. Null and S_OK if there are neither. If both fail, returns the
// error of the table.
HRESULT OpenTableOrRows(const BasicFunctionArguments& arguments, const char16_t* table, ComPtr<ITable>& out);

// `table` is the argument with the table. One of the interfaces must declare the rows: ARGUMENT_WITHOUT_ACCESSORS(…,
// AttributeTableAsRecordSet, …). If the table changes, the stored rows are removed.
template <const auto& table, class... Interfaces>
class TableArguments : public FunctionArguments<Interfaces...> {
  using Base = FunctionArguments<Interfaces...>;

 public:
  using Base::Base;

  HRESULT PutValue(const char16_t* name, const VARIANT& value) override {
    if (EqualNoCase(View(name), table.name)) Base::Remove(detail::storedRowsName);
    return Base::PutValue(name, value);
  }
  HRESULT Remove(const char16_t* name) override {
    if (EqualNoCase(View(name), table.name)) Base::Remove(detail::storedRowsName);
    return Base::Remove(name);
  }
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    RETURN_IF_FAILED(Base::DeserializeJSONObject(options, json));
    if (Base::Has(table.name) || Base::Has(detail::storedRowsName)) return S_OK;
    const HRESULT result = ReadRows(json);
    return Failed(result) ? result : S_OK;
  }

 protected:
  // Reads rows that users write as members of the JSON that are not arguments, like "Values" and "ClassNames". S_FALSE
  // if there are none.
  virtual HRESULT ReadRows(IJSONObject* json) = 0;
  // Reads the table from a function's JSON. Rows take precedence over a path. S_FALSE if there are neither.
  HRESULT UpdateTableFromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
    bool isGiven = false;
    for (const char16_t* name : {table.name, detail::storedRowsName}) {
      Variant written;
      isGiven = TryGet(json, name, written) || isGiven;
      RETURN_IF_FAILED(Base::UpdateFromJSON(name, json, mapper));
    }
    const Variant rows = Base::Value(detail::storedRowsName);
    if (!ObjectOf<IUnknown>(rows) || ObjectOf<IUnknown>(Base::Value(table.name))) return isGiven ? S_OK : S_FALSE;
    return PutValue(table.name, rows);
  }
  HRESULT ConvertValues(bool asText, NamedValues& out) const override {
    RETURN_IF_FAILED(Base::ConvertValues(asText, out));
    return detail::AddStoredRows(table.name, out);
  }
};

}  // namespace tovi
