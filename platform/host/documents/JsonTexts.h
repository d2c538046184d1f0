// Lists of texts in JSON whose places count, like one text for each band.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// Unlike ToStringArray it keeps empty texts. Null when an element is neither a text nor a number.
ComPtr<IStringArray> ToStringArrayWithEmptyValues(IJSONArray* array);

// What is wrong with a text that is no JSON object, for people; empty when nothing can be said.
String FaultInJSON(TextView text);

}  // namespace tovi
