// Selects slices of a multidimensional raster, and can rename its variables and dimensions.
#include "functions/multidimensional/InfoOnlyIfBound.h"
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/host/rasters/VariableRasters.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {
namespace {

struct IMultidimensionalFilterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A5D1C1B7-3E0F-4B7E-9A55-6C0D2B8E7F14"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A multidimensional raster, like a netCDF file with variables, times or depths.")
  // A definition of slices, or its text.
  ARGUMENT_WITHOUT_ACCESSORS(Variant, Filter, .kind = ArgumentKind::Text,
                             .form = uR"([{"dimension": "StdTime", "values": [["2000", "2001"]]}])",
                             .help = u"The selected slices, here those of two years. Default: all slices.")
  ARGUMENT_GET(IMultidimensionalDefinition*, get_Filter, Filter)
  ARGUMENT_PUT(IUnknown*, put_Filter, Filter)
  ARGUMENT_WITHOUT_ACCESSORS(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo",
                             .help = u"The variables and dimensions of a raster that does not state them.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, isAggregate, .help = u"Whether reads of the raster mark the slices as aggregated. Most rasters ignore it.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, Dimensionless,
                             .help = u"Whether the output is an ordinary raster of a single slice, without dimensions.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IPropertySet*, RenameVariableMap, .name = c_name_MdInfo_RenameVariableMap, .form = uR"({"temperature": "sst"})",
      .help = u"New names of variables: each property is a new name, and its value is the name in the raster.")
  ARGUMENT_WITHOUT_ACCESSORS(
      IPropertySet*, RenameDimensionMap, .name = c_name_MdInfo_RenameDimensionMap, .form = uR"({"time": "StdTime"})",
      .help = u"New names of dimensions: each property is a new name, and its value is the name in the raster.")
};

using Args = FunctionArguments<IMultidimensionalFilterFunctionArguments>;

// The names of a variable or dimension in the output and in the input.
struct NamePair {
  String output, input;
};

// Turns each property around into a pair: {"temperature": "sst"} gives output temperature and
// input sst. Properties with an empty value are dropped. "type" is skipped only if its value is
// "PropertySet", so a variable can still be renamed to "type".
std::vector<NamePair> ReadNamePairs(IPropertySet* map) {
  std::vector<NamePair> names;
  for (const auto& [output, input] : ValuesOf(map)) {
    // A set that was stored in JSON has these two additional properties.
    const bool isMark = output == u"_object_id" || (output == u"type" && To<String>(input) == u"PropertySet");
    if (const String name = To<String>(input); !isMark && !name.empty()) names.push_back({output, name});
  }
  return names;
}

// Bind filters a copy of the input's slice information and then renames what is left. Read goes
// the opposite way: it translates the reader's names back, and only then combines the request with
// the filter. m_filter and everything passed to the input therefore use the input's names.
class MultidimensionalFilterFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    // Slices are sought in three places in turn: in the raster itself, in the argument, and in the
    // result of another function applied to the raster.
    ComPtr<MultidimensionalInfo> info = m_input.raster->Slices();
    if (info) binding.WarnIfGiven(Args::MultidimensionalInfo, u"the raster states its own slices.");
    else info = InformationOf(ObjectOf<IUnknown>(Args::MultidimensionalInfo(binding)));
    if (!info) {
      // On success, m_input is replaced by the function's result, so the reads go through it too.
      const HRESULT result = binding.OpenResult(
          Args::Raster, {u"MultidimensionalRasterFunction", {{u"Raster", Args::Raster(binding)}}}, m_input);
      // A cancellation has to reach the caller. Any other failure only means that no slices were
      // found, and its error information is cleared before the refusal below.
      if (result == E_CANCELLED) return result;
      if (Succeeded(result)) info = m_input.raster->Slices();
      else ClearErrors();
    }
    if (!info) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
    // The filter and the new names change this copy; the information of the input stays as it is
    // and is compared with it below.
    const auto output = Make<MultidimensionalInfo>(info->cube);
    RETURN_IF_FAILED(ApplyFilter(binding, output->cube));
    // If the filter leaves one of several variables, the input takes over that variable's own
    // view. It keeps its view if no raster can be opened for the variable.
    if (output->cube.variables.size() == 1 && info->cube.variables.size() > 1)
      if (const ComPtr<Raster> variable = OpenVariableRaster(*m_input.raster, output->cube.variables[0].name))
        m_input.raster->view = variable->view;

    // Leaving out the dimensions is possible only if no choice remains: one time of one variable
    // qualifies, while twelve months keep their dimensions and cause the warning below.
    m_hasNoDimensions = Args::Dimensionless(binding) && output->cube.SliceCount() < 2;
    if (m_hasNoDimensions) {  // the band then states the unit of the slice
      m_input.raster->view.slices = m_filter;
      m_input.raster->view.slicesAreFixed = true;
    }
    if (const Variant dataType = m_input.raster->Property(c_name_DataType); !IsEmpty(dataType))
      binding.DefineKeyProperty(c_name_DataType, dataType);
    // A map that comes with the input would describe names of an earlier step. It is dropped
    // before the early return, and defined again only if this function renames variables.
    binding.ForgetKeyProperty(c_name_MdInfo_RenameVariableMap);
    // Returns before Rename, so the name pairs stay empty and Read has no names to translate.
    if (m_hasNoDimensions) return binding.Describe(m_input, {.values = ResultValues::SomeFromInput, .slices = nullptr});
    if (Args::Dimensionless(binding)) binding.WarnIfGiven(Args::Dimensionless, u"Filter selects more than one slice.");
    RETURN_IF_FAILED(Rename(binding, *output));
    if (!m_renamedVariables.empty()) {
      // Has the same direction as the argument: the property is the name in the output, the value
      // the name in the input.
      const ComPtr<IPropertySet> map = MakePropertySet();
      for (const NamePair& name : m_renamedVariables) map->SetProperty(name.output.c_str(), Variant(name.input));
      binding.DefineKeyProperty(c_name_MdInfo_RenameVariableMap, Variant(map));
    }
    return binding.Describe(m_input, {.values = ResultValues::SomeFromInput, .slices = output});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    SliceDefinition requested = request.reader ? request.reader->view.slices : SliceDefinition();
    // Has to precede Intersect, since the filter uses the input's names.
    RestoreInputNames(requested);
    // If Filter excludes all requested slices, the slices that it selects are read. An output without dimensions always
    // shows its only slice.
    if (m_hasNoDimensions || !Intersect(requested, m_filter, requested)) requested = m_filter;
    // An index counts the slices of the output. If the filter keeps the slices from 10 on, index 0
    // there means slice 10 of the input, so the number must not be passed on.
    requested.index = SliceDefinition::noIndex;
    if (m_marksAsAggregated)
      for (SliceDefinition::Entry& entry : requested.entries) {
        // Each entry gets a new set, because entries copied from m_filter may share theirs with
        // it, and marking those would change the filter.
        entry.properties = MakePropertySet();
        entry.properties->SetProperty(Args::isAggregate, Variant(true));
      }
    const Input source = m_input.Copy();
    // Without entries, the view that Bind left in the input stays in force.
    if (!requested.entries.empty()) source.raster->view.slices = std::move(requested);
    // The request still carries the reader with its slices in the output's names; the view is
    // fixed to the slices chosen here.
    source.raster->view.slicesAreFixed = true;
    return source.Read(request, out);
  }

 private:
  HRESULT ApplyFilter(Binding& binding, CubeInfo& cube) {
    const Variant filter = Args::Filter(binding);
    // For any other value, all slices are kept.
    if (filter.vt == VT_BSTR || ObjectOf<IMultidimensionalDefinition>(filter) || ObjectOf<IJSONObject>(filter))
      RETURN_IF_FAILED(binding.Check(Args::Filter, ReadDefinition(filter, cube, m_filter)));
    // Without a filter, isAggregate is not read either, so reads are marked only if there are
    // entries.
    if (m_filter.entries.empty()) return S_OK;
    if (const String reason = NoSuchSlices(cube, m_filter); !reason.empty())
      return binding.Refuse(Args::Filter, E_EMPTY_SELECTION, reason);
    // The filter is replaced by its resolved form only if that has entries; an empty one would
    // select all slices in Read.
    if (SliceDefinition exact = Resolve(cube, m_filter); !exact.entries.empty()) m_filter = std::move(exact);
    cube = Subset(cube, m_filter);
    // Entries can pass the check above and still leave nothing when combined.
    if (cube.variables.empty()) {
      RasterLogMessage("MultidimensionalFilterFunc::Bind - failed with no mdim info");
      return binding.Refuse(Args::Filter, E_EMPTY_SELECTION);
    }
    m_marksAsAggregated = Args::isAggregate(binding);
    return S_OK;
  }

  HRESULT Rename(Binding& binding, MultidimensionalInfo& info) {
    const auto& arguments = binding.arguments;
    // If either map is given, the names from TemplateName are not used, even for variables that
    // the map does not mention.
    if (Args::RenameVariableMap.IsGiven(arguments) || Args::RenameDimensionMap.IsGiven(arguments)) {
      m_renamedVariables = ReadNamePairs(Args::RenameVariableMap(arguments));
      m_renamedDimensions = ReadNamePairs(Args::RenameDimensionMap(arguments));
      // The names are looked up in the filtered information, so a variable that the filter removed
      // cannot be renamed.
      for (const NamePair& name : m_renamedVariables)
        if (const String reason = NoSuchVariable(info.cube, name.input); !reason.empty())
          return binding.Refuse(Args::RenameVariableMap, E_INVALIDARG, reason);
      for (const NamePair& name : m_renamedDimensions)
        if (const String reason = NoSuchDimension(info.cube, name.input); !reason.empty())
          return binding.Refuse(Args::RenameDimensionMap, E_INVALIDARG, reason);
      if (!RenameVariables(info.cube)) return binding.Refuse(Args::RenameVariableMap, E_INVALIDARG);
      for (const auto& [output, input] : m_renamedDimensions)
        RETURN_IF_FAILED(binding.Check(Args::RenameDimensionMap,
                                       info.RenameDimension(/*variable=*/u"*", input.c_str(), output.c_str())));
      return S_OK;
    }
    // A variable "*", which matches any name, may state the name for users in a property.
    for (CubeVariable& variable : info.cube.variables) {
      const String name = variable.properties.Text(u"TemplateName");
      // A name that another variable already has is not taken, as the two could not be told apart.
      if (!IsAnyVariable(variable.name) || name.empty() || info.cube.Find(name)) continue;
      variable.name = name;
      // The pair lets RestoreInputNames turn the new name back into "*" for the input.
      m_renamedVariables.push_back({name, u"*"});
    }
    return S_OK;
  }

  // Renames all variables at once, so that they can exchange their names. A variable whose name is given to another one
  // is left out. Returns false if the input lacks a variable, or if one would have two names.
  bool RenameVariables(CubeInfo& cube) const {
    // Each variable is looked up once by its old name. With a, b, c and the pair a to b, a becomes
    // b, the old b is left out and c stays. With a to b and b to a, both are found as inputs and
    // swap.
    std::vector<CubeVariable> output;
    std::size_t found = 0;
    for (CubeVariable& variable : cube.variables) {
      const auto renamed = std::ranges::find(m_renamedVariables, variable.name, &NamePair::input);
      if (renamed != m_renamedVariables.end()) {
        variable.name = renamed->output;
        ++found;
      } else if (std::ranges::find(m_renamedVariables, variable.name, &NamePair::output) != m_renamedVariables.end()) {
        continue;
      }
      output.push_back(std::move(variable));
    }
    cube.variables = std::move(output);
    // If two pairs have the same input, only the first is found, so the count is 1 instead of 2
    // and Bind refuses the map.
    return found == m_renamedVariables.size();
  }

  // Names without a pair pass unchanged. Variables have to match exactly, dimensions regardless of
  // case.
  void RestoreInputNames(SliceDefinition& definition) const {
    for (SliceDefinition::Entry& entry : definition.entries) {
      const auto variable = std::ranges::find(m_renamedVariables, entry.variable, &NamePair::output);
      if (variable != m_renamedVariables.end()) entry.variable = variable->input;
      const auto isDimension = [&](const NamePair& name) { return EqualNoCase(name.output, entry.dimension); };
      const auto dimension = std::ranges::find_if(m_renamedDimensions, isDimension);
      if (dimension != m_renamedDimensions.end()) entry.dimension = dimension->input;
    }
  }

  // After Bind, this may be the result of another function or be limited to one variable; Read
  // works on copies.
  Input m_input;
  SliceDefinition m_filter;  // in the input's names; no entry: all slices
  std::vector<NamePair> m_renamedVariables, m_renamedDimensions;
  bool m_marksAsAggregated = false;
  bool m_hasNoDimensions = false;  // of the output
};

constexpr FunctionClass about{
    .clsid = "8D3EF0D2-9D09-4CED-97DB-62342C38A330"_guid,
    .name = u"MultidimensionalFilterFunction",
    .description = u"Applies a filter on a multidimensional raster dataset.",
    .help = u"Selects years, depths or variables of a series, and renames them.",
    .firstDocumentVersion = 8,
    .dataTypeProperty = c_value_Scientific,
    .isListedForUsers = false,
};

using MultidimensionalFilterObject =
    InfoOnlyIfBound<FunctionObject<MultidimensionalFilterFunction, ILeafRasterFunction>>;

// Until it is bound, the object answers a request for its raster info with S_FALSE and null.
const FunctionEntry<about, Args, MultidimensionalFilterObject> entry(
    {.clsid = "31ACADFA-B5B8-4BE1-A58A-72F76CDC1FD7"_guid});

}  // namespace
}  // namespace tovi
