// Error information that a host shows.
#pragma once

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

// Publishes a description for the calling thread, with source and help file of `object`; without a description the text
// `message` of the library's table. Always answers E_CANCELLED, so that a caller returns it directly.
HRESULT RaiseErrorInfo(const Unknown& object, std::uint32_t message, const char16_t* description);

}  // namespace tovi
