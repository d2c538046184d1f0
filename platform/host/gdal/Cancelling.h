// Lets GDAL check during long operations whether the thread's work is cancelled.
#pragma once

namespace tovi {

// A GDALProgressFunc. Cancelled operations fail with CPLE_UserInterrupt, which ChainGdalError converts to E_CANCELLED.
int ContinueUnlessCancelled(double done, const char* message, void* context);

}  // namespace tovi
