// Shows some slices of a multidimensional raster, under other names if that is wanted.
#include "functions/multidimensional/MultidimensionalFilterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/Merging.h"
#include "platform/pelmora/function/FunctionInterfaces.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/RasterLog.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IMultidimensionalFilterFunctionArguments>;

// From the names that the output shows to those in the input.
class Renaming {
 public:
  explicit Renaming(IPropertySet* map = nullptr) : m_names(ValuesOf(map)) {}

  void Translate(String& name) const {
    if (const Variant* const inInput = m_names.Find(name)) name = To<String>(*inInput);
  }
  void Add(const String& shown, const String& inInput) { m_names.Put(shown, Variant(inInput)); }
  // The pairs that have both names.
  std::vector<std::pair<String, String>> Pairs() const {
    std::vector<std::pair<String, String>> pairs;
    for (const auto& [shown, inInput] : m_names)
      if (!IsEmpty(inInput)) pairs.emplace_back(shown, To<String>(inInput));
    return pairs;
  }
  ComPtr<IPropertySet> ToSet() const {
    if (m_names.Count() == 0) return nullptr;
    const ComPtr<IPropertySet> set = MakePropertySet();
    for (const auto& [shown, inInput] : m_names) set->SetProperty(shown.c_str(), inInput);
    return set;
  }

 private:
  NamedValues m_names;
};

class MultidimensionalFilterFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    const BasicFunctionArguments& arguments = binding.arguments;
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    ComPtr<MultidimensionalInfo> info = m_input.raster->Slices();
    if (!info) info = InformationOf(ObjectOf<IUnknown>(Args::MultidimensionalInfo(arguments)));
    if (!info) {
      RETURN_IF_FAILED(binding.OpenResult(
          Args::Raster, {u"MultidimensionalRasterFunction", {{u"Raster", Args::Raster(arguments)}}}, m_input));
      info = m_input.raster->Slices();
    }
    if (!info) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
    const auto shown = Make<MultidimensionalInfo>(info->cube);
    RETURN_IF_FAILED(ApplyFilter(binding, shown->cube));

    RETURN_IF_FAILED(binding.Describe(m_input));
    if (const Variant own = m_input.raster->Property(c_name_DataType); !IsEmpty(own))
      binding.DefineKeyProperty(c_name_DataType, own);
    if (Args::Dimensionless(arguments) && shown->cube.SliceCount() < 2) return binding.info->put_MdInfo(nullptr);
    if (const HRESULT result = Rename(binding, *shown); Failed(result)) return binding.Refuse(nullptr, result);
    if (const ComPtr<IPropertySet> map = m_variables.ToSet())
      binding.DefineKeyProperty(c_name_MdInfo_RenameVariableMap, Variant(map));
    return binding.info->put_MdInfo(shown->Identity());
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    SliceDefinition wanted = request.output ? request.output->view.slices : SliceDefinition();
    ToInputNames(wanted);
    // Nothing in common: the slices that the filter leaves are shown.
    if (!Intersect(wanted, m_filter, wanted)) wanted = m_filter;
    wanted.index = SliceDefinition::noIndex;
    if (m_isAggregate)
      for (SliceDefinition::Entry& entry : wanted.entries) {
        entry.properties = MakePropertySet();
        entry.properties->SetProperty(Args::isAggregate, Variant(true));
      }
    Input source = m_input;
    source.raster = m_input.raster->Copy();
    if (!wanted.entries.empty()) source.raster->view.slices = std::move(wanted);
    source.raster->view.slicesAreFixed = true;
    return source.Read(request, out);
  }

 private:
  HRESULT ApplyFilter(Binding& binding, CubeInfo& cube) {
    const Variant filter = Args::Filter(binding.arguments);
    if (const auto definition = ObjectOf<IMultidimensionalDefinition>(filter)) {
      m_filter = ValueOf(definition);
    } else {
      String text;
      if (const auto json = ObjectOf<IJSONObject>(filter)) {
        BString written;
        RETURN_IF_FAILED(json->ToText(0, &written));
        text = written.Text();
      } else if (filter.vt == VT_BSTR) {
        text = View(filter.bstrVal);
      }
      if (text.empty()) return S_OK;
      if (const HRESULT result = ParseDefinition(text, &cube, m_filter); Failed(result))
        return binding.Refuse(Args::Filter, result);
    }
    if (m_filter.entries.empty()) return S_OK;
    if (SliceDefinition exact = Resolve(cube, m_filter); !exact.entries.empty()) m_filter = std::move(exact);
    cube = Subset(cube, m_filter);
    if (cube.variables.empty()) {
      RasterLogMessage("MultidimensionalFilterFunc::Bind - failed with no mdim info");
      return binding.Refuse(Args::Filter, E_EMPTY_SELECTION);
    }
    m_isAggregate = Args::isAggregate(binding.arguments);
    return S_OK;
  }

  HRESULT Rename(Binding& binding, MultidimensionalInfo& info) {
    const auto& arguments = binding.arguments;
    if (Args::RenameVariableMap.IsGiven(arguments) || Args::RenameDimensionMap.IsGiven(arguments)) {
      m_variables = Renaming(Args::RenameVariableMap(arguments));
      m_dimensions = Renaming(Args::RenameDimensionMap(arguments));
      for (const auto& [shown, inInput] : m_variables.Pairs())
        RETURN_IF_FAILED(info.RenameVariable(inInput.c_str(), shown.c_str(), nullptr));
      for (const auto& [shown, inInput] : m_dimensions.Pairs())
        for (const CubeVariable& variable : CubeInfo(info.cube).variables)
          RETURN_IF_FAILED(info.RenameDimension(variable.name.c_str(), inInput.c_str(), shown.c_str()));
      return S_OK;
    }
    // The description of any variable may know a name to show.
    for (const CubeVariable& variable : CubeInfo(info.cube).variables) {
      const String shown = variable.properties.Text(u"TemplateName");
      if (!IsAnyVariable(variable.name) || shown.empty()) continue;
      RETURN_IF_FAILED(info.RenameVariable(variable.name.c_str(), shown.c_str(), variable.properties.Set()));
      m_variables.Add(shown, u"*");
    }
    return S_OK;
  }

  void ToInputNames(SliceDefinition& definition) const {
    for (SliceDefinition::Entry& entry : definition.entries) {
      m_variables.Translate(entry.variable);
      m_dimensions.Translate(entry.dimension);
    }
  }

  Input m_input;
  SliceDefinition m_filter;  // in the input's names; no entry: all slices
  Renaming m_variables, m_dimensions;
  bool m_isAggregate = false;
};

constexpr FunctionClass about{
    .clsid = "8D3EF0D2-9D09-4CED-97DB-62342C38A330"_guid,
    .name = u"MultidimensionalFilterFunction",
    .title = u"Multidimensional Filter Function",
    .description = u"Applies a filter on a multidimensional raster dataset.",
    .make = MakeFunction<MultidimensionalFilterFunction>,
    .arguments = IMultidimensionalFilterFunctionArguments::iid,
    .documentVersion = 8,
    .dataType = c_value_Scientific,
};

using MultidimensionalFilterObject = FunctionObject<MultidimensionalFilterFunction, ILeafRasterFunction>;

const ObjectMapEntry entry(FunctionRow<about, MultidimensionalFilterObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "31ACADFA-B5B8-4BE1-A58A-72F76CDC1FD7"_guid,
                                                              .documentVersion = 8}));

}  // namespace
}  // namespace tovi
