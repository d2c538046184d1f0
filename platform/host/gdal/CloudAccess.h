// Signatures that open a storage in a cloud. They come with a path and stay with GDAL: no document and no message ever
// holds one.
#pragma once

#include "platform/runtime/Result.h"
#include "platform/runtime/Text.h"

namespace tovi {

// The path without its signature, which counts from now on for the whole storage; any other path as it is.
String GrantCloudAccess(TextView path);

// A catalog of the kind ".zstac" is JSON that names the storages of its items with their signatures. They count from
// now on. S_FALSE when it holds none.
HRESULT RegisterConnectionsInZSTAC(TextView catalog);

bool IsCloudStorage(TextView path);  // of one of GDAL's file systems for clouds

}  // namespace tovi
