// The JSON form of templates, and the short form that users and web clients write.
#include "framework/RasterFunctionTemplate.h"
#include "framework/TemplateResolution.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

constexpr const char16_t* wrappedValue = u"$$RasterValue";  // names the input of a function without an arguments class
constexpr const char16_t* rasterVariable = u"$$RasterVariable";  // contains the name of the raster argument

// Gets a member by its JSON name, or by the name that XML documents use.
template <class T>
static bool TryGetEither(IJSONObject* json, const char16_t* name, T& out) {
  return TryGet(json, AsJSONName(name).c_str(), out) || TryGet(json, name, out);
}

static ComPtr<IJSONObjectEx> CopyOf(IJSONObject* json) {
  ComPtr<IJSONObjectEx> copy = MakeJSONObject();
  for (const auto& [name, value] : MembersOf(json)) copy->AddValue(name.c_str(), value);
  return copy;
}

// If the arguments are the JSON of a raster, or a list that contains such JSON, replaces the JSON by the raster.
// Returns anything else unchanged.
static ComPtr<IUnknown> RastersOf(IUnknown* arguments) {
  if (const auto list = Query<IArray>(arguments)) {
    std::int32_t index = 0;
    for (const ComPtr<IUnknown>& element : ElementsOf(list.Get())) list->put_Element(index++, RastersOf(element));
    return arguments;
  }
  Variant raster;
  const bool isJson = Query<IJSONObject>(arguments) || Query<IJSONArray>(arguments);
  if (!isJson || Failed(GetRasterValue(Variant(arguments), /*mapper=*/nullptr, /*acceptsNumbers=*/false, raster)))
    return arguments;
  return AsObject(raster);
}

// Reads the arguments, except rasters, of a function that has no arguments class.
static HRESULT ReadPlainArguments(IRasterFunction* function, IJSONObject* json, IRasterFunctionTemplateMapper* mapper,
                                  IRasterFunctionArguments& out) {
  const auto known = Query<BasicFunction>(function);
  for (const ArgumentRow& row : known ? known->About().rows : std::span<const ArgumentRow>()) {
    Variant member, value;
    if (TakesRasters(row) || !TryGet(json, row.name, member)) continue;
    RETURN_IF_FAILED(ReadMember(known->About().name, row, member, mapper, value));
    RETURN_IF_FAILED(out.PutValue(row.name, value));
  }
  return S_OK;
}

// Reads the input of a function that has no arguments class: the first raster among the members or, if there is none,
// "$$", which is the raster that the template is applied to.
static HRESULT WrapRaster(IJSONObject* json, const String& variable, IRasterFunctionTemplateMapper* mapper,
                          IRasterFunctionArguments& out) {
  Variant member, value;
  const String names[] = {variable, u"Raster", u"Rasters", u"Raster[]", u"DEM"};
  for (const String& name : names)
    if (json && !name.empty() && IsEmpty(member)) TryGet(json, name.c_str(), member);
  if (IsEmpty(member)) member = variable.empty() ? u"$$" : u"$" + variable;
  RETURN_IF_FAILED(GetRasterValue(member, mapper, /*acceptsNumbers=*/false, value));
  return out.PutValue(wrappedValue, value);
}

// Reads all arguments. `variable` names the raster; without JSON, that is the only argument.
static HRESULT ReadArguments(IJSONObject* json, String variable, bool isTemplate, IRasterFunctionTemplateMapper* mapper,
                             IRasterFunctionArguments2& out) {
  const ComPtr<IJSONObjectEx> members = CopyOf(json);
  Variant member;
  const bool hasList = isTemplate && TryGet(members.Get(), u"Rasters", member);
  if (variable.empty()) variable = hasList ? u"Rasters" : u"Raster";
  if (!json) members->AddValue(variable.c_str(), Variant(u"$$"));
  if (isTemplate) members->AddValue(rasterVariable, Variant(variable));
  for (const ArgumentRow& row : sliceRules) {  // how several multidimensional rasters are combined
    Variant value;
    if (!TryGet(members.Get(), row.name, member)) continue;
    RETURN_IF_FAILED(ReadMember(/*owner=*/{}, row, member, mapper, value));
    out.PutValue(row.name, value);
  }
  return out.FromJSON(members, mapper);
}

// Passes on to the functions that the template must not run untrusted modules.
static HRESULT BlockUntrustedModules(IUnknown* arguments) {
  return ForeachDatasetName(arguments, {.operate = [](IUnknown* object) {
                              const auto found = Query<IRasterFunctionArguments>(object);
                              return found ? found->PutValue(c_name_BlockUntrustedModules, Variant(true)) : S_OK;
                            }});
}

HRESULT RasterFunctionTemplate::ToJSON(IJSONObject** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<IJSONObjectEx> json = MakeJSONObject();
    RETURN_IF_FAILED(SerializeJSONObject(/*options=*/nullptr, json));
    return CopyToOut(json, out);
  });
}

HRESULT RasterFunctionTemplate::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  if (!json) return E_INVALIDARG;
  return Guard([&] {
    String function;
    TryGet(json, u"rasterFunction", function);
    return function.empty() ? DeserializeJSONObject(/*options=*/nullptr, Query<IJSONObjectEx>(json))
                            : ReadShortForm(json, mapper);
  });
}

HRESULT RasterFunctionTemplate::DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) {
  if (!json) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    Variant member;
    const bool hasFunction = TryGetEither(json, u"Function", member);
    if (!hasFunction && TryGet(json, u"rasterFunction", member)) {
      const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
      RETURN_IF_FAILED(ReadShortForm(json, mapper));
    } else {  // without a function, there must be the name of a registered one
      if (hasFunction ? !ObjectOf<IJSONObject>(member) : !TryGetEither(json, u"Name", member)) return E_FAIL;
      RETURN_IF_FAILED(ReadFields(options, json));
      ComPtr<IJSONObject> members;
      const auto arguments = m_arguments.Query<IRasterFunctionArguments>();
      if (arguments && TryGetEither(json, u"Arguments", members))
        RETURN_IF_FAILED(ReadPlainArguments(m_function, members, /*mapper=*/nullptr, *arguments));
      const String names = TryGetEither(json, u"Aliases", member) ? String() : PublicVariableList(m_arguments);
      if (!names.empty()) {
        if (!m_aliases) m_aliases = MakeStringArray();
        m_aliases->Add(names.c_str());
      }
    }
    return ApplyPublicVariableList(m_aliases, m_arguments);
  });
}

HRESULT RasterFunctionTemplate::ReadShortForm(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  String name, variable, text;
  TryGet(json, u"rasterFunction", name);
  TryGet(json, u"variableName", variable);
  if (name.empty()) return E_FAIL;

  ComPtr<IUnknown> newObject;
  CreateByTypeName(name + u"Function", newObject);
  ComPtr<IRasterFunction> function = newObject.Query<IRasterFunction>();
  ComPtr<IRasterFunctionArguments2> arguments;
  const bool isTemplate = !function;
  if (function) {
    CreateByTypeName(name + u"FunctionArguments", newObject);
    // Some classes of arguments do not offer IRasterFunctionArguments2 to hosts, but can read JSON, too.
    if (const auto known = newObject.Query<BasicFunctionArguments>()) arguments = known;
    else arguments = newObject.Query<IRasterFunctionArguments2>();
  } else {  // the name of another template, which may be registered later, before this one is bound
    if (!mapper) return ChainError(E_FAIL, name, {}, u"There is no function of this name.");
    ComPtr<IRasterFunctionTemplate> registered;
    if (mapper->CreateFunctionTemplate(name.c_str(), &registered) != S_OK) {
      registered = Make<RasterFunctionTemplate>();
      registered.Query<IRasterFunction>()->put_Name(name.c_str());
    }
    registered->get_FunctionType(&m_functionType);
    function = registered.Query<IRasterFunction>();
  }

  ComPtr<IJSONObject> members;
  TryGet(json, u"rasterFunctionArguments", members);
  const bool hasArgumentsClass = arguments != nullptr;
  if (!hasArgumentsClass) arguments = Create<IRasterFunctionArguments2>(CLSID_RasterFunctionTemplateArguments);
  bool blocksModules = false;
  GetBoolProperty(m_properties, c_name_BlockUntrustedModules, blocksModules);
  std::optional<HomeModulesOnly> whileReading;  // because Python functions already load their modules here
  if (blocksModules) whileReading.emplace();
  const HRESULT result = hasArgumentsClass || isTemplate
                             ? ReadArguments(members, variable, isTemplate, mapper, *arguments)
                             : WrapRaster(members, variable, mapper, *arguments);
  if (result != S_OK) return result;
  if (!hasArgumentsClass && !isTemplate) RETURN_IF_FAILED(ReadPlainArguments(function, members, mapper, *arguments));
  RETURN_IF_FAILED(RaiseFunctionType(arguments, m_functionType));
  if (blocksModules) RETURN_IF_FAILED(BlockUntrustedModules(arguments));

  rstPixelType type = rstUnknown;
  if (const HRESULT read = GetPixelType(json, u"outputPixelType", type); Failed(read))
    return ChainError(read, name, {});
  if (Variant given; TryGet(json, u"outputPixelType", given)) function->put_PixelType(type);
  TryGet(json, u"functionType", m_functionType);
  if (TryGetEither(json, u"Tag", text)) put_Tag(text.c_str());
  if (TryGetEither(json, u"Group", text)) put_Group(text.c_str());
  if (TryGetEither(json, u"Definition", text)) m_definition = Trim(text);
  return PutFunctionAndArguments(function, arguments);
}

HRESULT RasterFunctionTemplate::PutFunctionAndArguments(IRasterFunction* function, IUnknown* arguments) {
  put_Function(function);
  const auto known = Query<BasicFunction>(function);
  return put_Arguments(known && known->About().readsJsonAsRasters ? RastersOf(arguments).Get() : arguments);
}

}  // namespace tovi
