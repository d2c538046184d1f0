// Signatures that give access to cloud storage. They come with a path, and stay in the process: no document and no
// message ever contains one.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Removes the signature from a path, and remembers it: for a path in GDAL's file systems, it applies to the whole
// storage, and for a URL, to that and everything below. Other paths are returned unchanged.
String GrantCloudAccess(TextView path);
// Adds the signature to a path that GrantCloudAccess has returned, so that GDAL can open it. Keep the result secret.
String WithSignature(TextView path);

// Reads a ".zstac" catalog, which is JSON with the storages of its items and their signatures, and remembers these.
// S_FALSE if there are none.
HRESULT RegisterConnectionsInZSTAC(TextView catalog);

bool IsCloudStorage(TextView path);  // in one of GDAL's file systems for clouds, or a URL

}  // namespace tovi
