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

// Refuses cells in degrees if the output would be a single one, whose centre is outside the raster.
inline HRESULT CheckCells(const Binding& binding, const char16_t* size, const WKSEnvelope& raster, const Grid& out) {
  const bool isLarger = out.CellWidth() > 2 * raster.Width() && out.CellHeight() > 2 * raster.Height();
  if (!IsGeographic(out.reference) || !isLarger) return S_OK;
  return binding.Refuse(
      size, E_INVALIDARG,
      FormatString(u"The cells would be %.4g degrees wide, and the raster is %.3g.", out.CellWidth(), raster.Width()));
}

}  // namespace tovi
