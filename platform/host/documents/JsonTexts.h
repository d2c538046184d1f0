// Lists of texts in JSON whose places count, like one text for each band.
#pragma once

#include "platform/host/documents/Json.h"
#include "platform/host/pixels/PixelType.h"

namespace tovi {

// Unlike ToStringArray it keeps empty texts. Null when an element is neither a text nor a number.
ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array);

// What is wrong with a text that is no JSON object, for people; empty when nothing can be said.
String FaultInJSON(TextView text);

// A pixel type by its number or its name: 3 or "U8". Without the member `out` stays; what is neither is a failure.
HRESULT GetPixelType(IJSONObject* json, const char16_t* name, rstPixelType& out);

}  // namespace tovi
