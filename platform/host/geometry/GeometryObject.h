// Base class of all geometry objects, with coordinates, spatial reference, persistence and copying. `Self` needs an
// `iid`, and a Transform(target) that projects the coordinates to another known reference, or fails and leaves them
// unchanged.
#pragma once

#include "platform/host/geometry/Geometry.h"

namespace tovi {

template <class T>
requires std::is_trivially_copyable_v<T>
bool IsSameRecord(const T& a, const T& b) {
  // NOLINTNEXTLINE(bugprone-suspicious-memory-comparison): empty coordinates are NaN, and must be equal
  return std::memcmp(&a, &b, sizeof a) == 0;
}

// Coordinates that are not trivially copyable need their own Write, Read and IsSameRecord.
template <class Self, class Coords, class I>
class GeometryObject : public Object<I, IPersistStream, IClone> {
 public:
  GeometryObject() = default;
  explicit GeometryObject(Coords coords, ISpatialReference* reference = nullptr)
      : m_coords(std::move(coords)), m_reference(reference) {}

  HRESULT get_SpatialReference(ISpatialReference** out) override { return CopyToOut(m_reference, out); }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override { return SetMember(m_reference, reference); }
  HRESULT Project(ISpatialReference* target) override {
    if (!IsValidSpatialReference(target)) return S_OK;
    if (IsValidSpatialReference(m_reference) && !IsSameSpatialReference(m_reference, target))
      RETURN_IF_FAILED(static_cast<Self*>(this)->Transform(target));
    m_reference = target;
    return S_OK;
  }

  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(Read(stream, m_coords));
    return LoadObject(m_reference, stream);
  }
  HRESULT Save(IStream* stream, bool clearDirty) override {
    RETURN_IF_FAILED(Write(stream, m_coords));
    return SaveObject(m_reference, stream, clearDirty);
  }

  HRESULT Clone(IClone** out) override { return CopyToOut(Make<Self>(m_coords, m_reference), out); }
  HRESULT Assign(IClone* source) override {
    const ComPtr<Self> other = Query<Self>(source);
    if (!other) return source ? E_FAIL : E_INVALIDARG;
    m_coords = other->m_coords;
    m_reference = other->m_reference;
    return S_OK;
  }
  HRESULT IsEqual(IClone* source, VARIANT_BOOL* out) override {
    const ComPtr<Self> other = Query<Self>(source);
    *out = ToVariantBool(other && IsSameRecord(other->m_coords, m_coords) &&
                         IsSameSpatialReference(other->m_reference, m_reference));
    return S_OK;
  }

 protected:
  void* Find(const GUID& wanted) noexcept override {
    return wanted == Self::iid ? static_cast<Self*>(this) : Object<I, IPersistStream, IClone>::Find(wanted);
  }

  Coords m_coords;
  ComPtr<ISpatialReference> m_reference;
};

}  // namespace tovi
