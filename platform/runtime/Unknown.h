// The object model: interfaces are structs of pure virtual functions. Objects count their references, and
// QueryInterface returns the interfaces that their class lists.
#pragma once

#include <atomic>
#include <utility>

#include "platform/runtime/Guid.h"
#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Result.h"

namespace tovi {

struct IUnknown {
  static constexpr GUID iid = "00000000-0000-0000-C000-000000000046"_guid;
  virtual HRESULT QueryInterface(const GUID& iid, void** out) noexcept = 0;
  virtual std::uint32_t AddRef() noexcept = 0;
  virtual std::uint32_t Release() noexcept = 0;

 protected:
  ~IUnknown() = default;
};

// Every interface derives from Interface<Parent>. An object that supports an interface also supports its parents.
template <class Parent = IUnknown>
struct Interface : Parent {
  using Base = Parent;

 protected:
  ~Interface() = default;
};

// Owns one reference to an object.
template <class T>
class ComPtr {
 public:
  ComPtr() noexcept = default;
  ComPtr(std::nullptr_t) noexcept {}
  ComPtr(T* object) noexcept : m_object(object) {
    if (m_object) m_object->AddRef();
  }
  ComPtr(const ComPtr& other) noexcept : ComPtr(other.m_object) {}
  ComPtr(ComPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> ComPtr(const ComPtr<U>& other)
  noexcept : ComPtr(static_cast<T*>(other.Get())) {}
  ~ComPtr() {
    if (m_object) m_object->Release();
  }
  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(m_object, other.m_object);
    return *this;
  }

  // Takes ownership of the caller's reference.
  static ComPtr Attach(T* object) noexcept {
    ComPtr pointer;
    pointer.m_object = object;
    return pointer;
  }
  T* Detach() noexcept { return std::exchange(m_object, nullptr); }

  T* Get() const noexcept { return m_object; }
  T* operator->() const noexcept { return m_object; }
  T& operator*() const noexcept { return *m_object; }
  operator T*() const noexcept { return m_object; }

  // Releases the object and returns the address to fill.
  T** operator&() noexcept {
    *this = nullptr;
    return &m_object;
  }

  // Returns the object as another interface; null if it does not support it.
  template <class U>
  ComPtr<U> Query() const noexcept;

 private:
  T* m_object = nullptr;
};

// Returns the object as interface U; null if the object is null or does not support it.
template <class U, class T>
ComPtr<U> Query(T* object) noexcept {
  void* answer = nullptr;
  if (object) object->QueryInterface(U::iid, &answer);
  return ComPtr<U>::Attach(static_cast<U*>(answer));
}
template <class T>
template <class U>
ComPtr<U> ComPtr<T>::Query() const noexcept {
  return tovi::Query<U>(m_object);
}

// Returns an object through an out-pointer, with a new reference. The object may be null, the out-pointer may not.
template <class T>
HRESULT CopyToOut(T* object, std::type_identity_t<T>** out) noexcept {
  if (!out) return E_POINTER;
  if (object) object->AddRef();
  *out = object;
  return S_OK;
}
template <class T, class U>
HRESULT CopyToOut(const ComPtr<T>& object, U** out) noexcept {
  return CopyToOut(static_cast<U*>(object.Get()), out);
}

// Returns a plain value or null through an out-pointer. `result` may be more specific than S_OK.
template <class T>
HRESULT SetOut(std::type_identity_t<T> value, T* out, HRESULT result = S_OK) noexcept {
  if (!out) return E_POINTER;
  *out = value;
  return result;
}

// Implements a simple put_ method: assigns the value to the member.
template <class T, class Value = T>
HRESULT SetMember(T& member, const Value& value) {
  member = value;
  return S_OK;
}

// Guard for methods that return an object or a text: sets it to null unless `work` fills it.
template <class T, class Work>
HRESULT GuardOut(T** out, const Work& work) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard(work);
}

// Returns whether two pointers refer to the same object, by comparing their IUnknown pointers.
template <class T, class U>
bool IsSameObject(T* a, U* b) noexcept {
  return Query<IUnknown>(a).Get() == Query<IUnknown>(b).Get();
}

// Base of all objects: reference count, interface lookup, aggregation, identity.
class Unknown : NotCopied {
 public:
  virtual ~Unknown();

  // The object's own IUnknown. It counts references to the object itself, even if the object is aggregated.
  IUnknown* Identity() noexcept { return &m_self; }
  // Adds a reference unless the last one was released. For lists that do not own their objects.
  bool AddRefIfAlive() noexcept;
  // Aggregates the object into `outer`, which owns Identity() and handles the IUnknown calls of all other interfaces.
  void JoinAggregate(IUnknown* outer) noexcept { m_controlling = outer; }

  // Returns the class identifier; leaves `out` unchanged if the class has none.
  virtual HRESULT GetClassID(GUID* out);
  // Source and help file for error information. A class with a source supports ISupportErrorInfo.
  virtual const char16_t* ErrorSource() const noexcept { return nullptr; }
  virtual const char16_t* ErrorHelpFile() const noexcept { return nullptr; }

  // Returns the number of living objects in the process, including those of all libraries.
  static std::int32_t LiveCount() noexcept;
  static void CountServerLock(bool lock) noexcept;  // for IClassFactory::LockServer, which counts like an object

 protected:
  Unknown() noexcept;
  IUnknown* Controlling() const noexcept { return m_controlling; }
  // Returns the object's pointer for an interface, without adding a reference; null if the class does not list it.
  virtual void* Find(const GUID& iid) noexcept = 0;

 private:
  struct Self final : IUnknown {
    HRESULT QueryInterface(const GUID& iid, void** out) noexcept override;
    std::uint32_t AddRef() noexcept override;
    std::uint32_t Release() noexcept override;
    Unknown* owner;
  };

  Self m_self;
  IUnknown* m_controlling;  // &m_self, or the object that aggregates this one
  std::atomic<std::uint32_t> m_count{1};
};

namespace detail {

template <class I>
constexpr bool HasInterface(const GUID& iid) {
  if constexpr (std::is_same_v<I, IUnknown>) return false;
  else return iid == I::iid || HasInterface<typename I::Base>(iid);
}

template <class... Interfaces, class T>
void* FindAmong(T* object, const GUID& iid) noexcept {
  void* found = nullptr;
  (void)((HasInterface<Interfaces>(iid) && (found = static_cast<Interfaces*>(object))) || ...);
  return found;
}

}  // namespace detail

// An object with the listed interfaces, which are searched in this order.
template <class... Interfaces>
class Object : public Unknown, public Interfaces... {
 public:
  HRESULT QueryInterface(const GUID& wanted, void** out) noexcept override {
    return Controlling()->QueryInterface(wanted, out);
  }
  std::uint32_t AddRef() noexcept override { return Controlling()->AddRef(); }
  std::uint32_t Release() noexcept override { return Controlling()->Release(); }

 protected:
  void* Find(const GUID& wanted) noexcept override { return detail::FindAmong<Interfaces...>(this, wanted); }
};

// Adds interfaces to an object class; they are searched first.
template <class Parent, class... More>
class Extended : public Parent, public More... {
 public:
  using Parent::Parent;
  HRESULT QueryInterface(const GUID& wanted, void** out) noexcept override {
    return Parent::QueryInterface(wanted, out);
  }
  std::uint32_t AddRef() noexcept override { return Parent::AddRef(); }
  std::uint32_t Release() noexcept override { return Parent::Release(); }

 protected:
  void* Find(const GUID& wanted) noexcept override {
    void* found = detail::FindAmong<More...>(this, wanted);
    return found ? found : Parent::Find(wanted);
  }
};

// Creates an object and takes ownership of its initial reference.
template <class T, class... Arguments>
ComPtr<T> Make(Arguments&&... arguments) {
  return ComPtr<T>::Attach(new T(std::forward<Arguments>(arguments)...));
}

struct IClassID : Interface<> {
  static constexpr GUID iid = "9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC"_guid;
  virtual HRESULT get_CLSID(GUID* out) = 0;
  virtual HRESULT get_ProgID(char16_t** out) = 0;
};

struct ISupportErrorInfo : Interface<> {
  static constexpr GUID iid = "DF0B3D60-548F-101B-8E65-08002B2BD119"_guid;
  virtual HRESULT InterfaceSupportsErrorInfo(const GUID& iid) = 0;
};

struct IClone : Interface<> {
  static constexpr GUID iid = "9BFF8AEB-E415-11D0-943C-080009EEBECB"_guid;
  virtual HRESULT Clone(IClone** out) = 0;
  virtual HRESULT Assign(IClone* source) = 0;
  virtual HRESULT IsEqual(IClone* other, std::int16_t* out) = 0;  // VARIANT_TRUE (-1) or VARIANT_FALSE (0)
  // Returns whether both are the same object; S_FALSE if not.
  virtual HRESULT IsIdentical(IClone* other, std::int16_t* out) {
    if (!out || !other) return E_POINTER;
    const bool same = IsSameObject(this, other);
    *out = same ? -1 : 0;
    return same ? S_OK : S_FALSE;
  }
};

// Implements Clone by Assign. The arguments are passed to the constructor of the copy.
template <class T, class... Arguments>
HRESULT CloneByAssign(T& source, IClone** out, const Arguments&... arguments) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto copy = Make<T>(arguments...);
    RETURN_IF_FAILED(copy->Assign(&source));
    return CopyToOut(copy, out);
  });
}

// Copies `source` and returns interface T: null if `source` is null, E_NOINTERFACE if it cannot be cloned.
template <class T, class S>
HRESULT CloneAs(S* source, T** out) {
  *out = nullptr;
  if (!source) return S_OK;
  const ComPtr<IClone> original = Query<IClone>(source);
  if (!original) return E_NOINTERFACE;
  ComPtr<IClone> copy;
  RETURN_IF_FAILED(original->Clone(&copy));
  if (!copy) return E_FAIL;
  void* answer = nullptr;
  RETURN_IF_FAILED(copy->QueryInterface(T::iid, &answer));
  *out = static_cast<T*>(answer);
  return S_OK;
}

}  // namespace tovi
