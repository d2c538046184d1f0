// Reads lists of texts whose positions matter, like one text per band, and pixel types from JSON.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/pixels/PixelType.h"

namespace tovi {

// Unlike ToStringArray, keeps empty texts. Null if an element is neither a text nor a number.
ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array);

// Explains to users why a text is not a JSON object; empty if it is one.
String FaultInJSON(TextView text);

// Reads a pixel type by its number or name: 3 or "U8". Without the member, `out` is unchanged. Fails for other values.
HRESULT GetPixelType(IJSONObject* json, const char16_t* name, rstPixelType& out);

}  // namespace tovi
