/*
 * Holds one row as an identifier and a list of values that it can share with other owners. SetRow
 * takes over a shared list without copying, and Put copies it before the first change, so every
 * change to a value has to go through Put. The identifier is kept outside the list, and shapes
 * leave through get_Value as copies. Store hands the row back to its table.
 */
#include "platform/host/tables/Row.h"

#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// 2147483647 still fits into 32 bits, while 2147483648 becomes a 64-bit value.
Variant IdentifierValue(std::int64_t identifier) {
  if (identifier < 0) return {};
  return std::in_range<std::int32_t>(identifier) ? Variant(static_cast<std::int32_t>(identifier)) : Variant(identifier);
}

// The positions of the two special fields are looked up once, and Clear makes one value per field.
// So the list of fields must not change while a row uses it.
Row::Row(ComPtr<Fields> fields, ComPtr<BasicTable> table)
    : m_fields(std::move(fields)),
      m_table(std::move(table)),
      m_oidField(m_fields->IndexOf(toviFieldOID)),
      m_shapeField(m_fields->IndexOf(toviFieldGeometry)) {
  Clear();
}
Row::~Row() = default;

// Makes a new list instead of emptying the old one, which others may share.
void Row::Clear() { SetRow(-1, std::make_shared<RowValues>(static_cast<std::size_t>(m_fields->Count()))); }

void Row::SetRow(std::int64_t id, const std::shared_ptr<const RowValues>& values) {
  identifier = id;
  m_values = std::const_pointer_cast<RowValues>(values);  // Put copies them if they are shared
}

HRESULT Row::CopyValuesOf(Row& source) {
  const Fields &from = *source.m_fields, &to = *m_fields;
  const auto isSame = [](const Field& a, const Field& b) { return a.type == b.type && EqualNoCase(a.name, b.name); };
  // Values have no names, only positions, so the list can be shared as a whole only if both tables
  // have the same names and types in the same order. Otherwise put_Value converts them one by one.
  if (std::equal(from.List().begin(), from.List().end(), to.List().begin(), to.List().end(), isSame)) {
    SetRow(source.identifier, source.m_values);
    return S_OK;
  }
  Clear();
  for (std::int32_t field = 0; field < to.Count(); ++field) {
    const std::int32_t match = from.IndexOf(to[field].name);
    Variant value;
    // Fields without a match stay empty. The identifier is set after the loop, so a failure leaves
    // it at -1.
    if (match < 0 || field == m_oidField) continue;
    RETURN_IF_FAILED(source.get_Value(match, &value));
    if (const HRESULT result = put_Value(field, value); Failed(result))
      return ChainError(result, {}, to[field].name, u"The value does not fit the type of its field.");
  }
  identifier = source.identifier;
  return S_OK;
}

void Row::Put(std::int32_t field, Variant value) {
  // If one other owner shares the list, the count is 2 and the first change copies it. The count
  // is then 1, and further changes are made in place.
  if (m_values.use_count() > 1) m_values = std::make_shared<RowValues>(*m_values);
  (*m_values)[static_cast<std::size_t>(field)] = std::move(value);
}

HRESULT Row::get_Value(std::int32_t field, VARIANT* out) {
  if (!m_fields->Has(field)) return E_INVALIDARG;
  if (field != m_oidField && field != m_shapeField) return VariantCopy(out, Values()[static_cast<std::size_t>(field)]);
  return Guard([&]() -> HRESULT {
    // The result is complete before `out` is cleared, so a failure leaves the caller's value as it
    // was.
    Variant value = IdentifierValue(identifier);
    if (field == m_shapeField) {
      ComPtr<IGeometry> shape;
      RETURN_IF_FAILED(get_ShapeCopy(&shape));
      value = shape ? Variant(shape) : Variant();
    }
    VariantClear(out);
    *out = value.Detach();
    return S_OK;
  });
}

HRESULT Row::put_Value(std::int32_t field, const VARIANT& value) {
  if (!m_fields->Has(field)) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    if (field == m_oidField) return To(value, identifier) ? S_OK : DISP_E_TYPEMISMATCH;
    Variant converted(value);
    if (value.vt != VT_EMPTY && value.vt != VT_NULL)
      RETURN_IF_FAILED(converted.ChangeType(KindOfField((*m_fields)[field].type)));
    if (field == m_shapeField && converted.vt == VT_UNKNOWN && !ObjectOf<IGeometry>(converted)) return E_INVALIDARG;
    Put(field, std::move(converted));
    return S_OK;
  });
}

HRESULT Row::Store() { return m_table ? m_table->StoreRow(*this) : E_FAIL; }

HRESULT Row::get_Shape(IGeometry** out) {
  *out = nullptr;
  // The stored shape may be shared and must not be projected in place, so the caller gets a
  // projected copy.
  if (outputReference) return get_ShapeCopy(out);
  return m_shapeField < 0 ? S_OK
                          : CopyToOut(ObjectOf<IGeometry>(Values()[static_cast<std::size_t>(m_shapeField)]), out);
}

HRESULT Row::get_ShapeCopy(IGeometry** out) {
  *out = nullptr;
  if (m_shapeField < 0) return S_OK;
  ComPtr<IGeometry> copy;
  const ComPtr<IGeometry> shape = ObjectOf<IGeometry>(Values()[static_cast<std::size_t>(m_shapeField)]);
  if (shape && NeedProjecting(ReferenceOf(shape), outputReference))
    RETURN_IF_FAILED(ProjectShape(shape, outputReference, copy));
  else RETURN_IF_FAILED(CloneAs(shape.Get(), &copy));
  if (copy && outputReference) RETURN_IF_FAILED(copy->Project(outputReference));  // sets a missing reference
  return CopyToOut(copy, out);
}

HRESULT Row::putref_Shape(IGeometry* shape) {
  if (m_shapeField < 0) return E_INVALIDARG;
  return Guard([&] { Put(m_shapeField, shape ? Variant(shape) : Variant()); });
}

ComPtr<IRasterFieldValue> Row::RasterValue() const {
  const std::int32_t field = m_fields->IndexOf(toviFieldRaster);
  return field < 0 ? nullptr : ObjectOf<IRasterFieldValue>(Values()[static_cast<std::size_t>(field)]);
}
HRESULT Row::get_RasterDataset(IRasterDataset** out) {
  const ComPtr<IRasterFieldValue> raster = RasterValue();
  return raster ? raster->get_RasterDataset(out) : SetOut(nullptr, out, E_FAIL);
}
HRESULT Row::get_DatasetName(IName** out) {
  const ComPtr<IRasterFieldValue> raster = RasterValue();
  return raster ? raster->get_RasterDatasetName(out) : SetOut(nullptr, out, S_FALSE);
}

// Hides the interfaces that the table's fields cannot support, so callers can tell by a query
// whether a row has a field for shapes or rasters.
void* Row::Find(const GUID& wanted) noexcept {
  if (wanted == iid) return this;
  if ((wanted == ICatalogItem::iid || wanted == ICatalogRowName::iid) && m_fields->IndexOf(toviFieldRaster) < 0)
    return nullptr;
  return wanted == IFeatureRow::iid && m_shapeField < 0 ? nullptr : Object::Find(wanted);
}

}  // namespace tovi
