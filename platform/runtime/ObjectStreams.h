// Objects in streams: where the record of one ends, and streams that share what cannot persist.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

// Answered by objects that lead to much else, like templates. A document that holds one in several places has its
// record once, and in the other places the way back to that.
struct ISharedRecord : Interface<> {
  static constexpr GUID iid = "C1D9A7E4-2B60-4F85-8E3D-6A94B7C20F13"_guid;
};

// Bytes from here to the end of the record that is being loaded, or of the stream when an object is loaded without one.
// By this a class tells whether an earlier build wrote its last fields.
std::uint64_t BytesLeftOfRecord(IStream* stream);

// A stream that never leaves the process. What cannot persist, like pixels in memory, is held by the stream itself, and
// loading gives the very same object.
ComPtr<IStream> CreateSharingStream();
// CloneThroughStream with such a stream: the copy shares what cannot persist.
HRESULT CloneSharing(IUnknown* source, ComPtr<IUnknown>& out);

}  // namespace tovi
