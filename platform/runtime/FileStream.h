// Streams over files, and streams that know the version of their document.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

// Opens a stream with the content of an existing file.
HRESULT OpenFileStream(TextView path, ComPtr<IStream>& out);
// Creates a stream that `Commit` writes to the file, replacing it atomically. Without `Commit`, the file is unchanged.
ComPtr<IStream> CreateFileStream(TextView path);

// Wraps a stream to give it a document version. Adds no bytes of its own; `Commit` is passed on.
ComPtr<IObjectStream> CreateObjectStream(IStream* stream, std::int32_t documentVersion = newestDocumentVersion);

}  // namespace tovi
