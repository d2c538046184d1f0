/*
 * Times a scope from constructor to destructor and passes one line to the raster log. A
 * process-wide atomic switch is read at both ends, so a scope is logged only if profiling is on at
 * its start and its end.
 */
#include "platform/toolkit/log/RasterProfile.h"

#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

static std::atomic<bool> isProfilingOn{false};

bool RasterProfileManager::isProfiling() noexcept { return isProfilingOn; }
void RasterProfileManager::SetProfiling(bool isOn) noexcept { isProfilingOn = isOn; }

RasterProfile::RasterProfile(std::int32_t level, const char16_t* name, std::int32_t line, Formatter describe)
    : m_level(level), m_line(line), m_name(name), m_describe(std::move(describe)) {
  if (isProfilingOn) m_start = std::chrono::steady_clock::now();
}

RasterProfile::~RasterProfile() try {
  // A start still at the clock's epoch means that profiling was off in the constructor, so there
  // is no duration to report.
  if (!isProfilingOn || m_start == std::chrono::steady_clock::time_point()) return;
  const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - m_start;
  const String what = m_describe ? m_describe() : String(m_name);
  RasterLogWrite(ToUtf8(FormatString(u"%s: %.3f ms", what, taken.count())),
                 ToUtf8(FormatString(u"%s:%d level %d", m_name, m_line, m_level)));
} catch (const std::exception&) {  // a failure to write the log must not affect the operation
}

String RasterProfile::Describe(const WKSEnvelope& envelope) {
  return FormatString(u"[%.15g, %.15g, %.15g, %.15g]", envelope.xmin, envelope.ymin, envelope.xmax, envelope.ymax);
}

}  // namespace tovi
