// Functions of a chain that keep their results in files, and the files that a chain reads.
#include "dataset/FunctionRasterDataset.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/pelmora/chains/Members.h"

namespace tovi {

// A member that stands there as a name or a template is opened for the purpose. Its cache is a file, which the next
// Bind of the dataset above finds.
HRESULT FunctionRasterDataset::ForCaches(const std::function<HRESULT(FunctionRasterDataset&, IRasterFunction2*)>& use) {
  const auto visit = [&](BasicRasterDataset& member) {
    const auto dataset = Query<FunctionRasterDataset>(member.Identity());
    return dataset ? use(*dataset, dataset->m_chain.function.Query<IRasterFunction2>()) : S_OK;
  };
  RETURN_IF_FAILED(ForeachDataset(Identity(), Members::Functions, visit));
  return Guard([&] { return visit(*this); });
}

HRESULT FunctionRasterDataset::RefreshCache() {
  return ForCaches([](FunctionRasterDataset& dataset, IRasterFunction2* function) -> HRESULT {
    if (function) RETURN_IF_FAILED(function->RefreshCache());
    return dataset.Rebind();
  });
}

HRESULT FunctionRasterDataset::ClearCache() {
  return ForCaches([](FunctionRasterDataset& dataset, IRasterFunction2* function) -> HRESULT {
    if (function) RETURN_IF_FAILED(function->ClearCache(nullptr));
    return dataset.Rebind();
  });
}

HRESULT FunctionRasterDataset::get_IsCacheStale(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  return ForCaches([&](FunctionRasterDataset&, IRasterFunction2* function) {
    return function && !*out ? function->get_IsCacheStale(out) : S_OK;
  });
}

HRESULT FunctionRasterDataset::GetFiles(IGeometry* area, IStringArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const auto function = m_chain.function.Query<IRasterFunction2>();
  return function && function->GetFiles(area, out) == S_OK ? S_OK : get_FileList(out);
}

HRESULT FunctionRasterDataset::get_FileList(IStringArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const auto function = m_chain.function.Query<IRasterFunctionImpl>();
    if (function && function->get_FileList(out) == S_OK) return S_OK;
    std::vector<String> paths;
    const ComPtr<IStringArray> files = MakeStringArray();
    RETURN_IF_FAILED(QueryDatasetPaths(Identity(), paths));
    RETURN_IF_FAILED(AddPathsOfChains(paths));
    for (const String& path : paths)
      for (const String& file : QueryFileList(path)) files->Add(file.c_str());
    return HandOut(files, out);
  });
}

}  // namespace tovi
