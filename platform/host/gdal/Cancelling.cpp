/*
 * Answers GDAL's progress calls: 1 continues, 0 stops the operation after setting an error.
 */
#include "platform/host/gdal/Cancelling.h"

#include <cpl_error.h>

#include "platform/parallel/Threads.h"

namespace tovi {

int ContinueUnlessCancelled(double, const char*, void*) {
  if (!IsCancelled()) return 1;
  CPLError(CE_Failure, CPLE_UserInterrupt, "Stopped.");
  return 0;
}

}  // namespace tovi
