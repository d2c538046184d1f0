// Log messages and timings of the mosaic function, for developers. A step lasts as long as its RasterProfile exists.
#pragma once

#include "functions/mosaic/ItemFields.h"
#include "platform/toolkit/inputs/Input.h"
#include "platform/toolkit/log/RasterProfile.h"

namespace tovi {

// Reading a block. The next two are the rest of this step, after the mosaic's extent and its window in the block were
// found.
RasterProfile ProfileRead(const Request& request, const PixelBlock& block);
RasterProfile ProfileAfterFindingExtent(const WKSEnvelope& mosaicExtent, const NumberPair& catalogCell);
RasterProfile ProfileAfterFindingWindow(const ItemWindow& window);
RasterProfile ProfileMakingPart(const ItemWindow& window, const PixelBlock& block);  // creating a block for the window
RasterProfile ProfileSearch(const NumberPair& catalogCell);                          // searching the catalog
RasterProfile ProfilePreparingAndJoining(std::int32_t number);  // preparing one raster and adding it to the mosaic
RasterProfile ProfilePreparing(std::int64_t identifier);        // only preparing the raster
// Steps of MosaicItems: preparing an item, and within that opening its raster, or finding it in the cache.
enum class ItemStep { Prepare, OpenUncached, UseCached };
RasterProfile ProfileItemStep(std::int64_t identifier, ItemStep step);
RasterProfile ProfileJoining(const ItemWindow& target);  // only adding the pixels of a raster
RasterProfile ProfileClipping();                         // clipping the result

void LogMosaicError(TextView message);  // for administrators of the host
// Reports which fields or settings are missing for the order of a mosaic.
void ReportMissingOrder(BasicTable& catalog, const MosaicSettings& settings);
void LogFailedSearch(HRESULT result);
void LogTooManyRasters(std::int32_t limit);
// Logs the item, its cell size, and the clause by which it was found, for hosts that log every detail.
void LogItem(Row& row, std::int32_t cellSizeField, TextView clause);

}  // namespace tovi
