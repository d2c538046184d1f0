// Predicts a value for each pixel with a trained random forest of regression trees.
#include "functions/classification/LearntNumbers.h"
#include "module/ObjectMap.h"
#include "platform/opencv/OpenCv.h"
#include "platform/parallel/Lazy.h"
#include "platform/toolkit/arguments/Definitions.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct IPredictUsingRegressionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0FF19632-8A94-4315-89F9-E1CB463FE9F1"_guid;
  ARGUMENT(IUnknown*, Raster, .need = Need::Never, .hasNoEffect = true)
  ARGUMENT(String, RegressionDefinitionFile, .kind = ArgumentKind::File, .need = Need::Depends,
           .help = u"The JSON file of the trained regression model. RegressionDefinition can replace it.")
  ARGUMENT(IJSONObject*, RegressionDefinition, .acceptsCatalogFields = false, .need = Need::Depends,
           .form = uR"({"FileVersion": 3, "Definitions": [{"NumberBands": 4, "Classifier": "RandomTrees"}]})",
           .help = u"The trained regression model in JSON, instead of a file.")
};
// Adds the list to the older interface, whose single `Raster` is kept as an argument although Bind
// opens only `Rasters`.
struct IPredictUsingRegressionFunctionArguments2 : Interface<IPredictUsingRegressionFunctionArguments> {
  static constexpr GUID iid = "22BCE5C0-7D30-4040-A8F2-0CA0F90EFD7C"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster[]",
           .help = u"The explanatory rasters, in the order of the training.")
};

class PredictUsingRegressionFunctionArguments final
    : public DefinitionArguments<IPredictUsingRegressionFunctionArguments::RegressionDefinitionFile,
                                 IPredictUsingRegressionFunctionArguments::RegressionDefinition,
                                 IPredictUsingRegressionFunctionArguments2> {
 public:
  using DefinitionArguments::DefinitionArguments;

  // Also reads the definition from a file, if the value is its path.
  HRESULT get_RegressionDefinition(IJSONObject** out) override {
    return GetDefinition(RegressionDefinition.Value(*this), out);
  }
  HRESULT Load(IStream* stream) override { return LoadWithDefinition(stream); }
  // `Raster` is required only if there is no list.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    if (!json) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      Variant list, single;
      // The list may come under its name or its alias. The values fetched here only show whether
      // an entry is present; UpdateFromJSON reads them again.
      const bool hasList = TryGet(json, Rasters.name, list) || TryGet(json, Rasters.alias, list);
      if (hasList) RETURN_IF_FAILED(UpdateFromJSON(Rasters.name, json, mapper));
      if (!hasList || TryGet(json, Raster.name, single)) RETURN_IF_FAILED(UpdateFromJSON(Raster.name, json, mapper));
      RETURN_IF_FAILED(UpdateFromJSON(RegressionDefinition.name, json, mapper));
      RETURN_IF_FAILED(UpdateFromJSON(RegressionDefinitionFile.name, json, mapper));
      return ReadCachedDefinition(json);
    });
  }
};

using Args = PredictUsingRegressionFunctionArguments;

// The definition of a trained regression: the model and its inputs.
struct RegressionDefinition {
  String source;               // file or argument, for messages
  std::int32_t bandCount = 0;  // of all inputs together
  std::vector<std::uint8_t> model;
  LearntPacking packing;
  String matchedDimension;                             // of multidimensional inputs
  // One list for each input. An empty list stands for an ordinary raster, which feeds the model
  // once.
  std::vector<std::vector<String>> variablesOfInputs;  // that feed the model, in order
  String inputDescription;                             // for messages; each line begins with a line break
};

// Appends to `out` and stops at the first element that is not a text, so `out` may be partly
// filled on failure. The error has no message; the callers name the field.
HRESULT ReadTexts(IJSONArray* json, std::vector<String>& out) {
  for (const Variant& element : ElementsOf(json)) {
    if (element.vt != VT_BSTR) return E_INVALIDARG;
    out.emplace_back(View(element.bstrVal));
  }
  return S_OK;
}

// Adds a list for each input even if it names no variables, so that positions in `out` match those
// of the inputs.
HRESULT ReadVariables(const std::vector<DocumentPart>& inputs, std::vector<std::vector<String>>& out) {
  for (const DocumentPart& input : inputs) {
    ComPtr<IJSONArray> names;
    RETURN_IF_FAILED(input.Get(u"Variables", names));
    if (Failed(ReadTexts(names.Get(), out.emplace_back()))) return input.Refuse(u"Variables", u"has other than texts");
  }
  return S_OK;
}

// Reads the band count first, because the packing depends on it. The dimension, the signature and
// the structure texts may be absent; a missing band count or packing ends the reading.
HRESULT ReadRegressionTrees(const DocumentPart& entry, RegressionDefinition& out) {
  RETURN_IF_FAILED(entry.Get(u"NumberBands", out.bandCount));
  RETURN_IF_FAILED(ReadLearntPacking(entry, out.bandCount, out.packing));
  TryGet(entry.Json(), u"DimensionNameUsed", out.matchedDimension);
  ComPtr<IJSONArray> lines;
  // `lines` only shows here that the field exists. Without it, the list of variables stays empty,
  // and MatchInputs decides what that means.
  if (TryGet(entry.Json(), u"VariableSignature", lines)) {
    std::vector<DocumentPart> inputs;
    RETURN_IF_FAILED(entry.GetParts(u"VariableSignature", inputs));
    RETURN_IF_FAILED(ReadVariables(inputs, out.variablesOfInputs));
  }
  if (constexpr const char16_t* structure = u"InRasterArrayStructureInfo"; TryGet(entry.Json(), structure, lines)) {
    std::vector<String> texts;
    if (Failed(ReadTexts(lines.Get(), texts))) return entry.Refuse(structure, u"has other than texts");
    for (const String& text : texts) out.inputDescription += u"\n" + text;
  }
  return ReadByteArrayAsStrings(entry, out.model);
}

// Returns E_INVALIDARG if the definition is of another kind or incomplete. `fault` then has the reason.
HRESULT ParseRegressionDefinition(IJSONObject* json, RegressionDefinition& out, String& fault) {
  // The readers append to lists and texts, so remains of an earlier definition would mix with the
  // new one.
  out = {};
  std::optional<DocumentPart> entry;
  RETURN_IF_FAILED(FindModelEntry(
      {json, fault}, [](TextView name) { return name == u"RandomTrees"; }, entry));
  return ReadRegressionTrees(*entry, out);
}

// Bind publishes the output's slices under this name, and SelectRequestedSlice matches requests
// against it, so both must use the same one.
constexpr const char16_t* outputVariable = u"Prediction";
constexpr double noData = -9999;

// Keeps only the values of the dimension that all variables have. The first variable sets them.
void KeepCommonValues(const CubeInfo& cube, const RegressionDefinition& definition,
                      const std::vector<String>& variables, bool isFirst, std::vector<DimensionValue>& common) {
  // Each name must exist in the cube, since the result of Find is used unchecked. MatchInputs
  // makes sure of this beforehand.
  for (const String& name : variables) {
    const CubeDimension* const dimension = cube.Find(name)->Find(definition.matchedDimension);
    // A variable without the dimension counts as having no values and so leaves nothing in common.
    const std::vector<DimensionValue> values = dimension ? dimension->values : std::vector<DimensionValue>();
    const auto isMissing = [&](const DimensionValue& value) { return std::ranges::count(values, value) == 0; };
    // If the first variable has 2001, 2002 and 2003 and the next one 2002, 2003 and 2004, then
    // 2002 and 2003 remain, in the order of the first.
    if (isFirst) common = values;
    else std::erase_if(common, isMissing);
    isFirst = false;
  }
}

// Extends the grid of the first input to the extent of all inputs. In the west and the north, up to one column or row
// of the other inputs is cut off, and in the east and the south up to a tenth of one: these pixels would be NoData
// anyway, because the first input does not cover them.
HRESULT JoinExtents(const std::vector<Input>& inputs, Grid& grid) {
  // `grid` comes in as the grid of one input. Its cell size and the position of its cell edges are
  // kept; only whole columns and rows are added.
  WKSEnvelope all = grid.extent;
  for (const Input& input : inputs) {
    WKSEnvelope extent = input.raster->view.grid.extent;
    // Extents can be united only in one spatial reference, so each is projected to that of the
    // output first.
    RETURN_IF_FAILED(Project(extent, input.raster->view.grid.reference, grid.reference));
    all = Union(all, extent);
  }
  const WKSEnvelope first = grid.extent;
  const double dx = grid.CellWidth(), dy = grid.CellHeight();
  // Written as a negation so that NaN is refused as well.
  if (!(dx > 0 && dy > 0)) return E_INVALIDARG;
  // Counts columns from the old left edge, negative to the west. With cells of 10 and a first
  // extent from 0 to 100, a joint extent from -25 to 125 gives trunc(-2.4) = -2 and trunc(13.4) =
  // 13, hence -20 to 130. An end at 100.5 gives trunc(10.95) = 10 and adds no column.
  const double left = std::trunc((all.xmin - first.xmin) / dx + 0.1),
               right = std::trunc((all.xmax - first.xmin) / dx + 0.9);
  // Rows are counted from the north edge downwards, so a negative `top` adds rows in the north.
  const double top = std::trunc((first.ymax - all.ymax) / dy + 0.1),
               bottom = std::trunc((first.ymax - all.ymin) / dy + 0.9);
  constexpr double mostCells = std::numeric_limits<std::int32_t>::max();
  // Must precede the casts below, because converting a double that does not fit into an int32 is
  // undefined.
  if (right - left > mostCells || bottom - top > mostCells) return E_CELL_SIZE;
  // Computed from whole cells rather than from `all`, so that the extent divided by the columns
  // and rows still gives the old cell size.
  grid.extent = {first.xmin + left * dx, first.ymax - bottom * dy, first.xmin + right * dx, first.ymax - top * dy};
  grid.columns = static_cast<std::int32_t>(right - left);
  grid.rows = static_cast<std::int32_t>(bottom - top);
  return S_OK;
}

// Bind fills all members except the trees, and Read only uses them. A read picks one slice if
// there are dimension values, then runs the forest over the bands of all layers as one stack.
class PredictUsingRegressionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT MatchInputs(const Binding& binding, std::size_t& describingInput);
  HRESULT KeepCommonSlices(const Binding& binding, const CubeInfo& cube, const std::vector<String>& variables);
  HRESULT SelectRequestedSlice(const Request& request, std::vector<Input>& layers) const;

  std::vector<Input> m_inputs;  // one for each variable or ordinary raster that feeds the model
  RegressionDefinition m_definition;
  std::vector<DimensionValue> m_dimensionValues;  // empty if all inputs are ordinary rasters
  // Filled by Read rather than by Bind, so a function that is only described does not decode its
  // model.
  Lazy<std::unique_ptr<const RandomTrees>> m_trees;
};

// The order matters: MatchInputs needs the parsed definition, and it replaces m_inputs by one
// layer for each variable. The conversion of the packing and the output's properties work with
// that longer list.
HRESULT PredictUsingRegressionFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.OpenList(Args::Rasters, m_inputs));
  String fault;
  const ComPtr<IJSONObject> json =
      FindDefinition(binding, Args::RegressionDefinitionFile, Args::RegressionDefinition, fault);
  if (!json) return binding.Refuse(Args::Holder(binding), E_NO_DEFINITION, fault);  // the file or the JSON
  if (Failed(ParseRegressionDefinition(json, m_definition, fault)))
    return binding.Refuse(Args::Holder(binding), E_DEFINITION, fault);
  // Must come after parsing, which resets the whole definition and would erase the source.
  m_definition.source = Args::ArgumentAndPathOfDefinition(binding);
  std::size_t describingInput = 0;
  // `describingInput` is an index into the new m_inputs. It stays 0 if all inputs are ordinary
  // rasters.
  RETURN_IF_FAILED(MatchInputs(binding, describingInput));
  RETURN_IF_FAILED(ConvertToLearntPacking(binding, m_definition.packing, m_inputs));

  Output output{.values = ResultValues::NewQuantity, .pixelType = rstF32, .bands = 1, .noData = noData};
  // Starts with the grid of the describing input, which JoinExtents then extends to the others.
  output.grid = m_inputs[describingInput].raster->view.grid;
  RETURN_IF_FAILED(binding.Check(Args::Rasters, JoinExtents(m_inputs, *output.grid)));
  // Without dimension values, the output is an ordinary raster and gets no slices.
  if (!m_dimensionValues.empty()) {
    CubeDimension dimension{m_definition.matchedDimension};
    dimension.PutValues(m_dimensionValues);
    output.slices = Make<MultidimensionalInfo>(CubeInfo{.variables = {{outputVariable, {std::move(dimension)}}}});
  }
  return binding.Describe(m_inputs[describingInput], output);
}

// Checks that the inputs match the training data. `describingInput` becomes the first multidimensional input, whose
// properties the output gets.
HRESULT PredictUsingRegressionFunction::MatchInputs(const Binding& binding, std::size_t& describingInput) {
  std::vector<std::vector<String>>& variables = m_definition.variablesOfInputs;
  const auto refuse = [&](const String& fault) {
    return binding.Refuse(
        Args::Rasters, E_INVALIDARG,
        fault + u" The input raster array structure should be = " + m_definition.inputDescription + u".");
  };
  // A definition with neither a dimension nor a signature says nothing about the number of
  // rasters. Each input then gets an empty list, and only the total of bands is checked.
  if (m_definition.matchedDimension.empty() && variables.empty()) variables.resize(m_inputs.size());
  if (variables.size() != m_inputs.size())
    return refuse(FormatString(u"Wrong number of input rasters. It is %d but should be %d.",
                               static_cast<std::int32_t>(m_inputs.size()),
                               static_cast<std::int32_t>(variables.size())));

  std::int32_t bands = 0;
  std::vector<Input> layers;
  for (std::size_t i = 0; i < m_inputs.size(); ++i) {
    const Input& input = m_inputs[i];
    const ComPtr<MultidimensionalInfo> slices = input.raster->Slices();
    // Refuses unknown variables before KeepCommonSlices, which relies on finding each of them.
    for (const String& name : variables[i])
      if (!slices || !slices->cube.Find(name))
        return refuse(FormatString(u"MultiDimensional Variable %s not found in input raster(s).", name));
    if (slices && slices->cube.SliceCount() > 0) {
      // m_dimensionValues is empty only until the first multidimensional input was handled, so
      // this test must precede the call below. The size of `layers` is the position this input
      // will have in the new list, which differs from `i` once an earlier input has several
      // variables.
      if (m_dimensionValues.empty()) describingInput = layers.size();
      RETURN_IF_FAILED(KeepCommonSlices(binding, slices->cube, variables[i]));
    }
    // An input with two variables becomes two layers, one without variables a single layer. Such a
    // pair of inputs with 3 bands each yields 3 layers and 9 bands.
    for (std::size_t layer = 0; layer < std::max<std::size_t>(variables[i].size(), 1); ++layer) {
      layers.push_back(input.Copy());
      bands += input.BandCount();
    }
  }
  // From here on, m_inputs no longer matches variablesOfInputs one to one; SelectRequestedSlice
  // has to walk both in step.
  m_inputs = std::move(layers);
  // Compares the bands of the layers, so a raster counts once for each of its variables.
  if (bands != m_definition.bandCount)
    return refuse(FormatString(u"Wrong total number of bands of input rasters. It is %d but should be %d.", bands,
                               m_definition.bandCount));
  return S_OK;
}

HRESULT PredictUsingRegressionFunction::KeepCommonSlices(const Binding& binding, const CubeInfo& cube,
                                                         const std::vector<String>& variables) {
  // Slices can be matched only if the definition names both the dimension and the variables of
  // this input.
  if (m_definition.matchedDimension.empty() || variables.empty())
    return binding.Refuse(
        Args::Rasters, E_INVALIDARG,
        m_definition.matchedDimension.empty()
            ? u"The definition lacks DimensionNameUsed and VariableSignature, which name the dimension and variables."
            : u"The model does not accept a multidimensional raster here.");
  // Empty values mean that this is the first multidimensional input. They cannot mean that nothing
  // was left by an earlier one, because that is refused right below.
  KeepCommonValues(cube, m_definition, variables, m_dimensionValues.empty(), m_dimensionValues);
  return m_dimensionValues.empty() ? binding.Refuse(Args::Rasters, E_FAIL, u"The rasters have no slices in common.")
                                   : S_OK;
}

// Selects the inputs for one slice of the output: the first one if the caller requests none.
HRESULT PredictUsingRegressionFunction::SelectRequestedSlice(const Request& request, std::vector<Input>& layers) const {
  // Describes the same variable and values as the slices from Bind, so that an index found here is
  // valid for m_dimensionValues.
  CubeDimension dimension{m_definition.matchedDimension, m_dimensionValues};
  const CubeInfo output{.variables = {{outputVariable, {std::move(dimension)}}}};
  // A request without a reader is matched with a default slice definition.
  const std::vector<Slice> requestedSlices =
      MatchSlices(output, request.reader ? request.reader->view.slices : SliceDefinition()).Slices(/*limit=*/1);
  if (requestedSlices.empty()) return E_FAIL;
  // The inputs are selected by value, not by index, since the same value may have another position
  // in each of them.
  const DimensionValue value = m_dimensionValues[requestedSlices[0].values[0]];
  // Works on a copy, because m_inputs is shared by all reads.
  layers = m_inputs;
  auto layer = layers.begin();
  // Steps through the layers in the order in which MatchInputs made them: one for an empty list,
  // otherwise one for each variable.
  for (const std::vector<String>& variables : m_definition.variablesOfInputs) {
    // An ordinary raster has no slices to choose from and serves each slice of the output
    // unchanged.
    if (variables.empty()) ++layer;
    for (const String& variable : variables) {
      *layer = layer->FixedTo({.entries = {{variable, m_definition.matchedDimension, {value}}}});
      ++layer;
    }
  }
  return S_OK;
}

// Fetches the forest before any pixels, so a model that cannot be loaded fails the read at once.
HRESULT PredictUsingRegressionFunction::Read(const Request& request, PixelBlock& out) const {
  const std::unique_ptr<const RandomTrees>* trees = nullptr;
  RETURN_IF_FAILED(m_trees.Get(trees, [&](std::unique_ptr<const RandomTrees>& newTrees) {
    return LoadTrees(m_definition.model, m_definition.bandCount, m_definition.source, newTrees);
  }));
  std::vector<Input> layers;
  // `layers` stays empty for ordinary rasters, and m_inputs is used directly below.
  if (!m_dimensionValues.empty()) RETURN_IF_FAILED(SelectRequestedSlice(request, layers));
  return MapRunsAcrossBands<float>(m_dimensionValues.empty() ? m_inputs : layers, request, out, /*outputs=*/1,
                                   Store::TruncateWrap.With(Store::NaN::Invalid), [&](const Run<float>& run) {
                                     (*trees)->Predict(run.In(0), run.stride, run.count, run.Out());
                                   });
}

// Names the second interface, which includes the arguments of the first and adds the list of
// rasters.
constexpr FunctionClass about{
    .clsid = "6F509E54-ACFC-4D8C-850A-3ECD965F93BA"_guid,
    .name = u"PredictUsingRegressionFunction",
    .description = u"Predict pixel values using a trained regression model.",
    .help = u"Predicts a value for each pixel by a trained regression model.",
    .arguments = IPredictUsingRegressionFunctionArguments2::iid,
    .firstDocumentVersion = 11,
    .inputPropertiesNotPassedOn = bandDescriptions,
    .reads = Reads::StoredValues,
};

// Joins the description, the arguments and the function into one entry. Its class id differs from
// the one in `about`.
const FunctionEntry<about, Args, PredictUsingRegressionFunction> entry(
    {.clsid = "93EF45E5-D1A3-44A8-BC0F-5364FA9BE92F"_guid});

}  // namespace
}  // namespace tovi
