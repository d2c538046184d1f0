// Persisting objects: where an object's record ends, and streams that share objects that cannot be persisted.
#pragma once

#include "platform/runtime/Stream.h"

namespace tovi {

// Implemented by objects that refer to many others, like templates. If a document contains such an object several
// times, it is written once, and the other places refer to its record.
struct IWrittenOncePerDocument : Interface<> {
  static constexpr GUID iid = "C1D9A7E4-2B60-4F85-8E3D-6A94B7C20F13"_guid;
};

// Returns the bytes left in the record that is being loaded, or in the stream if an object is loaded without a record.
// Classes use this to detect whether an earlier version wrote the record without their newest fields.
std::uint64_t BytesLeftOfRecord(IStream* stream);

// Creates a stream that is used only within this process. Objects that cannot be persisted, like pixels in memory, are
// kept by reference, and loading returns the same object.
ComPtr<IStream> CreateSharingStream();
// Like CloneThroughStream, but the copy shares the objects that cannot be persisted.
HRESULT CloneWithSharedPixels(IUnknown* source, ComPtr<IUnknown>& out);

}  // namespace tovi
