// Signatures that open a storage in a cloud. They come with a path and stay with GDAL: no document and no message ever
// holds one.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

// The path without its signature, which counts from now on for the whole storage; any other path as it is.
String GrantCloudAccess(TextView path);

}  // namespace tovi
