// Streams over files, and streams that know the version of the document they belong to.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

// The content of an existing file.
HRESULT OpenFileStream(TextView path, ComPtr<IStream>& out);
// What is written goes to the file when `Commit` is called, and then replaces it at once. Without that call the file
// stays as it was.
ComPtr<IStream> CreateFileStream(TextView path);

// Adds no bytes of its own; `Commit` passes on.
ComPtr<IObjectStream> CreateObjectStream(IStream* stream, std::int32_t documentVersion = newestDocumentVersion);

}  // namespace tovi
