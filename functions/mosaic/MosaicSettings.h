// What a host can set on a mosaic, apart from its arguments.
#pragma once

#include <mutex>

#include "platform/host/documents/Persist.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/pelmora/catalogs/MosaicFunction.h"

namespace tovi {

struct MosaicSettings {
  // ---- which items
  String whereClause = {}, extraWhereClause = {};
  ComPtr<IIdentifierSet> filterDefinition = {}, extraFilterDefinition = {};
  String lockFieldName = {}, lockRasterIds = {};
  double maxPSLimit = -1;  // below 0: none
  std::int32_t minimumPixelContribution = 1;

  // ---- the catalog's fields; the usual ones where these are empty
  String rasterFieldName = {}, minPSFieldName = {}, maxPSFieldName = {}, levelFieldName = {}, lowPSFieldName = {};
  ComPtr<IMosaicLODInfos> lodInfos = {};

  // ---- their order
  toviMosaicMethod method = toviMosaicNone;
  String orderFieldName = {};
  Variant orderBaseValue = {};
  ComPtr<IMapPoint> viewpoint = {}, viewerPoint = {};
  bool isAscending = true;
  double cellSizeTolerance = 0.8;

  // ---- how they are joined
  rstMosaicOperatorType operatorType = rstMosaicFirst;
  ComPtr<IMosaicOperator> customOperator = {};
  std::int32_t maxRastersPerMosaic = 20;  // below 0: no limit
  double blendWidth = 10;
  std::int32_t blendWidthUnits = 1;  // 1: pixels, others: units of the map
  bool checksHoles = true;
  ComPtr<Raster> fallbackRaster = {};

  // ---- where they are cut
  ComPtr<IGeometry> clipGeometry = {};
  bool clipsToFootprint = false, clipsCategories2To4 = false, clipsToBoundary = true;

  // ---- what is done to each
  bool isDodgingEnabled = false, dodgingEngineOption = false;
  ComPtr<IUnknown> itemFunction = {};
  ComPtr<IRasterFunctionArguments> itemFunctionArguments = {};

  // ---- kept for the host
  double maxCellSizeX = -1, maxCellSizeY = -1;
  bool storedFlag = true;
  ComPtr<IUnknown> footprintSymbol = {}, geoTransformation = {};
  bool sharesReference = false;  // as far as it was known when the mosaic was saved

  // Seamlines are always blended.
  rstMosaicOperatorType Operator() const { return method == toviMosaicSeamline ? rstMosaicBlend : operatorType; }
  static constexpr std::int16_t newestVersion = 9;  // of streams; 10 is read too
  void Persist(Archive& archive);
};

// The settings of one function object, which a host may change while others read. A read takes them once.
class SharedSettings {
 public:
  using Values = std::shared_ptr<const MosaicSettings>;

  Values Now() const {
    const std::lock_guard lock(m_mutex);
    return m_effective;
  }
  MosaicSettings Own() const {
    const std::lock_guard lock(m_mutex);
    return m_own;
  }
  template <class Edit>
  void Change(Edit&& edit) {
    const std::lock_guard lock(m_mutex);
    edit(m_own);
    Combine();
  }
  // What the arguments of the last Bind say counts more than what the host has set.
  void PutArguments(std::function<void(MosaicSettings&)> fromArguments) {
    const std::lock_guard lock(m_mutex);
    m_fromArguments = std::move(fromArguments);
    Combine();
  }

 private:
  void Combine() {
    auto effective = std::make_shared<MosaicSettings>(m_own);
    if (m_fromArguments) m_fromArguments(*effective);
    m_effective = std::move(effective);
  }

  mutable std::mutex m_mutex;
  MosaicSettings m_own;
  std::function<void(MosaicSettings&)> m_fromArguments;
  Values m_effective = std::make_shared<MosaicSettings>();
};

}  // namespace tovi
