#include "platform/toolkit/arguments/Chain.h"

#include "platform/host/rasters/RasterBand.h"
#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/arguments/FunctionCollection.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

using Objects = std::vector<ComPtr<IUnknown>>;

template <class Holder>
bool CopyParts(const ComPtr<Holder>& holder, FunctionParts& out) {
  if (!holder) return false;
  holder->get_Function(&out.function);
  holder->get_Arguments(&out.arguments);
  holder->get_Properties(&out.properties);
  return true;
}

// Returns the objects that an object contains.
Objects MembersOf(IUnknown* object) {
  const auto raster = Query<Raster>(object);  // contains its datasets, which contain the function
  if (FunctionParts parts; !raster && GetFunctionParts(object, parts))
    return {ComPtr<IUnknown>(parts.function), parts.arguments};
  if (const auto variable = Query<IRasterFunctionVariable>(object)) {
    return {ObjectOf<IUnknown>(CallGetter(variable, &IRasterFunctionVariable::get_Value))};
  }
  if (const auto collection = Query<IRasterFunctionCollection>(object)) {
    Objects functions;
    ComPtr<IRasterFunction> function;
    for (std::int32_t i = 0; collection->get_Element(i, &function) == S_OK; ++i) functions.emplace_back(function);
    return functions;
  }
  if (const auto band = Query<IRasterBand>(object)) {
    return {ComPtr<IUnknown>(CallGetter(band, &IRasterBand::get_RasterDataset))};
  }
  if (const auto bandName = Query<IRasterBandName>(object)) {
    return {ComPtr<IUnknown>(CallGetter(bandName, &IRasterBandName::get_DatasetName))};
  }
  if (raster) {
    Objects datasets;
    for (const BandOf& band : raster->view.bands) {
      const ComPtr<IUnknown> dataset = static_cast<IRasterDataset*>(band.dataset.Get());
      if (datasets.empty() || !IsSameObject(datasets.back().Get(), dataset.Get())) datasets.push_back(dataset);
    }
    return datasets;
  }
  return GetObjects(object);
}

class ChainTraversal {
 public:
  explicit ChainTraversal(const ForeachOperator& visitor) : m_visitor(visitor) {}

  HRESULT Visit(IUnknown* object) {
    if (!object) return S_OK;
    const HRESULT before = m_visitor.beforeOperate ? m_visitor.beforeOperate(object) : S_OK;
    RETURN_IF_FAILED(before);
    // Each object is entered only once. So cycles end, and shared nodes are not processed repeatedly.
    if (before != S_FALSE && m_entered.insert(Query<IUnknown>(object)).second)
      for (const ComPtr<IUnknown>& member : MembersOf(object)) RETURN_IF_FAILED(Visit(member));
    return m_visitor.operate ? m_visitor.operate(object) : S_OK;
  }

 private:
  const ForeachOperator& m_visitor;
  std::set<ComPtr<IUnknown>> m_entered;
};

// Collects the objects of a chain that pass a test, the outermost first, without duplicates.
template <class Test>
HRESULT Collect(IUnknown* root, IArray* found, const Test& isWanted) {
  std::set<ComPtr<IUnknown>> known;
  return Guard([&] {
    return ForeachDatasetName(
        root, {.beforeOperate = [&](IUnknown* object) {
          return isWanted(object) && known.insert(Query<IUnknown>(object)).second ? found->Add(object) : S_OK;
        }});
  });
}

template <class Test>
HRESULT FindInChain(IUnknown* root, IArray** out, const Test& isWanted) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  const ComPtr<IArray> found = MakeObjectArray();
  RETURN_IF_FAILED(Collect(root, found, isWanted));
  return CopyToOut(found, out);
}

template <class I>
bool IsOfClass(IUnknown* object, const GUID& clsid) {
  GUID classOfObject;
  const auto persist = Query<I>(object) ? Query<IPersistStream>(object) : nullptr;
  return persist && Succeeded(persist->GetClassID(&classOfObject)) && classOfObject == clsid;
}

}  // namespace

HRESULT ForeachDatasetName(IUnknown* root, const ForeachOperator& visitor) {
  return ChainTraversal(visitor).Visit(root);
}

bool GetFunctionParts(IUnknown* object, FunctionParts& out) {
  out = {};
  if (const auto raster = Query<Raster>(object)) object = static_cast<IRasterDataset*>(raster->view.Dataset());
  return CopyParts(Query<IRasterFunctionTemplate>(object), out) ||
         CopyParts(Query<IFunctionRasterDataset>(object), out) ||
         CopyParts(Query<IFunctionRasterDatasetName>(object), out);
}

Objects GetObjects(IUnknown* holder) {
  Objects objects;
  const auto addObject = [&](const VARIANT& value) {
    if (auto object = ObjectOf<IUnknown>(value)) objects.push_back(std::move(object));
  };
  if (const auto arguments = Query<IRasterFunctionArguments>(holder)) {
    for (const Variant& value : ElementsOf(CallGetter(arguments, &IRasterFunctionArguments::get_Values)))
      addObject(value);
  } else if (const auto list = Query<IArray>(holder)) {
    return ElementsOf(list);
  } else if (const auto values = Query<IVariantArray>(holder)) {
    for (const Variant& value : ElementsOf(values)) addObject(value);
  } else if (const auto set = Query<IPropertySet>(holder)) {
    Variant names, all;
    set->GetAllProperties(&names, &all);
    for (const VARIANT& value : ArrayElements<VARIANT>(all, VT_VARIANT)) addObject(value);
  }
  return objects;
}

HRESULT QueryVariables(IUnknown* object, IArray* variables) {
  if (!variables) return E_INVALIDARG;
  return Collect(object, variables, [](IUnknown* candidate) {
    const ComPtr<IRasterFunction> function =
        CallGetter(Query<IRasterFunctionTemplate>(candidate), &IRasterFunctionTemplate::get_Function);
    return !function && Query<IRasterFunctionVariable>(candidate);
  });
}

HRESULT FindMemberFunctionsByCLSID(IUnknown* root, const GUID& clsid, IArray** out) {
  return FindInChain(root, out, [&](IUnknown* object) { return IsOfClass<IRasterFunction>(object, clsid); });
}
HRESULT FindMemberFunctionsByName(IUnknown* root, const char16_t* name, IArray** out) {
  return FindInChain(root, out, [&](IUnknown* object) {
    BString functionName;
    const auto function = Query<IRasterFunction>(object);
    return function && Succeeded(function->get_Name(&functionName)) && EqualNoCase(functionName, View(name));
  });
}
HRESULT FindMemberFunctionsArgumentsByCLSID(IUnknown* root, const GUID& clsid, IArray** out) {
  return FindInChain(root, out, [&](IUnknown* object) { return IsOfClass<IRasterFunctionArguments>(object, clsid); });
}

HRESULT OpenFunction(const FunctionParts& parts, ComPtr<Raster>& out) {
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(MakeFunctionDataset(parts.function, parts.arguments, dataset, parts.properties));
  out = dataset->FullRaster();
  return S_OK;
}

ComPtr<IRasterFunctionVariable> MakeVariable(TextView name, bool isDataset) {
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  if (!variable) throw ResultError(REGDB_E_CLASSNOTREG);
  variable->put_Name(String(name).c_str());
  variable->put_IsDataset(ToVariantBool(isDataset));
  return variable;
}

}  // namespace tovi
