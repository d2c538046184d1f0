/*
 * Implements streams in memory and the records in which objects, values, texts and arrays are
 * stored. SaveObject writes a class identifier, a length and the object's own data; LoadObject
 * reads them, creates the class, lets it load, and moves to the record's end. Values and arrays
 * can contain objects, so these functions call each other, and one depth counter per thread limits
 * them all. An object that is met again can be written as a distance back to its first record. The
 * functions that clone, assign and compare objects are built on these records and temporary
 * streams.
 */
#include "platform/runtime/Stream.h"

#include <map>

#include "platform/runtime/Class.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Nesting.h"
#include "platform/runtime/ObjectStreams.h"

namespace tovi {
namespace {

class MemoryStream : public Object<IStream> {
 public:
  HRESULT Read(void* data, std::uint32_t bytes, std::uint32_t* read) override {
    // A read at the end returns what is left, with S_FALSE: with 10 bytes, position 8 and a
    // request for 5, it copies 2.
    const std::size_t count = std::min<std::size_t>(bytes, m_bytes.size() - std::min(m_position, m_bytes.size()));
    std::memcpy(data, m_bytes.data() + m_position, count);
    m_position += count;
    if (read) *read = static_cast<std::uint32_t>(count);
    return count == bytes ? S_OK : S_FALSE;
  }
  HRESULT Write(const void* data, std::uint32_t bytes, std::uint32_t* written) override {
    return Guard([&] {
      // Bytes behind the position are overwritten, and the stream grows only by what reaches past
      // its end: with 10 bytes, writing 5 at position 8 gives 13. SaveRecord relies on this when
      // it goes back to fill in a length.
      if (m_position + bytes > m_bytes.size()) m_bytes.resize(m_position + bytes);
      std::memcpy(m_bytes.data() + m_position, data, bytes);
      m_position += bytes;
      if (written) *written = bytes;
    });
  }
  HRESULT Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) override {
    const std::size_t base = origin == SeekFromHere ? m_position : origin == SeekFromEnd ? m_bytes.size() : 0;
    const std::int64_t target = static_cast<std::int64_t>(base) + move;
    // The end itself is a valid target, since writing continues there. Positions beyond it are
    // refused.
    if (target < 0 || static_cast<std::size_t>(target) > m_bytes.size()) return E_INVALIDARG;
    m_position = static_cast<std::size_t>(target);
    if (position) *position = m_position;
    return S_OK;
  }
  HRESULT SetSize(std::uint64_t size) override {
    return Guard([&] {
      m_bytes.resize(size);
      // Keeps the position inside a stream that became shorter.
      m_position = std::min(m_position, m_bytes.size());
    });
  }
  HRESULT CopyTo(IStream* target, std::uint64_t bytes, std::uint64_t* read, std::uint64_t* written) override {
    const std::size_t count = std::min<std::uint64_t>(bytes, m_bytes.size() - m_position);
    RETURN_IF_FAILED(WriteRaw(target, m_bytes.data() + m_position, count));
    // The position moves only after the target took all bytes, so a failed copy can be repeated
    // from the same place.
    m_position += count;
    if (read) *read = count;
    if (written) *written = count;
    return S_OK;
  }
  HRESULT Commit(std::uint32_t) override { return S_OK; }
  HRESULT Revert() override { return S_OK; }
  HRESULT LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Stat(StreamStatus* out, std::uint32_t) override {
    out->size = m_bytes.size();
    return S_OK;
  }
  HRESULT Clone(IStream** out) override {
    return Guard([&] {
      auto copy = Make<MemoryStream>();
      // The copy gets its own bytes and position, so later writes to one stream do not show in the
      // other.
      copy->m_bytes = m_bytes;
      copy->m_position = m_position;
      return CopyToOut(copy, out);
    });
  }

 private:
  std::vector<char> m_bytes;
  // Never greater than the size of `m_bytes`; CopyTo subtracts it from that size without a check.
  std::size_t m_position = 0;
};

std::uint64_t Position(IStream* stream) {
  std::uint64_t position = 0;
  stream->Seek(0, SeekFromHere, &position);
  return position;
}

// The depth of nested records. It is limited, so that neither a malicious stream nor an object that contains itself
// overflows the stack.
thread_local int recordDepth = 0;
// Objects and arrays share this limit, because they can contain each other.
constexpr int deepestRecord = 1000;

HRESULT RefuseDepth() {
  return ChainError(E_FAIL, {}, {}, FormatString(u"More than %d levels of objects are nested.", deepestRecord));
}

// The records of a stream that later records may refer to, kept while the thread writes or reads the outermost record.
// Keeps the objects alive, so that no new object can get the address of one that was written.
class ReferableRecords : NotCopied {
 public:
  explicit ReferableRecords(IStream* stream) : m_stream(stream), m_outer(innermost) {
    // A nested record of the same stream does not register itself, so all its records are noted in
    // the outermost instance. Another stream, such as the temporary one of a clone made during a
    // save, gets its own instance, because positions in different streams have nothing to do with
    // each other.
    if (!m_outer || m_outer->m_stream != stream) innermost = this;
  }
  ~ReferableRecords() {
    // An instance that did not register itself leaves the current one in place.
    if (innermost == this) innermost = m_outer;
  }

  // Needs a living instance on this thread; SaveRecord and LoadObject therefore create one before
  // they call it.
  static ReferableRecords& Current() { return *innermost; }

  void NoteWritten(const ComPtr<IUnknown>& object, std::uint64_t position) {
    m_positionsOfWritten.emplace(object, position);
  }
  const std::uint64_t* PositionOf(const ComPtr<IUnknown>& object) const {
    const auto found = m_positionsOfWritten.find(object);
    return found == m_positionsOfWritten.end() ? nullptr : &found->second;
  }
  void NoteRead(std::uint64_t position, const ComPtr<IUnknown>& object) { m_objectsRead.emplace(position, object); }
  ComPtr<IUnknown> ObjectAt(std::uint64_t position) const {
    const auto found = m_objectsRead.find(position);
    return found == m_objectsRead.end() ? nullptr : found->second;
  }

 private:
  static inline thread_local ReferableRecords* innermost = nullptr;
  IStream* const m_stream;
  ReferableRecords* const m_outer;
  std::map<ComPtr<IUnknown>, std::uint64_t> m_positionsOfWritten;
  std::map<std::uint64_t, ComPtr<IUnknown>> m_objectsRead;
};

// The class identifier of a record that only contains the distance back to the record of the same object.
constexpr GUID referenceRecord = "7B0F2D1A-54C8-4E36-9A1B-C3E6D80F7295"_guid;

// The innermost record that this thread is loading.
class OpenRecord : NotCopied {
 public:
  // The constructor puts the record on top of the thread's stack and the destructor restores the
  // outer one, also when loading fails early.
  OpenRecord(IStream* from, std::uint64_t until) : stream(from), end(until), m_outer(std::exchange(innermost, this)) {}
  ~OpenRecord() { innermost = m_outer; }

  static inline thread_local const OpenRecord* innermost = nullptr;
  IStream* const stream;
  const std::uint64_t end;

 private:
  const OpenRecord* const m_outer;
};

// Keeps objects that cannot be saved. Their records have this stream's identifier as the class, and the object's index
// in the list as the length.
class SharingStream final : public MemoryStream {
 public:
  static constexpr GUID iid = "3E7B1C52-9A44-4F1D-8C06-5D2F7A91B3E8"_guid;

  HRESULT KeepObject(IUnknown* object, std::uint64_t position) {
    // SaveRecord may have failed after it wrote a header and some data, so the record is started
    // again at its first byte.
    RETURN_IF_FAILED(Seek(static_cast<std::int64_t>(position), SeekFromStart, nullptr));
    // The qualified name is needed because the member Write hides the function of the namespace.
    RETURN_IF_FAILED(tovi::Write(this, iid));
    m_objects.emplace_back(object);
    return tovi::Write(this, static_cast<std::uint32_t>(m_objects.size() - 1));
  }
  // Returns the kept object itself and not a copy, so the source and its clone share it.
  HRESULT GetKeptObject(std::uint32_t index, const GUID& wanted, void** out) const {
    return index < m_objects.size() ? m_objects[index]->QueryInterface(wanted, out) : E_FAIL;
  }

 protected:
  // Lets SaveObject and LoadObject recognize this class by a query on any stream. Other streams do
  // not answer to the identifier.
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : MemoryStream::Find(wanted); }

 private:
  // Objects are only appended, so an index that was written stays valid.
  std::vector<ComPtr<IUnknown>> m_objects;
};

// Stands in place of a length, so that a null text stays different from an empty one, whose length
// is 0.
constexpr std::uint32_t nullText = 0xFFFFFFFF;

HRESULT WriteBstr(IStream* stream, const char16_t* text) {
  // The length comes from the BSTR and not from a search for a terminator, so zero characters
  // inside the text are kept.
  return text ? Write(stream, TextView(text, SysStringLen(text))) : Write(stream, nullText);
}

HRESULT ReadBstr(IStream* stream, BSTR& out) {
  std::uint32_t length = 0;
  RETURN_IF_FAILED(Read(stream, length));
  // `out` is not touched here, so the caller must pass a BSTR that is already null.
  if (length == nullText) return S_OK;
  // The length is checked before memory is allocated, so that a damaged one cannot request
  // gigabytes. Dividing the bytes left avoids an overflow: 10 bytes allow at most 5 characters.
  if (length > BytesLeft(stream) / sizeof(char16_t)) return E_FAIL;
  BString text(String(length, u' '));
  RETURN_IF_FAILED(ReadRaw(stream, const_cast<char16_t*>(text.Get()), length * sizeof(char16_t)));
  out = text.Detach();
  return S_OK;
}

// Writes the count and then the elements. The kind is not repeated, because WriteVariant has
// written it with the value's type. A null array is written like an empty one.
HRESULT WriteArray(IStream* stream, const SAFEARRAY* array) {
  const DepthCounter nesting(recordDepth);
  if (recordDepth > deepestRecord) return RefuseDepth();
  const std::size_t count = array ? array->Count() : 0;
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(count)));
  const VARTYPE kind = array ? array->kind : VARTYPE{VT_EMPTY};
  const auto* data = array ? static_cast<const char*>(array->data) : nullptr;
  for (std::size_t i = 0; i < count; ++i) {
    if (kind == VT_VARIANT) RETURN_IF_FAILED(WriteVariant(stream, reinterpret_cast<const VARIANT*>(data)[i]));
    else if (kind == VT_BSTR) RETURN_IF_FAILED(WriteBstr(stream, reinterpret_cast<const BSTR*>(data)[i]));
    else if (kind == VT_UNKNOWN) RETURN_IF_FAILED(SaveObject(reinterpret_cast<IUnknown* const*>(data)[i], stream));
    else return WriteRaw(stream, data, count * ElementSize(kind));  // all elements at once
  }
  return S_OK;
}

HRESULT ReadArray(IStream* stream, VARTYPE kind, Variant& out) {
  const DepthCounter nesting(recordDepth);
  if (recordDepth > deepestRecord) return RefuseDepth();
  std::uint32_t count = 0;
  RETURN_IF_FAILED(Read(stream, count));
  const std::size_t size = ElementSize(kind);
  // The minimum size of an element's record: the type of a value, the length of a text, the header of an object.
  const std::size_t record = kind == VT_VARIANT ? 2 : kind == VT_BSTR ? 4 : kind == VT_UNKNOWN ? 20 : size;
  // A size of 0 means that the kind cannot be an element, and it would be a divisor here. The
  // division also limits the allocation: with 100 bytes left, at most 50 values of at least 2
  // bytes, or 5 objects with headers of 20, can follow.
  if (size == 0 || count > BytesLeft(stream) / record) return E_FAIL;
  Variant array = MakeArray(kind, count);
  auto* data = static_cast<char*>(array.parray->data);
  for (std::size_t i = 0; i < count; ++i) {
    if (kind == VT_VARIANT) {
      Variant element;
      RETURN_IF_FAILED(ReadVariant(stream, element));
      // Detach hands the content over to the array; otherwise the local element would release it
      // at the end of this pass.
      reinterpret_cast<VARIANT*>(data)[i] = element.Detach();
    } else if (kind == VT_BSTR) {
      RETURN_IF_FAILED(ReadBstr(stream, reinterpret_cast<BSTR*>(data)[i]));
    } else if (kind == VT_UNKNOWN) {
      ComPtr<IUnknown> element;
      RETURN_IF_FAILED(LoadObject(element, stream));
      reinterpret_cast<IUnknown**>(data)[i] = element.Detach();
    } else {
      RETURN_IF_FAILED(ReadRaw(stream, data, count * size));  // all elements at once
      break;
    }
  }
  // The caller's value changes only after all elements were read.
  out = std::move(array);
  return S_OK;
}

}  // namespace

ComPtr<IStream> CreateMemoryStream() { return Make<MemoryStream>(); }

HRESULT Rewind(IStream* stream) { return stream->Seek(0, SeekFromStart, nullptr); }

std::uint64_t BytesLeft(IStream* stream) {
  constexpr std::uint32_t withoutName = 1;
  StreamStatus status;
  // A stream that cannot tell its size counts as empty, so the functions that check the bytes left
  // refuse to read from it.
  if (Failed(stream->Stat(&status, withoutName))) return 0;
  const std::uint64_t position = Position(stream);
  return status.size > position ? status.size - position : 0;
}

HRESULT WriteRaw(IStream* stream, const void* value, std::size_t bytes) {
  const auto* data = static_cast<const char*>(value);
  while (bytes > 0) {
    // Streams count bytes in 32 bits, so large data are passed in parts of at most 1 GiB; 2.5 GiB
    // take three calls.
    const auto part = static_cast<std::uint32_t>(std::min<std::size_t>(bytes, 1u << 30));
    std::uint32_t written = 0;
    RETURN_IF_FAILED(stream->Write(data, part, &written));
    // A short write is a failure even if the stream reports success, because the records after it
    // would be misplaced.
    if (written != part) return E_FAIL;
    data += part;
    bytes -= part;
  }
  return S_OK;
}

HRESULT ReadRaw(IStream* stream, void* value, std::size_t bytes) {
  // Checked before the first read, so that `value` is not partly filled when the stream is too
  // short.
  if (bytes > BytesLeft(stream)) return E_FAIL;
  auto* data = static_cast<char*>(value);
  while (bytes > 0) {
    const auto part = static_cast<std::uint32_t>(std::min<std::size_t>(bytes, 1u << 30));
    std::uint32_t read = 0;
    RETURN_IF_FAILED(stream->Read(data, part, &read));
    if (read != part) return E_FAIL;
    data += part;
    bytes -= part;
  }
  return S_OK;
}

HRESULT Write(IStream* stream, TextView text) {
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(text.size())));
  return WriteRaw(stream, text.data(), text.size() * sizeof(char16_t));
}

HRESULT Read(IStream* stream, String& text) {
  std::uint32_t length = 0;
  RETURN_IF_FAILED(Read(stream, length));
  // As in ReadBstr, the length is checked before the text is allocated.
  if (length > BytesLeft(stream) / sizeof(char16_t)) return E_FAIL;
  String read(length, u' ');
  RETURN_IF_FAILED(ReadRaw(stream, read.data(), length * sizeof(char16_t)));
  text = std::move(read);
  return S_OK;
}

HRESULT WriteVariant(IStream* stream, const VARIANT& value) {
  RETURN_IF_FAILED(Write(stream, static_cast<VARTYPE>(value.vt & ~VT_BYREF)));
  if (value.vt & VT_ARRAY) return WriteArray(stream, value.parray);
  if (value.vt == VT_BSTR) return WriteBstr(stream, value.bstrVal);
  if (value.vt == VT_UNKNOWN) return SaveObject(value.punkVal, stream);
  return WriteRaw(stream, &value.llVal, ElementSize(value.vt));
}

HRESULT ReadVariant(IStream* stream, Variant& value) {
  Variant read;
  VARTYPE kind = VT_EMPTY;
  RETURN_IF_FAILED(Read(stream, kind));
  if (kind & VT_ARRAY) {
    RETURN_IF_FAILED(ReadArray(stream, static_cast<VARTYPE>(kind & ~VT_ARRAY), read));
  } else if (kind == VT_BSTR) {
    RETURN_IF_FAILED(ReadBstr(stream, read.bstrVal));
    // The type is set only after the text was read. If reading fails, `read` is still an empty
    // value, and its destructor has nothing to free.
    read.vt = kind;
  } else if (kind == VT_UNKNOWN) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(LoadObject(object, stream));
    read = object;
  } else {
    const std::size_t size = ElementSize(kind);
    // Only VT_EMPTY and VT_NULL may have no data; other kinds of size 0 are unknown. VT_VARIANT is
    // valid as the kind of an array's elements, but not as that of a single value.
    if (kind == VT_VARIANT || (size == 0 && kind != VT_EMPTY && kind != VT_NULL)) return E_FAIL;
    RETURN_IF_FAILED(ReadRaw(stream, &read.llVal, size));
    read.vt = kind;
  }
  value = std::move(read);
  return S_OK;
}

// A record is a class identifier of 16 bytes, a length of 4 bytes, and as many bytes of data. A
// null object is a header of 20 zero bytes. The length is known only after the object has saved
// itself, so a placeholder is written first and replaced afterwards.
static HRESULT SaveRecord(IUnknown* object, IStream* stream, bool clearDirty) {
  if (!object) {
    RETURN_IF_FAILED(Write(stream, GUID()));
    return Write(stream, std::uint32_t{0});
  }
  const ComPtr<IPersistStream> persist = Query<IPersistStream>(object);
  if (!persist) return E_NOINTERFACE;
  const DepthCounter nesting(recordDepth);
  if (recordDepth > deepestRecord) return RefuseDepth();
  const ReferableRecords scope(stream);
  // Current may return an outer instance instead of `scope`, namely the one that has noted the
  // earlier records of this stream.
  ReferableRecords& records = ReferableRecords::Current();
  const std::uint64_t start = Position(stream);
  // Only objects that support IWrittenOncePerDocument are tracked. The query for IUnknown gives
  // the same pointer for an object whatever interface the caller holds, so it can serve as the
  // key.
  const ComPtr<IUnknown> identity = Query<IWrittenOncePerDocument>(object) ? Query<IUnknown>(object) : nullptr;
  if (const std::uint64_t* const earlier = identity ? records.PositionOf(identity) : nullptr) {
    RETURN_IF_FAILED(Write(stream, referenceRecord));
    RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(sizeof(std::uint64_t))));
    // An object first written at 100 and met again at 500 is stored as the distance 400. Unlike an
    // absolute position, the distance stays right if the records are moved together.
    return Write(stream, start - *earlier);
  }
  GUID clsid;
  RETURN_IF_FAILED(persist->GetClassID(&clsid));
  RETURN_IF_FAILED(Write(stream, clsid));
  const std::uint64_t lengthAt = Position(stream);
  RETURN_IF_FAILED(Write(stream, std::uint32_t{0}));  // replaced below by the length
  RETURN_IF_FAILED(persist->Save(stream, clearDirty));
  const std::uint64_t end = Position(stream);
  // For a record at 100 the length is at 116 and the data begin at 120, so an end at 150 gives the
  // length 30.
  const std::uint64_t length = end - lengthAt - sizeof(std::uint32_t);
  if (length > UINT32_MAX) return E_FAIL;
  RETURN_IF_FAILED(stream->Seek(static_cast<std::int64_t>(lengthAt), SeekFromStart, nullptr));
  RETURN_IF_FAILED(Write(stream, static_cast<std::uint32_t>(length)));
  // Noted only when the record is complete, so no reference can point to one that failed. An
  // object that contains itself is therefore not found here while it is being saved, and ends at
  // the depth limit.
  if (identity) records.NoteWritten(identity, start);
  // Back to the end, so that the next record does not overwrite this one.
  return stream->Seek(static_cast<std::int64_t>(end), SeekFromStart, nullptr);
}

HRESULT SaveObject(IUnknown* object, IStream* stream, bool clearDirty) {
  const std::uint64_t start = Position(stream);
  const HRESULT result = SaveRecord(object, stream, clearDirty);
  // Only a sharing stream can keep an object that cannot be saved; with other streams the caller
  // gets E_NOINTERFACE.
  const auto sharing = result == E_NOINTERFACE ? Query<SharingStream>(stream) : nullptr;
  return sharing ? sharing->KeepObject(object, start) : result;
}

// Returns the object whose record is at a stored distance before `start`. Loads it again if it is not known, e.g.
// because the host reads the document in parts.
static HRESULT LoadReferred(IStream* stream, std::uint64_t start, ComPtr<IUnknown>& out) {
  std::uint64_t distance = 0;
  RETURN_IF_FAILED(Read(stream, distance));
  // A distance of 0 would make the reference refer to itself, and one greater than `start` would
  // lie before the stream's beginning.
  if (distance == 0 || distance > start) return E_FAIL;
  out = ReferableRecords::Current().ObjectAt(start - distance);
  if (out) return S_OK;
  // The place behind the reference is remembered, because loading the earlier record moves the
  // stream. LoadObject notes that object at its position, so a further reference in the same
  // outermost record finds it at once.
  const std::uint64_t end = Position(stream);
  RETURN_IF_FAILED(stream->Seek(static_cast<std::int64_t>(start - distance), SeekFromStart, nullptr));
  RETURN_IF_FAILED(LoadObject(out, stream));
  return stream->Seek(static_cast<std::int64_t>(end), SeekFromStart, nullptr);
}

// A null object is loaded as S_OK with a null `out`, so callers that need an object must check for
// it.
HRESULT LoadObject(const GUID& iid, void** out, IStream* stream) {
  *out = nullptr;
  const std::uint64_t start = Position(stream);
  GUID clsid;
  std::uint32_t length = 0;
  RETURN_IF_FAILED(Read(stream, clsid));
  RETURN_IF_FAILED(Read(stream, length));
  if (clsid == GUID()) return S_OK;
  // Must come before the length is checked, because in these records it is an index into the kept
  // objects.
  if (const auto sharing = clsid == SharingStream::iid ? Query<SharingStream>(stream) : nullptr)
    return sharing->GetKeptObject(length, iid, out);
  const DepthCounter nesting(recordDepth);
  if (recordDepth > deepestRecord) return RefuseDepth();
  if (length > BytesLeft(stream)) return E_FAIL;
  const ReferableRecords scope(stream);
  // A reference is resolved before a class is created, since its identifier does not belong to a
  // class.
  if (clsid == referenceRecord) {
    ComPtr<IUnknown> object;
    RETURN_IF_FAILED(LoadReferred(stream, start, object));
    return object ? object->QueryInterface(iid, out) : E_FAIL;
  }
  // Marks where this object's data end while Load runs, so that BytesLeftOfRecord can tell the
  // object how much is left for it.
  const OpenRecord record(stream, Position(stream) + length);
  const ComPtr<IPersistStream> object = Create<IPersistStream>(clsid);
  if (!object) {
    BString name;  // known if the library of the class is registered, but not loaded
    ChainError({.code = REGDB_E_CLASSNOTREG,
                .context = Succeeded(ProgIDFromCLSID(clsid, &name)) ? String(name.Text()) : StringFromGUID(clsid)});
    return E_FAIL;
  }
  RETURN_IF_FAILED(object->Load(stream));
  // Load may read less than was stored. Moving to the stored end skips the rest, so that the next
  // record is read from its first byte.
  RETURN_IF_FAILED(stream->Seek(static_cast<std::int64_t>(record.end), SeekFromStart, nullptr));
  // Stored under the record's first byte, which is the place that the distances of references lead
  // to.
  if (object.Query<IWrittenOncePerDocument>()) ReferableRecords::Current().NoteRead(start, object.Query<IUnknown>());
  return object->QueryInterface(iid, out);
}

std::uint64_t BytesLeftOfRecord(IStream* stream) {
  const OpenRecord* const record = OpenRecord::innermost;
  // The open record says nothing about a different stream, so there the whole rest of the stream
  // counts.
  if (!record || record->stream != stream) return BytesLeft(stream);
  // Gives 0, and no huge unsigned number, if the position is already past the record's end.
  return record->end - std::min(record->end, Position(stream));
}

ComPtr<IStream> CreateSharingStream() { return Make<SharingStream>(); }

// Copies the objects that can be saved, while the others appear in the copy as the same instances.
// If the source itself cannot be saved, the result is the source.
HRESULT CloneWithSharedPixels(IUnknown* source, ComPtr<IUnknown>& out) {
  if (!source) return E_INVALIDARG;
  const ComPtr<IStream> stream = CreateSharingStream();
  RETURN_IF_FAILED(SaveObject(source, stream, /*clearDirty=*/true));
  RETURN_IF_FAILED(Rewind(stream));
  return LoadObject(out, stream);
}

HRESULT CloneThroughStream(IUnknown* source, ComPtr<IUnknown>& out) {
  // A memory stream keeps no objects, so the source must be able to save itself, and so must the
  // objects it saves with SaveObject.
  if (!Query<IPersistStream>(source)) return E_INVALIDARG;
  out = nullptr;
  const ComPtr<IStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(source, stream, /*clearDirty=*/true));
  RETURN_IF_FAILED(Rewind(stream));
  return LoadObject(out, stream);
}

HRESULT CloneByStream(Unknown& object, IClone** out) {
  if (!out) return E_INVALIDARG;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> copy;
    RETURN_IF_FAILED(CloneThroughStream(object.Identity(), copy));
    return CopyToOut(copy.Query<IClone>(), out);
  });
}

HRESULT AssignByStream(Unknown& object, IClone* source) {
  if (!source) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const ComPtr<IPersistStream> target = Query<IPersistStream>(object.Identity());
    const ComPtr<IStream> stream = CreateMemoryStream();
    RETURN_IF_FAILED(SaveObject(source, stream));
    RETURN_IF_FAILED(Rewind(stream));
    GUID sourceClass, targetClass;
    std::uint32_t length = 0;
    // The header is read here and not by LoadObject, which would create a new object instead of
    // filling the existing one. After the class and the length, the stream is at the data that
    // Load expects.
    RETURN_IF_FAILED(Read(stream, sourceClass));
    RETURN_IF_FAILED(target->GetClassID(&targetClass));
    // Compared before Load, so that the target is not changed by the data of another class.
    if (sourceClass != targetClass) return E_FAIL;
    RETURN_IF_FAILED(Read(stream, length));
    return target->Load(stream);
  });
}

HRESULT IsEqualByStream(Unknown& object, IClone* other, VARIANT_BOOL* out) {
  *out = VARIANT_FALSE;
  if (!other) return S_OK;
  return Guard([&]() -> HRESULT {
    std::vector<char> saved[2];
    IUnknown* const objects[] = {object.Identity(), other};
    for (int i = 0; i < 2; ++i) {
      const ComPtr<IStream> stream = CreateMemoryStream();
      // An object that cannot be saved counts as different, which is not an error; `out` is
      // already false.
      if (Failed(SaveObject(objects[i], stream))) return S_OK;
      RETURN_IF_FAILED(Rewind(stream));
      saved[i].resize(BytesLeft(stream));
      RETURN_IF_FAILED(ReadRaw(stream, saved[i].data(), saved[i].size()));
    }
    // The saved bytes begin with the class identifier, so objects of different classes are never
    // equal, even if their data are.
    return SetOut(ToVariantBool(saved[0] == saved[1]), out);
  });
}

std::int32_t GetDocumentVersion(IStream* stream) {
  // Applies to streams that are not part of a document, such as the temporary ones above.
  std::int32_t version = newestDocumentVersion;
  if (const ComPtr<IObjectStream> document = Query<IObjectStream>(stream)) document->get_DocumentVersion(&version);
  return version;
}

std::int16_t GetClassVersion(std::int32_t documentVersion, std::span<const std::int16_t> table) {
  if (documentVersion < 0 || table.empty()) return -1;
  // The table has one entry for each document version, and the last also applies to all later
  // versions: with {1, 1, 2}, version 1 gives 1 and version 7 gives 2.
  return table[std::min<std::size_t>(static_cast<std::size_t>(documentVersion), table.size() - 1)];
}

}  // namespace tovi
