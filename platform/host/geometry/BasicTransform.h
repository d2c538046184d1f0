// Base classes of the layer's geodata transforms.
#pragma once

#include "platform/host/documents/Persist.h"
#include "platform/host/geometry/Transforms.h"

namespace tovi {

inline constexpr std::int16_t transformVersions[] = {1};

// A transform whose whole state is one value, so that derived classes need no code to copy and compare it.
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
      return CopySharedMembers();
    });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override {
    return Guard([&] { return SetOut(ToVariantBool(IsSameTransform(this, Query<IGeodataXform>(other))), out); });
  }

 protected:
  // Called after the state was copied. Copies the objects in it that the original must not share.
  virtual HRESULT CopySharedMembers() { return S_OK; }
};

// The map side of a model: the spatial reference in which the model computes, and that of the transform's points.
struct MapSide {
  ComPtr<ISpatialReference> ofModel, ofOutput;  // the same, until a host sets another reference for the output

  bool Projects() const;
  void SetOutputReference(ISpatialReference* reference);  // a model without a reference adopts it
  // Project the points in place; a point that cannot be projected becomes empty.
  HRESULT ToModel(std::span<WKSPoint> points) const;
  HRESULT FromModel(std::span<WKSPoint> points) const;
  void Persist(Archive& archive);
};

// A transform that is computed by a model. Its state must have a MapSide called `side`.
template <class Self, class State, class... Interfaces>
class ModelTransform : public BasicTransform<Self, State, Interfaces...> {
 public:
  using BasicTransform<Self, State, Interfaces...>::BasicTransform;

  HRESULT get_SpatialReference(ISpatialReference** out) override { return CopyToOut(this->state.side.ofOutput, out); }
  HRESULT put_SpatialReference(ISpatialReference* reference) override {
    this->state.side.SetOutputReference(reference);
    return S_OK;
  }
  HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) override {
    if (count < 0 || (count > 0 && !points)) return E_INVALIDARG;
    const std::span all(points, static_cast<std::size_t>(count));
    return Guard([&]() -> HRESULT {
      if (direction == toviMapToNative) RETURN_IF_FAILED(this->state.side.ToModel(all));
      RETURN_IF_FAILED(ApplyModel(direction, all));
      return direction == toviNativeToMap ? this->state.side.FromModel(all) : S_OK;
    });
  }

 protected:
  // Transforms between native space and the model's reference. Must be thread-safe.
  virtual HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points) const = 0;
};

// Wraps a GDAL transformer that keeps no state while it works, so threads and copies share it.
class GdalTransformer {
 public:
  explicit GdalTransformer(void* owned = nullptr);
  explicit operator bool() const { return m_transformer != nullptr; }
  // Transforms the points in place. `heights` has one value for each point; if it is empty, all heights are 0.
  HRESULT ApplyModel(toviTransformDirection direction, std::span<WKSPoint> points,
                     std::span<const double> heights = {}) const;

 private:
  std::shared_ptr<void> m_transformer;
};

}  // namespace tovi
