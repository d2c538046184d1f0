// Loaded Python objects that functions of one thread share.
#include "functions/expression/PythonAdapterFunctionMemoizer.h"

#include "module/ObjectMap.h"
#include "platform/host/documents/KeyedStore.h"

namespace tovi {
namespace {

// Sets up no more than its identity and error source for the object map; keeping and finding the
// entries is left to KeyedStoreOwner.
class PythonAdapterFunctionMemoizer final : public KeyedStoreOwner {
 public:
  PythonAdapterFunctionMemoizer() : KeyedStoreOwner(1000) {}
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_PythonAdapterFunctionMemoizer, out); }
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.PythonAdapterFunctionMemoizer\"";
  }
  const char16_t* ErrorHelpFile() const noexcept override { return u"\"raster.hlp\""; }
};

// A namespace-scope constant, so it is constructed while the module loads. With perThread,
// functions on different threads do not share loaded Python objects.
const ObjectMapEntry entry({.clsid = CLSID_PythonAdapterFunctionMemoizer,
                            .name = u"PythonAdapterFunctionMemoizer",
                            .create = CreateObject<PythonAdapterFunctionMemoizer>,
                            .perThread = true});

}  // namespace
}  // namespace tovi
