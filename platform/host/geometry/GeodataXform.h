// Transforms between the native space of an image and map coordinates.
#pragma once

#include "platform/host/geometry/Geometry.h"

class GDALDataset;

namespace tovi {

enum toviTransformDirection : std::int32_t { toviNativeToMap = 0, toviMapToNative = 1 };

struct IGeodataXform : Interface<> {
  static constexpr GUID iid = "5E6CF525-4E74-419B-946F-7DA9BFDF815D"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;  // of the map side
  virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
  // Transforms the points in place; a point that cannot be transformed becomes empty.
  virtual HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) = 0;
  // Replaces the extent by the bounds of its transformed outline, from 21 points per side. E_FAIL if none of them can
  // be transformed; the extent is then unchanged.
  virtual HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) = 0;
};

// Marks a transform that does not move pixels, and only has a spatial reference.
struct IIdentityTransform : Interface<> {
  static constexpr GUID iid = "476EA691-0668-4A2D-B575-9B1FA74455E4"_guid;
};

// Whether the transform moves pixels: false for null and for identities.
inline bool MovesPixels(IGeodataXform* transform) { return transform && !Query<IIdentityTransform>(transform); }

ComPtr<IGeodataXform> MakeIdentityTransform(ISpatialReference* reference);
// Returns the transform of a file that is rotated, or has control points or a camera model; null for any other file.
// Native space has x = column, y = -row at pixel centres.
ComPtr<IGeodataXform> MakeImageTransform(GDALDataset& dataset);

// Maps one rectangle to another, corner to corner.
ComPtr<IGeodataXform> MakeRectangleTransform(const WKSEnvelope& native, const WKSEnvelope& map,
                                             ISpatialReference* reference);

// Returns a transform that applies all of them in order, from native to map space. A single transform is returned as it
// is. Null if there is none, or if one of them is null.
ComPtr<IGeodataXform> MakeCompositeTransform(const std::vector<ComPtr<IGeodataXform>>& transforms);

}  // namespace tovi
