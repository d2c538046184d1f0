#include "platform/toolkit/chains/Members.h"

#include "platform/host/rasters/RasterBand.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/OpenedInputs.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

// Returns the path of a name that refers to a stored raster or a stored chain; empty for all other objects.
String StoredPathOf(IUnknown* object) {
  BString path;
  if (Query<IRasterDatasetName>(object)) Query<IName>(object)->get_NameString(&path);
  return String(path.Text());
}

class MemberTraversal {
 public:
  MemberTraversal(Members which, const std::function<HRESULT(BasicRasterDataset&)>& use) : m_which(which), m_use(use) {}

  // A template may itself be the function of a dataset or a name. Then its members are the dataset's members.
  HRESULT VisitMembers(IUnknown* holder) {
    FunctionParts parts;
    if (!GetFunctionParts(holder, parts)) return VisitValue(holder);
    if (parts.function.Query<IRasterFunctionTemplate>()) RETURN_IF_FAILED(VisitMembers(parts.function));
    return VisitValue(parts.arguments);
  }

 private:
  HRESULT VisitValue(IUnknown* value) {
    const auto visit = [&](IUnknown* object) -> HRESULT {
      const bool isDataset = Query<BasicRasterDataset>(object) || Query<IFunctionRasterDatasetName>(object) ||
                             Query<IRasterDatasetName>(object) || Query<IRasterBandName>(object) ||
                             Query<IRasterFunctionTemplate>(object);
      if (!isDataset) {
        for (const String& path : PathsHeldBy(object)) RETURN_IF_FAILED(VisitPath(path));
        return S_OK;
      }
      if (m_visitedObjects.insert(Query<IUnknown>(object)).second) RETURN_IF_FAILED(VisitInput(object));
      return S_FALSE;  // the traversal skips the objects below it, because VisitInput has visited them if necessary
    };
    return ForeachDatasetName(value, {.beforeOperate = visit});
  }

  // Returns the texts among an object's values that are file names.
  static std::vector<String> PathsHeldBy(IUnknown* object) {
    std::vector<Variant> values;
    if (const auto arguments = Query<IRasterFunctionArguments>(object)) {
      values = ElementsOf(CallGetter(arguments, &IRasterFunctionArguments::get_Values));
    } else if (const auto variable = Query<IRasterFunctionVariable>(object)) {
      variable->get_Value(&values.emplace_back());
    } else if (const auto list = Query<IVariantArray>(object)) {
      values = ElementsOf(list);
    } else {
      values.push_back(Dereference(Variant(object)));  // a text in a list of objects
    }
    std::vector<String> paths;
    for (const Variant& value : values)
      if (value.vt == VT_BSTR && FileExists(ContainerOf(View(value.bstrVal))))
        paths.push_back(FullPath(View(value.bstrVal)));
    return paths;
  }

  bool BeginsVisit(const String& path) {  // false for unwanted files, and for those that were visited before
    return (m_which != Members::Functions || IsFunctionDatasetFile(path)) && m_visitedPaths.insert(path).second;
  }

  // It is unknown whether the text refers to a raster. So if it cannot be opened, it is skipped without an error.
  HRESULT VisitPath(const String& path) {
    if (!BeginsVisit(path)) return S_OK;
    ComPtr<BasicRasterDataset> dataset;
    ComPtr<IErrorInfo> errors;
    GetErrorInfo(&errors);
    const HRESULT opened = OpenRasterDataset(path, dataset);
    SetErrorInfo(errors);
    return Succeeded(opened) ? VisitDataset(*dataset) : S_OK;
  }

  HRESULT VisitInput(IUnknown* input) {
    if (const auto dataset = Query<BasicRasterDataset>(input)) return VisitDataset(*dataset);
    if (const String path = StoredPathOf(input); !path.empty() && !BeginsVisit(path)) return S_OK;
    ComPtr<Raster> raster;
    const HRESULT opened = OpenRaster(Variant(input), raster);
    if (Succeeded(opened)) return VisitDataset(*raster->view.Dataset());
    // The function that gets the template may apply it itself, for instance to each item of a collection.
    return Query<IRasterFunctionTemplate>(input) ? VisitMembers(input) : opened;
  }

  HRESULT VisitDataset(BasicRasterDataset& dataset) {
    const bool isFunction = Query<IFunctionRasterDataset>(dataset.Identity()) != nullptr;
    if (isFunction && m_which != Members::Direct) RETURN_IF_FAILED(VisitMembers(dataset.Identity()));
    return isFunction || m_which != Members::Functions ? m_use(dataset) : S_OK;
  }

  const Members m_which;
  const std::function<HRESULT(BasicRasterDataset&)>& m_use;
  std::set<ComPtr<IUnknown>> m_visitedObjects;
  std::set<String> m_visitedPaths;
};

}  // namespace

HRESULT ForeachDataset(IUnknown* root, Members which, const std::function<HRESULT(BasicRasterDataset&)>& use) {
  return Guard([&] {
    const OpeningScope opening;  // everything below a template is opened only once, and not again at each level
    const HRESULT result = MemberTraversal(which, use).VisitMembers(root);
    return Failed(result) ? result : S_OK;
  });
}

}  // namespace tovi
