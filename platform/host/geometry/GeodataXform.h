// Transforms between the native space of an image and the space of a map.
#pragma once

#include "platform/host/geometry/Geometry.h"

class GDALDataset;

namespace tovi {

enum toviTransformDirection : std::int32_t { toviNativeToMap = 0, toviMapToNative = 1 };

struct IGeodataXform : Interface<> {
  static constexpr GUID iid = "5E6CF525-4E74-419B-946F-7DA9BFDF815D"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** out) = 0;  // of the map side
  virtual HRESULT put_SpatialReference(ISpatialReference* reference) = 0;
  // In place; a point that cannot be carried becomes empty.
  virtual HRESULT TransformPoints(toviTransformDirection direction, std::int32_t count, WKSPoint* points) = 0;
  // In place: the box around the images of 21 points a side; E_FAIL and unchanged when none maps.
  virtual HRESULT TransformExtent(toviTransformDirection direction, IEnvelope* extent) = 0;
};

// Marks a transform that leaves the pixel grid alone and only carries a reference.
struct IIdentityTransform : Interface<> {
  static constexpr GUID iid = "476EA691-0668-4A2D-B575-9B1FA74455E4"_guid;
};

// Whether pixels move: false for null and for identities.
inline bool IsRealTransform(IGeodataXform* transform) { return transform && !Query<IIdentityTransform>(transform); }

ComPtr<IGeodataXform> MakeIdentityTransform(ISpatialReference* reference);
// The placement of a file that is rotated, or placed by control points or a camera model; null for any other file. The
// native space has x = column, y = -row at the centres of pixels.
ComPtr<IGeodataXform> MakeImageTransform(GDALDataset& dataset);

// Lays one rectangle on another, corner to corner.
ComPtr<IGeodataXform> MakeRectangleTransform(const WKSEnvelope& native, const WKSEnvelope& map,
                                             ISpatialReference* reference);

// From native to map space through all of them, the first one first. One is itself; null for none, and when one is
// null.
ComPtr<IGeodataXform> JoinTransforms(const std::vector<ComPtr<IGeodataXform>>& transforms);

}  // namespace tovi
