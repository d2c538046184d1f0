// Compressed parts of documents, and gzip data.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

// Compresses the whole stream, regardless of its position, into an array of bytes with one zlib stream (RFC 1950).
HRESULT CompressBuffer(IStream* stream, Variant& out);
// Returns a new stream at its start. E_FAIL for other data, or if the content needs more memory than a document may
// use.
HRESULT UncompressBuffer(const VARIANT& packed, ComPtr<IStream>& out);

// Decompresses a gzip stream, and copies any other data unchanged. E_FAIL if the stream is damaged, or needs more
// memory than a document may use.
HRESULT UnpackGzip(std::span<const std::uint8_t> bytes, std::string& out);

}  // namespace tovi
