// Functions of a chain that cache their results in files, and the files that a chain reads.
#include "dataset/FunctionRasterDataset.h"
#include "platform/toolkit/chains/Members.h"

namespace tovi {

// For a dataset that the chain contains only as a name or a template, `use` gets a new object. That is enough, because
// the next Bind of this dataset opens the name again, and finds the same cache files.
HRESULT FunctionRasterDataset::ForEachFunctionDataset(
    const std::function<HRESULT(FunctionRasterDataset&, IRasterFunction2*)>& use) {
  const auto visit = [&](BasicRasterDataset& member) {
    const auto dataset = Query<FunctionRasterDataset>(member.Identity());
    return dataset ? use(*dataset, dataset->Chain().function.Query<IRasterFunction2>()) : S_OK;
  };
  RETURN_IF_FAILED(ForeachDataset(Identity(), Members::Functions, visit));
  return Guard([&] { return visit(*this); });
}

HRESULT FunctionRasterDataset::RefreshCache() {
  return ForEachFunctionDataset([](FunctionRasterDataset& dataset, IRasterFunction2* function) -> HRESULT {
    if (function) RETURN_IF_FAILED(function->RefreshCache());
    return dataset.Rebind();
  });
}

HRESULT FunctionRasterDataset::ClearCache() {
  return ForEachFunctionDataset([](FunctionRasterDataset& dataset, IRasterFunction2* function) -> HRESULT {
    if (function) RETURN_IF_FAILED(function->ClearCache(/*arguments=*/nullptr));
    return dataset.Rebind();
  });
}

HRESULT FunctionRasterDataset::get_IsCacheStale(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  return ForEachFunctionDataset([&](FunctionRasterDataset&, IRasterFunction2* function) {
    return function && !*out ? function->get_IsCacheStale(out) : S_OK;
  });
}

HRESULT FunctionRasterDataset::GetFiles(IGeometry* area, IStringArray** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  const auto function = Chain().function.Query<IRasterFunction2>();
  return function && function->GetFiles(area, out) == S_OK ? S_OK : m_file.get_FileList(out);
}

}  // namespace tovi
