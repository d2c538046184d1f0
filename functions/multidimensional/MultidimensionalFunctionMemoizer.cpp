// An IKeyedStore with catalogs of multidimensional rasters. Each thread has its own.
#include "functions/multidimensional/SliceCatalog.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/KeyedStore.h"

namespace tovi {
namespace {

class MultidimensionalFunctionMemoizer final : public KeyedStoreOwner {
 public:
  static constexpr std::int32_t maximumCatalogs = 10;  // a catalog takes some kilobytes for each slice
  MultidimensionalFunctionMemoizer() : KeyedStoreOwner(maximumCatalogs) {}
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_MultidimensionalFunctionMemoizer, out); }
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.MultidimensionalFunctionMemoizer\"";
  }
  const char16_t* ErrorHelpFile() const noexcept override { return u"MOSAICDATASET_HELPFILE"; }
};

const ObjectMapEntry entry({.clsid = CLSID_MultidimensionalFunctionMemoizer,
                            .name = u"MultidimensionalFunctionMemoizer",
                            .create = CreateObject<MultidimensionalFunctionMemoizer>,
                            .oneInstancePerThread = true});

}  // namespace
}  // namespace tovi
