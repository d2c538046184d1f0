// The metadata of a dataset are a file beside its own, called like it with ".xml" behind.
#pragma once

#include "platform/host/documents/Metadata.h"

namespace tovi {

inline String MetadataFileOf(const String& dataset) { return dataset + u".xml"; }
HRESULT ReadMetadataOf(const String& dataset, IMetadataDocument** out);       // null without a file
HRESULT WriteMetadataOf(const String& dataset, IMetadataDocument* document);  // E_FAIL while the dataset has no file
void CopyMetadataFile(const String& dataset, const String& copy);  // if there is one; a copy does without it too

}  // namespace tovi
