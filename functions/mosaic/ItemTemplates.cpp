#include "functions/mosaic/ItemTemplates.h"

#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {
// A function that is not a template is treated as one for items.
static std::int32_t FunctionTypeOf(IUnknown* function) {
  std::int32_t type = toviFunctionItem;
  if (const auto itemTemplate = Query<IRasterFunctionTemplate>(function)) itemTemplate->get_FunctionType(&type);
  return type;
}

static ComPtr<IRasterCollectionFunction> CollectionOf(IUnknown* itemFunction) {
  const ComPtr<IRasterFunction> function =
      CallGetter(Query<IRasterFunctionTemplate>(itemFunction), &IRasterFunctionTemplate::get_Function);
  return function.Query<IRasterCollectionFunction>();
}

static HRESULT Resolve(IRasterFunctionTemplate& itemTemplate, IRow* row, std::set<ComPtr<IUnknown>>& resolved) {
  if (!resolved.insert(Query<IUnknown>(&itemTemplate)).second) return S_OK;  // a template may contain itself
  ComPtr<IUnknown> stored;
  RETURN_IF_FAILED(itemTemplate.get_Arguments(&stored));
  const auto arguments = stored.Query<IRasterFunctionArguments2>();
  if (!arguments) return S_OK;
  RETURN_IF_FAILED(arguments->Resolve(row, /*properties=*/nullptr));
  ComPtr<IVariantArray> values;
  RETURN_IF_FAILED(arguments->get_Values(&values));
  for (const Variant& value : ElementsOf(values)) {
    auto nested = ObjectOf<IRasterFunctionTemplate>(value);
    const auto variable = ObjectOf<IRasterFunctionVariable>(value);
    Variant valueOfVariable;
    if (!nested && variable && variable->get_Value(&valueOfVariable) == S_OK)
      nested = ObjectOf<IRasterFunctionTemplate>(valueOfVariable);
    if (nested) RETURN_IF_FAILED(Resolve(*nested, row, resolved));
  }
  return S_OK;
}

std::vector<TemplateVariable> VariablesOf(IRasterFunctionTemplate& itemTemplate) {
  ComPtr<IArray> list;
  std::vector<TemplateVariable> variables;
  if (Failed(itemTemplate.get_Variables(&list))) return variables;
  for (const ComPtr<IUnknown>& element : ElementsOf(list)) {
    const auto variable = element.Query<IRasterFunctionVariable>();
    BString name;
    if (!variable || Failed(variable->get_Name(&name))) continue;
    const ComPtr<IStringArray> aliases = CallGetter(variable, &IRasterFunctionVariable::get_Aliases);
    const VARIANT_BOOL isDataset = CallGetter(variable, &IRasterFunctionVariable::get_IsDataset);
    variables.push_back({String(name.Text()), ElementsOf(aliases), isDataset != VARIANT_FALSE, variable});
  }
  return variables;
}

ComPtr<IRasterFunction> FunctionForItems(IUnknown* itemFunction) {
  auto function = Query<IRasterFunction>(itemFunction);
  const std::int32_t type = FunctionTypeOf(itemFunction);
  if (type == toviFunctionCollection) {
    const auto collection = CollectionOf(itemFunction);
    function = nullptr;
    if (collection) collection->get_ItemFunction(&function);
    return function && FunctionTypeOf(function) <= toviFunctionItem ? function : nullptr;
  }
  return type == toviFunctionItem ? function : nullptr;
}

HRESULT GetGroupTemplate(IUnknown* itemFunction, ComPtr<IRasterFunctionTemplate>& out) {
  out = nullptr;
  const auto itemTemplate = Query<IRasterFunctionTemplate>(itemFunction);
  const std::int32_t type = FunctionTypeOf(itemFunction);
  if (!itemTemplate || type == toviFunctionItem) return S_FALSE;
  if (type == toviFunctionGroup) {
    out = itemTemplate;
    return S_OK;
  }
  const auto collection = type == toviFunctionCollection ? CollectionOf(itemFunction) : nullptr;
  if (!collection) return E_UNEXPECTED;
  ComPtr<IRasterFunction> aggregation;
  const HRESULT result = collection->get_AggregationFunction(&aggregation);
  out = aggregation.Query<IRasterFunctionTemplate>();
  return Failed(result) ? result : out ? S_OK : S_FALSE;
}

void BindItemPlaceholders(IRasterFunctionArguments& arguments, std::span<const Variant> items) {
  ComPtr<IStringArray> names;
  if (Failed(arguments.get_Names(&names))) return;
  for (const String& name : ElementsOf(names)) {
    Variant value;
    if (arguments.GetValue(name.c_str(), &value) != S_OK || value.vt != VT_BSTR) continue;
    const String text(View(value.bstrVal));
    const std::size_t comma = text.find(u',');
    std::vector<Variant> bound;
    for (const String& token : Split(text, comma != String::npos && comma > 0 ? u"," : u" "))
      if (token == u"$" || token == u"$$") bound.insert(bound.end(), items.begin(), items.end());
    if (bound.empty()) continue;
    if (bound.size() > 1) {
      const ComPtr<IArray> list = MakeObjectArray();
      for (const Variant& item : bound) list->Add(AsObject(item));
      bound = {Variant(list)};
    }
    arguments.PutValue(name.c_str(), bound.front());
  }
}

HRESULT ResolveItemTemplate(IRasterFunctionTemplate& itemTemplate, IRow* row) {
  return Guard([&] {
    std::set<ComPtr<IUnknown>> resolved;
    return Resolve(itemTemplate, row, resolved);
  });
}

}  // namespace tovi
