// The columns of tables.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

enum toviFieldType : std::int32_t {
  toviFieldSmallInteger = 0,  // 16 bits
  toviFieldInteger = 1,       // 32 bits
  toviFieldSingle = 2,
  toviFieldDouble = 3,
  toviFieldText = 4,
  toviFieldDate = 5,
  toviFieldOID = 6,
  toviFieldGeometry = 7,
  toviFieldBlob = 8,
  toviFieldRaster = 9,
};
VARTYPE KindOfField(toviFieldType type) noexcept;  // type of the values, which may also be empty or null
constexpr bool IsNumeric(toviFieldType type) { return type <= toviFieldDouble || type == toviFieldOID; }

struct Field {
  String name = {};
  toviFieldType type = toviFieldText;
  String alias = {};  // if empty, the name
  // A text of length 0 has no limit.
  std::int32_t length = 0, precision = 0, scale = 0;
  bool isNullable = true, isEditable = true, isRequired = false;  // required: hosts must not delete the field
  Variant defaultValue = {};
  // For geometries only. A field without a geometry type is not defined yet.
  toviGeometryType geometryType = toviGeometryNull;
  bool hasZ = false;
  ComPtr<ISpatialReference> reference = {};
  std::int32_t use = 0;  // the column's GDALRATFieldUsage in an attribute table; 0: no special use
};

struct IFields : Interface<> {
  static constexpr GUID iid = "6B2072E3-23F7-11D1-89D8-006097AFF44E"_guid;
  virtual HRESULT get_Count(std::int32_t* out) = 0;
  virtual HRESULT get_Field(std::int32_t index, Field* out) = 0;
  virtual HRESULT FindField(const char16_t* name, std::int32_t* out) = 0;  // -1 when absent
  // Adds a field at the end. Tables return their own collection: clone it before changing it.
  virtual HRESULT AddField(const Field& field) = 0;
};

class Fields final : public Object<IFields, IPersistStream, IClone> {
 public:
  static constexpr GUID iid = "F01701C2-A59D-4F3C-B141-53C77CA30441"_guid;
  static constexpr GUID clsid = "F94F7535-9FDF-11D0-BEC7-00805F7C4268"_guid;

  const std::vector<Field>& List() const { return m_fields; }
  std::int32_t Count() const { return static_cast<std::int32_t>(m_fields.size()); }
  const Field& operator[](std::int32_t index) const { return m_fields[static_cast<std::size_t>(index)]; }
  bool Has(std::int32_t index) const { return index >= 0 && index < Count(); }
  // Return the position of the first field with that name or type; -1 if there is none.
  std::int32_t IndexOf(TextView name) const noexcept;
  std::int32_t IndexOf(toviFieldType type) const noexcept;
  void Add(Field field);
  void Rename(std::int32_t index, TextView name);
  // Defines the first field for shapes, and adds one if there is none.
  void DefineShape(toviGeometryType type, ComPtr<ISpatialReference> reference, bool hasZ = false);
  ComPtr<ISpatialReference> ReferenceOfShapes() const;  // null if there are no shapes

  HRESULT get_Count(std::int32_t* out) override { return SetOut(Count(), out); }
  HRESULT get_Field(std::int32_t index, Field* out) override;
  HRESULT FindField(const char16_t* name, std::int32_t* out) override { return SetOut(IndexOf(View(name)), out); }
  HRESULT AddField(const Field& field) override;

  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Clone(IClone** out) override { return CloneByAssign(*this, out); }
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  std::vector<Field> m_fields;
};

ComPtr<Fields> MakeFields(std::span<const Field> fields);
inline ComPtr<Fields> MakeFields(std::initializer_list<Field> fields) {
  return MakeFields(std::span(fields.begin(), fields.size()));
}

}  // namespace tovi
