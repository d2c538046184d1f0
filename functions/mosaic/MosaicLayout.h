// What the raster of a catalog is like: where it lies, its cells, bands and type.
#pragma once

#include "functions/mosaic/MosaicItems.h"

namespace tovi {

struct MosaicLayout {
  Grid grid;
  std::int32_t bandCount = 0;
  rstPixelType pixelType = rstUnknown;
  Variant noData;
  ComPtr<IGeometry> boundary;    // to which the output is cut; null: its extent
  bool sharesReference = false;  // the items have the output's
  // The first of a few items that are looked at. Its bands are taken for those of all; null: none opens.
  ComPtr<Raster> sample;
  std::vector<ComPtr<Raster>> samples;  // the few
  bool isTypeStated = false;            // otherwise the pixel type holds the numbers of the few
  bool isBandCountStated = false;
  std::vector<NumberKind> kinds;  // of the bands of the few
  SharedClasses classes;          // of the few, unless they are shown in their colours
  bool joinsFirst = false;        // the few become one on the output's cells, and readers interpolate between these
  JoinedRasters joined;           // the few
  // The finest of the few. Only where the output's are those of a first one that are much larger; else 0.
  PointPair finerCell;
  // Of a catalog whose items are slices; null when a block shows all items of its place.
  ComPtr<MultidimensionalInfo> slices;

  bool HoldsCodes() const { return !kinds.empty() && std::ranges::min(kinds) == NumberKind::Codes; }
  bool IsComplete() const {
    return pixelType != rstUnknown && grid.columns > 0 && grid.rows > 0 && grid.reference && bandCount > 0;
  }
};

// Why a catalog cannot be shown.
struct LayoutProblem {
  String text;
  bool isOfClause = false;  // which selects its rows
};
// Takes what the info tells, then what the catalog does, and for the rest looks at a few items. E_INVALIDARG for a
// catalog that does not say where its rasters are.
HRESULT PrepareLayout(IRasterInfo3& info, MosaicItems& items, const MosaicSettings& settings, MosaicLayout& out,
                      LayoutProblem& problem);

// How far an item reaches beyond a footprint of its four corners, whose edges run straight in the catalog's reference
// and not in its own.
PointPair BulgeOf(const Grid& item, ISpatialReference* ofCatalog);

// Cuts the layout to an area. One as large as the extent changes nothing; one without a reference has the layout's.
HRESULT PutBoundary(const VARIANT& geometryOrTable, const MosaicSettings& settings, MosaicLayout& layout);

// Moves the extent to whole cells, and to those of the other extent where there is one. E_FAIL when it is smaller than
// one cell. Cells that are too many for 32 bits become larger. Nothing reaches beyond the end of the map that `onMap`,
// which may be null, is the reference of.
HRESULT AlignExtent(WKSEnvelope& extent, PointPair& cell, const WKSEnvelope* reference, ISpatialReference* onMap);

}  // namespace tovi
