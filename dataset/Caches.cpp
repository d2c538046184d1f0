// Functions of a chain that keep their results in files, and the files that a chain reads.
#include "dataset/FunctionRasterDataset.h"
#include "platform/host/stored/RasterFiles.h"
#include "platform/pelmora/chains/Chain.h"
#include "platform/pelmora/chains/DatasetPaths.h"

namespace tovi {
namespace {

// Calls `use` with the function datasets directly below the arguments; those that stand there as names are opened.
template <class Use>
HRESULT ForMembers(IUnknown* arguments, Use&& use) {
  return ForeachDatasetName(arguments, {.beforeOperate = [&](IUnknown* object) -> HRESULT {
                              ComPtr<IUnknown> member = object;
                              if (Query<IFunctionRasterDatasetName>(object))
                                RETURN_IF_FAILED(Query<IName>(object)->Open(&member));
                              const auto dataset = member.Query<IFunctionRasterDataset>();
                              if (!dataset) return S_OK;
                              RETURN_IF_FAILED(use(*dataset));
                              return S_FALSE;  // that dataset sees to the datasets in its own chain
                            }});
}

}  // namespace

HRESULT FunctionRasterDataset::RefreshCache() {
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(ForMembers(m_chain.arguments, [](auto& member) { return member.RefreshCache(); }));
    if (const auto function = m_chain.function.Query<IRasterFunction2>()) RETURN_IF_FAILED(function->RefreshCache());
    return Rebind();
  });
}

HRESULT FunctionRasterDataset::ClearCache() {
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(ForMembers(m_chain.arguments, [](auto& member) { return member.ClearCache(); }));
    if (const auto function = m_chain.function.Query<IRasterFunction2>())
      RETURN_IF_FAILED(function->ClearCache(nullptr));
    return Rebind();
  });
}

HRESULT FunctionRasterDataset::get_IsCacheStale(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(ForMembers(m_chain.arguments, [&](auto& member) {
      VARIANT_BOOL isStale = VARIANT_FALSE;
      const HRESULT result = member.get_IsCacheStale(&isStale);
      if (isStale) *out = VARIANT_TRUE;
      return result;
    }));
    const auto function = m_chain.function.Query<IRasterFunction2>();
    return function && !*out ? function->get_IsCacheStale(out) : S_OK;
  });
}

HRESULT FunctionRasterDataset::GetFiles(IStringArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&]() -> HRESULT {
    const auto function = m_chain.function.Query<IRasterFunction2>();
    if (function && function->GetFiles(nullptr, out) == S_OK) return S_OK;
    std::vector<String> paths;
    const ComPtr<IStringArray> files = MakeStringArray();
    RETURN_IF_FAILED(QueryDatasetPaths(m_chain.arguments, paths));
    RETURN_IF_FAILED(AddPathsOfChains(paths));
    for (const String& path : paths)
      for (const String& file : QueryFileList(path)) files->Add(file.c_str());
    return HandOut(files, out);
  });
}

}  // namespace tovi
