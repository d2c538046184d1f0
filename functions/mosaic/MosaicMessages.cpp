#include "functions/mosaic/MosaicMessages.h"

#include "platform/runtime/ServerLogger.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

constexpr const char16_t* readScope = u"MosaicFunction::Read";  // the name of most steps of a read
constexpr const char16_t* source = u"MosaicFunction";
constexpr std::int32_t logCode = 80020;

// `line` distinguishes steps with the same name. Their description is only formatted while profiling.
template <class... Arguments>
static RasterProfile MakeProfileScope(const char16_t* name, std::int32_t line, const char16_t* format,
                                      const Arguments&... arguments) {
  if (!RasterProfileManager::isProfiling()) return {/*level=*/1, name, line};
  return {/*level=*/1, name, line, RasterProfile::make_formater(format, arguments...)};
}

static String MosaicReadMessage(const Request& request, const PixelBlock& block) {
  const Grid& grid = request.grid;
  return FormatString(u"MosaicFunction::Read (TLC=[%.1f, %.1f], Block=[%d, %d], CellSize=[%.1f, %.1f])",
                      static_cast<double>(request.column), static_cast<double>(request.row), block.Width(),
                      block.Height(), grid.CellWidth(), grid.CellHeight());
}

RasterProfile ProfileRead(const Request& request, const PixelBlock& block) {
  const Grid& grid = request.grid;
  const auto column = static_cast<double>(request.column), row = static_cast<double>(request.row);
  if (RasterLogIsEnabled()) RasterLogMessage(ToUtf8(MosaicReadMessage(request, block)));
  return MakeProfileScope(readScope, __LINE__,
                          u"MosaicFunction::Read (extent = %s, TLC = [%f, %f], Block = [%d, %d], queryExt = %s, "
                          u"CellSize=[%f, %f])",
                          grid.extent, column, row, block.Width(), block.Height(), request.Extent(block),
                          grid.CellWidth(), grid.CellHeight());
}

RasterProfile ProfileAfterFindingExtent(const WKSEnvelope& mosaicExtent, const NumberPair& catalogCell) {
  return MakeProfileScope(readScope, __LINE__, u"MosaicFunction::Read.2 (clipExt = %s, ProjCelSize = [%f, %f])",
                          mosaicExtent, catalogCell.x, catalogCell.y);
}

RasterProfile ProfileAfterFindingWindow(const ItemWindow& window) {
  const WKSEnvelope& extent = window.extent;
  return MakeProfileScope(readScope, __LINE__,
                          u"MosaicFunction::Read.3 (MinMax = [%f - %f, %f - %f], nx = %f, ny = %f)", extent.xmin,
                          extent.xmax, extent.ymin, extent.ymax, window.width, window.height);
}

RasterProfile ProfileMakingPart(const ItemWindow& window, const PixelBlock& block) {
  return MakeProfileScope(readScope, __LINE__,
                          u"MosaicFunction::Read NewExtent(nx = %f, ny = %f, nBlkCols = %f, nBlkRows = %f)",
                          window.width, window.height, block.Width(), block.Height());
}

RasterProfile ProfileSearch(const NumberPair& catalogCell) {
  return MakeProfileScope(u"MosaicFunction::Search", __LINE__, u"MosaicFunction::Search(dx = %f, dy = %f)",
                          catalogCell.x, catalogCell.y);
}

RasterProfile ProfilePreparingAndJoining(std::int32_t number) {
  if (RasterLogIsEnabled()) RasterLogMessage("MosaicFunction: Read mosaic " + std::to_string(number));
  return MakeProfileScope(readScope, __LINE__, u"MosaicFunction::Read Mosaic(%d)", number);
}

RasterProfile ProfilePreparing(std::int64_t identifier) {
  if (RasterLogIsEnabled())
    RasterLogMessage("MosaicFunction: Read mosaic - getImage, oid = " + std::to_string(identifier));
  return MakeProfileScope(readScope, __LINE__, u"MosaicFunction::Read Mosaic GetImage(%d)",
                          static_cast<std::int32_t>(identifier));
}

RasterProfile ProfileItemStep(std::int64_t identifier, ItemStep step) {
  const char16_t* const format = step == ItemStep::Prepare        ? u"MosaicFunction::GetRaster (%d)"
                                 : step == ItemStep::OpenUncached ? u"MosaicFunction::GetRaster MISS (%d)"
                                                                  : u"MosaicFunction::GetRaster HIT (%d)";
  return MakeProfileScope(u"MosaicFunction::GetRaster", __LINE__, format, static_cast<std::int32_t>(identifier));
}

RasterProfile ProfileJoining(const ItemWindow& target) {
  return MakeProfileScope(u"MosaicFunction::Mosaic", __LINE__, u"MosaicFunction::Mosaic(iCol = %d, iRow = %d)",
                          target.column, target.row);
}

RasterProfile ProfileClipping() {
  return MakeProfileScope(readScope, __LINE__, u"MosaicFunction::Read ClipGeometry()");
}

// For administrators of the host, while RasterLogMessage is for developers.
void LogMosaicError(TextView message) { ServerLogger::LogMessage(ServerLogger::levelError, source, logCode, message); }

// Returns why the method cannot order items; empty if it can.
static TextView WhyUnordered(const ItemFields& fields, const MosaicSettings& settings) {
  const bool hasCenter = fields.centerX >= 0 && fields.centerY >= 0;
  const bool hasNadir = fields.nadirX >= 0 && fields.nadirY >= 0;
  switch (settings.method) {
    case toviMosaicCenter:
    case toviMosaicNorthwest: return hasCenter ? u"" : u"the catalog has no fields CenterX and CenterY";
    case toviMosaicNadir:
    case toviMosaicViewpoint:
      if (settings.method == toviMosaicViewpoint && !settings.viewpoint) return u"there is no Viewpoint";
      return hasCenter || hasNadir ? u"" : u"the catalog has no fields NadirX and NadirY, or CenterX and CenterY";
    case toviMosaicLockRaster: return settings.lockRasterIds.empty() ? u"there are no LockRasterIDs to choose by" : u"";
    default: return {};
  }
}

void ReportMissingOrder(BasicTable& catalog, const MosaicSettings& settings) {
  const TextView missing = WhyUnordered(ItemFields(*catalog.TableFields(), settings), settings);
  if (!missing.empty())
    LogMosaicError(FormatString(u"The mosaic cannot order its rasters by its method: %s.", String(missing)));
}

void LogFailedSearch(HRESULT result) {
  RasterLogMessage("MosaicFunction::Read - query failed, error = " + std::to_string(static_cast<int>(result)));
}

void LogTooManyRasters(std::int32_t limit) {
  LogMosaicError(FormatString(u"Exceeds the maximum number of rasters per mosaic: %ld.", limit));
}

void LogItem(Row& row, std::int32_t cellSizeField, TextView clause) {
  if (!ServerLogger::WillLog(ServerLogger::levelDetail)) return;
  Variant value;
  double cellSize = 0;
  if (cellSizeField >= 0 && row.get_Value(cellSizeField, &value) == S_OK && IsNumeric(value)) To(value, cellSize);
  ServerLogger::LogMessage(
      ServerLogger::levelDetail, source, logCode,
      FormatString(u"OID = %ld, PS = %.10lf, Expression = (%s)", row.identifier, cellSize, String(clause)));
}

}  // namespace tovi
