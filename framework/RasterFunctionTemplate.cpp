/*
 * Joins a function to arguments that may contain variables, and lets the pair act as a function or
 * as a variable in another function's arguments. Bind gives the variables their values from the
 * source, passes the template's pixel type on, and binds the inner function with the resolved
 * arguments; without a function, it first takes over a registered template. As a variable, it
 * returns a dataset name built from function, arguments and properties, which is cached until a
 * setter of these or UpdateValue drops it. Because binding changes the arguments, Copier makes
 * deep copies that can be bound apart from the original.
 */
#include "framework/RasterFunctionTemplate.h"

#include "framework/TemplateResolution.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Nesting.h"
#include "platform/runtime/Settings.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Naming.h"

namespace tovi {
namespace {

constexpr FunctionClass about{
    .clsid = CLSID_RasterFunctionTemplate,
    .name = u"RasterFunctionTemplate",
    .title = u"Raster Function Template",
    .description = u"A raster function template.",
};

// Counts the registered templates that are bound inside each other, and stops at the maximum, because one may contain
// itself.
constexpr int maximumLookups = 100;
thread_local int nestedLookups = 0;

}  // namespace

RasterFunctionTemplate::RasterFunctionTemplate() : Extended(about) {}

// ---- the template

HRESULT RasterFunctionTemplate::put_Function(IRasterFunction* function) {
  m_nameOfResult = nullptr;
  m_function = function;
  // The recorded type belonged to the previous function. If it were kept, resetting the template's
  // pixel type would give that type to the new function.
  m_replacedTypeOfFunction.reset();
  return S_OK;
}
HRESULT RasterFunctionTemplate::put_Arguments(IUnknown* arguments) {
  // The cached name refers to the old arguments, so it must be made again.
  m_nameOfResult = nullptr;
  return SetMember(m_arguments, arguments);
}
HRESULT RasterFunctionTemplate::put_Properties(IPropertySet* properties) {
  m_nameOfResult = nullptr;
  return SetMember(m_properties, properties);
}

HRESULT RasterFunctionTemplate::get_Variables(IArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<IArray> variables = MakeObjectArray();
    RETURN_IF_FAILED(QueryVariables(m_arguments, variables));
    return CopyToOut(variables, out);
  });
}

HRESULT RasterFunctionTemplate::FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) {
  // The qualifier is needed because the member of the same name hides the free function. The
  // search starts at this template itself.
  return tovi::FindMemberFunctionsByCLSID(Identity(), clsid, out);
}
HRESULT RasterFunctionTemplate::FindMemberFunctionsByName(const char16_t* name, IArray** out) {
  return tovi::FindMemberFunctionsByName(Identity(), name, out);
}
HRESULT RasterFunctionTemplate::FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) {
  return tovi::FindMemberFunctionsArgumentsByCLSID(Identity(), clsid, out);
}

HRESULT RasterFunctionTemplate::get_FunctionType(std::int32_t* out) {
  if (!out) return E_POINTER;
  // A type that was set explicitly wins. Only for 0 is the inner function asked whether it works
  // on collections.
  const bool isCollection = m_functionType == 0 && m_function.Query<IRasterCollectionFunction>();
  return SetOut(isCollection ? std::int32_t{toviFunctionCollection} : m_functionType, out);
}

// ---- the function

HRESULT RasterFunctionTemplate::get_PixelType(rstPixelType* out) {
  RETURN_IF_FAILED(BasicFunction::get_PixelType(out));
  // A template without a type of its own reports that of its function. If the function cannot
  // tell, the result stays rstUnknown, which is not an error.
  if (*out == rstUnknown && m_function) m_function->get_PixelType(out);
  return S_OK;
}

HRESULT RasterFunctionTemplate::put_PixelType(rstPixelType type) {
  RETURN_IF_FAILED(BasicFunction::put_PixelType(type));
  if (m_function) PassOnPixelType();
  return S_OK;
}

// The pixel type of a template is passed on to the function that computes its pixels. If it is reset, the function gets
// its own type again.
void RasterFunctionTemplate::PassOnPixelType() {
  rstPixelType requestedType = rstUnknown;
  BasicFunction::get_PixelType(&requestedType);
  if (requestedType != rstUnknown) {
    // The function's own type is recorded only the first time. If the template is set to one type
    // and then to another, a second recording would store the first requested type as if it were
    // the function's own.
    if (!m_replacedTypeOfFunction) {
      // Drops a type that was chosen for the function earlier, so that the next line records the
      // type it has by itself.
      if (const auto function = m_function.Query<BasicFunction>()) function->ForgetChosenType();
      m_function->get_PixelType(&m_replacedTypeOfFunction.emplace(rstUnknown));
    }
    m_function->put_PixelType(requestedType);
  } else if (m_replacedTypeOfFunction) {
    m_function->put_PixelType(*m_replacedTypeOfFunction);
    m_replacedTypeOfFunction.reset();
  }
}

// A template without a function is replaced by the one that is registered under its name.
HRESULT RasterFunctionTemplate::UseRegisteredTemplate() {
  // CopyTemplate overwrites m_name with the name of the registered template, so the requested name
  // is kept here and put back afterwards.
  const String name = m_name;
  ComPtr<IRasterFunctionTemplate> registered;
  const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
  if (!mapper || Failed(mapper->CreateFunctionTemplate(name.c_str(), &registered)) || !registered)
    return ChainError(E_PENDING, name, {}, u"There is no function or template of this name.");
  RETURN_IF_FAILED(CopyTemplate(registered));
  m_name = name;
  // The registered template may lack a function too. On success m_function is set, so later calls
  // of Bind skip the lookup.
  return m_function ? S_OK : E_PENDING;
}

HRESULT RasterFunctionTemplate::Bind(IUnknown* source) {
  return Guard([&]() -> HRESULT {
    // This finds a template object that is bound again while its own Bind is running. It cannot
    // find a template that contains itself by name, since the lookup may give another object each
    // time; the counter below stops that case.
    const CycleDetector binds(this);
    if (binds.isCycle) return ChainError(E_FAIL, m_name, {}, u"The template contains itself.");
    std::optional<DepthCounter> lookup;
    if (!m_function) {
      // The counter lives until Bind returns, so lookups made while the inner function is bound
      // add to it. With a maximum of 100, the 101st lookup inside the others fails.
      lookup.emplace(nestedLookups);
      if (nestedLookups > maximumLookups) return E_FAIL;
      RETURN_IF_FAILED(UseRegisteredTemplate());
    }
    RETURN_IF_FAILED(ResolveTemplateArguments(m_arguments, source));
    // Must stay in scope until the inner function is bound, because the definition is meant for
    // the functions bound below.
    ScopedRasterEnvironmentSetting setting;  // lets functions read the definition of their template
    if (!m_definition.empty()) setting.put(u"_RFT_Definition", m_definition);
    // Repeated here because put_Function does not pass the type on: a function that was set after
    // put_PixelType has not received it yet.
    PassOnPixelType();
    return m_function->Bind(m_arguments);
  });
}

// Also reserves the inner function for this reader, because other datasets may use it without the template.
bool RasterFunctionTemplate::ReserveFor(const std::shared_ptr<const void>& reader) {
  // The inner function is asked first. If it refuses, the template itself is not reserved.
  const auto function = m_function.Query<BasicFunction>();
  return (!function || function->ReserveFor(reader)) && BasicFunction::ReserveFor(reader);
}

HRESULT RasterFunctionTemplate::BindOnce() {
  VARIANT_BOOL isBound = VARIANT_FALSE;
  get_Valid(&isBound);
  return isBound ? S_OK : Bind(/*source=*/nullptr);
}

// ---- the variable

HRESULT RasterFunctionTemplate::get_Value(VARIANT* out) {
  if (!out) return E_POINTER;
  return Guard([&]() -> HRESULT {
    if (!m_properties) m_properties = MakePropertySet();
    // A template that only wraps a raster value passes that value to its function.
    Variant wrapped;
    const auto arguments = m_arguments.Query<IRasterFunctionArguments>();
    const ComPtr<IStringArray> names = tovi::CallGetter(arguments, &IRasterFunctionArguments::get_Names);
    // Names are counted first, so that a template with further arguments keeps them all. If the
    // value is an object, it replaces m_arguments for good, not just for this call.
    if (ElementsOf(names).size() == 1) arguments->GetValue(u"$$RasterValue", &wrapped);
    if (wrapped.vt == VT_UNKNOWN && wrapped.punkVal) m_arguments = wrapped.punkVal;
    // Nothing is computed here: the result is a name that refers to function, arguments and
    // properties. Further calls return the same object until it is dropped.
    if (!m_nameOfResult) {
      const auto name = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
      if (!name) return REGDB_E_CLASSNOTREG;
      RETURN_IF_FAILED(name->putref_Function(m_function));
      RETURN_IF_FAILED(name->putref_Arguments(m_arguments));
      RETURN_IF_FAILED(name->putref_Properties(m_properties));
      m_nameOfResult = name.Query<IUnknown>();
    }
    return VariantCopy(out, Variant(m_nameOfResult));
  });
}

HRESULT RasterFunctionTemplate::UpdateValue(IUnknown* source) {
  m_nameOfResult = nullptr;
  // A template reached again through its own arguments reports success, and the outer call
  // completes the work.
  if (m_isUpdating) return S_OK;
  m_isUpdating = true;
  // Guard turns exceptions into a result, so the flag is reset after a failure too. Otherwise
  // later updates would do nothing and still return S_OK.
  const HRESULT result = Guard([&] { return ResolveTemplateArguments(m_arguments, source); });
  m_isUpdating = false;
  return result;
}

HRESULT RasterFunctionTemplate::put_Aliases(IStringArray* aliases) {
  if (!aliases) return E_INVALIDARG;
  m_aliases = aliases;
  return S_OK;
}

// ---- copies

// Copies all objects of a template that a Bind changes: functions, arguments, lists and variables. An object that
// occurs several times is copied once. Rasters are shared.
class RasterFunctionTemplate::Copier {
 public:
  ComPtr<IUnknown> CloneArgument(IUnknown* object) {
    // In COM, an object returns the same IUnknown pointer each time, so this key recognises it
    // whichever interface the caller holds.
    const ComPtr<IUnknown> original = Query<IUnknown>(object);
    const auto [known, isNew] = m_copies.emplace(original, nullptr);
    // The reference stays valid during the recursive calls below, because inserting into a
    // std::map does not move its elements.
    ComPtr<IUnknown>& copy = known->second;  // set before its contents are copied, which may refer back to it
    if (!isNew) return copy;
    // Templates must be tested before variables, because a template is also an
    // IRasterFunctionVariable.
    if (const auto functionTemplate = Query<RasterFunctionTemplate>(object)) {
      const auto newCopy = Make<RasterFunctionTemplate>();
      copy = newCopy->Identity();
      if (const HRESULT result = newCopy->CopyTemplate(object, this); Failed(result)) throw ResultError(result);
      rstPixelType requestedType = rstUnknown;
      functionTemplate->BasicFunction::get_PixelType(&requestedType);
      // CopyTemplate does not copy the template's own pixel type. This call must follow it, when
      // the recorded type of the function is already in place and is not recorded again.
      newCopy->put_PixelType(requestedType);
      std::int16_t resampling = resamplingUndecided;
      functionTemplate->get_Resampling(&resampling);
      newCopy->BasicFunction::put_Resampling(resampling);
    } else if (const auto variable = Query<IRasterFunctionVariable>(object)) {
      ComPtr<IRasterFunctionVariable> newCopy;
      if (const HRESULT result = CloneAs(variable.Get(), &newCopy); Failed(result)) throw ResultError(result);
      copy = newCopy;
      // Only variables and lists are copied further, as a Bind changes them. Any other value stays
      // as the clone of the variable has it.
      const auto value = ObjectOf<IUnknown>(tovi::CallGetter(variable, &IRasterFunctionVariable::get_Value));
      if (value.Query<IRasterFunctionVariable>() || value.Query<IArray>())
        newCopy->put_Value(Variant(CloneArgument(value)));
    } else if (const auto arguments = Query<BasicFunctionArguments>(object)) {
      const auto newCopy = arguments->Copy();
      copy = newCopy->Identity();
      for (const String& name : ElementsOf(tovi::CallGetter(newCopy, &IRasterFunctionArguments::get_Names))) {
        Variant value;
        newCopy->GetValue(name.c_str(), &value);
        // Plain values such as numbers and texts are already in the copy; only objects need a copy
        // of their own.
        if (value.vt == VT_UNKNOWN) newCopy->PutValue(name.c_str(), Variant(CloneArgument(value.punkVal)));
      }
    } else if (const auto list = Query<IArray>(object)) {
      const auto newCopy = MakeListLike(list);
      copy = newCopy;
      for (const auto& element : ElementsOf(list)) newCopy->Add(CloneArgument(element));
    } else if (Failed(CloneAs<IUnknown>(object, &copy))) {
      // An object that cannot be cloned is shared by both templates.
      copy = original;
    }
    return copy;
  }

 private:
  std::map<ComPtr<IUnknown>, ComPtr<IUnknown>> m_copies;
};

HRESULT RasterFunctionTemplate::CopyTemplate(IUnknown* source, Copier* copier) {
  const auto other = Query<RasterFunctionTemplate>(source);
  if (!other) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    ComPtr<IRasterFunction> function = other->m_function;
    ComPtr<IUnknown> arguments = other->m_arguments;
    ComPtr<IPropertySet> properties = other->m_properties;
    if (copier) {
      if (function) RETURN_IF_FAILED(CopyFunction(other->m_function, function));
      arguments = copier->CloneArgument(arguments);
      RETURN_IF_FAILED(CloneAs<IPropertySet>(other->m_properties.Get(), &properties));
    }
    m_name = other->m_name;
    m_description = other->m_description;
    put_Function(function);
    // Must come after put_Function, which clears the recorded type.
    m_replacedTypeOfFunction = other->m_replacedTypeOfFunction;
    put_Arguments(arguments);
    put_Properties(properties);
    // Stores the type that the getter reports: if the source has 0 and a collection function, the
    // copy holds toviFunctionCollection explicitly.
    other->get_FunctionType(&m_functionType);
    m_thumbnail = other->m_thumbnail;
    m_definition = other->m_definition;
    m_group = other->m_group;
    m_tag = other->m_tag;
    m_help = other->m_help;
    m_thumbnailEx = other->m_thumbnailEx;
    if (other->m_aliases) m_aliases = MakeStringArray(ElementsOf(other->m_aliases));
    return S_OK;
  });
}

HRESULT RasterFunctionTemplate::Copy(ComPtr<BasicFunction>& out) {
  // Each call uses a new Copier, so its record of copied objects lasts for one copy only.
  return Guard([&] { out = Copier().CloneArgument(Identity()).Query<BasicFunction>(); });
}

HRESULT RasterFunctionTemplate::Assign(IClone* source) {
  Copier copier;
  return CopyTemplate(source, &copier);
}

HRESULT RasterFunctionTemplate::Clone(IClone** out) { return CloneByAssign(*this, out); }

// A const object at namespace scope has internal linkage in C++, so entries of the same name in
// other source files do not clash.
const ObjectMapEntry entry({CLSID_RasterFunctionTemplate, about.name, CreateObject<RasterFunctionTemplate>});

}  // namespace tovi
