// Byte streams, and the format in which objects, values and texts are persisted in them. Numbers are little-endian.
// Each stored count is checked against the rest of the stream before memory is allocated for it.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

enum StreamSeek : std::uint32_t { SeekFromStart = 0, SeekFromHere = 1, SeekFromEnd = 2 };

struct StreamStatus {
  std::uint64_t size = 0;
};

struct ISequentialStream : Interface<> {
  static constexpr GUID iid = "0C733A30-2A1C-11CE-ADE5-00AA0044773D"_guid;
  // Returns S_FALSE and a smaller count at the end of the stream.
  virtual HRESULT Read(void* data, std::uint32_t bytes, std::uint32_t* read) = 0;
  virtual HRESULT Write(const void* data, std::uint32_t bytes, std::uint32_t* written) = 0;
};

struct IStream : Interface<ISequentialStream> {
  static constexpr GUID iid = "0000000C-0000-0000-C000-000000000046"_guid;
  virtual HRESULT Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) = 0;
  virtual HRESULT SetSize(std::uint64_t size) = 0;
  virtual HRESULT CopyTo(IStream* target, std::uint64_t bytes, std::uint64_t* read, std::uint64_t* written) = 0;
  virtual HRESULT Commit(std::uint32_t flags) = 0;
  virtual HRESULT Revert() = 0;
  virtual HRESULT LockRegion(std::uint64_t offset, std::uint64_t bytes, std::uint32_t type) = 0;
  virtual HRESULT UnlockRegion(std::uint64_t offset, std::uint64_t bytes, std::uint32_t type) = 0;
  virtual HRESULT Stat(StreamStatus* out, std::uint32_t flags) = 0;
  virtual HRESULT Clone(IStream** out) = 0;
};

// Creates an empty stream in memory that grows when written to.
ComPtr<IStream> CreateMemoryStream();

HRESULT Rewind(IStream* stream);
// Returns the number of bytes from the current position to the end.
std::uint64_t BytesLeft(IStream* stream);

// These transfer all bytes or fail; a failed read leaves the value unchanged.
HRESULT WriteRaw(IStream* stream, const void* value, std::size_t bytes);
HRESULT ReadRaw(IStream* stream, void* value, std::size_t bytes);
template <class T>
requires std::is_trivially_copyable_v<T> HRESULT Write(IStream* stream, const T& value) {
  return WriteRaw(stream, &value, sizeof value);
}
template <class T>
requires std::is_trivially_copyable_v<T> HRESULT Read(IStream* stream, T& value) {
  return ReadRaw(stream, &value, sizeof value);
}
HRESULT Write(IStream* stream, TextView text);
HRESULT Read(IStream* stream, String& text);
HRESULT WriteVariant(IStream* stream, const VARIANT& value);
HRESULT ReadVariant(IStream* stream, Variant& value);

struct IPersist : Interface<> {
  static constexpr GUID iid = "0000010C-0000-0000-C000-000000000046"_guid;
  virtual HRESULT GetClassID(GUID* out) = 0;
};

struct IPersistStream : Interface<IPersist> {
  static constexpr GUID iid = "00000109-0000-0000-C000-000000000046"_guid;
  virtual HRESULT IsDirty() { return S_OK; }
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, bool clearDirty) = 0;
  virtual HRESULT GetSizeMax(std::uint64_t*) { return E_NOTIMPL; }
};

// A byte stream that knows the version of its document.
struct IObjectStream : Interface<IStream> {
  static constexpr GUID iid = "18A45BA7-1266-11D1-86AD-0000F8751720"_guid;
  virtual HRESULT Attach(IStream* stream) = 0;  // reads and writes the bytes of this stream from now on
  virtual HRESULT get_DocumentVersion(std::int32_t* out) = 0;
  virtual HRESULT put_DocumentVersion(std::int32_t version) = 0;
};

// Writes the class identifier, the length of the data, and the data that the object saves. Null has a record too. If
// the object has no IPersistStream, writes nothing and returns E_NOINTERFACE.
HRESULT SaveObject(IUnknown* object, IStream* stream, bool clearDirty = false);
// Creates an object from its record, and moves to the end of the record, even if the object did not read all of it.
// Only registered classes are created.
HRESULT LoadObject(const GUID& iid, void** out, IStream* stream);
template <class T>
HRESULT LoadObject(ComPtr<T>& out, IStream* stream) {
  void* answer = nullptr;
  const HRESULT result = LoadObject(T::iid, &answer, stream);
  out = ComPtr<T>::Attach(static_cast<T*>(answer));
  return result;
}

// Copies an object by saving and loading it.
HRESULT CloneThroughStream(IUnknown* source, ComPtr<IUnknown>& out);

// Implement IClone for classes that persist. Objects are copied and compared by the data that they save.
HRESULT CloneByStream(Unknown& object, IClone** out);
HRESULT AssignByStream(Unknown& object, IClone* source);  // E_FAIL if the class differs, leaving the object unchanged
HRESULT IsEqualByStream(Unknown& object, IClone* other, VARIANT_BOOL* out);

// Returns the version of the document that a stream belongs to; the newest if the stream has none.
inline constexpr std::int32_t newestDocumentVersion = 370;
std::int32_t GetDocumentVersion(IStream* stream);
// Returns the version in which a class is stored in a document: the table's entry for the document version, or its last
// entry for newer documents. Below 1, the class cannot be stored in that document.
std::int16_t GetClassVersion(std::int32_t documentVersion, std::span<const std::int16_t> table);

}  // namespace tovi
