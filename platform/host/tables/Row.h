// Rows, which have their values in the order of the table's fields.
#pragma once

#include "platform/host/tables/Fields.h"
#include "platform/host/tables/RasterField.h"

namespace tovi {

class BasicTable;

struct IRowValues : Interface<> {
  static constexpr GUID iid = "93684651-1A83-11D1-8802-0000F877762D"_guid;
  virtual HRESULT get_Value(std::int32_t field, VARIANT* out) = 0;  // empty if it was never set
  // Converts the value to the field's type, unless it is empty or null. If this is not possible, fails and changes
  // nothing.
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
Variant IdentifierValue(std::int64_t identifier);  // with 32 bits if possible; empty if there is none

// The row of every table. It implements IFeatureRow if the table has a field for shapes, and the interfaces of catalogs
// if it has one for rasters.
class Row final : public Object<IFeatureRow, ICatalogItem, ICatalogRowName> {
 public:
  static constexpr GUID iid = "A9E4284B-EFCD-4F7B-8E33-138E5C9B9E9D"_guid;

  // Creates an empty row. Without a table, it cannot be stored.
  explicit Row(ComPtr<Fields> fields, ComPtr<BasicTable> table = nullptr);
  ~Row() override;

  std::int64_t identifier = -1;               // also the value of the identifier field
  ComPtr<ISpatialReference> outputReference;  // to which returned shapes are projected

  const ComPtr<Fields>& TableFields() const { return m_fields; }
  const RowValues& Values() const { return *m_values; }
  std::shared_ptr<const RowValues> ShareValues() const { return m_values; }
  // Makes this object represent another row. It shares the values until it modifies one.
  void SetRow(std::int64_t id, const std::shared_ptr<const RowValues>& values);
  // Copies the values of a row of another table, matching fields by name.
  HRESULT CopyValuesOf(Row& source);
  // Removes all values and the identifier, to reuse the object after the row was inserted.
  void Clear();

  HRESULT get_Value(std::int32_t field, VARIANT* out) override;
  HRESULT put_Value(std::int32_t field, const VARIANT& value) override;
  HRESULT get_Fields(IFields** out) override { return CopyToOut(m_fields, out); }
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
  std::shared_ptr<RowValues> m_values;  // only modified if no other object shares them
  std::int32_t m_oidField, m_shapeField;
};

}  // namespace tovi
