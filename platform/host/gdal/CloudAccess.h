// Signatures that give access to cloud storage. They come with a path, and stay in the process: no document and no
// message ever contains one.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// Returns the path without its signature, which is stored. The signature of a path like "/vsiaz/maps/a.tif?…" applies
// to everything in "/vsiaz/maps", and that of a URL to this URL and everything below it. Returns other paths unchanged.
String StripAndStoreSignature(TextView path);
// Adds the signature to a path that StripAndStoreSignature has returned, so that GDAL can open it. Keep the result
// secret.
String WithSignature(TextView path);

// Reads a ".zstac" catalog, which is JSON with signed paths, and stores their signatures. S_FALSE if there are none.
HRESULT RegisterConnectionsInZSTAC(TextView catalog);

bool IsCloudStorage(TextView path);  // in one of GDAL's file systems for clouds, or a URL

}  // namespace tovi
