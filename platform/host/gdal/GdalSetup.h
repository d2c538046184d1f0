// GDAL as the layer uses it: set up once, its messages kept for the thread instead of printed.
#pragma once

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// Opening option for features: GDAL would leave what it learnt about a GML file beside it.
inline constexpr const char* writesNothingBeside = "@WRITE_GFS=NO";

void SetUpGdal();  // on each thread that uses it
// Chains what GDAL said last on this thread. `fallback` is the code when the message tells of nothing special.
HRESULT ChainGdalError(TextView context, HRESULT fallback = E_FAIL);
void ForgetGdalError() noexcept;
bool HasGdalError() noexcept;  // since then, on this thread
// Decoders of JPEG fill in grey where the data end too early, and only warn. Here that is an error like others.
bool GdalMadeUpPixels() noexcept;

}  // namespace tovi
