/*
 * Marks the thread when a read exceeds one processor's share of GDAL's cache.
 */
#include "platform/host/stored/UncachedRead.h"

#include <gdal.h>

#include "platform/parallel/Threads.h"

namespace tovi {

UncachedRead::UncachedRead(std::int64_t bytes) {
  s_isUnderWay = s_isUnderWay || bytes > GDALGetCacheMax64() / GetProcessorCount();
}

}  // namespace tovi
