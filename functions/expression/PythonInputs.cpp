/*
 * Opens the rasters that a Python class declares as parameters, and describes them to the class.
 * Open goes through the declared records, finds a value for each, and passes it to OpenOne or
 * OpenList, which use Prepare to select bands, rescale values and apply a template. The results
 * collect in m_inputs, which Compose may replace by a single raster. Count, First and Describe
 * only read that list, so Open has to succeed before they are useful. Rasters requested by
 * reference are represented by their paths alone.
 */
#include "functions/expression/PythonInputs.h"

#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

static Variant RasterVariant(const ComPtr<Raster>& raster) { return Variant(static_cast<IRaster*>(raster)); }

// Returns where the data of a raster, or of each raster in a list, are stored; empty if unknown.
static Variant DataPathsOf(const Variant& value) {
  if (value.vt == VT_BSTR) return value;
  if (const auto list = ObjectOf<IArray>(value)) {
    std::vector<String> paths;
    for (const ComPtr<IUnknown>& element : ElementsOf(list.Get()))
      if (const Variant path = DataPathsOf(Variant(element)); path.vt == VT_BSTR)
        paths.emplace_back(View(path.bstrVal));
    // Elements with an unknown path are dropped, so the list can be shorter than the given one:
    // three rasters, one of them without a dataset, give two paths.
    return MakeStringArray(paths);
  }
  ComPtr<Raster> raster;
  if (IsEmpty(value) || Failed(OpenRaster(value, raster)) || !raster->view.Dataset()) return {};
  return raster->view.Dataset()->About().path;
}

// Band identifiers start at 0. If some names are unknown, the first bands are used, because classes rely on that for
// images with unnamed bands.
static std::vector<std::int32_t> BandsNamed(const Binding& binding, TextView label, const Raster& raster,
                                            const Variant& selection) {
  // Numbers are taken as they are; ExtractBands checks their range.
  if (ObjectOf<ILongArray>(selection) || ObjectOf<IDoubleArray>(selection)) return WholeNumbersOf(selection);
  const std::vector<String> names = TextsOf(selection);
  std::vector<std::int32_t> bands;
  // Without names the result is empty, which ExtractBands takes as a request for all bands. The
  // option toviMissingBandFail is what makes an unknown name lead to the fallback below.
  if (names.empty() || ComputeBandIndexes(raster, {.names = names, .action = toviMissingBandFail}, bands) == S_OK)
    return bands;
  binding.Warn(FormatString(u"%s does not name its bands %s. The first %d are used.", String(label), Join(names, u", "),
                            static_cast<std::int32_t>(names.size())));
  // Overwrites whatever the failed search left. Two unknown names give bands 0 and 1.
  bands.resize(names.size());
  for (std::size_t i = 0; i < bands.size(); ++i) bands[i] = static_cast<std::int32_t>(i);
  return bands;
}

// Returns S_FALSE if no bands are selected, which callers treat as success with the raster
// unchanged.
static HRESULT ExtractBands(const Binding& binding, TextView label, const Variant& selection, Input& input) {
  const std::vector<std::int32_t> bands = BandsNamed(binding, label, *input.raster, selection);
  if (bands.empty()) return S_FALSE;
  // Also catches the fallback of BandsNamed: four unknown names for a raster of three bands
  // request band 3, which does not exist.
  for (std::size_t i = 0; i < bands.size(); ++i)
    if (bands[i] < 0 || bands[i] >= input.BandCount())
      return binding.Refuse(input.argument, E_PYTHON_BAND,
                            FormatString(u"There is no band %d, which the class requests as band %d.", bands[i],
                                         static_cast<std::int32_t>(i)));
  input.raster = input.raster->WithBands(bands);
  return S_OK;
}

// Stretches the full range of the sensor's values to the range that the model expects.
static HRESULT RescaleToDataRange(const Binding& binding, const std::vector<double>& range, Input& input) {
  if (range.size() != 2) return S_FALSE;
  const bool isUnitRange = range[0] >= 0 && range[1] <= 1;
  // Pixels of up to 8 bits are rescaled only for a range within 0 to 1. The comparison relies on
  // the smaller pixel types preceding rstU8 in the enumeration.
  if (!isUnitRange && input.PixelType() <= rstU8) return S_FALSE;
  const Variant bits = input.raster->Property(c_name_ABPP);
  if (!IsInteger(bits)) return binding.Refuse(input.argument, E_BITS_PER_PIXEL);
  // The statistics come from the bit depth, not from the pixels, so equal values are stretched
  // equally in every image. With 11 bits the maximum is 2^11 - 1 = 2047, which a range of 0 to 1
  // maps to 1.
  const ComPtr<IArray> statistics = MakeObjectArray();
  for (std::int32_t band = 0; band < input.BandCount(); ++band)
    statistics->Add(MakeStatistics({.isValid = true, .minimum = 0, .maximum = std::exp2(To<double>(bits)) - 1}));
  constexpr std::int32_t minimumToMaximum = 5;
  const Grid grid = input.raster->view.grid;  // OpenResult replaces it by that of the new dataset
  RETURN_IF_FAILED(binding.OpenResult(input.argument,
                                      {.function = u"StretchFunction",
                                       .values = {{u"Raster", input},
                                                  {u"StretchType", minimumToMaximum},
                                                  {u"Min", range[0]},
                                                  {u"Max", range[1]},
                                                  {u"Statistics", statistics}},
                                       .pixelType = isUnitRange ? rstF32 : rstU8},
                                      input));
  input.raster->view.grid = grid;
  return S_OK;
}

// Looks names up as given but stores them in lower case, so SensorName becomes sensorname. Absent
// properties are left out.
static ComPtr<IPropertySet> KeyMetadataOf(const Raster& raster, const std::vector<String>& names) {
  const ComPtr<IPropertySet> found = MakePropertySet();
  for (const String& name : names)
    if (const Variant value = raster.Property(name.c_str()); !IsEmpty(value))
      found->SetProperty(MakeLower(name).c_str(), value);
  return found;
}

// Returns a new set, so that a receiver can add or replace entries without changing this
// configuration.
ComPtr<IPropertySet> PythonConfiguration::Copy() const {
  const ComPtr<IPropertySet> copy = MakePropertySet();
  for (const auto& [name, value] : ValuesOf(m_values)) copy->SetProperty(name.c_str(), value);
  return copy;
}

// Options for opening one parameter.
struct PythonInputs::ParameterRequest {
  String name;
  // Numbers or names; empty keeps all bands.
  Variant bands;
  // The lowest and highest value; unless there are exactly two numbers, nothing is rescaled.
  std::vector<double> dataRange;
  // If not set, the raster keeps its own method.
  std::optional<rstResamplingTypes> resampling;
  ComPtr<IRasterFunction> processingTemplate;  // applied to the raster first
};

HRESULT PythonInputs::Open(Binding& binding, IArray* records, const PythonConfiguration& configuration) {
  const bool isComposite = configuration.Get(u"CompositeRasters", false);
  // A composite needs opened rasters, so it overrides the request for paths.
  const bool byReference = configuration.Get(u"byRef", false) && !isComposite;
  const std::int32_t resampling = configuration.Get(c_name_PAF_ResamplingType, std::int32_t{-1});
  for (const ComPtr<IUnknown>& element : ElementsOf(records)) {
    const auto record = element.Query<IPropertySet>();
    ParameterRequest request;
    String dataType;
    GetPropertyText(record, c_name_PAF_Parameter_Name, request.name);
    GetPropertyText(record, c_name_PAF_Parameter_DataType, dataType);
    const bool isList = EqualNoCase(dataType, c_value_PAF_Parameter_DataType_Rasters);
    // Parameters of other types are not inputs and are skipped here.
    if (request.name.empty() || !(isList || EqualNoCase(dataType, c_value_PAF_Parameter_DataType_Raster))) continue;

    // A value in the arguments wins over the default in the record. With neither, a required
    // parameter stops the binding, and an optional one yields no input.
    Variant value = binding.arguments.Value(request.name);
    if (IsEmpty(value)) value = PropertyOf(record, c_name_PAF_Parameter_Value);
    if (IsEmpty(value)) {
      bool isRequired = false;
      GetBoolProperty(record, c_name_PAF_Parameter_Required, isRequired);
      if (isRequired) return binding.Refuse(request.name.c_str(), E_PARAMETER_REQUIRED);
      continue;
    }
    // Such an input has no rasters and therefore adds nothing to Count.
    if (byReference) {
      if (const Variant path = DataPathsOf(value); !IsEmpty(path))
        m_inputs.push_back({.name = request.name, .rasters = {}, .isList = isList, .dataPaths = path});
      continue;
    }
    // A setting that starts with the parameter's name takes precedence over the general one.
    request.bands = configuration.Value((request.name + u"_" + c_name_PAF_ExtractBands).c_str());
    if (IsEmpty(request.bands)) request.bands = configuration.Value(c_name_PAF_ExtractBands);
    request.dataRange = NumbersOf(configuration.Value(u"DataRange"));
    if (resampling != -1) request.resampling = static_cast<rstResamplingTypes>(resampling);
    if (!isList) request.processingTemplate = ObjectOf<IRasterFunction>(binding.arguments.Value(u"ProcessingFunction"));
    RETURN_IF_FAILED(isList ? OpenList(binding, request, value) : OpenOne(binding, request, value));
    bool preloads = false;
    GetBoolProperty(record, u"PreloadPixels", preloads);
    // Only noted here; Describe reads the pixels. Lists are not preloaded.
    if (preloads && !isList) m_parametersReadInBind.push_back(request.name);
  }
  if (isComposite) RETURN_IF_FAILED(Compose(binding));
  if (std::ranges::none_of(m_inputs, &PythonInput::isList))
    for (const char16_t* name : {u"ExtentType", u"CellsizeType"})
      if (const ArgumentRow* const idle = binding.arguments.FindRow(name))
        binding.WarnIfGiven(*idle, u"it is for classes with a list of rasters.");
  // Collected after Compose, which destroys the separate inputs and would leave these pointers
  // dangling.
  std::vector<Input*> opened;
  for (PythonInput& input : m_inputs)
    for (Input& raster : input.rasters) opened.push_back(&raster);
  return opened.size() > 1 || isComposite ? binding.ShareSlices(opened) : S_OK;
}

// The order matters: bands are selected before rescaling, which makes one set of statistics for
// each remaining band, and the template works on the rescaled values. The resampling method comes
// last because the earlier steps can replace the raster that holds it. S_FALSE from a step means
// that it had nothing to do.
HRESULT PythonInputs::Prepare(Binding& binding, const ParameterRequest& request, const String& label,
                              Input& input) const {
  HRESULT result = ExtractBands(binding, label, request.bands, input);
  if (Succeeded(result)) result = RescaleToDataRange(binding, request.dataRange, input);
  if (Succeeded(result) && request.processingTemplate) {
    const auto values = Create<IRasterFunctionArguments>(CLSID_RasterFunctionTemplateArguments);
    ComPtr<IRasterFunction> function;
    ComPtr<BasicRasterDataset> processed;
    values->PutValue(u"Raster", RasterVariant(input.raster));
    // Uses a copy, so that the function object in the arguments is not the one that gets bound to
    // this raster.
    result = CopyFunction(request.processingTemplate, function);
    if (Succeeded(result)) result = MakeFunctionDataset(function, values, processed);
    if (Succeeded(result)) result = binding.Open(input.argument, RasterVariant(processed->FullRaster()), input);
  }
  if (Failed(result)) return binding.Refuse(label.c_str(), E_PYTHON_RASTER);
  if (request.resampling) input.raster->view.ChooseMethod(*request.resampling);
  return S_OK;
}

HRESULT PythonInputs::OpenOne(Binding& binding, const ParameterRequest& request, const Variant& value) {
  PythonInput opened{.name = request.name, .rasters = std::vector<Input>(1), .isList = false, .dataPaths = {}};
  if (Failed(binding.Open(request.name.c_str(), value, opened.rasters[0])))
    return binding.Refuse(request.name.c_str(), E_PYTHON_RASTER);
  opened.rasters[0].argument = u"";  // because Prepare adds the parameter's name to all errors
  RETURN_IF_FAILED(Prepare(binding, request, request.name, opened.rasters[0]));
  // Added only when fully prepared, so a refused raster leaves no entry.
  m_inputs.push_back(std::move(opened));
  return S_OK;
}

HRESULT PythonInputs::OpenList(Binding& binding, const ParameterRequest& request, const Variant& value) {
  PythonInput opened{.name = request.name, .rasters = {}, .isList = true, .dataPaths = {}};
  if (Failed(binding.OpenList(request.name.c_str(), opened.rasters))) {
    // A default value of the class is not in the arguments.
    opened.rasters.assign(1, {});
    // If the arguments do contain the parameter, the failure is real and is reported. Otherwise
    // the default is opened as a list with one raster.
    if (binding.arguments.Has(request.name) || Failed(binding.Open(request.name.c_str(), value, opened.rasters[0])))
      return binding.Refuse(request.name.c_str(), E_PYTHON_RASTER);
  }
  for (std::size_t i = 0; i < opened.rasters.size(); ++i) {
    opened.rasters[i].argument = u"";
    // Errors name the element, counted from 0: Images[2] is the third raster.
    const String label = FormatString(u"%s[%d]", request.name, static_cast<std::int32_t>(i));
    RETURN_IF_FAILED(Prepare(binding, request, label, opened.rasters[i]));
  }
  // Comes after Prepare, which may replace the rasters and their grids.
  if (opened.rasters.size() > 1) RETURN_IF_FAILED(binding.ShareGrid(opened.rasters));
  m_inputs.push_back(std::move(opened));
  return S_OK;
}

// Combines the bands of all inputs into one raster.
HRESULT PythonInputs::Compose(Binding& binding) {
  std::vector<Input> all;
  // Bands follow the order of the parameters, and within a list the order of its rasters: inputs
  // with three bands and one band give four, the last from the second input.
  for (const PythonInput& input : m_inputs) all.insert(all.end(), input.rasters.begin(), input.rasters.end());
  if (all.empty()) return S_OK;
  PythonInput composite{.name = u"composite", .rasters = std::vector<Input>(1), .isList = false, .dataPaths = {}};
  // The composite takes over the method of the first raster, because it is opened as a new one.
  const rstResamplingTypes resampling = all[0].raster->view.resampling;
  RETURN_IF_FAILED(binding.OpenResult(
      u"composite", {.function = u"CompositeBandFunction", .values = {{u"Rasters", all}}}, composite.rasters[0]));
  composite.rasters[0].raster->view.resampling = resampling;
  m_inputs.assign(1, std::move(composite));
  // These names refer to inputs that are gone now.
  m_parametersReadInBind.clear();
  return S_OK;
}

// Counts rasters, not parameters: a single raster and a list of three give 4.
std::size_t PythonInputs::Count() const {
  std::size_t count = 0;
  for (const PythonInput& input : m_inputs) count += input.rasters.size();
  return count;
}

// The pointer leads into m_inputs and is valid only while that list is unchanged. Null if no input
// has pixels.
Input* PythonInputs::First() {
  for (PythonInput& input : m_inputs)
    if (input.HasPixels()) return &input.rasters[0];
  return nullptr;
}

// Fills four parallel arrays in which one index stands for the same parameter.
HRESULT PythonInputs::Describe(const PythonConfiguration& configuration, Descriptions& out) const {
  out = {MakeStringArray(), MakeObjectArray(), MakeObjectArray(), MakeObjectArray()};
  const std::vector<String> metadataNames = TextsOf(configuration.Value(u"KeyMetadata"));
  for (const PythonInput& input : m_inputs) {
    if (!input.HasPixels()) continue;
    const ComPtr<IArray> infos = MakeObjectArray(), metadata = MakeObjectArray();
    for (const Input& element : input.rasters) {
      ComPtr<IRasterInfo3> info;
      RETURN_IF_FAILED(CopyOfRasterInfo(RasterVariant(element.raster), info));
      infos->Add(info);
      metadata->Add(KeyMetadataOf(*element.raster, metadataNames));
    }
    ComPtr<PixelBlock> pixels;
    if (std::ranges::find(m_parametersReadInBind, input.name) != m_parametersReadInBind.end()) {
      const RasterView& view = input.rasters[0].raster->view;
      // The block covers the whole grid of the raster, so its memory grows with the raster's size.
      pixels = PixelBlock::Create(view.grid.columns, view.grid.rows, input.rasters[0].BandCount(), view.pixelType);
      // A failed read gives a null block and does not stop the description.
      if (Failed(input.rasters[0].raster->Read(0, 0, *pixels))) pixels = nullptr;
    }
    out.names->Add(input.name.c_str());
    // A list is passed as a nested array, a single raster as the element itself. For a raster
    // followed by a list of three, infos holds one info and then an array of three.
    out.infos->Add(input.isList ? infos.Query<IUnknown>() : ElementsOf(infos.Get())[0]);
    out.keyMetadata->Add(input.isList ? metadata.Query<IUnknown>() : ElementsOf(metadata.Get())[0]);
    // Added even if null, because otherwise later blocks would move to the wrong parameter.
    out.blocks->Add(pixels.Query<IUnknown>());
  }
  return S_OK;
}

}  // namespace tovi
