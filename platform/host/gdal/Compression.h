// Packed parts of documents.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

// All bytes of the stream, wherever it stands, as one zlib stream (RFC 1950) in an array of bytes.
HRESULT CompressBuffer(IStream* stream, Variant& out);
// A new stream at its beginning. E_FAIL for what is no such array, or would fill more memory than a document may.
HRESULT UncompressBuffer(const VARIANT& packed, ComPtr<IStream>& out);

// The bytes behind a gzip stream, and any other bytes as they are. E_FAIL for a stream that is damaged, or would fill
// more memory than a document may.
HRESULT UnpackGzip(std::span<const std::uint8_t> bytes, std::string& out);

}  // namespace tovi
