// The grid, bands and pixel type of a catalog's mosaic.
#pragma once

#include "functions/mosaic/MosaicItems.h"
#include "platform/host/rasters/SharedClasses.h"

namespace tovi {

struct MosaicLayout {
  Grid grid;
  std::int32_t bandCount = 0;
  rstPixelType pixelType = rstUnknown;
  Variant noData;
  ComPtr<IGeometry> boundary;           // the area to which the output is clipped; null if it is the extent
  bool itemsShareReference = false;     // the items have the output's spatial reference
  ComPtr<Raster> firstSample;           // all items are assumed to have its bands; null if none can be opened
  std::vector<ComPtr<Raster>> samples;  // the first few items that were opened
  bool isTypeInRasterInfo = false;      // if false, it is a type that can hold the values of the samples
  bool isBandCountInRasterInfo = false;
  std::vector<NumberKind> kinds;       // for each band, from the samples
  SharedClasses classes;               // of the samples, unless they are converted to colours
  bool joinsBeforeResampling = false;  // items are combined on the output's cells before readers interpolate
  JoinedRasters commonFacts;           // of the samples
  // The cell size of the finest sample, if the output uses the much larger cells of the first sample; else 0.
  NumberPair finerCell;
  // For a catalog whose items are slices; null if a block shows all items of its area.
  ComPtr<MultidimensionalInfo> slices;

  bool HoldsCodes() const { return !kinds.empty() && std::ranges::min(kinds) == NumberKind::Codes; }
  bool IsComplete() const {
    return pixelType != rstUnknown && grid.columns > 0 && grid.rows > 0 && grid.reference && bandCount > 0;
  }
};

// Why a catalog cannot be mosaicked.
struct LayoutProblem {
  String text;
  bool isClauseWrong = false;  // whether the where clause is the cause
};
// Uses the info first, then the catalog, and opens a few items to find out the rest. E_INVALIDARG for a catalog without
// the locations of its rasters.
HRESULT PrepareLayout(IRasterInfo3& info, MosaicItems& items, const MosaicSettings& settings, MosaicLayout& out,
                      LayoutProblem& problem);

// Returns how far an item may extend beyond a footprint made of its four corners. The footprint's edges are straight in
// the catalog's spatial reference, but not in the item's.
NumberPair OverhangBeyondFootprint(const Grid& item, ISpatialReference* catalogReference);

// Clips the layout to an area. An area as large as the extent has no effect. An area without a spatial reference gets
// the layout's.
HRESULT PutBoundary(const VARIANT& geometryOrTable, const MosaicSettings& settings, MosaicLayout& layout);

}  // namespace tovi
