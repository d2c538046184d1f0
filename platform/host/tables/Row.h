// Rows: values in the order of their table's fields.
#pragma once

#include "platform/host/tables/Fields.h"
#include "platform/host/tables/RasterField.h"

namespace tovi {

class BasicTable;

struct IRowValues : Interface<> {
  static constexpr GUID iid = "93684651-1A83-11D1-8802-0000F877762D"_guid;
  virtual HRESULT get_Value(std::int32_t field, VARIANT* out) = 0;  // never written: empty
  // Converted to the field's kind; empty and null stay. What does not convert fails and changes nothing.
  virtual HRESULT put_Value(std::int32_t field, const VARIANT& value) = 0;
  virtual HRESULT get_Fields(IFields** out) = 0;
};

struct IRow : Interface<IRowValues> {
  static constexpr GUID iid = "FCB01CB4-9F0B-11D0-BEC7-00805F7C4268"_guid;
  virtual HRESULT Store() = 0;                     // inserts a new row, writes a changed one
  virtual HRESULT get_OID(std::int64_t* out) = 0;  // -1 and S_FALSE without one
};

struct IFeatureRow : Interface<IRow> {
  static constexpr GUID iid = "D4803EE9-79F4-11D0-97FC-0080C7F79481"_guid;
  virtual HRESULT get_ShapeCopy(IGeometry** out) = 0;  // null without a shape
  virtual HRESULT get_Shape(IGeometry** out) = 0;      // the row's own: read only
  virtual HRESULT putref_Shape(IGeometry* shape) = 0;
};

using RowValues = std::vector<Variant>;
Variant IdentifierValue(std::int64_t identifier);  // 32 bits where they hold it; empty when there is none

// The row of every table. It answers IFeatureRow when its table has a field for shapes, and the two of catalogs when it
// has one for rasters.
class Row final : public Object<IFeatureRow, ICatalogItem, ICatalogRowName> {
 public:
  static constexpr GUID iid = "A9E4284B-EFCD-4F7B-8E33-138E5C9B9E9D"_guid;

  // Empty. Without a table the row cannot be stored.
  explicit Row(ComPtr<Fields> fields, ComPtr<BasicTable> table = nullptr);
  ~Row() override;

  std::int64_t identifier = -1;               // also the value of the field for it
  ComPtr<ISpatialReference> outputReference;  // of the shape that is handed out

  const ComPtr<Fields>& TableFields() const { return m_fields; }
  const RowValues& Values() const { return *m_values; }
  std::shared_ptr<const RowValues> ShareValues() const { return m_values; }
  // Becomes another row, whose values it shares until it changes one.
  void Show(std::int64_t id, const std::shared_ptr<const RowValues>& values);
  // Becomes a copy of a row of another table, matched by the names of the fields.
  HRESULT TakeValues(Row& source);
  // All values empty and no identifier, for reuse after the row was inserted.
  void Clear();

  HRESULT get_Value(std::int32_t field, VARIANT* out) override;
  HRESULT put_Value(std::int32_t field, const VARIANT& value) override;
  HRESULT get_Fields(IFields** out) override { return HandOut(m_fields, out); }
  HRESULT Store() override;
  HRESULT get_OID(std::int64_t* out) override {
    *out = identifier;
    return identifier < 0 ? S_FALSE : S_OK;
  }
  HRESULT get_ShapeCopy(IGeometry** out) override;
  HRESULT get_Shape(IGeometry** out) override;
  HRESULT putref_Shape(IGeometry* shape) override;
  HRESULT get_RasterDataset(IRasterDataset** out) override;
  HRESULT get_DatasetName(IName** out) override;

 protected:
  void* Find(const GUID& wanted) noexcept override;

 private:
  void Put(std::int32_t field, Variant value);
  ComPtr<IRasterFieldValue> RasterValue() const;

  ComPtr<Fields> m_fields;
  ComPtr<BasicTable> m_table;
  std::shared_ptr<RowValues> m_values;  // changed only while nobody else holds them
  std::int32_t m_oidField, m_shapeField;
};

}  // namespace tovi
