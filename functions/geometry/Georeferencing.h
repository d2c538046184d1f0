// Helpers for functions that change a raster's georeferencing or cells.
#pragma once

#include "platform/toolkit/binding/Binding.h"

namespace tovi {

// The view must have bands.
inline const Grid& NativeGridOf(const RasterView& view) { return view.bands.front().dataset->About().native; }

// Makes the view read its pixels through the transform, and gives its grid the transform's spatial reference. The
// caller sets the extent and the cells. An identity only declares the reference of the native coordinates.
void PutTransform(RasterView& view, IGeodataXform* transform);

// Returns the centres of the pixels in some rows of a block, in map coordinates.
std::vector<WKSPoint> PixelCentres(const Request& request, std::int32_t width, std::int32_t firstRow,
                                   std::int32_t endRow);

}  // namespace tovi
