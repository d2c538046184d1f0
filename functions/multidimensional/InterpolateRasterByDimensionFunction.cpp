// Interpolates slices of a multidimensional raster, at values between those that it has.
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/toolkit/kernels/Directions.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

enum toviSliceInterpolation : std::int32_t { toviSliceLinear = 0, toviSliceNearest = 1 };
constexpr Choice sliceInterpolations[] = {{u"Linear", toviSliceLinear}, {u"Nearest", toviSliceNearest}};

struct IInterpolateRasterByDimensionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3618976A-F0B9-4BE5-9DE6-321EAD6055CC"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster, .help = u"A multidimensional raster, like a netCDF file with times or depths.")
  // A definition, its text or its JSON.
  ARGUMENT_WITHOUT_ACCESSORS(
      Variant, DimensionDefinition, .kind = ArgumentKind::Text,
      .form = uR"([{"dimension": "StdTime", "values": ["2000-01-01"]}])",
      .help =
          u"The slices of the output. Values between the slices of the raster are interpolated; values beyond "
          u"them are NoData.")
  virtual HRESULT get_DimensionDefinition(IMultidimensionalDefinition** out) = 0;  // S_FALSE and null for a text
  ARGUMENT_PUT(IUnknown*, put_DimensionDefinition, DimensionDefinition)
  ARGUMENT(toviSliceInterpolation, InterpolationMethod, .choices = sliceInterpolations, .settersAcceptAnyNumber = true,
           .codeIfAbsent = S_OK,
           .help = u"Linear interpolates between the two neighbouring slices, Nearest selects the nearest slice.")
  ARGUMENT(
      bool, IgnoreNoData, .codeIfAbsent = S_OK,
      .help =
          u"Whether the valid value is used if one of the two slices is NoData. Otherwise, the pixel becomes NoData.")
};

class InterpolateRasterByDimensionFunctionArguments final
    : public FunctionArguments<IInterpolateRasterByDimensionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // The argument is kept as a Variant, because it may be a text. Such a value is no error here:
  // the getter answers S_FALSE, and Bind reads all forms itself with ReadDefinition.
  HRESULT get_DimensionDefinition(IMultidimensionalDefinition** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const auto definition = ObjectOf<IMultidimensionalDefinition>(DimensionDefinition(*this));
      return definition ? CopyToOut(definition, out) : S_FALSE;
    });
  }
};

using Args = InterpolateRasterByDimensionFunctionArguments;

// Adds the requested values that the variable lacks.
void AddValues(CubeVariable& variable, const SliceDefinition::Entry& entry) {
  // Variables of one raster can differ in their dimensions, so an entry may name one that this
  // variable lacks; nothing is added then.
  CubeDimension* const dimension = variable.Find(entry.dimension);
  if (!dimension) return;
  // Only missing values are inserted, so none occurs twice: 5 and 10 requested of a list with 0,
  // 10 and 20 add only the 5.
  for (const DimensionValue& value : entry.values)
    if (!dimension->Holds(value)) dimension->Insert(value);
}

// The slices of the input around a requested value, by their positions in the dimension's list.
struct Neighbours {
  // No list can have this position. If both sides are none, they are equal, so the readers treat
  // them as one chosen slice, for which ReadNeighbour clears the block.
  static constexpr std::size_t none = SIZE_MAX;
  std::size_t lower = none, upper = none;  // equal if the input has a slice at the requested value
  double fromLower = 0, lowerToUpper = 0;  // distances from the lower slice to the requested value and the upper slice
};

// Looks for the first position that is not below the requested one, so the positions must ascend.
// With slices at 0, 10 and 20, a request for 13 gives lower 1, upper 2, fromLower 3 and
// lowerToUpper 10; 10 gives 1 for both; 25 gives none for both.
Neighbours FindNeighbours(const CubeDimension& dimension, double requested) {
  // The tolerance of 1e-8 days is just under a millisecond and absorbs rounding in computed times.
  // Other dimensions have to match exactly.
  constexpr double halfYear = 183, sameTime = 1e-8;  // in days
  std::vector<double> positions = PositionsOf(dimension);
  const std::size_t count = positions.size();
  // A climatology that covers half a year or less is treated as an ordinary list, since its ends
  // are not neighbours across the turn of the year.
  const bool isCyclic = dimension.IsClimatology() && positions.back() - positions.front() > halfYear;
  if (isCyclic) {  // the year does not matter, and December is next to January
    // Moves the request by whole years to within about one year after the first slice. A request
    // 2.5 years after it gives floor(-2.5) + 1 = -2, and so lands half a year after it. A request
    // at the first slice moves one year ahead, where the copy appended below matches it.
    const double years = std::floor((positions.front() - requested) / DaysIn(toviTimeYears)) + 1;
    requested = AddTime(requested, years, toviTimeYears);
    // The last slice is repeated one year earlier and the first one year later, so that a request
    // in the gap between the years has a neighbour on both sides.
    positions.insert(positions.begin(), AddTime(positions.back(), -1, toviTimeYears));
    positions.push_back(AddTime(positions[1], 1, toviTimeYears));  // [1] is now the first slice
  }
  // Maps the extended list back to the dimension's own. With 12 slices, index 0 becomes 11, index
  // 1 becomes 0 and index 13 becomes 0 again, so a request between the last and the first slice
  // gets lower 11 and upper 0.
  const auto slice = [&](std::size_t i) { return isCyclic ? (i + count - 1) % count : i; };  // [0] was inserted
  for (std::size_t i = 0; i < positions.size(); ++i) {
    if (std::fabs(positions[i] - requested) <= (dimension.IsTime() ? sameTime : 0)) return {slice(i), slice(i)};
    if (positions[i] < requested) continue;
    if (i == 0) return {Neighbours::none, i, 0, positions[i] - requested};  // the missing slice counts as the nearest
    return {slice(i - 1), slice(i), requested - positions[i - 1], positions[i] - positions[i - 1]};
  }
  // The request is above the last position. Both sides are none.
  return {};
}

// Interpolates along the shorter arc, which is 20 degrees long from 350 to 10 degrees.
double DirectionBetween(double from, double to, double fraction) {
  constexpr double turn = 360;
  // The remainder lies between -180 and 180. From 350 to 10, the difference of -340 becomes an arc
  // of 20; halfway, the result is 360, which the next line wraps to 0.
  const double arc = std::remainder(to - from, turn), result = from + arc * fraction;
  // Without a crossing, the result stays in the range of the input, so directions counted from
  // -180 to 180 do not change to 0 to 360. Halfway from -20 to -10 remains -15.
  return arc == to - from ? result : result - std::floor(result / turn) * turn;
}

// Bind works out the slices of the output. Read then finds the neighbours on each dimension and
// starts a recursion over the dimensions: ReadFrom goes on with ReadNeighbour where one slice is
// enough, or with Interpolate, which calls ReadNeighbour for both sides. Each interpolated
// dimension can double the reads of the input, so a request between two times and between two
// depths takes up to four.
class InterpolateRasterByDimensionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  // For each dimension of a variable, the slices around the requested value, and the slices chosen so far.
  struct Selection {
    // Refers to a variable in m_inputSlices, so a selection is meant to last for a single read.
    const CubeVariable& variable;
    // In the order of the variable's dimensions; the recursion uses one index for both lists.
    std::vector<Neighbours> neighbours = {};
    SliceDefinition chosen = {};
  };
  Neighbours ChooseNeighbours(const CubeDimension& dimension, double requested) const;
  HRESULT ReadFrom(const Selection& selection, std::size_t dimension, const Request& request, PixelBlock& out) const;
  HRESULT ReadNeighbour(const Selection& selection, std::size_t dimension, std::size_t value, const Request& request,
                        PixelBlock& out) const;
  HRESULT Interpolate(const Selection& selection, std::size_t dimension, const Request& request, PixelBlock& out) const;

  Input m_input;
  // Neighbours are positions in the input's lists, while the requests of a reader are matched with
  // the output's.
  CubeInfo m_inputSlices, m_outputSlices;
  bool m_isNearest = false, m_ignoresNoData = false, m_holdsDirections = false;
};

HRESULT InterpolateRasterByDimensionFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  toviSliceInterpolation method = Args::InterpolationMethod(binding);
  m_holdsDirections = FindDirections(*m_input.raster).has_value();
  const bool isChosen = binding.arguments.Has(u"InterpolationMethod");
  // Replaces only the default. A method that was given explicitly is kept even for classes, and
  // codes that are directions can be interpolated along the circle.
  if (!isChosen && !m_holdsDirections && m_input.raster->view.HoldsOnlyCodes())
    method = toviSliceNearest;  // classes cannot be interpolated
  m_isNearest = method == toviSliceNearest;
  m_ignoresNoData = Args::IgnoreNoData(binding);
  ComPtr<MultidimensionalInfo> slices = m_input.raster->Slices();
  if (!slices)
    slices = InformationOf(ObjectOf<IUnknown>(binding.arguments.Value(u"MultidimensionalInfo")));  // not declared above
  if (!slices) return binding.Refuse(Args::Raster, E_NOT_MULTIDIMENSIONAL);
  // Values are added to the output's copy only; the input's has to go on listing the slices that
  // can really be read.
  m_inputSlices = m_outputSlices = slices->cube;

  SliceDefinition definition;  // describes the slices to be made
  RETURN_IF_FAILED(
      binding.Check(Args::DimensionDefinition,
                    ReadDefinition(Args::DimensionDefinition(binding), m_inputSlices, definition, SlicesAre::Made)));
  if (const String reason = NoSuchSlices(m_inputSlices, definition); !reason.empty())
    return binding.Refuse(Args::DimensionDefinition, E_EMPTY_SELECTION, reason);
  // The missing values have to be in the lists before Subset selects from them. If the raster has
  // a single variable, the entry applies to it whatever variable it names.
  for (const SliceDefinition::Entry& entry : definition.entries)
    for (CubeVariable& variable : m_outputSlices.variables)
      if (IsAnyVariable(entry.variable) || entry.variable == variable.name || m_outputSlices.variables.size() == 1)
        AddValues(variable, entry);
  // Without entries, the output keeps all slices of the input.
  if (!definition.entries.empty()) m_outputSlices = Subset(m_outputSlices, definition);
  if (m_outputSlices.variables.empty()) return binding.Refuse(Args::DimensionDefinition, E_EMPTY_SELECTION);
  // Linear results are described as F32, because a value between two integers, such as 2.5 between
  // 2 and 3, needs a fraction.
  return binding.Describe(m_input,
                          {.values = method == toviSliceLinear && !m_holdsDirections ? ResultValues::SameQuantity
                                                                                     : ResultValues::SomeFromInput,
                           .pixelType = method == toviSliceLinear ? Remembered(rstF32) : OutputType(),
                           .slices = Make<MultidimensionalInfo>(m_outputSlices),
                           .onlyRequestedBands = true,
                           .choosesSlices = true});
}

Neighbours InterpolateRasterByDimensionFunction::ChooseNeighbours(const CubeDimension& dimension,
                                                                  double requested) const {
  // For Nearest, both sides become the same slice, so the recursion never reaches Interpolate.
  Neighbours neighbours = FindNeighbours(dimension, requested);
  if (!m_isNearest || neighbours.lower == neighbours.upper) return neighbours;
  // With slices at 0 and 10, a request for 4 takes the lower one, as 6 > 4. A request for 5 is a
  // tie, 5 > 5 is false, and the upper one is taken.
  const bool isLowerNearer = neighbours.lowerToUpper - neighbours.fromLower > neighbours.fromLower;
  const std::size_t nearest = isLowerNearer ? neighbours.lower : neighbours.upper;
  return {nearest, nearest};
}

// Reads the first slice that the reader requests, or interpolates if it requests a value between slices.
HRESULT InterpolateRasterByDimensionFunction::Read(const Request& request, PixelBlock& out) const {
  const SliceDefinition requestedSlices = request.reader ? request.reader->view.slices : SliceDefinition();
  // One block shows one slice, so the first match is enough. No match means that the reader asks
  // for something that the output does not list, and its own values are used below.
  const std::vector<Slice> first = MatchSlices(m_outputSlices, requestedSlices).Slices(/*limit=*/1);
  const CubeVariable* variable = first.empty() ? m_outputSlices.Find(requestedSlices.VariableName()) : nullptr;
  // Bind refuses an output without variables, so there is a first one to fall back on.
  if (!variable) variable = &m_outputSlices.variables[first.empty() ? 0 : first[0].variable];
  // The output's variables derive from the input's and keep their names, so this lookup finds one.
  Selection selection{*m_inputSlices.Find(variable->name)};
  // Follows the input's variable, as the neighbours are positions in its lists.
  for (const CubeDimension& dimension : selection.variable.dimensions) {
    double requested = first.empty() ? requestedSlices.PositionOn(dimension.name)
                                     : m_outputSlices.PositionOf(first[0], dimension.name);
    // The first value, if the reader selects none.
    if (std::isnan(requested)) requested = PositionOf(PlaceFunctionOf(dimension)(dimension.values.front()));
    selection.neighbours.push_back(ChooseNeighbours(dimension, requested));
  }
  // The entry without a dimension selects the variable even if it has no dimensions and no other
  // entry follows.
  selection.chosen.entries.push_back({.variable = selection.variable.name});
  return ReadFrom(selection, /*dimension=*/0, request, out);
}

// Slices are already chosen on the dimensions before this one.
HRESULT InterpolateRasterByDimensionFunction::ReadFrom(const Selection& selection, std::size_t dimension,
                                                       const Request& request, PixelBlock& out) const {
  // Every dimension has its slice now, so this is a plain read of the input.
  if (dimension == selection.neighbours.size()) {
    // The slices are set on a copy, because m_input also serves the other reads, including the
    // second neighbour of the same request.
    const Input chosen = m_input.Copy();
    chosen.raster->view.slices = selection.chosen;
    return chosen.Read(request, out);
  }
  const Neighbours& neighbours = selection.neighbours[dimension];
  return neighbours.lower == neighbours.upper ? ReadNeighbour(selection, dimension, neighbours.lower, request, out)
                                              : Interpolate(selection, dimension, request, out);
}

HRESULT InterpolateRasterByDimensionFunction::ReadNeighbour(const Selection& selection, std::size_t dimension,
                                                            std::size_t value, const Request& request,
                                                            PixelBlock& out) const {
  // A missing slice ends the recursion here; later dimensions are not read.
  if (value == Neighbours::none) {
    out.Clear();
    return S_OK;
  }
  const CubeDimension& chosenDimension = selection.variable.dimensions[dimension];
  // Each branch extends its own copy. Otherwise the slice chosen for the lower neighbour would
  // still be in the list when the upper one is read.
  Selection next = selection;
  next.chosen.entries.push_back({selection.variable.name, chosenDimension.name, {chosenDimension.values[value]}});
  return ReadFrom(next, dimension + 1, request, out);
}

HRESULT InterpolateRasterByDimensionFunction::Interpolate(const Selection& selection, std::size_t dimension,
                                                          const Request& request, PixelBlock& out) const {
  const Neighbours neighbours = selection.neighbours[dimension];
  const bool isInnermost =  // no later dimension has to be interpolated
      std::all_of(selection.neighbours.begin() + static_cast<std::ptrdiff_t>(dimension) + 1, selection.neighbours.end(),
                  [](const Neighbours& next) { return next.lower == next.upper; });
  // The innermost pair holds pixels of the input unchanged, so the input's type suffices. An outer
  // pair holds interpolated values, which an integer type would cut off before they are used
  // again.
  const rstPixelType type = isInnermost ? m_input.PixelType() : rstF64;  // intermediate results stay in F64
  const auto lower = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), type);
  const auto upper = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), type);
  RETURN_IF_FAILED(ReadNeighbour(selection, dimension, neighbours.lower, request, *lower));
  RETURN_IF_FAILED(ReadNeighbour(selection, dimension, neighbours.upper, request, *upper));

  // Depends on the type of the input, not on that of the two blocks, which may be F64.
  const Store rule = IsInteger(m_input.PixelType()) ? Store::TruncateClamp : Store::RoundClamp;
  std::vector<char> areDirections(static_cast<std::size_t>(out.Bands()));
  if (m_holdsDirections) {
    // Whether a band shows directions is asked for this variable alone, hence a copy whose view is
    // limited to it.
    const ComPtr<Raster> rasterOfVariable = m_input.raster->Copy();
    rasterOfVariable->view.slices = {.entries = {{.variable = selection.variable.name}}};
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      areDirections[static_cast<std::size_t>(band)] = ShowsDirections(*rasterOfVariable, request.OutputBand(band));
  }
  // For 2 and 6, at distance 3 of 10, the result is 4 / 10 * 3 + 2 = 3.2. The divisor is above 0,
  // since equal neighbours do not get here and the lower position is below the upper one. Only the
  // difference is rounded to F32, and only if the blocks have that type.
  const auto interpolate = [&, isFloat32 = type == rstF32](double a, double b, At at) {
    if (areDirections[static_cast<std::size_t>(at.band)])
      return DirectionBetween(a, b, neighbours.fromLower / neighbours.lowerToUpper);
    const double difference = isFloat32 ? static_cast<float>(b - a) : b - a;
    return difference / neighbours.lowerToUpper * neighbours.fromLower + a;
  };
  if (!m_ignoresNoData) return MapValues({*lower, *upper}, request, out, rule, interpolate);
  // NaN takes the place of NoData, so that the function is also called where one side is missing
  // and can tell which. With no lower value and an upper one of 6, the pixel becomes 6; with
  // neither, it is invalid.
  return MapValues({InvalidAsNaN(*lower), InvalidAsNaN(*upper)}, request, out, rule, [&](double a, double b, At at) {
    // NaN is the only value that differs from itself.
    const bool hasLower = a == a, hasUpper = b == b;
    return ValidIf(hasLower || hasUpper, !hasUpper ? a : !hasLower ? b : interpolate(a, b, at));
  });
}

constexpr FunctionClass about{
    .clsid = "029D459E-F78C-4C71-A6A7-0261553B770B"_guid,
    .name = u"InterpolateRasterByDimensionFunction",
    .title = u"Interpolate Raster By Dimension Function.",
    .description = u"Interpolates variable value for a given dimensional definition.",
    .help = u"Interpolates a multidimensional raster to other times or depths.",
    .firstDocumentVersion = 11,
    .dataTypeProperty = c_value_Scientific,
};

using InterpolatingObject = FunctionObject<InterpolateRasterByDimensionFunction, IInterpolatesSlices>;

// The types above are in an unnamed namespace and cannot be named elsewhere; this entry ties them
// together for use from outside.
const FunctionEntry<about, Args, InterpolatingObject> entry({.clsid = "8858BD26-EE1C-4ABD-8742-54618259711F"_guid,
                                                             .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
