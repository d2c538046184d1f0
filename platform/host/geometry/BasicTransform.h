// What the layer's geodata transforms are built on.
#pragma once

#include "platform/host/documents/Persist.h"
#include "platform/host/geometry/Transforms.h"

namespace tovi {

inline constexpr std::int16_t transformVersions[] = {1};

// A transform whose state is one value, so that copies and comparisons need not be written for each class.
template <class Self, class State, class... Interfaces>
class BasicTransform : public Persisted<IGeodataXform, IClone, Interfaces...> {
 public:
  explicit BasicTransform(const PersistedClass& about) : Persisted<IGeodataXform, IClone, Interfaces...>(about) {}

  State state;

  HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) override {
    return Guard([&]() -> HRESULT {
      WKSEnvelope box = CoordsOf(extent);
      RETURN_IF_FAILED(tovi::TransformExtent(*this, direction, box));
      return extent->PutCoords(box.xmin, box.ymin, box.xmax, box.ymax);
    });
  }

  HRESULT Clone(IClone** out) override { return CloneByAssign(static_cast<Self&>(*this), out); }
  HRESULT Assign(IClone* source) override {
    const auto* other = dynamic_cast<const Self*>(source);
    if (!other) return E_INVALIDARG;
    return Guard([&] {
      state = other->state;
      return OwnMembers();
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    return Guard([&] { return Answer(ToVariantBool(IsSameTransform(this, Query<IGeodataXform>(other))), out); });
  }

 protected:
  // After the state was copied: replaces what must not be shared with the original.
  virtual HRESULT OwnMembers() { return S_OK; }
};

// The map side of a model. The model computes in one reference, and its results may be wanted in another.
struct MapSide {
  ComPtr<ISpatialReference> ofModel, wanted;

  bool Projects() const;
  void Want(ISpatialReference* reference);  // a model without a reference takes it as its own
  // In place; a point without an image becomes empty.
  HRESULT ToModel(std::span<WKSPoint> points) const;
  HRESULT FromModel(std::span<WKSPoint> points) const;
  void Persist(Archive& archive);
};

// A transform that computes by a model. Its state has a MapSide called `side`.
template <class Self, class State, class... Interfaces>
class ModelTransform : public BasicTransform<Self, State, Interfaces...> {
 public:
  using BasicTransform<Self, State, Interfaces...>::BasicTransform;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return HandOut(this->state.side.wanted, out); }
  HRESULT put_SpatialReference(ISpatialReference* reference) override {
    this->state.side.Want(reference);
    return S_OK;
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    if (count < 0 || (count > 0 && !points)) return E_INVALIDARG;
    const std::span all(points, static_cast<std::size_t>(count));
    return Guard([&]() -> HRESULT {
      if (direction == toviMapToNative) RETURN_IF_FAILED(this->state.side.ToModel(all));
      RETURN_IF_FAILED(Carry(direction, all));
      return direction == toviNativeToMap ? this->state.side.FromModel(all) : S_OK;
    });
  }

 protected:
  // Between native space and the model's reference. Many threads call it at once.
  virtual HRESULT Carry(toviTransformDirection direction, std::span<WKSPoint> points) const = 0;
};

// One of GDAL's transformers that keep no state while they work, so that threads and copies share it.
class GdalTransformer {
 public:
  explicit GdalTransformer(void* owned = nullptr);
  explicit operator bool() const { return m_transformer != nullptr; }
  // In place. `heights` are those of the points, or empty for 0.
  HRESULT Carry(toviTransformDirection direction, std::span<WKSPoint> points,
                std::span<const double> heights = {}) const;

 private:
  std::shared_ptr<void> m_transformer;
};

}  // namespace tovi
