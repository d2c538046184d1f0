// Logs problems that do not stop the work, and thus reach no caller as a failure, for the operator of the host.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi::ServerLogger {

inline constexpr std::int32_t levelError = 2, levelDetail = 5;  // less important messages have higher levels

// Receives lines "level source code text", from any thread. Without a sink, they go to standard error. Messages above
// `mostLevel` are not even formatted.
using Sink = void (*)(TextView line);
void SetSink(Sink sink, std::int32_t mostLevel = levelError) noexcept;

bool WillLog(std::int32_t level) noexcept;
void LogMessage(std::int32_t level, TextView source, std::int32_t code, TextView text) noexcept;

}  // namespace tovi::ServerLogger
