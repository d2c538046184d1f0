// The operations that a function dataset passes on to the datasets that its chain reads.
#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/host/stored/Pyramids.h"
#include "platform/pelmora/chains/Chain.h"
#include "platform/pelmora/chains/DatasetPaths.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// The input of a function that passes it on as it is; false for any other value.
bool IsPassedOn(const VARIANT& value, Variant& input) {
  const auto name = ObjectOf<FunctionRasterDatasetName>(value);
  const auto function = name ? name->chain.function.Query<IPersistStream>() : nullptr;
  GUID clsid;
  rstPixelType type = rstUnknown;
  if (!function || Failed(function->GetClassID(&clsid)) || clsid != CLSID_IdentityFunction) return false;
  name->chain.function->get_PixelType(&type);
  if (type >= 0 || ValuesOf(name->chain.properties).Count() > 0 || FileExists(name->CompleteName())) return false;
  const auto arguments = name->chain.arguments.Query<IRasterFunctionArguments>();
  if (!arguments) {
    input = name->chain.arguments;
    return true;
  }
  ComPtr<IStringArray> names;
  arguments->get_Names(&names);
  return ElementsOf(names) == std::vector<String>{u"Raster"} && arguments->GetValue(u"Raster", &input) == S_OK;
}

bool Shorten(IRasterFunctionArguments& arguments) {
  bool isShorter = false;
  ComPtr<IStringArray> names;
  arguments.get_Names(&names);
  for (const String& name : ElementsOf(names)) {
    Variant value, input;
    arguments.GetValue(name.c_str(), &value);
    if (!IsPassedOn(value, input)) continue;
    arguments.PutValue(name.c_str(), input);
    isShorter = true;
  }
  return isShorter;
}

}  // namespace

// Works on a copy: others may read the functions below.
HRESULT FunctionRasterDataset::Simplify() {
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> arguments;
    RETURN_IF_FAILED(CloneThroughStream(m_chain.arguments, arguments));
    bool isShorter = false;
    const ForeachOperator shorten{.operate = [&](IUnknown* object) {
      if (const auto holder = Query<IRasterFunctionArguments>(object)) isShorter = Shorten(*holder) || isShorter;
      return S_OK;
    }};
    RETURN_IF_FAILED(ForeachDatasetName(arguments, shorten));
    if (!isShorter) return S_FALSE;
    m_chain.arguments = arguments;
    return Refresh();
  });
}

// ---- pyramids

HRESULT FunctionRasterDataset::ForStoredRasters(const std::function<HRESULT(const String&)>& use) {
  return Guard([&]() -> HRESULT {
    std::vector<String> paths;
    RETURN_IF_FAILED(QueryDatasetPaths(Identity(), paths));
    RETURN_IF_FAILED(AddPathsOfChains(paths));
    for (const String& path : paths)  // of tables too
      if (ComPtr<BasicRasterDataset> raster; Succeeded(OpenStoredRasterDataset(path, raster)))
        RETURN_IF_FAILED(use(path));
    return Update();
  });
}

HRESULT FunctionRasterDataset::Build(std::int32_t levels, std::int32_t resampling) {
  return ForStoredRasters(
      [&](const String& path) { return BuildPyramids(path, levels, static_cast<rstResamplingTypes>(resampling)); });
}

HRESULT FunctionRasterDataset::DeletePyramids() { return ForStoredRasters(tovi::DeletePyramids); }

}  // namespace tovi
