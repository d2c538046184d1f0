// What a host can set on a mosaic, apart from its arguments.
#pragma once

#include "platform/host/tables/QueryFilter.h"
#include "platform/pelmora/arguments/Arguments.h"
#include "platform/pelmora/catalogs/MosaicFunction.h"

namespace tovi {

struct MosaicSettings {
  // ---- which items
  String whereClause = {}, extraWhereClause = {};
  ComPtr<IIdentifierSet> filterDefinition = {}, extraFilterDefinition = {};
  String lockFieldName = {}, lockRasterIds = {};  // the identifiers with commas between
  double maxPSLimit = -1;                         // below 0: none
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
  bool limitsAllReaders = false;          // also those who want all items, as an argument asks for the limit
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
  void PutLockRasterIds(TextView list);             // semicolons may stand for the commas
  static constexpr std::int16_t newestVersion = 9;  // of streams; 10 is read too
  void Persist(Archive& archive);
};

// The settings of one function object, which a host may change while others read. A read takes them once. Who speaks
// last counts: a Bind puts what its arguments say over what the host has set, and the host may change that again.
class SharedSettings {
 public:
  using Values = std::shared_ptr<const MosaicSettings>;

  Values Now() const {
    const std::lock_guard lock(m_mutex);
    return m_effective;
  }
  MosaicSettings Own() const {  // without what arguments say
    const std::lock_guard lock(m_mutex);
    return m_own;
  }
  template <class Edit>
  void Change(const Edit& edit) {
    const std::lock_guard lock(m_mutex);
    m_isChanged = true;
    edit(m_own);
    Replace(*m_effective, edit);
  }
  bool IsChanged() const {  // by a host
    const std::lock_guard lock(m_mutex);
    return m_isChanged;
  }
  template <class Edit>
  void PutArguments(const Edit& edit) {
    const std::lock_guard lock(m_mutex);
    Replace(m_own, edit);
  }

 private:
  template <class Edit>
  void Replace(const MosaicSettings& base, const Edit& edit) {
    auto changed = std::make_shared<MosaicSettings>(base);
    edit(*changed);
    m_effective = std::move(changed);
  }

  mutable std::mutex m_mutex;
  bool m_isChanged = false;
  MosaicSettings m_own;
  Values m_effective = std::make_shared<MosaicSettings>();
};

}  // namespace tovi
