#include "platform/host/tables/Fields.h"

namespace tovi {

VARTYPE KindOfField(toviFieldType type) noexcept {
  switch (type) {
    case toviFieldSmallInteger: return VT_I2;
    case toviFieldInteger:
    case toviFieldOID: return VT_I4;
    case toviFieldSingle: return VT_R4;
    case toviFieldDouble: return VT_R8;
    case toviFieldText: return VT_BSTR;
    case toviFieldDate: return VT_DATE;
    default: return VT_UNKNOWN;
  }
}

std::int32_t Fields::IndexOf(TextView name) const noexcept {
  const auto found = std::ranges::find_if(m_fields, [&](const Field& field) { return EqualNoCase(field.name, name); });
  return found == m_fields.end() ? -1 : static_cast<std::int32_t>(found - m_fields.begin());
}
std::int32_t Fields::IndexOf(toviFieldType type) const noexcept {
  const auto found = std::ranges::find(m_fields, type, &Field::type);
  return found == m_fields.end() ? -1 : static_cast<std::int32_t>(found - m_fields.begin());
}

void Fields::Add(Field field) {
  if (field.alias.empty()) field.alias = field.name;
  if (field.type == toviFieldOID) {
    field.isNullable = field.isEditable = false;
    field.isRequired = true;
  }
  m_fields.push_back(std::move(field));
}

void Fields::Rename(std::int32_t index, TextView name) {
  Field& field = m_fields[static_cast<std::size_t>(index)];
  field.name = field.alias = name;
}

void Fields::DefineShape(toviGeometryType type, ComPtr<ISpatialReference> reference, bool hasZ) {
  if (IndexOf(toviFieldGeometry) < 0) Add({.name = u"SHAPE", .type = toviFieldGeometry});
  Field& field = m_fields[static_cast<std::size_t>(IndexOf(toviFieldGeometry))];
  field.geometryType = type;
  field.reference = std::move(reference);
  field.hasZ = hasZ;
}

ComPtr<ISpatialReference> Fields::ReferenceOfShapes() const {
  const std::int32_t shape = IndexOf(toviFieldGeometry);
  return shape < 0 ? nullptr : (*this)[shape].reference;
}

HRESULT Fields::get_Field(std::int32_t index, Field* out) {
  if (!Has(index)) return E_INVALIDARG;
  return Guard([&] { *out = (*this)[index]; });
}
HRESULT Fields::AddField(const Field& field) {
  return Guard([&] { Add(field); });
}

HRESULT Fields::Save(IStream* stream, bool clearDirty) {
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(m_fields.size())));
  for (const Field& field : m_fields) {
    const std::uint8_t flags[] = {field.isNullable, field.isEditable, field.isRequired, field.hasZ};
    const std::int32_t numbers[] = {field.type, field.length, field.precision, field.scale, field.geometryType};
    RETURN_IF_FAILED(Write(stream, TextView(field.name)));
    RETURN_IF_FAILED(Write(stream, TextView(field.alias)));
    RETURN_IF_FAILED(Write(stream, numbers));
    RETURN_IF_FAILED(Write(stream, flags));
    RETURN_IF_FAILED(WriteVariant(stream, field.defaultValue));
    RETURN_IF_FAILED(SaveObject(field.reference, stream, clearDirty));
  }
  return S_OK;
}

HRESULT Fields::Load(IStream* stream) {
  return Guard([&]() -> HRESULT {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(Read(stream, count));
    std::vector<Field> read;
    for (std::uint32_t i = 0; i < count; ++i) {
      Field& field = read.emplace_back();
      std::uint8_t flags[4];
      std::int32_t numbers[5];
      RETURN_IF_FAILED(Read(stream, field.name));
      RETURN_IF_FAILED(Read(stream, field.alias));
      RETURN_IF_FAILED(Read(stream, numbers));
      RETURN_IF_FAILED(Read(stream, flags));
      RETURN_IF_FAILED(ReadVariant(stream, field.defaultValue));
      RETURN_IF_FAILED(LoadObject(field.reference, stream));
      if (numbers[0] < toviFieldSmallInteger || numbers[0] > toviFieldRaster) return E_FAIL;
      field.type = static_cast<toviFieldType>(numbers[0]);
      field.length = numbers[1];
      field.precision = numbers[2];
      field.scale = numbers[3];
      field.geometryType = static_cast<toviGeometryType>(numbers[4]);
      field.isNullable = flags[0];
      field.isEditable = flags[1];
      field.isRequired = flags[2];
      field.hasZ = flags[3];
    }
    m_fields = std::move(read);
    return S_OK;
  });
}

HRESULT Fields::Assign(IClone* source) {
  const ComPtr<Fields> other = Query<Fields>(source);
  if (!other) return source ? E_FAIL : E_INVALIDARG;
  return Guard([&] { m_fields = other->m_fields; });
}

ComPtr<Fields> MakeFields(std::span<const Field> fields) {
  auto made = Make<Fields>();
  for (const Field& field : fields) made->Add(field);
  return made;
}

const ClassRegistration FieldsClass{Fields::clsid, u"Fields", CreateObject<Fields>};

}  // namespace tovi
