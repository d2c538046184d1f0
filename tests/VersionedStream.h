#pragma once

#include "platform/runtime/Stream.h"

namespace tovi::test {

// A stream that declares the version of its document.
class VersionedStream final : public Object<IObjectStream> {
 public:
  explicit VersionedStream(std::int32_t version) : m_stream(CreateMemoryStream()), m_version(version) {}
  HRESULT Read(void* data, std::uint32_t bytes, std::uint32_t* read) override {
    return m_stream->Read(data, bytes, read);
  }
  HRESULT Write(const void* data, std::uint32_t n, std::uint32_t* w) override { return m_stream->Write(data, n, w); }
  HRESULT Seek(std::int64_t move, std::uint32_t from, std::uint64_t* at) override {
    return m_stream->Seek(move, from, at);
  }
  HRESULT SetSize(std::uint64_t size) override { return m_stream->SetSize(size); }
  HRESULT CopyTo(IStream* to, std::uint64_t n, std::uint64_t* r, std::uint64_t* w) override {
    return m_stream->CopyTo(to, n, r, w);
  }
  HRESULT Commit(std::uint32_t flags) override { return m_stream->Commit(flags); }
  HRESULT Revert() override { return m_stream->Revert(); }
  HRESULT LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Stat(StreamStatus* out, std::uint32_t flags) override { return m_stream->Stat(out, flags); }
  HRESULT Clone(IStream** out) override { return m_stream->Clone(out); }
  HRESULT Attach(IStream* stream) override {
    m_stream = stream;
    return S_OK;
  }
  HRESULT get_DocumentVersion(std::int32_t* out) override { return SetOut(m_version, out); }
  HRESULT put_DocumentVersion(std::int32_t version) override {
    m_version = version;
    return S_OK;
  }

 private:
  ComPtr<IStream> m_stream;
  std::int32_t m_version;
};

}  // namespace tovi::test
