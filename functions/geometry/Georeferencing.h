// What the functions share that put a raster elsewhere on the map, or on other cells.
#pragma once

#include "platform/pelmora/binding/Binding.h"

namespace tovi {

// Of a view that has bands.
inline const Grid& NativeGridOf(const RasterView& view) { return view.bands.front().dataset->About().native; }

// The view's pixels go through the transform from now on, and its grid is in the transform's reference; extent and
// cells are the caller's to put. An identity says that the native coordinates are in its reference.
void PutTransform(RasterView& view, IGeodataXform* transform);

// The centres of the pixels in some rows of a block, on the map.
std::vector<WKSPoint> PixelCentres(const Request& request, std::int32_t width, std::int32_t firstRow,
                                   std::int32_t endRow);

}  // namespace tovi
