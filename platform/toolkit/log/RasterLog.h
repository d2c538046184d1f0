// A log for developers: lines that functions write while they bind and read. It is off unless the environment variable
// RASTER_LOG_FILE names a file when the first line is written, or the user has a file "enable_log.txt" in the temporary
// folder, which may name one. The process number is added to the file's name.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// These functions never fail, and may be called from any thread. Each call writes one line with the local time.
void RasterLogWrite(const std::string& message, const std::string& context);
void RasterLogMessage(const std::string& message);
void RasterLogLazyMessage(const std::function<std::string()>& build);  // also builds while the log is off
bool RasterLogIsEnabled();

// For messages: nothing for null, "<empty>" for an empty text.
std::string WideToNarrow(const char16_t* text);

}  // namespace tovi
