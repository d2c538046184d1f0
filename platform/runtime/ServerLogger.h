// Tells whoever runs the host of trouble that does not stop the work, and so reaches no caller as a failure.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi::ServerLogger {

inline constexpr std::int32_t levelError = 2, levelDetail = 5;

// Takes lines "level source code text", from any thread. Without a sink they go to standard error. Of messages above
// the level none are made.
using Sink = void (*)(TextView line);
void SetSink(Sink sink, std::int32_t mostLevel = levelError) noexcept;

bool WillLog(std::int32_t level) noexcept;
void LogMessage(std::int32_t level, TextView source, std::int32_t code, TextView text) noexcept;

}  // namespace tovi::ServerLogger
