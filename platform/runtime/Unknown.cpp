/*
 * Counts references and answers QueryInterface for objects derived from Unknown. A lookup starts
 * in Self, which asks the class's Find, then answers IUnknown itself and last creates a tear-off
 * for class identity or error support. References to an interface from Find go to the controlling
 * object, which is another object after aggregation, while references to Self change the object's
 * own count and delete it at zero.
 */
#include "platform/runtime/Unknown.h"

#include "platform/runtime/Class.h"

namespace tovi {
namespace {

std::atomic<std::int32_t> liveCount{0};

// A tear-off: a small object that implements an interface and is created on each request. It has its own reference
// count, keeps its owner alive, and forwards QueryInterface to it.
template <class I>
class TearOff : public I {
 public:
  explicit TearOff(Unknown& owner) noexcept : m_owner(&owner) { owner.Identity()->AddRef(); }

  HRESULT QueryInterface(const GUID& wanted, void** out) noexcept override {
    return m_owner->Identity()->QueryInterface(wanted, out);
  }
  std::uint32_t AddRef() noexcept override { return ++m_count; }
  std::uint32_t Release() noexcept override {
    const std::uint32_t left = --m_count;
    if (left == 0) {
      // The owner is read before the delete destroys this member, and released last because that
      // may delete the owner too.
      IUnknown* owner = m_owner->Identity();
      delete this;
      owner->Release();
    }
    return left;
  }

 protected:
  virtual ~TearOff() = default;
  Unknown* m_owner;

 private:
  std::atomic<std::uint32_t> m_count{1};
};

class ClassIdentity final : public TearOff<IClassID> {
 public:
  using TearOff::TearOff;
  HRESULT get_CLSID(GUID* out) override { return m_owner->GetClassID(out); }
  HRESULT get_ProgID(char16_t** out) override {
    if (!out) return E_POINTER;
    GUID clsid;
    if (Failed(m_owner->GetClassID(&clsid))) return E_FAIL;
    BString text;
    RETURN_IF_FAILED(ProgIDFromCLSID(clsid, &text));
    *out = text.Detach();
    return S_OK;
  }
};

class ErrorSupport final : public TearOff<ISupportErrorInfo> {
 public:
  using TearOff::TearOff;
  HRESULT InterfaceSupportsErrorInfo(const GUID&) override { return S_OK; }
};

template <class T>
HRESULT TearOffFrom(Unknown& owner, void** out) noexcept {
  // The count of a new tear-off starts at 1. This is the caller's reference, so no AddRef follows.
  T* object = new (std::nothrow) T(owner);
  *out = object;
  return object ? S_OK : E_OUTOFMEMORY;
}

}  // namespace

Unknown::Unknown() noexcept : m_controlling(&m_self) {
  m_self.owner = this;
  ++liveCount;
}
Unknown::~Unknown() { --liveCount; }

std::int32_t Unknown::LiveCount() noexcept { return liveCount; }
void Unknown::CountServerLock(bool lock) noexcept { liveCount += lock ? 1 : -1; }

HRESULT Unknown::GetClassID(GUID*) { return S_OK; }

HRESULT Unknown::Self::QueryInterface(const GUID& wanted, void** out) noexcept {
  if (!out) return E_POINTER;
  *out = owner->Find(wanted);
  if (*out) {
    owner->m_controlling->AddRef();
    return S_OK;
  }
  // Object's Find does not match IUnknown, so the answer is this one Self. IsSameObject relies on
  // that stable pointer.
  if (wanted == IUnknown::iid) {
    AddRef();
    *out = static_cast<IUnknown*>(this);
    return S_OK;
  }
  if (wanted == IClassID::iid) return TearOffFrom<ClassIdentity>(*owner, out);
  if (wanted == ISupportErrorInfo::iid && owner->ErrorSource()) return TearOffFrom<ErrorSupport>(*owner, out);
  return E_NOINTERFACE;
}

std::uint32_t Unknown::Self::AddRef() noexcept { return ++owner->m_count; }

std::uint32_t Unknown::Self::Release() noexcept {
  const std::uint32_t left = --owner->m_count;
  if (left == 0) delete owner;
  return left;
}

bool Unknown::AddRefIfAlive() noexcept {
  std::uint32_t count = m_count;
  // A failed exchange reloads the count, so the loop ends when it is zero and a dying object is
  // not revived.
  while (count > 0 && !m_count.compare_exchange_weak(count, count + 1)) {}
  return count > 0;
}

}  // namespace tovi
