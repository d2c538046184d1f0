// The object model: interfaces are structs of pure virtual functions, objects count their references and answer the
// interfaces that their class lists.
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

// Every interface derives from Interface<Parent>; whoever answers it answers its parents too.
template <class Parent = IUnknown>
struct Interface : Parent {
  using Base = Parent;

 protected:
  ~Interface() = default;
};

// Owns one reference.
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

  // Takes over a reference that the caller owns.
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

  // Lets go of the object and gives the address to fill.
  T** operator&() noexcept {
    *this = nullptr;
    return &m_object;
  }

  // The object as another interface; empty when it does not answer it.
  template <class U>
  ComPtr<U> Query() const noexcept;

 private:
  T* m_object = nullptr;
};

// The object as interface U; empty for null and when the object does not answer it.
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

// Hands an object out through an out-pointer, with a reference of its own. Null objects are fine, null out-pointers
// not.
template <class T>
HRESULT HandOut(T* object, std::type_identity_t<T>** out) noexcept {
  if (!out) return E_POINTER;
  if (object) object->AddRef();
  *out = object;
  return S_OK;
}
template <class T, class U>
HRESULT HandOut(const ComPtr<T>& object, U** out) noexcept {
  return HandOut(static_cast<U*>(object.Get()), out);
}

// Hands out a plain value, or a null pointer for no object, and returns `result`, which may say more than S_OK.
template <class T>
HRESULT Answer(std::type_identity_t<T> value, T* out, HRESULT result = S_OK) noexcept {
  if (!out) return E_POINTER;
  *out = value;
  return result;
}

// What a plain put_ does: the member takes the value.
template <class T, class Value = T>
HRESULT Keep(T& member, const Value& value) {
  member = value;
  return S_OK;
}

// Guard for what hands out an object or a text: null, unless `work` fills it.
template <class T, class Work>
HRESULT GuardOut(T** out, const Work& work) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard(work);
}

// Two pointers are one object when their IUnknown pointers are equal.
template <class T, class U>
bool IsSameObject(T* a, U* b) noexcept {
  return Query<IUnknown>(a).Get() == Query<IUnknown>(b).Get();
}

// The base of every object: reference count, interface lookup, aggregation, identity.
class Unknown : NotCopied {
 public:
  virtual ~Unknown();

  // The object's own unknown. It counts the object itself, also while an outer object answers for it.
  IUnknown* Identity() noexcept { return &m_self; }
  // A new reference unless the last one is gone already; for lists that hold objects without counting.
  bool AddRefIfAlive() noexcept;
  // Makes the object a part of `outer`, which holds Identity() and answers all other interfaces' IUnknown calls.
  void JoinAggregate(IUnknown* outer) noexcept { m_controlling = outer; }

  // Writes the class identifier; a class without one writes nothing.
  virtual HRESULT GetClassID(GUID* out);
  // Source and help file of error information; a class with a source answers ISupportErrorInfo.
  virtual const char16_t* ErrorSource() const noexcept { return nullptr; }
  virtual const char16_t* ErrorHelpFile() const noexcept { return nullptr; }

  // Objects alive in the process, of the layer and of all libraries.
  static std::int32_t LiveCount() noexcept;
  static void CountServerLock(bool lock) noexcept;

 protected:
  Unknown() noexcept;
  IUnknown* Controlling() const noexcept { return m_controlling; }
  // The object's pointer for an interface, without a new reference; null when the class does not list it.
  virtual void* Find(const GUID& iid) noexcept = 0;

 private:
  struct Self final : IUnknown {
    HRESULT QueryInterface(const GUID& iid, void** out) noexcept override;
    std::uint32_t AddRef() noexcept override;
    std::uint32_t Release() noexcept override;
    Unknown* owner;
  };

  Self m_self;
  IUnknown* m_controlling;
  std::atomic<std::uint32_t> m_count{1};
};

namespace detail {

template <class I>
constexpr bool Answers(const GUID& iid) {
  if constexpr (std::is_same_v<I, IUnknown>) return false;
  else return iid == I::iid || Answers<typename I::Base>(iid);
}

template <class... Interfaces, class T>
void* FindAmong(T* object, const GUID& iid) noexcept {
  void* found = nullptr;
  (void)((Answers<Interfaces>(iid) && (found = static_cast<Interfaces*>(object))) || ...);
  return found;
}

}  // namespace detail

// An object that answers the listed interfaces, compared in this order.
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

// An object class with more interfaces than its base class; the new ones are compared first.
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

// A new object, held by the reference that it was born with.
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
  virtual HRESULT IsEqual(IClone* other, std::int16_t* out) = 0;
  // Whether both are one object; S_FALSE when they are not.
  virtual HRESULT IsIdentical(IClone* other, std::int16_t* out) {
    if (!out || !other) return E_POINTER;
    const bool same = IsSameObject(this, other);
    *out = same ? -1 : 0;
    return same ? S_OK : S_FALSE;
  }
};

// What a Clone does by Assign. The arguments make the new object.
template <class T, class... Arguments>
HRESULT CloneByAssign(T& source, IClone** out, const Arguments&... arguments) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto copy = Make<T>(arguments...);
    RETURN_IF_FAILED(copy->Assign(&source));
    return HandOut(copy, out);
  });
}

// A copy of `source` as interface T: null for null, E_NOINTERFACE when it cannot be cloned.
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
