// Log messages and timings of the mosaic function, for developers. A step lasts as long as its RasterProfile exists.
#pragma once

#include "functions/mosaic/ItemFields.h"
#include "platform/pelmora/inputs/Input.h"
#include "platform/pelmora/log/RasterProfile.h"

namespace tovi {

RasterProfile BeginRead(const Request& request, const PixelBlock& block);
RasterProfile BeginOutline(const WKSEnvelope& outline, const PointPair& catalogCell);
RasterProfile BeginWindow(const ItemWindow& window);
RasterProfile BeginPart(const ItemWindow& window, const PixelBlock& block);
RasterProfile BeginSearch(const PointPair& catalogCell);
RasterProfile BeginItem(std::int32_t number);
RasterProfile BeginImage(std::int64_t identifier);
enum class ItemStep { Prepare, OpenUncached, UseCached };
RasterProfile BeginRaster(std::int64_t identifier, ItemStep step);
RasterProfile BeginJoining(const ItemWindow& target);
RasterProfile BeginCutting();

void LogMosaicError(TextView message);  // for administrators of the host
// Reports which fields or settings are missing for the order of a mosaic.
void ReportOrder(BasicTable& catalog, const MosaicSettings& settings);
void LogFailedSearch(HRESULT result);
void LogTooManyRasters(std::int32_t limit);
// Logs the item, its cell size, and the clause by which it was found, for hosts that log every detail.
void LogItem(Row& row, std::int32_t cellSizeField, TextView clause);

}  // namespace tovi
