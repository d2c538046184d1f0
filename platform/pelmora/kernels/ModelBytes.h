// Trained models inside definitions.
#pragma once

#include <cstdint>

#include "platform/host/documents/Json.h"

namespace tovi {

// The bytes of a trained model: "SizeOfByteArray" of them, in base64url texts in "ByteArrayAsArrayOfStrings". Whole
// groups of four characters count. E_INVALIDARG without a size, E_FAIL for anything that is not that many bytes.
HRESULT ReadByteArrayAsStrings(IJSONObject* definition, std::vector<std::uint8_t>& out);

}  // namespace tovi
