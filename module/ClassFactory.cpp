/*
 * Makes COM factories that create objects through the `create` function of a class's row. The
 * plain factory makes an object for each request, while the other keeps one per factory and thread
 * until ReleaseInstance finds no other holder.
 */
#include "module/ClassFactory.h"

#include <unordered_map>

namespace tovi {
namespace {

class ClassFactory : public Object<IClassFactory> {
 public:
  explicit ClassFactory(const Class& row) : m_row(row) {}

  HRESULT CreateInstance(IUnknown* outer, const GUID& wanted, void** out) override {
    // An outer object must hold the inner one's own IUnknown, so COM allows no other interface
    // here.
    if (outer && wanted != IUnknown::iid) return CLASS_E_NOAGGREGATION;
    return Guard([&]() -> HRESULT {
      Unknown* object = m_row.create();
      if (outer) {
        object->JoinAggregate(outer);
        *out = object->Identity();  // with the reference that the object was born with
        return S_OK;
      }
      const HRESULT result = object->Identity()->QueryInterface(wanted, out);
      // Drops the reference from birth: after a successful query the caller's remains, after a
      // failed one the object goes.
      object->Identity()->Release();
      return result;
    });
  }
  HRESULT LockServer(bool lock) override {
    Unknown::CountServerLock(lock);
    return S_OK;
  }

 protected:
  // Only a reference, so the row must outlive the factory.
  const Class& m_row;
};

// Instances end with their threads, so a new thread never meets those of a dead one.
class SingletonClassFactory final : public Extended<ClassFactory, ISingleton> {
 public:
  using Extended::Extended;

  HRESULT CreateInstance(IUnknown* outer, const GUID& wanted, void** out) override {
    *out = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    return Guard([&]() -> HRESULT {
      const auto known = Instances().find(this);
      if (known != Instances().end()) return known->second->QueryInterface(wanted, out);
      const auto made = ComPtr<IUnknown>::Attach(m_row.create()->Identity());
      RETURN_IF_FAILED(made->QueryInterface(wanted, out));
      // Stored only after the query succeeded, so a failed request leaves no instance behind.
      Instances().emplace(this, made);
      return S_OK;
    });
  }

  HRESULT ReleaseInstance() override {
    const auto known = Instances().find(this);
    if (known == Instances().end()) return S_OK;
    known->second->AddRef();
    // Release returns the remaining count: held by the map alone it goes 1, 2, 1 and the entry is
    // erased; with one other holder it goes 2, 3, 2 and stays.
    if (known->second->Release() > 1) return S_OK;  // somebody else holds it too
    // Keeps the object alive until its entry is gone, so its destructor doesn't run in the middle
    // of the erase.
    const ComPtr<IUnknown> last = known->second;
    Instances().erase(known);
    return S_OK;
  }

 private:
  static std::unordered_map<const void*, ComPtr<IUnknown>>& Instances() {
    thread_local std::unordered_map<const void*, ComPtr<IUnknown>> instances;
    return instances;
  }
};

}  // namespace

ComPtr<IClassFactory> MakeClassFactory(const Class& row) {
  if (row.perThread) return Make<SingletonClassFactory>(row);
  return Make<ClassFactory>(row);
}

}  // namespace tovi
