// Lets GDAL ask, while it is busy, whether the thread's work is still wanted.
#pragma once

namespace tovi {

// A GDALProgressFunc. What was cancelled fails with CPLE_UserInterrupt, which ChainGdalError tells as E_CANCELLED.
int GoOnUnlessCancelled(double done, const char* message, void* context);

}  // namespace tovi
