// What the raster of a catalog is like: where it lies, its cells, bands and type.
#pragma once

#include "functions/mosaic/MosaicItems.h"

namespace tovi {

struct MosaicLayout {
  Grid grid;
  std::int32_t bandCount = 0;
  rstPixelType pixelType = rstUnknown;
  Variant noData;
  PointPair maxCellSize;         // at which the mosaic shows
  ComPtr<IGeometry> boundary;    // to which the output is cut; null: its extent
  bool sharesReference = false;  // the items have the output's
  // One of the first items, whose bands and numbers are taken for those of all; null: none opens.
  ComPtr<Raster> sample;
  // Of a catalog whose items are slices; null when a block shows all items of its place.
  ComPtr<MultidimensionalInfo> slices;

  bool IsComplete() const {
    return pixelType != rstUnknown && grid.columns > 0 && grid.rows > 0 && grid.reference && bandCount > 0;
  }
};

// Takes what the info tells, then what the catalog does, and for the rest looks at one of the first items. E_INVALIDARG
// for a catalog that does not say where its rasters are.
HRESULT PrepareLayout(IRasterInfo3& info, MosaicItems& items, const MosaicSettings& settings, MosaicLayout& out);

// Cuts the layout to an area. One as large as the extent, or without a reference, changes nothing.
HRESULT PutBoundary(IUnknown* geometryOrTable, const MosaicSettings& settings, MosaicLayout& layout);

// Moves the extent to whole cells, and to those of the other extent where there is one. E_FAIL when it is smaller than
// one cell. Cells that are too many for 32 bits become larger. Nothing reaches beyond the end of the map that `onMap`,
// which may be null, is the reference of.
HRESULT AlignExtent(WKSEnvelope& extent, PointPair& cell, const WKSEnvelope* reference, ISpatialReference* onMap);

}  // namespace tovi
