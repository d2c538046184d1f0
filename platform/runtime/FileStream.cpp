/*
 * Offers files as streams whose content is held in memory. Opening a file reads all of it at once,
 * so the stream no longer depends on the file afterwards. A stream for writing collects its bytes
 * in an inner memory stream, and Commit passes the whole content to WriteFile. Both kinds of
 * wrapper derive from ForwardingStream and override only the calls that they change.
 */
#include "platform/runtime/FileStream.h"

#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Forwards all calls to another stream.
template <class I>
class ForwardingStream : public Object<I> {
 public:
  explicit ForwardingStream(IStream* inner) : m_inner(inner) {}

  HRESULT Read(void* data, std::uint32_t bytes, std::uint32_t* read) override {
    return m_inner->Read(data, bytes, read);
  }
  HRESULT Write(const void* data, std::uint32_t bytes, std::uint32_t* written) override {
    return m_inner->Write(data, bytes, written);
  }
  HRESULT Seek(std::int64_t move, std::uint32_t origin, std::uint64_t* position) override {
    return m_inner->Seek(move, origin, position);
  }
  HRESULT SetSize(std::uint64_t size) override { return m_inner->SetSize(size); }
  HRESULT CopyTo(IStream* target, std::uint64_t bytes, std::uint64_t* read, std::uint64_t* written) override {
    return m_inner->CopyTo(target, bytes, read, written);
  }
  HRESULT Commit(std::uint32_t flags) override { return m_inner->Commit(flags); }
  HRESULT Revert() override { return m_inner->Revert(); }
  HRESULT LockRegion(std::uint64_t offset, std::uint64_t bytes, std::uint32_t type) override {
    return m_inner->LockRegion(offset, bytes, type);
  }
  HRESULT UnlockRegion(std::uint64_t offset, std::uint64_t bytes, std::uint32_t type) override {
    return m_inner->UnlockRegion(offset, bytes, type);
  }
  HRESULT Stat(StreamStatus* out, std::uint32_t flags) override { return m_inner->Stat(out, flags); }
  // The clone comes from the inner stream, so it has nothing that a derived class adds, such as
  // the path or the document version.
  HRESULT Clone(IStream** out) override { return m_inner->Clone(out); }

 protected:
  ComPtr<IStream> m_inner;
};

// A memory stream with a path. Each Commit writes the complete current content, so it may be
// called repeatedly as the stream grows.
class FileStream final : public ForwardingStream<IStream> {
 public:
  explicit FileStream(TextView path) : ForwardingStream(CreateMemoryStream()), m_path(path) {}

  HRESULT Commit(std::uint32_t) override {
    return Guard([&]() -> HRESULT {
      ComPtr<IStream> content;
      // Reads through a clone, which has its own position, so that rewinding does not move the
      // position of the caller, who may go on writing.
      RETURN_IF_FAILED(m_inner->Clone(&content));
      RETURN_IF_FAILED(Rewind(content));
      std::vector<char> bytes(BytesLeft(content));
      RETURN_IF_FAILED(ReadRaw(content, bytes.data(), bytes.size()));
      return WriteFile(m_path, bytes);
    });
  }

 private:
  String m_path;
};

class ObjectStream final : public ForwardingStream<IObjectStream> {
 public:
  ObjectStream(IStream* stream, std::int32_t version) : ForwardingStream(stream), m_version(version) {}

  // Exchanges the stream underneath; the document version stays as it is.
  HRESULT Attach(IStream* stream) override { return SetMember(m_inner, stream); }
  HRESULT get_DocumentVersion(std::int32_t* out) override { return SetOut(m_version, out); }
  HRESULT put_DocumentVersion(std::int32_t version) override { return SetMember(m_version, version); }

 private:
  std::int32_t m_version;
};

}  // namespace

HRESULT OpenFileStream(TextView path, ComPtr<IStream>& out) {
  // Cleared first, and set only after every step has succeeded, so a failure leaves no stream from
  // an earlier call.
  out = nullptr;
  return Guard([&]() -> HRESULT {
    std::vector<char> bytes;
    RETURN_IF_FAILED(ReadFile(path, bytes));
    const ComPtr<IStream> content = CreateMemoryStream();
    RETURN_IF_FAILED(WriteRaw(content, bytes.data(), bytes.size()));
    // Writing leaves the position at the end, where a reader would find nothing.
    RETURN_IF_FAILED(Rewind(content));
    out = content;
    return S_OK;
  });
}

ComPtr<IStream> CreateFileStream(TextView path) { return Make<FileStream>(path); }

ComPtr<IObjectStream> CreateObjectStream(IStream* stream, std::int32_t documentVersion) {
  return Make<ObjectStream>(stream, documentVersion);
}

}  // namespace tovi
