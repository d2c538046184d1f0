// Opens the rasters of a catalog's items, and prepares them for a block.
#pragma once

#include "functions/mosaic/ItemFields.h"
#include "platform/host/rasters/HostOptions.h"
#include "platform/parallel/LastUsed.h"
#include "platform/parallel/Lazy.h"
#include "platform/toolkit/binding/CommonPacking.h"
#include "platform/toolkit/binding/GeoreferenceCheck.h"
#include "platform/toolkit/binding/JoinedRasters.h"
#include "platform/toolkit/kernels/DodgingEngine.h"

namespace tovi {

// What a block requests from an item.
struct ItemRequest {
  NumberPair cellSize = {};                  // of the block
  double catalogCellSize = 0;                // the same in the catalog's units
  ISpatialReference* reference = nullptr;    // of the block
  std::span<const std::int32_t> bands = {};  // of the item, one for each band of the block; empty for all bands
  rstMosaicOperatorType operatorType = rstMosaicFirst;
};

struct PreparedItem {
  ComPtr<Raster> raster;                   // a separate view of the item, still on the item's own grid
  WKSEnvelope extent;                      // limited to the bounding box of its footprint, in its own spatial reference
  ComPtr<IGeometry> clipArea;              // in the block's spatial reference; null if the item was not clipped
  std::int32_t seamWidth = 0;              // in pixels; 0 if it is not blended
  std::int32_t seamType = toviSeamInside;  // on which side of the item's border the seam lies
};

struct IRasterFunctionTemplate;

// Returns the raster with these bands. Missing ones are replaced by the last one. If `bands` is empty, returns all
// bands.
ComPtr<Raster> ChooseBands(const Raster& raster, std::span<const std::int32_t> bands);

class MosaicItems {
 public:
  MosaicItems(ComPtr<BasicTable> catalog, const ComPtr<BasicFunctionArguments>& arguments);

  // Open the tables in the arguments "Seamline" and "DodgingTable". S_OK if there is none.
  HRESULT OpenSeamlines();
  HRESULT OpenDodgingTable();
  // S_FALSE for an item that is smaller than a pixel. If a raster cannot be opened, reports it and returns E_ITEM_OPEN.
  HRESULT Prepare(Row& row, const MosaicSettings& settings, const ItemRequest& request, PreparedItem& out) const;
  // Opens the raster with the bands of the mosaic. `appliesFunction` also applies the item function and the colour
  // balancing.
  HRESULT Open(Row& row, const MosaicSettings& settings, bool appliesFunction, ComPtr<Raster>& out) const;
  // Sets the number of bands of the mosaic; 0 if it is still unknown. Items with a colormap are converted to as many
  // bands.
  void PutBandCount(std::int32_t bands) { m_bandCountOfMosaic = bands; }
  // Sets whether items with a colormap remain a single band while the band count is unknown.
  void KeepClassesOfSamples(bool areKept) { m_samplesKeepClasses = areKept; }
  // Sets which of the bands is opacity; noBand if there is none.
  void PutOpacity(const OpacityBand& opacity) { m_opacity = opacity; }
  OpacityBand Opacity() const { return m_opacity.value_or(OpacityBand()); }
  std::int32_t BandsWithoutOpacity() const { return m_bandCountOfMosaic - (Opacity().band == noBand ? 0 : 1); }
  // Returns the raster with the mosaic's number of bands, and with its opacity in the mosaic's opacity band.
  ComPtr<Raster> MatchBands(const ComPtr<Raster>& raster) const;
  // Sets the raster whose packing (scale and offset) all items get, and its NoData value if they have none.
  int OptionsOfHost() const { return m_hostOptions; }
  void PutPackingModel(ComPtr<Raster> model) { m_packingModel = std::move(model); }
  // Sets the mosaic's pixel type. Items with values that it cannot hold are reported, unless it is rstUnknown.
  void PutPixelType(rstPixelType type) { m_pixelTypeOfMosaic = type; }
  // Returns the number of bands, without opacity, of an item that has more than the mosaic; 0 if there is none.
  std::int32_t BandsOfLargerItem() const { return m_bandsOfLargerItem; }
  // Reports only the first sentence about each subject.
  void ReportOncePerSubject(TextView subject, const String& sentence) const;
  // Returns the warnings about items that were opened during Bind. Further ones are logged.
  std::vector<String> TakeWarnings();
  void CloseAll() const;       // so that all items are opened again
  void RetryFailures() const;  // so that items that could not be opened are tried again

  HRESULT ReportFailure(std::int64_t identifier) const;  // logs that an item cannot be opened, and returns E_ITEM_OPEN
  const ComPtr<BasicTable>& Catalog() const { return m_catalog; }

 private:
  // Identifies the opened raster of a row. A function may use any value of the row, and a row that is saved again has
  // new ones. Without a function, only the location of the raster matters.
  struct Key {
    std::int64_t identifier;
    Variant source;
    std::shared_ptr<const RowValues> values;
    ComPtr<IUnknown> function, arguments;
    bool isBalanced;
    bool isUnpacked;  // else its values have the scale and offset that all items share
    bool operator==(const Key& other) const {
      return identifier == other.identifier && IsEqual(source, other.source) && values == other.values &&
             function.Get() == other.function.Get() && arguments.Get() == other.arguments.Get() &&
             isBalanced == other.isBalanced && isUnpacked == other.isUnpacked;
    }
  };
  struct KeyHash {
    std::size_t operator()(const Key& key) const { return std::hash<std::int64_t>()(key.identifier); }
  };
  struct Entry {
    std::mutex mutex;
    HRESULT result = E_PENDING;  // until the raster is opened for the first time
    ComPtr<Raster> raster;
    bool wasComparedWithOthers = false;
  };
  struct ComparedItems {  // the items with which a new one is compared
    GeoreferenceCheck georeferences;
    JoinedRasters commonFacts;
  };
  struct Balancer {
    ComPtr<IDodgingEngine> engine;
  };
  struct Seam {
    double width;  // pixels
    std::int32_t type;
  };

  std::shared_ptr<Entry> EntryFor(Key key) const;
  HRESULT OpenInPackingOfModel(Variant& source, ComPtr<Raster>& out) const;
  HRESULT OpenUncached(Row& row, const Variant& sourceInRow, const MosaicSettings& settings, bool appliesFunction,
                       ComPtr<Raster>& out) const;
  bool IsBandCountKnown() const { return m_bandCountOfMosaic > 0; }
  bool ShowsColours() const { return BandsWithoutOpacity() == 3; }
  HRESULT ApplyItemFunction(Row& row, const MosaicSettings& settings, const Variant& source, ComPtr<Raster>& out) const;
  Variant GroupOf(Row& row, const MosaicSettings& settings, IRasterFunctionTemplate& itemTemplate, String& name) const;
  void Balance(std::int32_t identifier, const MosaicSettings& settings, ComPtr<Raster>& raster) const;
  ComPtr<Row> SeamlineOf(std::int64_t identifier) const;
  Seam SeamOf(Row& row, bool isSeamline, const MosaicSettings& settings, double cellSize) const;
  void Report(const String& sentence) const;
  // Reports only the first message with this format.
  template <class... Parts>
  void ReportOnce(const char16_t* format, const Parts&... parts) const {
    ReportOncePerSubject(format, FormatString(format, parts...));
  }
  void ReportMisplacement(Row& row, const Raster& item) const;
  void ReportDifferences(Row& row, const ComPtr<Raster>& item) const;
  void ReportConversion(const Row& row, rstPixelType type) const;
  HRESULT ClipItem(Row& row, const MosaicSettings& settings, const ItemRequest& request, PreparedItem& out) const;

  ComPtr<BasicTable> m_catalog, m_seamlines, m_dodgingTable;
  Variant m_seamlineArgument, m_dodgingTableArgument;
  std::int32_t m_sigmoidStrength = 0;  // of a sigmoid that is applied after balancing; 0 for none
  std::int32_t m_bandCountOfMosaic = 0;
  std::optional<OpacityBand> m_opacity;  // empty until an item was opened
  rstPixelType m_pixelTypeOfMosaic = rstUnknown;
  ComPtr<Raster> m_packingModel;
  mutable std::atomic<std::int32_t> m_bandsOfLargerItem{0};
  bool m_samplesKeepClasses = false;
  const int m_hostOptions = HostOptions::Current();                     // for the functions of items
  bool m_isBound = false;                                               // from then on, warnings are logged
  mutable std::vector<String> m_warnings;                               // collected until Bind ends
  mutable std::set<String, StringLess> m_reportedSubjects;              // subjects of earlier reports
  mutable std::map<String, ComparedItems, StringLess> m_comparedItems;  // by variable
  Lazy<Balancer> m_balancer;
  mutable std::mutex m_mutex;
  mutable LastUsed<Key, std::shared_ptr<Entry>, KeyHash> m_openedRasters;
};

}  // namespace tovi
