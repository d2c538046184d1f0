// The settings that a host can change on a mosaic, apart from its arguments.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"

namespace tovi {

struct MosaicSettings {
  // ---- selection of items. Of these settings, only `whereClause` also affects the extent and the bands of the mosaic.
  String whereClause = {}, extraWhereClause = {};
  ComPtr<IIdentifierSet> filterDefinition = {}, extraFilterDefinition = {};  // both apply; the extra one is not saved
  // For toviMosaicLockRaster: the only visible items, by their numbers in this field, separated by commas.
  String lockFieldName = {}, lockRasterIds = {};
  // MaxPS is the largest cell size at which an item is shown. Items for which it exceeds this limit are shown at all
  // larger cell sizes, too. A negative number is no limit.
  double maxPSLimit = -1;
  std::int32_t minimumPixelContribution = 1;  // items with fewer visible pixels are hidden, unless `checksHoles`

  // ---- the catalog's fields; empty for the default names
  String rasterFieldName = {}, minPSFieldName = {}, maxPSFieldName = {}, levelFieldName = {}, lowPSFieldName = {};
  ComPtr<IMosaicLODInfos> lodInfos = {};  // selects items by their level, if they have no MinPS and MaxPS

  // ---- order of the items
  toviMosaicMethod method = toviMosaicNone;
  String orderFieldName = {};
  Variant orderBaseValue = {};         // items whose order field is closest to it are on top
  ComPtr<IMapPoint> viewpoint = {};    // the place that is viewed; the closest items are on top
  ComPtr<IMapPoint> viewerPoint = {};  // from where it is viewed; items seen from a similar direction are on top
  bool isAscending = true;
  double cellSizeTolerance = 0.8;  // relative difference up to which the cell sizes of items are equivalent

  // ---- merging
  rstMosaicOperatorType operatorType = rstMosaicFirst;
  ComPtr<IMosaicOperator> customOperator = {};
  std::int32_t maxRastersPerMosaic = 20;  // negative if there is no limit
  bool limitsAllReaders = false;          // also readers that request all items, because an argument sets the limit
  double blendWidth = 10;
  std::int32_t blendWidthUnits = 1;  // 1: pixels, otherwise map units
  bool checksHoles = true;           // if false, footprints decide which items are visible, and not invalid pixels
  ComPtr<Raster> fallbackRaster = {};

  // ---- clipping
  ComPtr<IGeometry> clipGeometry = {};
  // Items of the categories 2 to 4, like overviews, are only clipped to their footprints with `clipsCategories2To4`.
  bool clipsToFootprint = false, clipsCategories2To4 = false, clipsToBoundary = true;

  // ---- processing of each item
  bool isDodgingEnabled = false;     // whether the colours of items are matched to each other
  bool dodgingEngineOption = false;  // values that DodgingTable lacks are computed from the pixels
  ComPtr<IUnknown> itemFunction = {};
  ComPtr<IRasterFunctionArguments> itemFunctionArguments = {};

  // ---- only stored for the host
  double maxCellSizeX = -1, maxCellSizeY = -1;
  bool storedFlag = true;
  ComPtr<IUnknown> footprintSymbol = {}, geoTransformation = {};
  bool itemsShareReference = false;  // whether the items had the mosaic's spatial reference when it was saved

  // Seamlines are always blended.
  rstMosaicOperatorType Operator() const { return method == toviMosaicSeamline ? rstMosaicBlend : operatorType; }
  void PutLockRasterIds(TextView list);             // separated by commas or semicolons
  static constexpr std::int16_t newestVersion = 9;  // of the streams that are written; 10 can be read, too
  void Persist(Archive& archive);
};

// The settings of one function object. A host may change them during reads, so each read gets them only once. The last
// change wins: Bind replaces settings of the host by its arguments, and the host may change them again.
class SharedSettings {
 public:
  using Values = std::shared_ptr<const MosaicSettings>;

  Values Current() const {
    const std::lock_guard lock(m_mutex);
    return m_current;
  }
  MosaicSettings HostSettings() const {  // without the arguments
    const std::lock_guard lock(m_mutex);
    return m_hostSettings;
  }
  // For changes by the host, which remain after the next Bind unless an argument overrides them.
  template <class Edit>
  void Change(const Edit& edit) {
    const std::lock_guard lock(m_mutex);
    m_isChanged = true;
    edit(m_hostSettings);
    Replace(*m_current, edit);
  }
  bool IsChanged() const {  // whether a host has changed a setting
    const std::lock_guard lock(m_mutex);
    return m_isChanged;
  }
  // For Bind: `edit` puts the arguments on top of the host's settings.
  template <class Edit>
  void PutArguments(const Edit& edit) {
    const std::lock_guard lock(m_mutex);
    Replace(m_hostSettings, edit);
  }

 private:
  template <class Edit>
  void Replace(const MosaicSettings& base, const Edit& edit) {
    auto changed = std::make_shared<MosaicSettings>(base);
    edit(*changed);
    m_current = std::move(changed);
  }

  mutable std::mutex m_mutex;
  bool m_isChanged = false;
  MosaicSettings m_hostSettings;
  Values m_current = std::make_shared<MosaicSettings>();
};

}  // namespace tovi
