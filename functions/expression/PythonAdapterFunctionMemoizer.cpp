// Loaded Python objects that functions of one thread share.
#include "functions/expression/PythonAdapterFunctionMemoizer.h"

#include "module/ObjectMap.h"
#include "platform/host/documents/KeyedStore.h"

namespace tovi {
namespace {

// Answers whatever its store answers.
class PythonAdapterFunctionMemoizer final : public Unknown {
 public:
  PythonAdapterFunctionMemoizer() {
    constexpr std::int32_t limit = 1000;
    void* store = nullptr;
    CreateInstance(CLSID_KeyedStore, Identity(), IUnknown::iid, &store);
    m_store = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(store));
    if (!m_store) throw ResultError(REGDB_E_CLASSNOTREG);
    // The store's interface counts references of this object, which must not keep itself alive.
    void* found = nullptr;
    if (Succeeded(m_store->QueryInterface(IKeyedStore::iid, &found))) {
      m_interface = static_cast<IKeyedStore*>(found);
      m_interface->put_Limit(limit);
      m_interface->Release();
    }
  }
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_PythonAdapterFunctionMemoizer, out); }

 protected:
  void* Find(const GUID& iid) noexcept override { return iid == IKeyedStore::iid ? m_interface : nullptr; }

 private:
  ComPtr<IUnknown> m_store;
  IKeyedStore* m_interface = nullptr;
};

const ObjectMapEntry entry({.clsid = CLSID_PythonAdapterFunctionMemoizer,
                            .name = u"PythonAdapterFunctionMemoizer",
                            .create = CreateObject<PythonAdapterFunctionMemoizer>,
                            .perThread = true});

}  // namespace
}  // namespace tovi
