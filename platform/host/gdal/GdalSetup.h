// GDAL as the layer uses it. It belongs to the host, whose handler of errors, settings and cache stay as they are.
#pragma once

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// Opening option for features: GDAL would leave what it learnt about a GML file beside it.
inline constexpr const char* writesNothingBeside = "@WRITE_GFS=NO";

// Lives while this thread works with GDAL. Its messages are kept for ChainGdalError instead of going to the host, and
// its drivers do what the library needs.
class GdalUse : NotCopied {
 public:
  // While the process ends, GDAL goes, and threads that would begin now wait for the end.
  GdalUse();
  // The end may wait for them in turn, as a host joins its threads. So what these call most asks whether GDAL is there,
  // and fails after a moment.
  struct IfThere {};
  explicit GdalUse(IfThere);
  explicit operator bool() const noexcept { return m_isThere; }
  ~GdalUse();

  static bool IsOnThisThread() noexcept;

 private:
  const bool m_isThere;
};

// Chains what GDAL said last on this thread. `fallback` is the code when the message tells of nothing special.
HRESULT ChainGdalError(TextView context, HRESULT fallback = E_FAIL);
void NoteGdalError(const char* text, int number = 0) noexcept;  // unless there is one already
void ForgetGdalError() noexcept;
// Since then, on this thread. GDAL puts zeros in place of what it cannot decode, and not every call that does so fails.
bool HasGdalError() noexcept;

}  // namespace tovi
