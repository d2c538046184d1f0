/*
 * Prepares one run of a raster function, from its arguments to what readers of its output are
 * promised. Inputs are opened first, and may then be put on shared slices and a shared grid.
 * Describe follows: it replaces or fills `info` and records the output's traits, so properties
 * that depend on bands or variables are defined, merged or withheld after it. Conclude comes last
 * and derives the promise from this shared state. Opened rasters are also kept in m_opened, where
 * later steps look for kinds of numbers, fractions, slices and places. Failures mostly leave
 * through Refuse, which chains an explanation to the code.
 */
#include "platform/pelmora/function/Binding.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/multidimensional/Merging.h"
#include "platform/pelmora/function/ArgumentValues.h"
#include "platform/pelmora/function/AskedTypes.h"
#include "platform/pelmora/function/Chain.h"
#include "platform/pelmora/function/IdleArguments.h"
#include "platform/pelmora/function/Naming.h"
#include "platform/pelmora/function/OpenedInputs.h"
#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/RasterLog.h"
#include "platform/pelmora/function/Template.h"
#include "platform/pelmora/function/TypedArguments.h"
#include "platform/pelmora/function/Unplaced.h"
#include "platform/pelmora/function/WholeNumbers.h"
#include "platform/pelmora/kernels/CommonGrid.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/vorlish/BandMeaning.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

// The file that an argument names, if it is one.
String FileNamedBy(const BasicFunctionArguments& arguments, const char16_t* name) {
  const Variant value = arguments.Value(name);
  const ArgumentRow* const row = arguments.FindRow(name);
  const bool isFile = value.vt == VT_BSTR && row && PathsIn(row, name) == PathsOf::Files;
  const String path(isFile ? FilePathIn(View(value.bstrVal)) : TextView());
  // A path without an extension counts as no file, so that a folder or a plain name is not
  // reported as one.
  return ExtensionOf(path).empty() ? String() : path;
}

}  // namespace

// The pixel type starts from the one that the function remembers. A constructor has no result to
// return, so a missing class is thrown as an error that carries its code.
Binding::Binding(const BasicFunctionArguments& values, BasicFunction& function, bool handsOnType)
    : arguments(values),
      info(Create<IRasterInfo3>(CLSID_RasterInfo)),
      m_function(function),
      m_pixelType(function.m_pixelType),
      m_handsOnType(handsOnType),
      m_keyProperties(function.ClassKeyProperties()) {
  if (!info) throw ResultError(REGDB_E_CLASSNOTREG);
}

String Binding::FunctionName() const { return m_function.m_name; }

// No value means that the function has not decided. CellsOfOutput takes that for yes.
std::optional<bool> Binding::AskedResampling() const {
  if (m_function.m_resampling == resamplingUndecided) return std::nullopt;
  return m_function.m_resampling != VARIANT_FALSE;
}

// Looks for a reason in this order: the caller's message, a variable that has no value, then what
// WhyRefused makes of the arguments. The code that was passed in is also the one returned, so
// callers can write `return Refuse(...)`.
HRESULT Binding::Refuse(const char16_t* name, HRESULT code, TextView message) const {
  ComPtr<IUnknown> stored;
  // The stored object is only fetched when the argument's value is empty and the caller gave no
  // message; it may turn out to be a variable that nobody has filled.
  if (name && message.empty() && IsEmpty(arguments.Value(name))) arguments.GetObject(name, &stored);
  BString variable;
  if (const auto unfilled = stored.Query<IRasterFunctionVariable>()) unfilled->get_Name(&variable);
  String reason = variable.IsEmpty() ? String(message) : FormatString(u"The variable %s has no value.", variable);
  if (reason.empty()) reason = WhyRefused(arguments, m_function.About().rows, name, code);
  const String file = name ? FileNamedBy(arguments, name) : String();
  // A missing file is blamed only when no better reason was found. The chained error then says
  // E_FILE_NOT_FOUND in place of the given code.
  const bool isMissing = !file.empty() && !FileExists(file) && reason.empty();
  ChainError({.code = isMissing ? E_FILE_NOT_FOUND : code,
              .context = m_function.m_name,
              .argument = String(View(name)),
              .file = file,
              .message = reason});
  return code;
}

// A sentence is logged once for each Binding, however often a step repeats it. The comparison
// includes the function's name, which is put in front first.
void Binding::Warn(TextView sentence) const {
  String warning = m_function.m_name + u": " + String(sentence);
  if (std::ranges::find(m_warnings, warning) != m_warnings.end()) return;
  RasterLogMessage(ToUtf8(warning));
  m_warnings.push_back(std::move(warning));
}

// A function that works on behalf of another stays silent, since its arguments were not set by the
// user of that other one.
void Binding::WarnIfGiven(const ArgumentRow& idle, TextView reason) const {
  if (!m_function.m_servesAnother && IsSaid(arguments, idle))
    Warn(FormatString(u"%s does nothing: %s", idle.name, reason));
}

// The first opened raster stands for the input, so this is of use after the inputs are open;
// before that the search gets null. Settings kept apart in m_settings take the place of the
// arguments when there are some.
void Binding::WarnOfIdleArguments(std::span<const ArgumentRow> rows) const {
  const Raster* const input = m_opened.empty() ? nullptr : m_opened.front().Get();
  const BasicFunctionArguments& settings = m_settings ? *m_settings : arguments;
  for (const String& sentence : FindIdleArguments(arguments, settings, rows, input)) Warn(sentence);
}

// ---- inputs

HRESULT Binding::Adopt(const char16_t* name, const Raster& raster, const OpenOptions& options, Input& out) const {
  // The view is changed below, so the input gets a copy and the raster that others may hold stays
  // as it is.
  out.raster = raster.Copy();
  // A mask is never asked for the type, because its pixels say where to compute and are not handed
  // on as results.
  if (m_handsOnType && !options.isMask && TakesType(raster))
    if (const HRESULT result = AskForType(*out.raster, AskedType()); Failed(result)) return Refuse(name, result);
  out.argument = name;
  // This is the shared object, not a snapshot: PutReadSettings writes into it later, and inputs
  // that were adopted before then follow.
  out.m_settings = m_readSettings;
  RasterView& view = out.raster->view;
  view.showsAllItems = true;  // to the function, which may learn from it; other readers say what they want
  if (options.onlyFirstBand && view.bands.size() > 1) view.bands.resize(1);
  if (options.isMask) {
    view.resampling = rstNearest;  // a pixel belongs to the cell that its centre lies in
    out.UseOwnSettings({.options = ReadGrid});
  }
  // Comes after the mask's own choice, so that a method named by the caller wins over nearest.
  if (options.resampling) view.resampling = *options.resampling;
  out.m_hasOwnMethod = options.resampling.has_value();
  out.m_isLookedUp = options.asCodes;
  // Both hold the same raster for now. PutOnGrid gives the input a copy before it changes the
  // grid, so this list keeps the raster where it lay originally, which CheckPlaces needs.
  m_opened.push_back(out.raster);
  return S_OK;
}

HRESULT Binding::Open(const char16_t* name, Input& out, const OpenOptions& options) const {
  return Open(name, arguments.Value(name), out, options);
}

// An empty optional argument succeeds and leaves `out` untouched, so callers must test its raster
// before they use it. A list is refused here, as this opens a single raster.
HRESULT Binding::Open(const char16_t* name, const VARIANT& value, Input& out, const OpenOptions& options) const {
  if (IsEmpty(value)) return options.isOptional ? S_OK : Refuse(name, E_INVALIDARG);
  if (ListsSeveral(value)) return Refuse(name, E_INVALIDARG, notForLists);
  ComPtr<Raster> raster;
  if (const HRESULT result = OpenRaster(value, raster); Failed(result)) return Refuse(name, result);
  return Adopt(name, *raster, options, out);
}

// Works in two passes, because a constant has no cells of its own and takes the shape of a raster.
// For the operands 5 and an image of three bands, the image is opened first, and 5 then becomes a
// raster on its grid with three bands. `values` runs parallel to `operands`.
HRESULT Binding::OpenTogether(std::span<const Operand> operands, std::span<const Variant> values,
                              const OpenOptions& options) const {
  RasterShape shape;
  bool hasShape = ShapeOf(arguments.Value(u"RasterInfo"), shape);
  for (std::size_t i = 0; i < operands.size(); ++i) {
    if (IsConstant(values[i])) continue;
    Input& input = operands[i].input;
    RETURN_IF_FAILED(Open(operands[i].name, values[i], input, options));
    // Each raster overwrites the shape, so the last one gives it to the constants, and RasterInfo
    // counts only when there is no raster.
    shape = {input.raster->view.grid, input.BandCount()};
    hasShape = true;
  }
  const auto isRaster = [](const Variant& value) { return !IsConstant(value); };
  const ArgumentRow* const cells = arguments.FindRow(u"RasterInfo");
  // The warning is meant for a function that stands for itself: as a part of an expression or a
  // helper of another, it may get RasterInfo without anybody having asked for it.
  const bool isOwn = !m_function.m_servesAnother && m_function.m_part == ExpressionPart::None;
  if (cells && isOwn && std::ranges::any_of(values, isRaster)) WarnIfGiven(*cells, u"the rasters give the cells.");
  for (std::size_t i = 0; i < operands.size(); ++i) {
    if (!IsConstant(values[i])) continue;
    ComPtr<Raster> constant;
    if (!hasShape || Failed(OpenRaster(values[i], shape, constant))) return Refuse(operands[i].name, E_INVALIDARG);
    RETURN_IF_FAILED(Adopt(operands[i].name, *constant, options, operands[i].input));
    // Remembered by dataset, so that PutOnGrid does not take a constant for an image and
    // KindOfNumbers does not count it among the kinds.
    m_numbers.insert(constant->view.Dataset());
  }
  return S_OK;
}

HRESULT Binding::OpenOperands(std::initializer_list<Operand> operands) const {
  std::vector<Variant> values;
  for (const Operand& operand : operands) values.push_back(arguments.Value(operand.name));
  return OpenTogether(operands, values, {});
}

HRESULT Binding::OpenList(const char16_t* name, std::vector<Input>& out, const OpenOptions& options) const {
  // Arguments without a class of their own hold a required list under the name Raster. An optional
  // list is still looked up by its own name.
  const bool isBare = arguments.About().clsid == GUID();
  std::vector<Variant> values = ListedRasters(arguments.Value(isBare && !options.isOptional ? u"Raster" : name));
  // A template wraps the list for a function that has no class of arguments.
  if (values.empty() && !options.isOptional) values = ListedRasters(arguments.Value(u"$$RasterValue"));
  // The list gets its full length before operands refer to its elements. Growing it afterwards
  // would leave those references dangling.
  out.assign(values.size(), {});
  if (values.empty()) return options.isOptional ? S_OK : Refuse(name, E_INVALIDARG);
  std::vector<Operand> operands;
  for (Input& input : out) operands.push_back({name, input});
  // Only these two options hold for the elements; whether the list may be missing was settled
  // above.
  return OpenTogether(operands, values, {.onlyFirstBand = options.onlyFirstBand, .resampling = options.resampling});
}

// How slices meet holds for all parts of the function.
HRESULT Binding::OpenResult(const char16_t* name, const FunctionCall& call, Input& out) const {
  FunctionCall part = call;
  for (const ArgumentRow& rule : sliceRules) part.values.emplace_back(rule.name, arguments.ValueOf(rule));
  ComPtr<Raster> raster;
  if (const HRESULT result = ApplyFunction(part, raster); Failed(result)) return Refuse(name, result);
  // The computed raster is adopted like an opened one, so it also counts when places, fractions
  // and slices are examined.
  return Adopt(name, *raster, {}, out);
}

HRESULT Binding::ShareGrid(std::initializer_list<Input*> inputs, const GridRules& rules) {
  return PutOnGrid(inputs, rules);
}

namespace {

// The pointers lead into the caller's storage and hold as long as its elements do not move.
std::vector<Input*> PointersTo(std::span<Input> inputs) {
  std::vector<Input*> pointers;
  for (Input& input : inputs) pointers.push_back(&input);
  return pointers;
}

}  // namespace

HRESULT Binding::ShareGrid(std::span<Input> inputs, const GridRules& rules) {
  return PutOnGrid(PointersTo(inputs), rules);
}

// Read from the arguments on each call, so that merging and the explanation of an empty merge go
// by the same rules.
MergeRules Binding::RulesOfSlices() const {
  return {.matchVariable = SliceRules::MatchVariable(arguments),
          .unionDimension = SliceRules::UnionDimension(arguments)};
}

HRESULT Binding::ShareSlices(std::span<Input> inputs) { return MergeSlices(PointersTo(inputs)); }

// Joins the slices of the inputs into m_slices, which DescribeDifferences puts into the output
// unless the output names its own. Inputs without slices take no part; if none has any, nothing
// changes.
HRESULT Binding::MergeSlices(std::span<Input* const> inputs) {
  std::vector<ComPtr<MultidimensionalInfo>> described;  // as long as the inputs; null for ordinary rasters
  std::vector<const CubeInfo*> cubes;
  for (const Input* input : inputs) {
    // `cubes` holds plain pointers into these objects, so `described` must keep them alive until
    // the end of the method.
    described.push_back(input->raster ? input->raster->Slices() : nullptr);
    if (described.back()) cubes.push_back(&described.back()->cube);
  }
  if (cubes.empty()) return S_OK;
  if (cubes.size() > 1) ++MergesOfSlices();
  const MergeRules rules = RulesOfSlices();
  m_slices = Make<MultidimensionalInfo>(MergeCubes(cubes, rules));
  // Inputs that have slices but none in common are an error, not an output without slices.
  if (m_slices->cube.variables.empty()) return Refuse(nullptr, E_EMPTY_SELECTION, WhyNothingMeets(cubes, rules));
  for (Input* input : inputs) input->m_variableNames.clear();  // some may have shared slices before
  // Where variables are paired by position, the output shows the names of the first cube, and each
  // input notes which of its own lies behind them. If the first calls its variable Heat and the
  // second Warmth, the second notes the pair Heat and Warmth. VariableBehind finds the source that
  // way.
  if (!PairsByPosition(cubes, rules)) return S_OK;
  for (std::size_t i = 0; i < inputs.size(); ++i) {
    if (!described[i]) continue;
    const std::vector<CubeVariable>& own = described[i]->cube.variables;
    // Variables beyond the shorter of the two lists have no partner and get no pair.
    for (std::size_t v = 0; v < std::min(own.size(), cubes.front()->variables.size()); ++v)
      if (const String& shown = cubes.front()->variables[v].name; shown != own[v].name)
        inputs[i]->m_variableNames.emplace_back(shown, own[v].name);
  }
  return S_OK;
}

// Puts the inputs on one grid and sets m_sharesGrid. Slices are merged first, as that is due even
// when the rasters lie on one image and the method returns without a new grid.
HRESULT Binding::PutOnGrid(std::span<Input* const> inputs, const GridRules& rules) {
  if (rules.sharesSlices) RETURN_IF_FAILED(MergeSlices(inputs));
  std::vector<ComPtr<Raster>> rasters;
  for (const Input* input : inputs) {
    if (!input->raster) continue;  // an optional one
    // Checked before the grid is computed, so that the refusal can name the argument.
    if (input->BandCount() == 0) return Refuse(input->argument, E_BAND_COUNT);
    rasters.push_back(input->raster);
  }
  // What is computed of an image's pixels stays on them, and keeps what places them better than control points do.
  std::vector<ComPtr<Raster>> images = rasters;
  // Constants are left out of this test only, since they would not count as part of the image.
  // They stay in `rasters`, from which the common grid is computed.
  std::erase_if(images, [&](const ComPtr<Raster>& raster) { return m_numbers.contains(raster->view.Dataset()); });
  if (LieOnOneImage(images)) return S_OK;
  // What the function's rules fix wins over the arguments.
  const std::int32_t extentType = rules.extentType.value_or(arguments.Get<std::int32_t>(u"ExtentType"));
  const std::int32_t cellsizeType = rules.cellsizeType.value_or(arguments.Get<std::int32_t>(u"CellsizeType"));
  Grid grid;
  const HRESULT result = ComputeCommonGrid(rasters, extentType, cellsizeType, rules.rounding, grid);
  if (Failed(result)) return Refuse(nullptr, result);
  const bool isChosen = !IsEmpty(arguments.Value(u"CellsizeType"));  // by somebody who wants the first one's
  // The advice is given only where the first raster's cells came about by default and the function
  // has an argument to change that.
  if (cellsizeType == toviCellsizeFirst && !isChosen && arguments.FindRow(u"CellsizeType"))
    WarnOfCoarseCells(inputs, u"CellsizeType chooses others.");
  for (Input* input : inputs) {
    if (!input->raster) continue;
    input->raster = input->raster->Copy();  // the function may have put a raster there that others hold too
    input->raster->view.grid = grid;
  }
  // Describe reads this and keeps its input on the map, where the shared grid lies.
  m_sharesGrid = true;
  return S_OK;
}

// The comparison is by area and relative to the first raster, whose own ratio is the starting 1.
// If the first has cells of 30 m and another of 10 m, the ratio is 1/9, and the warning says 9
// times as large. With 15 m it is 1/4, and 4 does not exceed 4.000004, so nothing is said.
void Binding::WarnOfCoarseCells(std::span<const Input* const> inputs, TextView advice) const {
  constexpr double muchLarger = 4;  // more than twice as wide
  const Grid* first = nullptr;
  double finest = 1;
  for (const Input* input : inputs) {
    if (!input->raster) continue;
    const Grid& grid = input->raster->view.grid;
    if (!first) first = &grid;
    // A raster whose cells cannot be compared with the first one's is passed over.
    if (double cells = 0; Succeeded(CompareCells(grid, *first, cells))) finest = std::min(finest, cells);
  }
  if (1 / finest > muchLarger * (1 + 1e-6))
    Warn(FormatString(u"The first raster gives the cells, which are %.3g times as large as the finest. %s", 1 / finest,
                      advice));
}

// Called when the function is done, as it may place a raster itself.
HRESULT Binding::CheckPlaces(HRESULT bound) const {
  // These two codes may be due to rasters that do not lie together, so the places can explain
  // them. Other failures are returned as they are, as is success without a valid spatial
  // reference.
  const bool lacksGrid = bound == E_NO_COMMON_EXTENT || bound == E_CELL_SIZE;
  ComPtr<ISpatialReference> reference;
  info->get_SpatialReference(&reference);
  if (!lacksGrid && (Failed(bound) || !IsValidSpatialReference(reference))) return bound;
  PlacesTogether places;
  // Here the rasters still have the grids they were opened with, not the shared one.
  for (const ComPtr<Raster>& raster : m_opened) places.Add(*raster);
  const std::vector<String> assumptions = places.Assumptions();
  String problem = places.Problem();
  // With no definite problem, the first assumption about a place is the best explanation of a
  // failure.
  if (problem.empty() && lacksGrid && !assumptions.empty()) problem = assumptions.front();
  if (!problem.empty()) {
    // The errors chained so far are dropped, so that the one about places replaces them. A binding
    // that had succeeded also fails here when a problem is found.
    ClearErrors();
    return Refuse(nullptr, lacksGrid ? bound : E_NO_COMMON_EXTENT, problem);
  }
  // Reached only after success, since a failure with assumptions has been refused above.
  for (const String& assumption : assumptions) Warn(assumption);
  return bound;
}

// ---- the output

namespace {

// The span points into the slices that the info holds, so that changes made through it reach the
// output. It must be fetched again after the info or its slices are replaced.
std::span<CubeVariable> VariablesOf(IRasterInfo3& info) {
  ComPtr<IUnknown> slices;
  info.get_MdInfo(&slices);
  const ComPtr<MultidimensionalInfo> own = InformationOf(slices);
  return own ? std::span(own->cube.variables) : std::span<CubeVariable>();
}

// The variable is const, but its properties are reached through a pointer, so this does change
// what it states.
void Forget(const CubeVariable& variable, const FactsTogether& attributes) {
  for (const char16_t* name : attributes) variable.properties.Set()->RemoveProperty(name);
}

// The input's variable that the output shows under this name; null when it has none.
const CubeVariable* VariableBehind(const Input& input, const MultidimensionalInfo* slices, const String& name) {
  return slices ? slices->cube.Find(input.OwnNameOf(name)) : nullptr;
}

// A group of attributes agrees only as a whole: one that differs is enough to make the answer no.
bool SayTheSame(const CubeVariable& a, const CubeVariable& b, const FactsTogether& attributes) {
  return std::ranges::all_of(
      attributes, [&](const char16_t* name) { return IsEqual(a.properties.Get(name), b.properties.Get(name)); });
}

// Puts cells of the function's own on the map directly: no transform stands between them.
void PutCells(IRasterInfo3& info, const WKSEnvelope& box, PointPair cell, ISpatialReference* reference,
              const Output& output) {
  // One extent serves as both the native and the map extent, which fits the identity transform,
  // and the levels of detail consist of this one cell size.
  const ComPtr<IEnvelope> extent = MakeEnvelope(box, reference);
  info.put_GeodataXform(MakeIdentityTransform(reference));
  info.put_NativeSpatialReference(reference);
  info.put_NativeExtent(extent);
  info.put_Extent(extent);
  info.put_Origin(nullptr);
  info.put_CellSize(Make<Pnt>(cell.x, cell.y));
  info.put_LODInfos(MakeRasterLODInfos({cell}));
  info.put_ComputesOnAnyGrid(ToVariantBool(output.cells == Cells::OfReaderOnAnyMap));
}

}  // namespace

namespace {

// Variables are compared by position and without regard to their names. Their dimensions must have
// the same names, whatever the case, and exactly the same values in the same order.
bool HaveSameSlices(const CubeInfo& a, const CubeInfo& b) {
  const auto areSame = [](const CubeDimension& one, const CubeDimension& other) {
    return EqualNoCase(one.name, other.name) && one.values == other.values;
  };
  return std::ranges::equal(a.variables, b.variables, [&](const CubeVariable& one, const CubeVariable& other) {
    return std::ranges::equal(one.dimensions, other.dimensions, areSame);
  });
}

}  // namespace

// Describes an output that resembles an input. The helper makes a new info from the input, so
// whatever was put into the old one is gone, and DescribeDifferences then applies what sets the
// output apart.
HRESULT Binding::Describe(Input& input, const Output& output) {
  const auto helper = Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper);
  if (!helper) return REGDB_E_CLASSNOTREG;
  // For an output on another grid the input stays on the map, where that grid lies.
  helper->put_ComputesOnAnyGrid(ToVariantBool(output.cells == Cells::OfReaderOnAnyMap || m_sharesGrid || output.grid));
  helper->put_PicksBands(ToVariantBool(output.picksBands));
  helper->put_PropertyMask(output.readOptions);
  const HRESULT result = helper->Init(static_cast<IRaster*>(input.raster));
  if (Failed(result)) return Refuse(nullptr, result);
  helper->get_RasterInfo(&info);

  // The helper may have set the raster's own transform aside, and knows whether classes forbid resampling.
  ComPtr<IRaster> bound;
  helper->get_Raster(&bound);
  std::int32_t options = 0;
  helper->get_PropertyMask(&options);
  // Uses the options as the helper returns them, which may differ from those asked for.
  PutReadSettings(output, options);
  // The function reads through the helper's raster from now on, while the earlier one goes to
  // m_opened for the later checks.
  m_opened.push_back(std::exchange(input.raster, bound.Query<Raster>()));
  // Inputs that came through Adopt have settings already, masks even their own; only one made in
  // another way gets the shared ones here.
  if (!input.m_settings) input.m_settings = m_readSettings;
  m_keyProperties.described = input.raster;
  m_isLikeInput = true;
  // Slices of the other inputs are looked for only if none were merged yet and the output neither
  // names nor chooses its slices.
  if (!m_slices && !output.slices && !output.choosesSlices) RETURN_IF_FAILED(TakeSlicesOfOthers(input));
  if (m_slices && !output.slices) TakeAttributesOf(input, m_slices->cube.variables);
  return DescribeDifferences(output);
}

// An ordinary raster may be read beside a series, and then the output is one too. Of several series it has the slices
// that all of them have.
HRESULT Binding::TakeSlicesOfOthers(const Input& described) {
  // If the slices are alike throughout, those in the info will do and nothing is merged. An
  // ordinary raster has none, so the merge runs for it; when no input has slices, that merge finds
  // no cubes and changes nothing.
  const ComPtr<MultidimensionalInfo> own = described.raster->Slices();
  std::vector<Input> series;
  bool areOwn = own != nullptr;
  for (const ComPtr<Raster>& raster : m_opened)
    if (const ComPtr<MultidimensionalInfo> slices = raster->Slices()) {
      series.emplace_back().raster = raster;
      areOwn = areOwn && HaveSameSlices(own->cube, slices->cube);
    }
  return areOwn ? S_OK : ShareSlices(series);
}

// Slices that several inputs have in common bear the names of the first, but the numbers may be those of another, or of
// a chain that was made of them.
void Binding::TakeAttributesOf(const Input& input, std::span<CubeVariable> variables) {
  // Each group of attributes is removed before the source's values are put in. Otherwise an
  // attribute that the source lacks would survive from the first input, and one group would mix
  // statements about two inputs.
  const ComPtr<MultidimensionalInfo> own = input.raster->Slices();
  for (CubeVariable& variable : variables)
    if (const CubeVariable* const source = VariableBehind(input, own.Get(), variable.name))
      for (const FactsTogether& attributes : meaningOfVariable) {
        Forget(variable, attributes);
        for (const char16_t* name : attributes)
          if (const Variant value = source->properties.Get(name); !IsEmpty(value)) variable.properties.Put(name, value);
      }
  // Stacked bands may be in units of their own, of which a variable states only one.
  for (const BandOf& band : m_keyProperties.bandSources)
    if (const MultidimensionalInfo* const slices = band.dataset ? band.dataset->About().slices.Get() : nullptr)
      for (const CubeVariable& variable : m_slices->cube.variables)
        if (const CubeVariable* const source = slices->cube.Find(variable.name))
          for (const FactsTogether& attributes : meaningOfVariable)
            if (!SayTheSame(variable, *source, attributes)) Forget(variable, attributes);
}

void Binding::TakeMeaningOf(const Input& made) {
  // Carries over what the made raster says of its variables. If it has no slices but its dataset
  // lists attributes that became untrue, those are removed here as well.
  const std::span<CubeVariable> variables = VariablesOf(*info);
  const BasicRasterDataset* const dataset = made.raster->view.Dataset();
  TakeAttributesOf(made, variables);
  if (made.raster->Slices() || !dataset || dataset->About().untrueOfVariable.empty()) return;
  ForgetInVariables(dataset->About().untrueOfVariable);
  const Variant unit = made.raster->BandProperty(c_name_ValueUnit, 0);  // the new one, of the first variable
  // With several variables, a single unit could not be assigned to the right one.
  if (variables.size() == 1 && !IsEmpty(unit)) variables[0].properties.Put(c_name_MdInfo_Variable_Unit, unit);
}

HRESULT Binding::Describe(const Output& output) {
  // Without an input, the grid is the only source of cells, so it is required.
  if (!output.grid) return Refuse(nullptr, E_INVALIDARG);
  return Describe(nullptr, MakeEnvelope(output.grid->extent, output.grid->reference), output);
}

// Describes an output that has no input to resemble. The extent and cells come from the info,
// which is a clone of `like` if given, and `bounds` step in where it has no extent. The result
// lies on cells of its own.
HRESULT Binding::Describe(IRasterInfo3* like, IEnvelope* bounds, const Output& output) {
  constexpr double cellsOfLongerSide = 250;
  if (like) RETURN_IF_FAILED(CloneAs<IRasterInfo3>(like, &info));
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  ComPtr<IPnt> cellSize;
  std::int32_t bands = 0;
  info->get_Extent(&extent);
  info->get_SpatialReference(&reference);
  info->get_CellSize(&cellSize);
  info->get_BandCount(&bands);

  // The info's reference goes first, then the one of its extent, then that of the bounds.
  if (!IsValidSpatialReference(reference)) reference = ReferenceOf(extent);
  if (!IsValidSpatialReference(reference)) reference = ReferenceOf(bounds);
  WKSEnvelope box = CoordsOf(extent);
  const bool isAroundBounds = box.IsEmpty();
  if (isAroundBounds) {
    box = CoordsOf(bounds);
    if (box.IsEmpty()) return Refuse(nullptr, E_INVALIDARG, u"The output has no extent.");
    // From here on the box is in the output's reference, like the cell size.
    if (const HRESULT result = Project(box, ReferenceOf(bounds), reference); Failed(result))
      return Refuse(nullptr, result);
  }
  PointPair cell = cellSize ? CoordsOf(cellSize) : PointPair{};
  const bool hasCells = cell.x > 0 && cell.y > 0;
  // Without a cell size the longer side gets 250 cells: a box of 1000 by 500 has cells of 4 and
  // thus 250 by 125 of them.
  if (!hasCells) cell.x = cell.y = std::max(box.Width(), box.Height()) / cellsOfLongerSide;
  // Written as a negation so that NaN is refused too. A box that is a single point, with no given
  // cell size, also ends here.
  if (!(cell.x > 0)) return Refuse(nullptr, E_CELL_SIZE);
  // What lies on a line, or at one place, is in the middle of its cells.
  const auto widen = [](double& low, double& high, double size) {
    // An extent that has a size is left alone. For a point at 10 and cells of 4, the box runs from
    // 8 to 12.
    if (high > low) return;
    low -= size / 2;
    high = low + size;
  };
  widen(box.xmin, box.xmax, cell.x);
  widen(box.ymin, box.ymax, cell.y);
  if (isAroundBounds && hasCells) {  // given cells keep their size
    constexpr double rounding = 1e-6;
    // The box grows to whole cells from its upper left corner, so xmin and ymax stay. A width of
    // 10 with cells of 4 is 2.5 cells, so it becomes 3 cells or 12. The small allowance keeps
    // 3.0000001 from being taken for 4.
    box.xmax = box.xmin + std::ceil(box.Width() / cell.x - rounding) * cell.x;
    box.ymin = box.ymax - std::ceil(box.Height() / cell.y - rounding) * cell.y;
  }

  PutCells(*info, box, cell, reference, output);
  m_hasOwnGrid = true;
  m_isLikeInput = false;
  // What a cloned info says of colours and statistics belongs to the raster it was cloned from.
  RemoveColormapStatsHistograms(info);
  // An info that states no bands yet still describes an output of one.
  info->put_BandCount(std::max(bands, 1));
  info->put_PicksBands(ToVariantBool(output.picksBands));
  PutReadSettings(output, output.readOptions);
  return DescribeDifferences(output);
}

// Assigns through the pointer, so that inputs already adopted see the new settings as well.
void Binding::PutReadSettings(const Output& output, std::int32_t options) {
  const bool handsOn = AreOfInput(output.numbers) || output.numbers == Numbers::Derived;
  // This settles how inputs are read whose kind of numbers is unknown. If pixels are handed on or
  // derived, the reader's view counts; given numbers are taken for codes, and the rest for
  // measurements.
  const DoubtfulNumbers doubtful = handsOn                            ? DoubtfulNumbers::AsReader
                                   : output.numbers == Numbers::Given ? DoubtfulNumbers::Codes
                                                                      : DoubtfulNumbers::Measurements;
  *m_readSettings = {options, output.picksBands, output.choosesSlices, doubtful};
}

// The last step of both ways to describe. It changes only what the output says differently from
// the info at hand.
HRESULT Binding::DescribeDifferences(const Output& output) {
  m_output = output;
  // There are three cases: no statement takes the merged slices, a stated object replaces them,
  // and a stated null removes slices from the output.
  const ComPtr<MultidimensionalInfo> slices = output.slices.value_or(m_slices);
  if (slices || output.slices) info->put_MdInfo(slices ? slices->Identity() : nullptr);
  // Needed again because the info or its slices may have been replaced since, along with the
  // variables from which the attributes were removed.
  ForgetInVariables(m_untrueOfVariables);  // what was withheld before
  if (const auto& grid = output.grid) {
    const PointPair cell{grid->CellWidth(), grid->CellHeight()};
    if (!(cell.x > 0 && cell.y > 0)) return Refuse(nullptr, E_CELL_SIZE);
    PutCells(*info, grid->extent, cell, grid->reference, output);
    m_hasOwnGrid = true;
  }
  if (output.bands > 0) info->put_BandCount(output.bands);
  // In cells of its own they may lie elsewhere.
  m_keyProperties.keepsPlace = output.numbers == Numbers::All && !output.grid;
  // Statistics describe the very pixels of the input, so they hold only if those are all passed on
  // unchanged.
  if (output.numbers != Numbers::All) info->RemoveStatisticsAndHistograms();
  if (AreOther(output.numbers)) {
    // The input's NoData value could be an ordinary result among other numbers.
    info->put_NoData(Variant());
    WithholdMeaning();
    ForgetClasses();
  } else if (AveragesCodes()) {
    // Averages of codes are no classes, so a table or colormap of classes would label them
    // wrongly.
    ForgetClasses();
  }

  const auto [type, rule] = output.pixelType;
  // With no type stated, the info keeps the one it has.
  if (type == rstUnknown) return S_OK;
  // For Chosen and Only, the info states the type in which the function computes, while
  // m_pixelType holds the type asked for, which may be unknown.
  const bool isChosen = rule == OutputType::Chosen || rule == OutputType::Only;
  if (isChosen) m_pixelType = m_function.m_askedType;  // whatever an earlier Bind has remembered
  // Forced replaces a remembered type; Remembered only fills the gap. If U8 is remembered and the
  // output states F32, Remembered keeps U8 and Forced gives F32.
  if (rule == OutputType::Forced || (rule == OutputType::Remembered && m_pixelType == rstUnknown)) m_pixelType = type;
  return info->put_PixelType(isChosen ? type : m_pixelType);
}

void Binding::ForgetClasses() {
  info->put_Colormap(nullptr);
  info->put_AttributeTable(nullptr);
  const ComPtr<Raster>& input = m_keyProperties.described;
  // Only a data type that says the pixels are classes becomes untrue; others are left.
  if (input && EqualNoCase(To<String>(input->Property(c_name_DataType)), c_value_Thematic)) Withhold(c_name_DataType);
}

bool Binding::AveragesCodes() const {
  // Without a described input there is nothing to average, so the answer is no.
  const ComPtr<Raster>& input = m_keyProperties.described;
  return (m_output.numbers == Numbers::Mixed || m_output.numbers == Numbers::Measured) && input &&
         !input->view.HasMeans();
}

// ---- what readers are promised

NumberKind Binding::KindOfNumbers() const {
  // The output's own numbers decide first, then a kind that the function states, and only then the
  // datasets behind the inputs.
  switch (m_output.numbers) {
    case Numbers::Mixed:
    case Numbers::Measured: return NumberKind::Measurements;
    case Numbers::Codes: return NumberKind::Codes;
    case Numbers::Given: return NumberKind::Unknown;
    default: break;
  }
  if (m_output.kind) return *m_output.kind;
  // The order of the enumeration matters: Measurements must be its lowest value. Codes combined
  // with measurements are measurements by the minimum, whereas pixels handed on from both are
  // codes by the maximum. With no dataset to ask, measurements are assumed.
  std::vector<NumberKind> kinds;
  const auto note = [&](const BandOf& band) {
    if (band.dataset && !m_numbers.contains(band.dataset.Get())) kinds.push_back(band.dataset->About().numbers);
  };
  if (m_output.numbers == Numbers::Derived) {
    for (const ComPtr<Raster>& input : m_opened) std::ranges::for_each(input->view.bands, note);
    // What was measured stays so with whatever it is combined.
    return kinds.empty() ? NumberKind::Measurements : std::ranges::min(kinds);
  }
  for (const ComPtr<Raster>& input : m_shown) std::ranges::for_each(input->view.bands, note);
  if (const ComPtr<Raster>& input = m_keyProperties.described) std::ranges::for_each(input->view.bands, note);
  return kinds.empty() ? NumberKind::Measurements : std::ranges::max(kinds);
}

namespace {

// Whether the pixels, on each reader's cells, are made of what was measured there, like the colours of heights. Stored
// classes are not: other cells show the nearest of them. `known` are datasets that have been looked at.
bool AreMadeAnew(const RasterView& view, bool takesMeasurements, std::set<const BasicRasterDataset*>& known) {
  return std::ranges::all_of(view.bands, [&](const BandOf& band) {
    const BasicRasterDataset::Description& about = band.dataset->About();
    if (about.numbers == NumberKind::Measurements) return true;
    if (about.numbers == NumberKind::Unknown && takesMeasurements) return true;
    // A dataset met before adds nothing: had it failed, the search would have ended with no
    // already. This also keeps shared parts of a chain from being walked repeatedly.
    if (!known.insert(band.dataset.Get()).second) return true;
    FunctionParts parts;
    // Only the output of a function can be made anew, and not if it insists on its own cells.
    if (about.cells == Cells::Own || !GetFunctionParts(band.dataset->Identity(), parts)) return false;
    const auto function = parts.function.Query<BasicFunction>();
    if (!function || function->Inputs().empty()) return false;
    const Numbers own = function->Promised().numbers;
    // Decides for the next level down whether numbers of unknown kind pass as measurements,
    // according to what this function makes of them.
    const bool measures = own == Numbers::Mixed || own == Numbers::Measured || own == Numbers::Codes;
    return std::ranges::all_of(function->Inputs(),
                               [&](const ComPtr<Raster>& input) { return AreMadeAnew(input->view, measures, known); });
  });
}

}  // namespace

// Where stored classes are averaged, the output is made of all of them.
Cells Binding::CellsOfOutput() const {
  std::set<const BasicRasterDataset*> known;
  // AveragesCodes is true only with a described input, so it must be tested before that input is
  // used.
  const bool needsAll = AveragesCodes() && !AreMadeAnew(m_keyProperties.described->view, true, known);
  if (m_output.cells == Cells::Own || (needsAll && m_output.cells == Cells::OfReader)) return Cells::Own;
  VARIANT_BOOL onAnyMap = VARIANT_FALSE;  // functions may have changed it since
  info->get_ComputesOnAnyGrid(&onAnyMap);
  if (onAnyMap) return Cells::OfReaderOnAnyMap;
  // A function that works by block, one that declines resampling, or an output unlike its input is
  // computed on its own cells and resampled afterwards.
  const bool hasOwnOnly = !m_isLikeInput || m_function.m_about.worksByBlock || !AskedResampling().value_or(true);
  return hasOwnOnly ? Cells::Own : Cells::OfReader;
}

Overviews Binding::InputOverviews(Cells cells) const {
  const ComPtr<Raster>& input = m_keyProperties.described;
  const BasicRasterDataset* const dataset = input ? input->view.Dataset() : nullptr;
  if (!dataset || !m_isLikeInput || cells == Cells::Own) return {};
  const Grid& native = dataset->About().native;
  const Overviews& levels = dataset->About().overviews;
  // On the input's own cells its overviews fit as they are. If the view has other cells and the
  // output no grid of its own, no levels are offered.
  if (!m_hasOwnGrid) return native.HasCellsOf(input->view.grid) ? levels : Overviews();

  // Pixels that are only moved to other cells may come from an overview, for a reader who wants no finer ones.
  std::int32_t width = 0, height = 0;
  info->get_Width(&width);
  info->get_Height(&height);
  Overviews own;
  for (const auto& [columns, rows] : levels) {
    const auto part = [](std::int32_t whole, double level, double ofInput) {
      // Scales a level to the output's size. If the input has 1000 columns and a level 500, an
      // output 300 wide gets 300 * 500 / 1000 = 150 columns. A level never shrinks below one
      // pixel.
      return std::max(1, static_cast<std::int32_t>(std::llround(whole * level / ofInput)));
    };
    own.emplace_back(part(width, columns, native.columns), part(height, rows, native.rows));
  }
  return own;
}

// Tells whether fractions got lost in whole numbers. A function that stands for itself warns,
// whereas a step of an expression reports it in the result, so that the whole can deal with it.
Fractions Binding::FollowFractions() const {
  bool areHidden = false, areLost = false;
  for (const ComPtr<Raster>& input : m_opened)
    for (const BandOf& band : input->view.bands) {
      areHidden = areHidden || band.dataset->About().fractions == Fractions::Hidden;
      areLost = areLost || band.dataset->About().fractions == Fractions::Lost;
    }
  const bool takesThem = AreOfInput(m_output.numbers) || m_output.takesFractions;
  const bool hasFractions = m_output.givesFractions || (takesThem && areHidden);
  const bool isWhole = IsInteger(PixelType()), isStep = m_function.m_part != ExpressionPart::None;
  const bool isAskedFor = IsInteger(AskedType());  // who wants whole numbers knows what becomes of fractions
  const bool losesThem =
      (areHidden && !takesThem) || (hasFractions && isWhole && !isAskedFor && !m_function.ServesAnyType());
  if (losesThem && !isStep)
    Warn(u"The results have fractions, which are lost, as they are kept as whole numbers like those of the input. " +
         WiderType(u"F32"));
  // As an example, a step that gives fractions but is kept as U8 reports Lost if nobody asked for
  // whole numbers, and Hidden if U8 was asked for.
  if (isStep && (losesThem || areLost)) return Fractions::Lost;
  return hasFractions && isWhole && isStep ? Fractions::Hidden : Fractions::None;
}

namespace {

// Whether the view states whole numbers of a type that has no room for all pixels of its datasets.
bool NarrowsPixels(const RasterView& view) {
  // A view of U8 over stored U16 narrows the pixels; one of U16 over U8 does not. Complex pixels
  // are not considered here.
  return IsInteger(view.pixelType) && std::ranges::any_of(view.bands, [&](const BandOf& band) {
           const rstPixelType stored = band.dataset->About().pixelType;
           return IsReal(stored) && !Holds(view.pixelType, stored);
         });
}

}  // namespace

// Of slices that stand for themselves, by all functions between. Slices that are described have none.
std::span<const FactsTogether> Binding::FindUntrueAttributes() const {
  if (!VariablesOf(*info).empty()) return {};
  // The longest list is taken, not a union of them. That works as long as the shorter lists are
  // contained in the longer ones, which new lists must respect.
  std::span<const FactsTogether> untrue = m_untrueOfVariables;
  const auto add = [&](const ComPtr<Raster>& input) {
    if (!input) return;
    for (const BandOf& band : input->view.bands)
      if (band.dataset->About().untrueOfVariable.size() > untrue.size())
        untrue = band.dataset->About().untrueOfVariable;
  };
  add(m_keyProperties.described);
  std::ranges::for_each(m_shown, add);
  return untrue;
}

// Turns what was described into the promise to readers, and writes the cells and the pyramid
// method back to the info. It must run after the last change to the output, since it reads the
// numbers, types, shown inputs and withheld attributes.
Promise Binding::Conclude(PointPair tileSize) {
  Promise promise{.numbers = m_output.numbers, .cells = CellsOfOutput(), .pixelType = PixelType()};
  rstPixelType own = m_output.pixelType.type;  // in which the function computes
  std::int32_t bands = 0, resampling = -1;
  info->put_ComputesOnAnyGrid(ToVariantBool(promise.cells == Cells::OfReaderOnAnyMap));
  if (own == rstUnknown) info->get_PixelType(&own);
  info->get_BandCount(&bands);
  info->get_PyramidResamplingType(&resampling);
  promise.kind = KindOfNumbers();
  // Whole numbers are made of results at the end, so that what a type has no room for ends where the type does, and
  // codes that it does not hold are found.
  const bool isRounded = IsFloating(own) && IsInteger(promise.pixelType);
  const bool mayNotFit = !AreOfInput(promise.numbers) && promise.kind != NumberKind::Measurements && IsReal(own) &&
                         !Holds(promise.pixelType, own);
  if (m_output.pixelType.rule == OutputType::Only || isRounded || mayNotFit) promise.pixelType = own;
  const bool areWhole = promise.numbers != Numbers::Derived || IsUnsigned(own);
  // Unknown remains only for a single band, and for derived numbers only if the type is unsigned,
  // as codes are. Otherwise the numbers count as measurements.
  if (promise.kind == NumberKind::Unknown && (bands != 1 || !areWhole)) promise.kind = NumberKind::Measurements;
  // Hosts know it by the way in which they make pyramids.
  const bool isNearest = resampling == rstNearest, areCodes = promise.kind == NumberKind::Codes;
  // The method is changed only if it contradicts the kind, so another smooth method for
  // measurements stays.
  if (isNearest != areCodes) info->put_PyramidResamplingType(areCodes ? rstNearest : rstBilinear);
  promise.fractions = FollowFractions();
  // The output can be computed in another type if its numbers are made here or the chain behind it
  // can do so. Numbers merely handed on from a stored raster cannot.
  promise.takesType = !AreOfInput(promise.numbers) || !m_isLikeInput || IsComplex(own) || ShowsChainThatTakesType();
  promise.untrueOfVariable = FindUntrueAttributes();
  promise.overviews = InputOverviews(promise.cells);
  const ComPtr<Raster>& input = m_keyProperties.described;
  // Numbers that a stated type has cut off or rounded are no more those of the input, whoever reads them.
  if (AreOfInput(promise.numbers) && input && NarrowsPixels(input->view)) {
    // The cut-off happened in the view's type, so that type is promised as it is, and readers may
    // not ask for another.
    promise.numbers = Numbers::Mixed;
    promise.pixelType = input->view.pixelType;
    promise.takesType = false;
  }
  const BasicRasterDataset* const dataset = input ? input->view.Dataset() : nullptr;
  // A size given by the caller wins over the function's working block, and that over the tiles of
  // the input's dataset. The negated comparison also catches an unset size.
  if (m_function.m_about.worksByBlock && !(tileSize.x > 0)) tileSize = m_function.m_about.workingBlockSize;
  if (tileSize.x > 0) promise.tiles = {tileSize, true};
  else if (dataset) promise.tiles.size = dataset->About().tileSize;
  return promise;
}

rstPixelType Binding::AskedType() const { return m_function.AskedType(); }

// Whatever goes wrong, the argument comes back as it was; only a chain that accepts the type
// yields a new raster.
Variant Binding::InAskedType(const Variant& raster) const {
  const Variant followed = Dereference(raster);
  const String path = followed.vt == VT_BSTR ? String(View(followed.bstrVal)) : PathOfName(followed);
  // Settled before anything is opened: a stored raster has its type, while the file of a function
  // dataset describes a chain that can be asked.
  const bool isStored = !path.empty() && !IsFunctionDatasetFile(path);
  ComPtr<Raster> opened;
  if (AskedType() == rstUnknown || isStored || Failed(OpenRaster(followed, opened)) || !TakesType(*opened))
    return raster;
  // The type is asked of a copy, so that the raster in the argument keeps its own.
  opened = opened->Copy();
  return Succeeded(AskForType(*opened, AskedType())) ? Variant(static_cast<IRaster*>(opened)) : raster;
}

bool Binding::ShowsChainThatTakesType() const {
  // Optional inputs may be null.
  const auto takesType = [](const ComPtr<Raster>& input) { return input && TakesType(*input); };
  return AreOfInput(m_output.numbers) &&
         (takesType(m_keyProperties.described) || std::ranges::any_of(m_shown, takesType));
}

// Pixels that are handed on come from functions that can compute the type, like amplitudes of complex numbers, and that
// refuse it when their codes do not fit. What was measured is best rounded last.
bool Binding::HandsOnType() const {
  const rstPixelType asked = AskedType();
  const ComPtr<Raster>& input = m_keyProperties.described;
  // For an input of F32, a request for U8 is not handed on, because rounding comes last, but one
  // for F64 may be.
  const bool isRounded = IsInteger(asked) && input && IsFloating(input->view.pixelType);
  const bool isFixed = m_output.pixelType.rule == OutputType::Only || m_output.pixelType.rule == OutputType::Forced;
  return asked != rstUnknown && !isRounded && !isFixed && ShowsChainThatTakesType();
}

rstPixelType Binding::PixelType() const {
  // Until a type is chosen or remembered, the one in the info holds.
  rstPixelType type = m_pixelType;
  if (type == rstUnknown) info->get_PixelType(&type);
  return type;
}

// ---- key properties

void Binding::DefineBandProperty(std::int32_t band, TextView name, Variant value) {
  m_keyProperties.ownOfBands[band].Put(name, std::move(value));
}

// Names go to the bands in order, beginning with band 0.
void Binding::NameBands(const std::vector<String>& names) {
  std::int32_t band = 0;
  for (const String& name : names) DefineBandProperty(band++, c_name_BandName, Variant(name));
}

// Band numbers are taken over one to one, so this fits outputs whose bands follow those of the
// input.
void Binding::KeepColours(const Input& input) {
  for (std::int32_t band = 0; band < input.BandCount(); ++band)
    if (const Variant colour = input.raster->BandProperty(c_name_ColorInterpretation, band); !IsEmpty(colour))
      DefineBandProperty(band, c_name_ColorInterpretation, colour);
}

// Needs the final number of bands and the final slices, so it belongs after Describe. The unit is
// stated for the variables as well, or the two would disagree.
void Binding::StateUnit(TextView unit) {
  std::int32_t bands = 0;
  info->get_BandCount(&bands);
  for (std::int32_t band = 0; band < bands; ++band) DefineBandProperty(band, c_name_ValueUnit, Variant(unit));
  for (CubeVariable& variable : VariablesOf(*info)) variable.properties.Put(c_name_MdInfo_Variable_Unit, Variant(unit));
}

void Binding::DefineShades(PixelRange range) {
  // A range that fits a byte is shown from 0 to 255, so 0 to 200 becomes 0 to 255. The ranges 0 to
  // 1, -1 to 1 and 0 to 1000 stay as they are.
  if (range.low >= 0 && range.high > 1 && range.high <= 255) range = {0, 255};
  std::int32_t bands = 0;
  info->get_BandCount(&bands);
  for (std::int32_t band = 0; band < bands; ++band) {
    DefineBandProperty(band, c_name_BlackValue, Variant(range.low));
    DefineBandProperty(band, c_name_WhiteValue, Variant(range.high));
  }
}

void Binding::DefineProcessingHistory(const Input& input, const char16_t* step, IPropertySet* settings) {
  const Variant* defined = m_keyProperties.own.Find(c_name_ProcessingHistory);  // by an earlier step of this Bind
  const auto earlier = ObjectOf<IPropertySet>(defined ? *defined : input.raster->Property(c_name_ProcessingHistory));
  // The earlier steps are copied into a new set, as the old one belongs to the input or to an
  // earlier definition. A step of the same name is replaced.
  const ComPtr<IPropertySet> history = MakePropertySet();
  if (earlier)
    for (const auto& [name, value] : ValuesOf(earlier)) history->SetProperty(name.c_str(), value);
  history->SetProperty(step, Variant(settings));
  DefineKeyProperty(c_name_ProcessingHistory, Variant(history));
}

void Binding::Withhold(std::span<const char16_t* const> names) {
  m_keyProperties.withheld.insert(m_keyProperties.withheld.end(), names.begin(), names.end());
  // The unit is also stated by the variables of the slices, so it has to go there too.
  if (std::ranges::find(names, TextView(c_name_ValueUnit)) != names.end()) ForgetInVariables(unitOfVariable);
}

// The variables keep their names and slices.
void Binding::ForgetInVariables(std::span<const FactsTogether> attributes) {
  // Remembered for DescribeDifferences, which applies it to a later info, and for
  // FindUntrueAttributes. Only the span is kept, so the list must outlive this Binding. A shorter
  // list does not replace a longer one.
  if (attributes.size() > m_untrueOfVariables.size()) m_untrueOfVariables = attributes;
  for (const CubeVariable& variable : VariablesOf(*info))
    for (const FactsTogether& untrue : attributes) Forget(variable, untrue);
}

void Binding::WithholdMeaning() {
  for (const FactsTogether& facts : meaningOfValues) Withhold(facts);
  ForgetInVariables(meaningOfVariable);
}

namespace {

NumberKind KindOf(const RasterView& view) {
  // Starts from the lowest kind, so one band of another kind decides for the whole view, and a
  // view without bands counts as measurements.
  NumberKind kind = NumberKind::Measurements;
  for (const BandOf& band : view.bands) kind = std::max(kind, band.dataset->About().numbers);
  return kind;
}

}  // namespace

bool Binding::KeepCommonMeaning(std::span<const Input> inputs) {
  std::vector<const Input*> pointers;
  for (const Input& input : inputs) pointers.push_back(&input);
  return KeepCommonMeaning(pointers);
}

// Keeps only what is true of all the inputs shown together, and returns false if something had to
// go or their kinds of numbers differ. It works on the variables in the info, so Describe comes
// first.
bool Binding::KeepCommonMeaning(std::span<const Input* const> inputs) {
  bool areAlike = true;
  const Raster* first = nullptr;
  for (const Input* input : inputs) {
    if (!input->raster) continue;  // an optional one
    // KindOfNumbers, FindUntrueAttributes and ShowsChainThatTakesType ask these inputs in addition
    // to the described one.
    m_shown.push_back(input->raster);
    if (!first) first = input->raster.Get();
    const std::vector<const char16_t*> differences = DifferencesInMeaning(*first, *input->raster);
    // Key properties are compared with those of the first raster, which has no differences from
    // itself. The variables below are compared with what the output states.
    Withhold(differences);
    areAlike &= differences.empty() && KindOf(first->view) == KindOf(input->raster->view);
    const ComPtr<MultidimensionalInfo> own = input->raster->Slices();
    for (const CubeVariable& variable : VariablesOf(*info))
      if (const CubeVariable* const source = VariableBehind(*input, own.Get(), variable.name))
        for (const FactsTogether& attributes : meaningOfVariable) {
          if (SayTheSame(variable, *source, attributes)) continue;
          Forget(variable, attributes);
          areAlike = false;
        }
  }
  return areAlike;
}

void Binding::PassBandProperties(const Input& input, std::span<const std::int32_t> bands) {
  // No listed bands means all of the input's. Sources are appended, so calls must follow the order
  // of the output's bands: bands 2 and 0 of one input and then all of a one-band raster make
  // three.
  std::vector<BandOf>& sources = m_keyProperties.bandSources;
  if (bands.empty())
    for (std::int32_t band = 0; band < input.BandCount(); ++band) sources.push_back(BandBehind(input.raster, band));
  for (const std::int32_t band : bands) sources.push_back(BandBehind(input.raster, band));
}

}  // namespace tovi
