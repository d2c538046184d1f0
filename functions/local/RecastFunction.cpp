// Binds a function dataset again, with new values for the variables of its chain, and shows the result unchanged.

#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/OpenedInputs.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/arguments/WrittenPlaces.h"

namespace tovi {
namespace {

ComPtr<IPropertySet> SetOf(IJSONObject* json) {
  const std::vector<JSONMember> members = MembersOf(json);
  if (members.empty()) return nullptr;
  ComPtr<IPropertySet> set = MakePropertySet();
  for (const auto& [name, value] : members) set->SetProperty(name.c_str(), ValueFromJSON(value));
  return set;
}

struct IRecastFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8D988129-4711-47BB-AC48-D70EF1F38AD4"_guid;
  ARGUMENT(IUnknown*, Raster, .acceptsCatalogFields = false,
           .help = u"The output of another function or chain, with variables like \"$ZFactor\".")
  ARGUMENT(IUnknown*, Arguments, .kind = ArgumentKind::Object, .acceptsCatalogFields = false,
           .form = uR"({"ZFactor": 2})",
           .help = u"The new values of the variables, by name. Names without a variable have no effect.")
};

class RecastFunctionArguments final : public FunctionArguments<IRecastFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Returns the new values as a property set; S_FALSE and null if there are none.
  HRESULT get_Arguments(IUnknown** out) override {
    return GuardOut(out, [&] {
      const Variant value = Arguments.Value(*this);
      auto json = ObjectOf<IJSONObject>(value);
      if (value.vt == VT_UNKNOWN && value.punkVal && !json) return CopyToOut(value.punkVal, out);
      if (value.vt == VT_BSTR) json = ParseJSONObject(View(value.bstrVal));
      CopyToOut(SetOf(json), out);
      return *out ? S_OK : S_FALSE;
    });
  }
};

using Args = RecastFunctionArguments;

// Without the argument Arguments, the new values are all other arguments of this function, except Raster.
HRESULT ReadNewValues(const Binding& binding, ComPtr<IPropertySet>& out) {
  const auto typed = binding.Typed<IRecastFunctionArguments>();
  ComPtr<IUnknown> given;
  if (typed->get_Arguments(&given) == S_OK) {
    out = given.Query<IPropertySet>();
    return out ? S_OK : binding.Refuse(Args::Arguments, E_INVALIDARG);
  }
  out = MakePropertySet();
  for (const auto& [name, value] : ValuesOf(binding.Typed<IPropertySet>()))
    if (!EqualNoCase(name, Args::Raster) && !EqualNoCase(name, Args::Arguments)) out->SetProperty(name.c_str(), value);
  return S_OK;
}

// Opens the function chain in a file as a separate copy; null for any other file.
ComPtr<IUnknown> ReadChain(const String& path) {
  ComPtr<BasicRasterDataset> dataset;
  FunctionParts parts;
  if (!IsFunctionDatasetFile(path) || Failed(OpenRasterDataset(path, dataset)) ||
      !GetFunctionParts(dataset->Identity(), parts))
    return nullptr;
  const auto chain = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  chain->putref_Function(parts.function);
  chain->putref_Arguments(parts.arguments);
  chain->putref_Properties(parts.properties);
  return chain.Query<IUnknown>();
}

// Assigns new values to the variables of a chain, by their names, and prevents later changes.
class VariableUpdater {
 public:
  explicit VariableUpdater(ComPtr<IPropertySet> values) : m_values(std::move(values)) {}

  // Returns the names for which there is no variable.
  std::vector<String> Unused() const {
    std::vector<String> names;
    for (const auto& [name, value] : ValuesOf(m_values))
      if (!m_usedNames.contains(MakeLower(name))) names.push_back(name);
    return names;
  }

  // Searches the whole chain, including chains that it reads from files. Returns whether there was such a variable.
  bool PutValues(IUnknown* chain) {
    bool found = false;
    std::vector<ComPtr<IUnknown>> members;
    ForeachDatasetName(chain, {.beforeOperate = [&](IUnknown* member) {
                         members.emplace_back(member);
                         return S_OK;
                       }});
    for (const ComPtr<IUnknown>& member : members) found = PutIntoFiles(member) || found;
    const ComPtr<IArray> variables = MakeObjectArray();
    QueryVariables(chain, variables);
    for (const auto& element : ElementsOf(variables)) found = PutValue(element) || found;
    return found;
  }

 private:
  bool PutValue(const ComPtr<IUnknown>& element) {
    const auto variable = element.Query<IRasterFunctionVariable2>();
    if (!variable) return false;
    const BString name = CallGetter(variable, &IRasterFunctionVariable::get_Name);
    const Variant value = Dereference(PropertyOf(m_values, name.Get()));
    if (IsEmpty(value)) return false;
    m_usedNames.insert(MakeLower(name.Text()));
    variable->put_Value(value);
    variable->put_IsFixed(VARIANT_TRUE);
    return true;
  }

  // If the member refers to the file of a chain with such a variable, replaces the file name by the chain with the new
  // values.
  bool PutIntoFiles(const ComPtr<IUnknown>& member) {
    bool found = false;
    const auto replace = [&](const Variant& value, const auto& put) {
      const String path = value.vt == VT_BSTR ? String(View(value.bstrVal)) : PathOfName(value);
      const auto [known, isNew] = m_chainsByPath.try_emplace(path);
      if (isNew)
        if (const ComPtr<IUnknown> chain = ReadChain(path); chain && PutValues(chain)) known->second = chain;
      if (!known->second) return;
      put(known->second);
      found = true;
    };
    if (const auto arguments = member.Query<BasicFunctionArguments>()) {
      FixOutputPaths(*arguments);  // the new values must not change to which files functions write
      for (const String& name : ElementsOf(CallGetter(arguments, &BasicFunctionArguments::get_Names)))
        replace(arguments->Value(name), [&](const auto& chain) { arguments->PutValue(name.c_str(), Variant(chain)); });
    } else if (const auto variable = member.Query<IRasterFunctionVariable2>()) {
      const Variant value = CallGetter(variable, &IRasterFunctionVariable::get_Value);
      replace(value, [&](const auto& chain) { variable->put_Value(Variant(chain)); });
    } else if (const auto list = member.Query<IArray>()) {
      std::int32_t index = 0;
      for (const ComPtr<IUnknown>& element : ElementsOf(list)) {
        replace(Variant(element), [&](const auto& chain) { list->put_Element(index, chain); });
        ++index;
      }
    }
    return found;
  }

  const ComPtr<IPropertySet> m_values;
  std::set<String> m_usedNames;                       // in lower case
  std::map<String, ComPtr<IUnknown>> m_chainsByPath;  // null if the file has none of the variables
};

class RecastFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

 private:
  Input m_input;
};

HRESULT RecastFunction::Bind(Binding& binding) {
  ComPtr<IPropertySet> values;
  RETURN_IF_FAILED(ReadNewValues(binding, values));
  VariableUpdater updater(values);
  const auto given = ObjectOf<IUnknown>(Args::Raster(binding));
  FunctionParts chain;
  // A chain that is not open yet may need the new values to open.
  bool hasNewValues = GetFunctionParts(given, chain) && updater.PutValues(given);
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  BasicRasterDataset* dataset = m_input.raster->view.Dataset();
  auto functionDataset = Query<IFunctionRasterDataset>(dataset);
  // Other readers of the same file share the open dataset, so the new values are put into a separate one.
  ComPtr<BasicRasterDataset> own;
  if (functionDataset && !chain.function && IsFunctionDatasetFile(dataset->About().path)) {
    RETURN_IF_FAILED(binding.Check(Args::Raster, OpenRasterDataset(dataset->About().path, own)));
    dataset = own;
    functionDataset = own.Query<IFunctionRasterDataset>();
    hasNewValues = GetFunctionParts(functionDataset, chain) && updater.PutValues(functionDataset);
  }
  if (functionDataset && hasNewValues) {
    // Pixel types that were chosen for the previous values may be too small for the new ones.
    ForeachDatasetName(functionDataset, {.operate = [](IUnknown* member) {
                         if (const auto function = Query<BasicFunction>(member)) function->ForgetChosenType();
                         return S_OK;
                       }});
    RETURN_IF_FAILED(binding.Check(Args::Raster, functionDataset->Init(chain.function, chain.arguments)));
    m_input.raster = dataset->FullRaster();
  }
  for (const String& name : updater.Unused())
    binding.Warn(FormatString(u"%s changes nothing, because the chain has no variable \"$%s\".", name, name));
  return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
}

constexpr FunctionClass about{
    .clsid = "F8928696-FD8A-4195-9037-E93E490D7E2A"_guid,
    .name = u"RecastFunction",
    .description = u"Recast a function raster dataset with a given set of new arguments.",
    .help = u"Replaces variables in the output of another function, or of a chain.",
    .firstDocumentVersion = 6,
};

const FunctionEntry<about, Args, RecastFunction> entry({.clsid = "F7F08102-607E-4953-9CE8-644F89A2F8E6"_guid});

}  // namespace
}  // namespace tovi
