#include "platform/host/gdal/GdalSetup.h"

#include <cpl_conv.h>
#include <cpl_error.h>
#include <gdal_priv.h>

#include <cstring>
#include <mutex>

namespace tovi {
namespace {

// Kept in a plain array: GDAL also speaks while threads and the process end.
struct LastMessage {
  char text[500] = "";
  CPLErrorNum number = CPLE_None;
  bool madeUpPixels = false;
};
thread_local LastMessage last;

void CPL_STDCALL Remember(CPLErr severity, CPLErrorNum number, const char* text) {
  const bool endsEarly = severity == CE_Warning && strcasestr(text, "premature end");
  last.madeUpPixels = last.madeUpPixels || endsEarly;
  if (severity < CE_Failure && !endsEarly) return;
  if (last.text[0]) return;  // the first failure tells the reason, the later ones what it led to
  std::strncpy(last.text, text, sizeof last.text - 1);
  last.number = number;
}

}  // namespace

void SetUpGdal() {
  static const bool done = [] {
    CPLSetErrorHandler(Remember);
    GDALAllRegister();
    // GDAL takes 5 % of the memory by default; a chain reads each pixel about once.
    if (!CPLGetConfigOption("GDAL_CACHEMAX", nullptr)) GDALSetCacheMax64(std::int64_t{256} << 20);
    // Opening one file would list its whole folder, several times. GDAL then asks for each side file by its name.
    if (!CPLGetConfigOption("GDAL_DISABLE_READDIR_ON_OPEN", nullptr))
      CPLSetConfigOption("GDAL_DISABLE_READDIR_ON_OPEN", "YES");
    return true;
  }();
  (void)done;
}

void ForgetGdalError() noexcept { last = {}; }
bool HasGdalError() noexcept { return last.text[0] != 0; }
bool GdalMadeUpPixels() noexcept { return last.madeUpPixels; }

HRESULT ChainGdalError(TextView context, HRESULT fallback) {
  const HRESULT code = last.number == CPLE_OutOfMemory     ? E_OUTOFMEMORY
                       : last.number == CPLE_UserInterrupt ? E_CANCELLED
                                                           : fallback;
  const String message = FromUtf8(last.text);
  ForgetGdalError();
  return ChainError(code, context, {}, message);
}

}  // namespace tovi
