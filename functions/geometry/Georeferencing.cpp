#include "functions/geometry/Georeferencing.h"

#include "platform/host/geometry/Transforms.h"

namespace tovi {

void PutTransform(RasterView& view, IGeodataXform* transform) {
  const Grid& native = NativeGridOf(view);
  const ComPtr<ISpatialReference> reference = MapReferenceOf(transform);
  view.transform = transform;
  view.grid.reference = MovesPixels(transform) || IsValidSpatialReference(reference) ? reference : native.reference;
  // Views ignore identity transforms, and would reproject the native coordinates instead of assigning the reference.
  if (!MovesPixels(transform) && !IsSameSpatialReference(view.grid.reference, native.reference))
    view.transform = MakeRectangleTransform(native.extent, native.extent, reference);
}

std::vector<WKSPoint> PixelCentres(const Request& request, std::int32_t width, std::int32_t firstRow,
                                   std::int32_t endRow) {
  std::vector<WKSPoint> centres;
  for (std::int32_t row = firstRow; row < endRow; ++row)
    for (std::int32_t column = 0; column < width; ++column)
      centres.push_back({request.X(column + 0.5), request.Y(row + 0.5)});
  return centres;
}

}  // namespace tovi
