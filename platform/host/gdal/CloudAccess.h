// Signatures that open a storage in a cloud. They come with a path and stay in the process: no document and no message
// ever holds one.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// The path without its signature, which counts from now on: for the whole storage of a path in GDAL's file systems, for
// an address of the web and all below it. Any other path stays as it is.
String GrantCloudAccess(TextView path);
// What GDAL must be given to open a path that GrantCloudAccess has answered. Nobody else may see it.
String WithSignature(TextView path);

// A catalog of the kind ".zstac" is JSON that names the storages of its items with their signatures. They count from
// now on. S_FALSE when it holds none.
HRESULT RegisterConnectionsInZSTAC(TextView catalog);

bool IsCloudStorage(TextView path);  // of one of GDAL's file systems for clouds, or an address of the web

}  // namespace tovi
