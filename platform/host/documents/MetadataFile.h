// The metadata of a dataset are in a file next to it, with the same name plus ".xml".
#pragma once

#include "platform/host/documents/Metadata.h"

namespace tovi {

inline String MetadataFileOf(const String& dataset) { return dataset + u".xml"; }
HRESULT ReadMetadataOf(const String& dataset, IMetadataDocument** out);       // null if there is no file
HRESULT WriteMetadataOf(const String& dataset, IMetadataDocument* document);  // E_FAIL if the dataset has no file
void CopyMetadataFile(const String& dataset, const String& copy);             // if there is one; failures are ignored

}  // namespace tovi
