/*
 * Formats log messages and passes them to the host's sink, or to standard error if there is none.
 * The sink and the level limit are atomic, so any thread can log without a lock.
 */
#include "platform/runtime/ServerLogger.h"

#include <atomic>
#include <cstdio>

namespace tovi::ServerLogger {

static std::atomic<Sink> hostSink{nullptr};
static std::atomic<std::int32_t> highestLevel{levelError};

void SetSink(Sink sink, std::int32_t mostLevel) noexcept {
  hostSink = sink;
  highestLevel = mostLevel;
}

bool WillLog(std::int32_t level) noexcept { return level <= highestLevel; }

void LogMessage(std::int32_t level, TextView source, std::int32_t code, TextView text) noexcept {
  if (!WillLog(level)) return;
  // Formatting may throw, for example when memory runs out, which would end the process in a
  // noexcept function. Guard catches this, and the message is lost.
  Guard([&] {
    const String line = FormatString(u"%ld %s %ld %s", level, source, code, text);
    if (const Sink sink = hostSink) sink(line);
    else std::fprintf(stderr, "%s\n", ToUtf8(line).c_str());
  });
}

}  // namespace tovi::ServerLogger
