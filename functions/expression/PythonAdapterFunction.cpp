#include "functions/expression/PythonAdapterFunction.h"

#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/toolkit/arguments/RasterInfoValues.h"

namespace tovi {

using Args = PythonAdapterFunctionArguments;

static bool IsComplete(IRasterInfo3* info) {
  rstPixelType type = rstUnknown;
  const std::int32_t bands = CallGetter(info, &IRasterInfo::get_BandCount);
  info->get_PixelType(&type);
  const ComPtr<IPnt> cellSize = CallGetter(info, &IRasterInfo::get_CellSize);
  const ComPtr<IEnvelope> extent = CallGetter(info, &IRasterInfo::get_Extent);
  const ComPtr<ISpatialReference> reference = CallGetter(info, &IRasterInfo::get_SpatialReference);
  return bands > 0 && type != rstUnknown && CoordsOf(cellSize).x != 0 && CoordsOf(cellSize).y != 0 &&
         !CoordsOf(extent).IsEmpty() && reference;
}

// Whether both describe the same extent, cell size and spatial reference.
static bool HasSameCells(IRasterInfo3* a, IRasterInfo3* b) {
  ComPtr<IEnvelope> extents[2];
  ComPtr<IPnt> cells[2];
  ComPtr<ISpatialReference> references[2];
  for (const int i : {0, 1}) {
    IRasterInfo3* const info = i == 0 ? a : b;
    info->get_Extent(&extents[i]);
    info->get_CellSize(&cells[i]);
    info->get_SpatialReference(&references[i]);
  }
  const WKSEnvelope first = CoordsOf(extents[0]), second = CoordsOf(extents[1]);
  return first.Contains(second) && second.Contains(first) && CoordsOf(cells[0]).x == CoordsOf(cells[1]).x &&
         CoordsOf(cells[0]).y == CoordsOf(cells[1]).y && IsSameSpatialReference(references[0], references[1]);
}

// ---- binding

HRESULT PythonAdapterFunction::Bind(Binding& binding) {
  m_name = binding.FunctionName();
  m_isInImageSpace = Args::ImageSpace(binding);
  m_processesFullImage = Args::ProcessFullImage(binding);

  Variant module;
  ClearErrors();  // because the errors from here on explain why the class could not be loaded
  if (Succeeded(binding.Typed<IRasterFunctionArguments>()->GetValue(pyModule, &module)))
    m_module = ObjectOf<IPyModule>(module);
  String path = binding.arguments.Get<String>(Args::PythonModule);
  GetAbsoluteModulePath(binding, path);
  m_className = binding.arguments.Get<String>(Args::ClassName);
  if (m_className.empty()) m_className = BaseNameOf(path);
  binding.DefineKeyProperty(u"FunctionName", Variant(m_className));
  if (!m_module) return BindPlaceholder(binding, path);

  const auto values = binding.Typed<IPropertySet>();
  ComPtr<IArray> records;
  if (Failed(m_module->GetParameterInfo(&records))) return ChainError(E_PYTHON_PARAMETERS, m_name, {});
  RETURN_IF_FAILED(CheckScalars(binding, records));
  ComPtr<IPropertySet> configuration, about;
  if (Failed(m_module->GetConfiguration(values, &configuration))) return ChainError(E_PYTHON_CONFIGURATION, m_name, {});
  if (Failed(m_module->GetFunctionInfo(&about))) return ChainError(E_PYTHON_FUNCTION_INFO, m_name, {});
  m_configuration = PythonConfiguration(configuration ? configuration : MakePropertySet());
  m_passesPathsOfInputs = m_configuration.Get(u"byRef", false);
  m_padding = std::max(m_configuration.Get(u"Padding", std::int32_t{0}), 0);
  m_inputCellsPerOutputCell = m_configuration.Get(u"SamplingFactor", 1.0);
  if (!(m_inputCellsPerOutputCell > 0)) m_inputCellsPerOutputCell = 1;
  m_updatesPixels = !m_configuration.Get(u"_noUpdatePixels", false);
  m_onlyRequestedBands = m_configuration.Get(u"SupportsBandSelection", false);

  // A class that opens its data itself may describe its output even if an input cannot be opened here.
  const HRESULT opened = m_inputs.Open(binding, records, m_configuration);
  ComPtr<IErrorInfo> reason;
  if (Failed(opened)) {
    ChainError(E_PYTHON_SETUP, m_name, {});
    if (!m_passesPathsOfInputs) return E_PYTHON_SETUP;
    GetErrorInfo(&reason);
  }
  RETURN_IF_FAILED(DescribeOutput(binding, values));
  if (Failed(opened) && !IsComplete(binding.info)) {
    SetErrorInfo(reason);
    return E_PYTHON_SETUP;
  }

  String text;
  auto& owner = binding.FunctionAs<PythonAdapterObject>();
  if (Succeeded(GetPropertyText(about, u"Name", text)) && !text.empty()) owner.put_Name(text.c_str());
  if (Succeeded(GetPropertyText(about, u"Description", text)) && !text.empty()) owner.put_Description(text.c_str());
  return S_OK;
}

HRESULT PythonAdapterFunction::CheckScalars(const Binding& binding, IArray* records) const {
  for (const ComPtr<IUnknown>& element : ElementsOf(records)) {
    const auto record = element.Query<IPropertySet>();
    String name, dataType;
    bool isRequired = false;
    GetPropertyText(record, c_name_PAF_Parameter_Name, name);
    GetPropertyText(record, c_name_PAF_Parameter_DataType, dataType);
    GetBoolProperty(record, c_name_PAF_Parameter_Required, isRequired);
    const auto isOfType = [&](const char16_t* type) { return EqualNoCase(dataType, type); };
    const bool isScalar = isOfType(u"String") || isOfType(c_value_PAF_Parameter_DataType_Numeric) ||
                          isOfType(c_value_PAF_Parameter_DataType_Boolean);
    if (name.empty() || !isScalar || !isRequired || binding.arguments.Has(name)) continue;
    if (!IsEmpty(PropertyOf(record, c_name_PAF_Parameter_Value))) continue;
    binding.Refuse(name.c_str(), E_PARAMETER_REQUIRED);
    return ChainError(E_PYTHON_ARGUMENTS, m_name, {});
  }
  return S_OK;
}

// The output starts with the description of the first raster, which the class then changes.
HRESULT PythonAdapterFunction::DescribeOutput(Binding& binding, IPropertySet* arguments) {
  // Pixels computed by Python are new values, unless the class declares which properties become invalid.
  const bool declaresInvalidProperties = m_configuration.Has(c_name_PAF_InvalidateProperties);
  if (declaresInvalidProperties)
    binding.FunctionAs<PythonAdapterObject>().put_InvalidDatasetProperties(
        m_configuration.Get(c_name_PAF_InvalidateProperties, std::int32_t{0}));
  const bool takesAnyMap = m_configuration.Get(c_name_PAF_Resampling, !m_isInImageSpace);
  Output output{.values = !m_updatesPixels || declaresInvalidProperties    ? ResultValues::SomeFromInput
                          : m_configuration.Has(c_name_PAF_ResamplingType) ? ResultValues::NewQuantity
                                                                           : ResultValues::FromFormula,
                .cells = takesAnyMap ? Cells::OfReaderOnAnyMap : Cells::OfReader,
                .pixelType = Only(rstUnknown),  // the pixel type that the class sets
                .pixelDecision = m_updatesPixels ? PixelDecision::Results : PixelDecision::Nothing,
                .onlyRequestedBands = m_onlyRequestedBands};
  if (m_configuration.Has(c_name_PAF_Resampling) && !takesAnyMap)
    binding.FunctionAs<PythonAdapterObject>().put_Resampling(VARIANT_FALSE);
  // Inputs keep their own pixel types and NoData values, as in numpy, unless the class requests those of the output.
  if (m_configuration.Has(c_name_PAF_InheritProperties))
    output.readOptions = m_configuration.Get(c_name_PAF_InheritProperties, std::int32_t{-1});

  PythonInputs::Descriptions inputs;
  RETURN_IF_FAILED(m_inputs.Describe(m_configuration, inputs));
  Input* const first = m_inputs.First();
  if (first) RETURN_IF_FAILED(binding.Describe(*first, output));
  else binding.info = Create<IRasterInfo3>(CLSID_RasterInfo);
  // The description of the first input would not fit a variable that the class computes from several inputs.
  if (first && m_inputs.Count() > 1 && binding.Variables().size() == 1)
    binding.Variables()[0].properties.Put(u"description", Variant(m_className));
  if (m_passesPathsOfInputs) binding.info->put_MaximumPyramidLevel(0);
  if (binding.PixelType() != rstUnknown) binding.info->put_PixelType(binding.PixelType());

  ComPtr<IRasterInfo3> original;
  RETURN_IF_FAILED(CloneAs<IRasterInfo3>(binding.info.Get(), &original));
  const HRESULT result = m_module->UpdateRasterInfo(arguments, inputs.names, inputs.infos, inputs.keyMetadata,
                                                    inputs.blocks, binding.info);
  if (Failed(result)) return ChainErrorOfClass(result, E_PYTHON_RASTER_INFO);
  if (first && HasSameCells(original, binding.info)) return S_OK;

  rstPixelType type = rstUnknown;
  binding.info->get_PixelType(&type);
  if (type == rstUnknown)
    return binding.Refuse(/*argument=*/nullptr, E_PYTHON_RASTER_INFO, u"The output has no pixel type.");
  const ComPtr<IRasterInfo3> described = binding.info;
  RETURN_IF_FAILED(binding.Describe(described, /*bounds=*/nullptr, output));
  ComPtr<IEnvelope> extent;
  binding.info->get_Extent(&extent);
  if (!first) m_extentFilter.emplace(extent, toviClippingOutside);
  return S_OK;
}

// Sets the key properties that the class returned when it could still run.
static void DefineKnownProperties(Binding& binding) {
  Variant known;
  binding.Typed<IRasterFunctionArguments>()->GetValue(cachedProperties, &known);
  for (const auto& [name, value] : ValuesOf(ObjectOf<IPropertySet>(known).Get())) {
    if (!EqualNoCase(name, c_name_BandProperties)) {
      binding.DefineKeyProperty(name, value);
      continue;
    }
    std::int32_t band = 0;
    for (const ComPtr<IUnknown>& element : ElementsOf(ObjectOf<IArray>(value).Get())) {
      for (const auto& [key, ofBand] : ValuesOf(element.Query<IPropertySet>().Get()))
        binding.DefineBandProperty(band, key, ofBand);
      ++band;
    }
  }
}

// If the class cannot be loaded, shows a checkerboard in the cells that an earlier Bind has saved.
HRESULT PythonAdapterFunction::BindPlaceholder(Binding& binding, const String& path) {
  IRasterInfo3* const stored = binding.FunctionAs<PythonAdapterObject>().StoredInfo();
  if (!stored) return ChainError({.code = E_PYTHON_MODULE, .context = m_name, .file = path});
  m_reasonForPlaceholder = ErrorText();
  rstPixelType type = binding.PixelType();
  if (type == rstUnknown) stored->get_PixelType(&type);
  const auto [dark, light] = CheckerboardValues(type);
  constexpr std::int32_t checkerboard = 1;
  RETURN_IF_FAILED(binding.OpenResult(u"RasterInfo",
                                      {.function = u"ConstantFunction",
                                       .values = {{u"RasterInfo", ComPtr<IRasterInfo3>(stored)},
                                                  {u"MinColor", dark},
                                                  {u"MaxColor", light},
                                                  {u"Method", checkerboard}}},
                                      m_placeholder));
  RETURN_IF_FAILED(binding.Describe(
      m_placeholder,
      {.values = ResultValues::SomeFromInput, .cells = Cells::OfReaderOnAnyMap, .onlyRequestedBands = true}));
  DefineKnownProperties(binding);
  constexpr std::int32_t logCode = 80020;
  ChainError(E_MISSING_RASTER, m_name, {}, FormatString(u"Missing raster: [%s]", path));
  ServerLogger::LogMessage(ServerLogger::levelError, m_name, logCode, ErrorText());
  return S_OK;
}

// ---- reading

HRESULT PythonAdapterFunction::ChainErrorOfClass(HRESULT code, HRESULT otherwise) const {
  return ChainError(code == E_PYTHON ? code : otherwise, m_name, {});
}

// Without pixels from Python, returns those of an input. Writers, which set view.request, get an error instead of the
// placeholder, because a placeholder inside a mosaic may not have been noticed before.
HRESULT PythonAdapterFunction::ReadInput(const Request& request, PixelBlock& out) const {
  if (m_placeholder.raster && request.reader && request.reader->view.request)
    return ChainError(E_PYTHON_MODULE, m_name, {}, m_reasonForPlaceholder);
  if (m_placeholder.raster) return m_placeholder.Read(request, out);
  for (const PythonInput& input : m_inputs.All())
    if (input.HasPixels()) return input.rasters[0].Read(request, out);
  return ChainError(E_PYTHON_PIXELS, m_name, {}, u"The class computes no pixels, and there is no input to show.");
}

HRESULT PythonAdapterFunction::ReadInputBlock(const Input& input, const Request& request, std::int32_t width,
                                              std::int32_t height, ComPtr<PixelBlock>& out) const {
  constexpr double tolerance = std::numeric_limits<float>::epsilon();
  const std::int32_t bands = m_onlyRequestedBands && request.reader ? request.reader->BandCount() : input.BandCount();
  const auto create = [&] {
    out = PixelBlock::Create(width + 2 * m_padding, height + 2 * m_padding, bands, input.PixelType());
  };
  if (std::fabs(m_inputCellsPerOutputCell - 1) < tolerance) {
    create();
    return input.Read(request.WithBorder(m_padding, m_padding), *out);
  }
  // Covers the same area in cells of another size. A remainder of a fifth of a cell adds a column or row.
  Grid grid{{request.X(0), request.Y(height), request.X(width), request.Y(0)}, 0, 0, request.grid.reference};
  grid.columns = width = std::max(static_cast<std::int32_t>(std::floor(width * m_inputCellsPerOutputCell + 0.8)), 1);
  grid.rows = height = std::max(static_cast<std::int32_t>(std::floor(height * m_inputCellsPerOutputCell + 0.8)), 1);
  create();
  const ComPtr<Raster> target = (request.reader ? request.reader : input.raster.Get())->Copy();
  target->view.grid = grid;
  return input.Read({-m_padding, -m_padding, target, target->view.grid}, *out);
}

// The selection contains names of inputs, or "r1", "r2" and so on for elements of a list.
HRESULT PythonAdapterFunction::ReadInputBlocks(const Request& request, std::int32_t width, std::int32_t height,
                                               IPropertySet* selection, InputBlocks& out) const {
  out = {MakeStringArray(), MakeObjectArray(), m_passesPathsOfInputs ? MakeVariantArray() : nullptr, {}};
  const NamedValues selected = ValuesOf(selection);
  const auto isSelected = [&](const PythonInput& input, std::size_t element) {
    if (!selection || selected.Find(input.name)) return true;
    return input.isList && selected.Find(FormatString(u"r%d", static_cast<std::int32_t>(element + 1)));
  };
  for (const PythonInput& input : m_inputs.All()) {
    const ComPtr<IArray> list = MakeObjectArray();
    for (std::size_t i = 0; i < input.rasters.size(); ++i) {
      if (!isSelected(input, i)) continue;
      ComPtr<PixelBlock> block;
      if (const HRESULT result = ReadInputBlock(input.rasters[i], request, width, height, block); Failed(result))
        return ChainError(result, m_name, input.name);
      list->Add(block.Query<IUnknown>());
      out.blocksOfAllInputs.push_back(block);
    }
    const bool isLeftOut = input.HasPixels() ? CallGetter(list, &IArray::get_Count) == 0 : !isSelected(input, 0);
    if (isLeftOut) continue;
    out.names->Add(input.name.c_str());
    if (m_passesPathsOfInputs) out.dataPaths->Add(input.dataPaths);
    else out.blocks->Add(input.isList ? list.Query<IUnknown>() : ElementsOf(list.Get())[0]);
  }
  return S_OK;
}

HRESULT PythonAdapterFunction::TileSizeFor(const PixelBlock& out, TileSize& size) const {
  constexpr std::int32_t fullImageLimit = 10240;
  size = {out.Width(), out.Height(), m_configuration.Get(u"fixedTileSize", std::int32_t{1}) != 0};
  if (!m_configuration.Has(u"tx") || !m_configuration.Has(u"ty")) return S_OK;
  const auto width = m_configuration.Get(u"tx", std::int32_t{0}), height = m_configuration.Get(u"ty", std::int32_t{0});
  if (width < 1 || height < 1) return ChainError(E_TILE_SIZE, m_name, {});
  if (m_processesFullImage && out.Width() < fullImageLimit && out.Height() < fullImageLimit) return S_OK;
  size.width = width;
  size.height = height;
  return S_OK;
}

HRESULT PythonAdapterFunction::Read(const Request& request, PixelBlock& out) const {
  if (!m_updatesPixels || !m_module) return ReadInput(request, out);
  const ComPtr<Raster> reader = request.reader ? request.reader->Copy() : Make<Raster>();
  if (!request.reader) reader->view.grid = request.grid;
  const Request whole{request.column, request.row, reader, request.grid};
  const auto topLeft = Make<Pnt>(static_cast<double>(request.column), static_cast<double>(request.row));
  ComPtr<IPropertySet> selection;
  const HRESULT selected = m_module->SelectRasters(topLeft, reader, &out, &selection);
  if (Failed(selected)) return ChainErrorOfClass(selected, E_PYTHON_SELECT);

  TileSize tile{};
  RETURN_IF_FAILED(TileSizeFor(out, tile));
  const bool isInPlace = tile.width == out.Width() && tile.height == out.Height();
  if (!isInPlace) out.Clear();
  for (std::int32_t row = 0; row < out.Height(); row += tile.height)
    for (std::int32_t column = 0; column < out.Width(); column += tile.width) {
      const std::int32_t width = tile.hasFullSizeAtEdges ? tile.width : std::min(tile.width, out.Width() - column);
      const std::int32_t height = tile.hasFullSizeAtEdges ? tile.height : std::min(tile.height, out.Height() - row);
      const Request part{request.column + column, request.row + row, request.reader, request.grid};
      const ComPtr<PixelBlock> block =
          isInPlace ? ComPtr<PixelBlock>(&out) : PixelBlock::Create(width, height, out.Bands(), out.Type());
      const HRESULT result = UpdateTile(whole, part, selection, *block);
      RETURN_IF_FAILED(result);
      if (result == S_FALSE) return ReadInput(request, out);
      if (!isInPlace) CopyWindow(*block, /*sourceColumn=*/0, /*sourceRow=*/0, out, column, row, width, height);
    }
  return m_extentFilter ? m_extentFilter->Transform(out, {request.grid, request.column, request.row}) : S_OK;
}

HRESULT PythonAdapterFunction::UpdateTile(const Request& whole, const Request& tile, IPropertySet* selection,
                                          PixelBlock& out) const {
  InputBlocks inputs;
  RETURN_IF_FAILED(ReadInputBlocks(tile, out.Width(), out.Height(), selection, inputs));
  out.Clear();
  out.SetAllValid();
  // The class may still change the masks.
  for (const ComPtr<PixelBlock>& input : inputs.blocksOfAllInputs) CombineInputMask(*input, out);
  const auto topLeft = Make<Pnt>(static_cast<double>(whole.column), static_cast<double>(whole.row));
  const auto reader = const_cast<Raster*>(whole.reader);  // a copy that only this read uses
  const HRESULT result = m_module->UpdatePixels(inputs.names, inputs.blocks, inputs.dataPaths, topLeft, reader,
                                                m_configuration.Copy(), &out);
  return Failed(result) ? ChainErrorOfClass(result, E_PYTHON_PIXELS) : result;
}

// Combines the masks band by band if the numbers of bands are equal. Otherwise it is unknown which bands a value was
// computed from, so a pixel must be valid in all of them.
void PythonAdapterFunction::CombineInputMask(const PixelBlock& input, PixelBlock& out) const {
  const std::int32_t width = input.Width() - 2 * m_padding, height = input.Height() - 2 * m_padding;
  const auto combine = [&](const BitMask& from, std::int32_t band) {
    if (from.AllValid()) return;
    BitMask to = out.Mask(band);
    if (width == out.Width() && height == out.Height() && m_padding == 0) return to.Intersect(from);
    // With a sampling factor, the input has another cell size, so this uses the cell at the pixel's centre.
    for (std::int64_t row = 0; row < out.Height(); ++row)
      for (std::int64_t column = 0; column < out.Width(); ++column) {
        const std::int64_t c = (2 * column + 1) * width / (2 * out.Width()) + m_padding;
        const std::int64_t r = (2 * row + 1) * height / (2 * out.Height()) + m_padding;
        if (!from.IsValid(r * input.Width() + c)) to.SetInvalid(row * out.Width() + column);
      }
  };
  if (input.Bands() == out.Bands()) {
    for (std::int32_t band = 0; band < out.Bands(); ++band) combine(input.Mask(band), band);
    return;
  }
  const ComPtr<PixelBlock> common = PixelBlock::Create(input.Width(), input.Height(), 1, rstU1);
  for (std::int32_t band = 0; band < input.Bands(); ++band) common->Mask(0).Intersect(input.Mask(band));
  for (std::int32_t band = 0; band < out.Bands(); ++band) combine(common->Mask(0), band);
}

// ---- the class

constexpr FunctionClass about{
    .clsid = "12460949-D290-42D2-9586-88A161C4A8D0"_guid,
    .name = u"PythonAdapterFunction",
    .title = u"Python Raster Function",
    .description = u"A raster function written in Python.",
    .help = u"Runs a raster function that you wrote in Python.",
    .firstDocumentVersion = 6,
    .streamVersions = {{.sinceDocumentVersion = 6}},
};

const FunctionEntry<about, Args, PythonAdapterObject> entry(
    {.clsid = CLSID_PythonAdapterFunctionArguments,
     .name = u"PythonAdaptorFunctionArguments"});  // the name that documents contain

}  // namespace tovi
