// Fills blocks with the items of a catalog.
#pragma once

#include "functions/mosaic/ItemSearch.h"
#include "functions/mosaic/MosaicLayout.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/toolkit/kernels/BoundingBoxAroundHoles.h"

namespace tovi {

struct IImageSystem;

// Measures how long a step took in all reads, for the raster log.
class StepTime : NotCopied {
 public:
  explicit StepTime(const char* label) : m_label(label) {}
  ~StepTime();

  template <class Step>
  auto Measure(Step&& step) {
    const auto start = std::chrono::steady_clock::now();
    auto result = step();
    const auto elapsed = std::chrono::steady_clock::now() - start;
    m_milliseconds += std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
    ++m_count;
    return result;
  }

 private:
  const char* m_label;
  std::atomic<std::int64_t> m_milliseconds{0}, m_count{0};
};
struct ReadTimes {
  StepTime query{"MosaicFunction: total query time = "};
  StepTime fetch{"MosaicFunction: total cursor fetch time = "};
  StepTime mosaic{"MosaicFunction: total mosaic time = "};
};

// Everything that a bound mosaic reads from. All blocks share it.
struct MosaicSource {
  MosaicLayout layout;
  std::shared_ptr<MosaicItems> items;
  std::shared_ptr<const GeometryClipFilter> boundary;  // null if there is none
  NumberPair cellSizeInCatalogUnits;                   // of the mosaic
  WKSPoint upperLeftCorner;                            // of the mosaic, in the catalog's coordinates
  NumberPair overhang;  // how far items may extend beyond their footprints, see OverhangBeyondFootprint
  std::shared_ptr<ReadTimes> times = std::make_shared<ReadTimes>();
};

// Reads one block.
class MosaicReader {
 public:
  MosaicReader(const MosaicSource& source, const MosaicSettings& settings, const Request& request, PixelBlock& block)
      : m_source(source),
        m_settings(settings),
        m_request(request),
        m_block(block),
        m_fields(*source.items->Catalog()->TableFields(), settings) {}

  HRESULT Fill();

 private:
  HRESULT FindWindow(bool& hasPixels);  // sets m_window, and the extents and cell sizes
  void MakeWindowPixels();
  TextView CandidateClause() const;
  HRESULT Search(ICursor** out) const;
  HRESULT MakeOperator();
  HRESULT Compose(ICursor& rows);
  HRESULT ComposeItems(ICursor& rows, const ItemRequest& request);
  HRESULT ComposeGroups(const std::vector<ComPtr<Raster>>& groups);
  void MakeInvalidPixelsTransparent(PixelBlock& item) const;
  // `item` is null if the raster is not a single item.
  HRESULT ComposeRaster(const Raster& raster, const PreparedItem* item, rstMosaicOperatorType type);
  // Reads one item in its own pixels, for a request whose grid is that of the item's image.
  HRESULT ReadItemImage(IImageSystem& image);

  HRESULT Prepare(Row& row, const ItemRequest& request, PreparedItem& out) const;
  std::int32_t MostRasters() const;  // negative if there is no limit
  bool IsLimitReached() const;
  bool IsHidden(Row& row, const PreparedItem& item) const;
  bool HidesFurtherItems(const PreparedItem& item);  // also updates m_uncoveredArea
  bool IsWindowFull();                               // also updates m_changeableWindow

  SliceDefinition SlicesOfItems() const;
  HRESULT FindTargetWindow(const Raster& raster, const PreparedItem* item, rstMosaicOperatorType type,
                           ItemWindow& out) const;
  ComPtr<Raster> ViewOnGrid(const Raster& raster) const;
  HRESULT PutSeam(const PreparedItem& item, const ItemWindow& target, const RasterView& raster) const;
  HRESULT ClipToAreas();

  const MosaicSource& m_source;
  const MosaicSettings& m_settings;
  const Request& m_request;
  PixelBlock& m_block;
  const ItemFields m_fields;

  WKSEnvelope m_mosaicExtent;              // in the reader's spatial reference
  NumberPair m_readerCell, m_catalogCell;  // the reader's cell size, in its own units and in those of the catalog
  ItemWindow m_window;                     // the part of the block inside the mosaic
  ComPtr<ISpatialReference> m_catalogReference;
  WKSEnvelope m_catalogExtent;  // extent of the window in the catalog's coordinates; empty if it is outside the globe
  std::vector<std::int32_t> m_bands;  // the mosaic's band for each band of the block
  ComPtr<PixelBlock> m_windowPixels;  // the block itself if the window fills it
  SliceDefinition m_slicesOfItems;    // for multidimensional items
  rstMosaicOperatorType m_operator = rstMosaicFirst;
  ComPtr<IMosaicOperator> m_operatorObject;               // null for operators like First, which need none
  std::shared_ptr<std::recursive_mutex> m_operatorMutex;  // of an operator that cannot be copied for each block
  std::unique_lock<std::recursive_mutex> m_operatorLock;
  std::optional<BoundingBoxAroundHoles> m_holes;
  ItemWindow m_changeableWindow;              // the part of m_window that further items can change, relative to it
  ComPtr<IGeometry> m_uncoveredArea;          // the area that no footprint has covered so far
  bool m_footprintsDecideVisibility = false;  // and not holes in the pixels
  bool m_isDone = false;                      // further items cannot change anything
  std::int32_t m_composedCount = 0;           // number of rasters that were composed so far
};

}  // namespace tovi
