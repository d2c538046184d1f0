// How this layer uses GDAL. GDAL belongs to the host: its error handler, options and cache stay unchanged.
#pragma once

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// Open option for vector data: without it, GDAL writes a .gfs file next to a GML file.
inline constexpr const char* writesNoGfsFile = "@WRITE_GFS=NO";

// Put this around any use of GDAL on this thread. GDAL's messages are then kept for ChainGdalError instead of going to
// the host, and its drivers are adapted to what the library needs.
class GdalUse : NotCopied {
 public:
  // While the process ends, GDAL cannot be used, and this constructor blocks the thread forever.
  GdalUse();
  // If the host joins its threads while the process ends, a blocked thread would be a deadlock. So the functions that
  // hosts call most use this constructor, which only blocks for a moment, and then fail if the object is false.
  struct IfStillRunning {};
  explicit GdalUse(IfStillRunning);
  explicit operator bool() const noexcept { return m_isAvailable; }
  ~GdalUse();

  static bool IsOnThisThread() noexcept;  // whether such an object exists on this thread

 private:
  const bool m_isAvailable;
};

// Adds GDAL's error on this thread to the error chain. `fallback` is the code if the error has no specific one.
HRESULT ChainGdalError(TextView context, HRESULT fallback = E_FAIL);
void NoteGdalError(const char* text, int number = 0) noexcept;  // ignored if there is one already
void ForgetGdalError() noexcept;
// Returns whether GDAL has reported an error on this thread since ForgetGdalError. GDAL returns zeros for data that it
// cannot decode, and not every such call fails.
bool HasGdalError() noexcept;

}  // namespace tovi
