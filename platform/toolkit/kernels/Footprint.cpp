/*
 * Walks the border of a rectangle, moves the points and the rectangle's centre through a transform
 * if there is one, and makes a polygon and a point of them. Both public overloads end in
 * ComputeOutline and differ in the extent, transform and spatial reference they pass. Either
 * output may be null if the caller does not want it.
 */
#include "platform/toolkit/kernels/Footprint.h"

#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/Raster.h"

namespace tovi {

static HRESULT ComputeOutline(const WKSEnvelope& box, IGeodataXform* transform, ISpatialReference* reference,
                              std::int32_t points, IGeometry** outline, IMapPoint** center) {
  if (outline) *outline = nullptr;
  if (center) *center = nullptr;
  // Both outputs are already null here, so a caller that gets E_PENDING is not left with an old
  // pointer.
  if (box.IsEmpty()) return E_PENDING;
  return Guard([&]() -> HRESULT {
    // A side adds its first corner and the points after it, but not its last corner, which the
    // next side adds. With 3 points, steps is 2, the shares are 0 and 0.5, and the ring has 8
    // points.
    const int steps = std::max(points, 2) - 1;
    std::vector<WKSPoint> ring;
    const WKSPoint corners[] = {{box.xmin, box.ymax}, {box.xmax, box.ymax}, {box.xmax, box.ymin}, {box.xmin, box.ymin}};
    for (int side = 0; side < 4; ++side) {
      const WKSPoint from = corners[side], to = corners[(side + 1) % 4];
      for (int i = 0; i < steps; ++i) {
        const double share = static_cast<double>(i) / steps;
        ring.push_back({from.x + share * (to.x - from.x), from.y + share * (to.y - from.y)});
      }
    }
    ring.push_back({(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2});  // the centre, until it is transformed
    if (transform)
      RETURN_IF_FAILED(
          transform->TransformPoints(toviNativeToMap, static_cast<std::int32_t>(ring.size()), ring.data()));
    // This is the transformed centre of the box, which can differ from the centre of the
    // transformed outline.
    const WKSPoint middle = ring.back();
    ring.pop_back();
    if (center) RETURN_IF_FAILED(CopyToOut(MakePoint(middle.x, middle.y, reference), center));
    return outline ? CopyToOut(MakePolygon(ring, reference), outline) : S_OK;
  });
}

HRESULT ComputeFootprint(BasicRasterDataset& dataset, std::int32_t points, IGeometry** outline, IMapPoint** center) {
  const BasicRasterDataset::Description& about = dataset.About();
  return ComputeOutline(about.native.extent, about.transform, about.reference, points, outline, center);
}

HRESULT ComputeFootprint(const Raster& raster, std::int32_t points, IGeometry** outline, IMapPoint** center) {
  const Grid& grid = raster.view.grid;
  BasicRasterDataset* const dataset = raster.view.Dataset();
  // A view without the transform of its image is in the image's native coordinates.
  if (dataset && MovesPixels(dataset->About().transform) && !MovesPixels(raster.view.transform))
    return ComputeOutline(grid.extent, dataset->About().transform, dataset->About().reference, points, outline, center);
  return ComputeOutline(grid.extent, /*transform=*/nullptr, grid.reference, points, outline, center);
}

}  // namespace tovi
