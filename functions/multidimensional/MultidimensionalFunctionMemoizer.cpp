// Each thread has one: an IKeyedStore of the catalogs that were made for its multidimensional rasters.
#include "functions/multidimensional/SliceCatalog.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/KeyedStore.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr GUID CLSID_MultidimensionalFunctionMemoizer = "14D9A956-8D1D-48F2-A248-6228196B2612"_guid;

class MultidimensionalFunctionMemoizer final : public KeyedStoreOwner {
 public:
  MultidimensionalFunctionMemoizer() : KeyedStoreOwner(100) {}
  HRESULT GetClassID(GUID* out) override { return Answer(CLSID_MultidimensionalFunctionMemoizer, out); }
  const char16_t* ErrorSource() const noexcept override {
    return u"\"toviDataSourcesRaster.MultidimensionalFunctionMemoizer\"";
  }
  const char16_t* ErrorHelpFile() const noexcept override { return u"MOSAICDATASET_HELPFILE"; }
};

const ObjectMapEntry entry({.clsid = CLSID_MultidimensionalFunctionMemoizer,
                            .name = u"MultidimensionalFunctionMemoizer",
                            .create = CreateObject<MultidimensionalFunctionMemoizer>,
                            .perThread = true});

class CatalogRecord final : public Object<IUnknown> {
 public:
  static constexpr GUID iid = "6A1D0C1E-5B7F-4C58-9A35-0E6B0E5D7C42"_guid;
  explicit CatalogRecord(std::shared_ptr<const SliceCatalog> found) : catalog(std::move(found)) {}
  const std::shared_ptr<const SliceCatalog> catalog;

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : nullptr; }
};

// What a catalog depends on. Files that were written anew have another time.
String KeyOf(const CatalogSources& sources) {
  String key;
  for (const String& file : sources.files) {
    double changed = 0;
    if (Failed(GetTimeStamp(file, changed))) changed = 0;
    key += file + u"\n" + NumberToText(changed) + u"\n";
  }
  for (const String& variable : sources.variables) key += u"\t" + variable;
  return key + u"\n" + sources.spatialReference + u"\n" + NumberToText(std::int64_t{sources.method}) + u"\n" +
         NumberToText(sources.cellSize);
}

}  // namespace

HRESULT SliceCatalog::BuildOnce(const CatalogSources& sources, bool anew, std::shared_ptr<const SliceCatalog>& out) {
  const auto memo = Create<IKeyedStore>(CLSID_MultidimensionalFunctionMemoizer);
  const Variant key(KeyOf(sources));
  ComPtr<IUnknown> found;
  if (memo && !anew) memo->Get(key, &found);
  if (const auto record = found.Query<CatalogRecord>()) {
    out = record->catalog;
    return S_OK;
  }
  RETURN_IF_FAILED(Build(sources, out));
  if (memo) memo->Put(key, Make<CatalogRecord>(out)->Identity());
  return S_OK;
}

}  // namespace tovi
