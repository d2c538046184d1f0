// Fills blocks with the items of a catalog.
#pragma once

#include "functions/mosaic/ItemSearch.h"
#include "functions/mosaic/MosaicLayout.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/pelmora/function/Input.h"
#include "platform/pelmora/kernels/BoundingBoxAroundHoles.h"

namespace tovi {

// All that a bound mosaic reads from. Blocks share it.
struct MosaicSource {
  MosaicLayout layout;
  std::shared_ptr<MosaicItems> items;
  std::shared_ptr<const GeometryClipFilter> boundary;  // null: none
  PointPair ownCellSize;                               // of the mosaic, in the catalog's units
  WKSPoint corner;                                     // its upper left one, in the catalog's coordinates
};

// Serves one block.
class MosaicReader {
 public:
  MosaicReader(const MosaicSource& source, const MosaicSettings& settings, const Request& request, PixelBlock& block)
      : m_source(source), m_settings(settings), m_request(request), m_block(block) {}

  HRESULT Fill();

 private:
  HRESULT FindWindow(bool& hasPixels);
  HRESULT Search(ICursor** out) const;
  HRESULT ComposeItems(ICursor& rows);
  HRESULT ComposeItem(const PreparedItem& item);
  HRESULT ComposeRaster(const Raster& raster, const WKSEnvelope& extent, const PreparedItem* item);
  HRESULT CutToAreas();
  bool IsFull();
  bool AddsNothing(Row& row, const PreparedItem& item) const;

  const MosaicSource& m_source;
  const MosaicSettings& m_settings;
  const Request& m_request;
  PixelBlock& m_block;

  PointPair m_cell, m_catalogCell;  // of the reader, and the same in the catalog's units
  ItemWindow m_window;              // the part of the block inside the mosaic
  std::vector<std::int32_t> m_bands;
  ComPtr<PixelBlock> m_part;  // its pixels
  rstMosaicOperatorType m_operator = rstMosaicFirst;
  ComPtr<IMosaicOperator> m_object;
  std::unique_lock<std::mutex> m_objectLock;  // of an operator that all blocks have to share
  std::optional<BoundingBoxAroundHoles> m_holes;
  ItemWindow m_open;              // the part of the window that can still change
  ComPtr<IGeometry> m_uncovered;  // where no footprint has been yet
  bool m_hasCovered = false;
  std::int32_t m_composed = 0;
};

}  // namespace tovi
