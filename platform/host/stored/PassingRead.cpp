/*
 * Marks this thread's reads as passing when they exceed its share of GDAL's cache.
 */
#include "platform/host/stored/PassingRead.h"

#include <gdal.h>

#include "platform/parallel/Threads.h"

namespace tovi {

PassingRead::PassingRead(std::int64_t bytes) {
  s_isUnderWay = s_isUnderWay || bytes > GDALGetCacheMax64() / GetProcessorCount();
}

}  // namespace tovi
