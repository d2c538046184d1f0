// Stacks the bands of several rasters, in their order, on a grid that covers them all.
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/arguments/CommonChoices.h"

namespace tovi {
namespace {

struct ICompositeBandFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2CD983A7-649D-4AA5-A732-C8212EFC5B80"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster[]",
           .help = u"The rasters whose bands are stacked, in this order.")
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .codeIfAbsent = S_OK)
};

using Args = FunctionArguments<ICompositeBandFunctionArguments>;

// Hosts pass the list under any of these names. A template that only wraps the list uses the first one.
const char16_t* NameOfList(const BasicFunctionArguments& arguments) {
  for (const char16_t* name : {u"$$RasterValue", u"Rasters", u"Rasters[]", u"Raster"})
    if (arguments.Has(name)) return name;
  return Args::Rasters;
}

// A template that only wraps the list has another default than the class of arguments.
std::int32_t CellsizeRule(const Binding& binding) {
  if (binding.Typed<ICompositeBandFunctionArguments>()) return Args::CellsizeType(binding);
  return Args::CellsizeType.IfGiven(binding).value_or(toviCellsizeLargest);
}

// Extends the grid to cover all grids in `covered`. Its cells are aligned with the first one, so that the pixels of the
// first raster need no resampling.
HRESULT ExtendGrid(std::span<const Grid> covered, Grid& grid) {
  WKSEnvelope extent;
  for (const Grid& part : covered) {
    WKSEnvelope projected = part.extent;
    RETURN_IF_FAILED(Project(projected, part.reference, grid.reference));
    extent = Union(extent, projected);
  }
  // Longitudes may start at 0 or at -180. An extent of more than 360 degrees would show places twice.
  constexpr double fullTurn = 360;
  if (IsGeographic(grid.reference) && extent.Width() > fullTurn) {
    extent.xmin = grid.extent.xmin;
    extent.xmax = grid.extent.xmax;
  }
  constexpr double tolerance = 1e-3;  // in cells
  const double width = grid.CellWidth(), height = grid.CellHeight();
  const WKSEnvelope& first = covered.front().extent;
  extent.xmin = first.xmin - std::ceil((first.xmin - extent.xmin) / width - tolerance) * width;
  extent.ymax = first.ymax + std::ceil((extent.ymax - first.ymax) / height - tolerance) * height;
  grid = SnapGrid(extent, width, height, grid.reference, /*rounding=*/1 - tolerance);
  return S_OK;
}

rstPixelType TypeForBoth(rstPixelType a, rstPixelType b) {
  if (a == b) return a;
  if (IsReal(a) && IsReal(b)) return CommonPixelType(a, b);
  return CommonPixelType(RealPixelType(a), RealPixelType(b)) == rstF32 ? rstComplexF32 : rstComplexF64;
}

class CompositeBandFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  struct Source {
    std::size_t input;
    std::int32_t band;
  };
  Input ViewOfAllBands() const;
  void StateUnits(Binding& binding) const;

  std::vector<Input> m_inputs;
  std::vector<Source> m_sourceOfBand;  // of the output
};

HRESULT CompositeBandFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.OpenList(NameOfList(binding), m_inputs));
  const std::vector<ComPtr<Raster>> rasters = ListOf(m_inputs, &Input::raster);
  // Images with sensor models get common heights, because they only match on the map if these are the same.
  RETURN_IF_FAILED(binding.Check(NameOfList(binding), ShareTerrain(rasters)));
  const auto inputGrids = ListOf(m_inputs, [](const Input& input) { return input.raster->view.grid; });
  RETURN_IF_FAILED(binding.ShareGrid(m_inputs, {.extentType = toviExtentUnion, .cellsizeType = CellsizeRule(binding)}));
  Grid grid = m_inputs.front().raster->view.grid;
  RETURN_IF_FAILED(ExtendGrid(inputGrids, grid));

  for (std::size_t i = 0; i < m_inputs.size(); ++i) {
    Input& input = m_inputs[i];
    input.raster->view.grid = grid;
    input.UseOwnSettings({});  // reads all bands
    binding.PassBandProperties(input);
    for (std::int32_t band = 0; band < input.BandCount(); ++band) m_sourceOfBand.push_back({i, band});
  }
  binding.PassKeyProperties(m_inputs.front());
  for (const Input& input : m_inputs)  // calibration belongs to a band, but the sun elevation to the whole output
    if (!HaveSameSunElevation(*m_inputs.front().raster, *input.raster)) binding.ForgetKeyProperty(c_name_SunElevation);
  const bool haveOneGrid = std::ranges::all_of(inputGrids, [&](const Grid& input) { return input.HasCellsOf(grid); });
  Input stacked = ViewOfAllBands();
  RETURN_IF_FAILED(binding.Describe(
      stacked,
      {.values = haveOneGrid ? ResultValues::AllFromInput : ResultValues::SomeFromInput, .onlyRequestedBands = true}));
  StateUnits(binding);
  return S_OK;
}

// In formats like netCDF, units belong to variables, and the output has only the variables of the first raster.
void CompositeBandFunction::StateUnits(Binding& binding) const {
  for (std::size_t outputBand = 0; outputBand < m_sourceOfBand.size(); ++outputBand) {
    const Raster& raster = *m_inputs[m_sourceOfBand[outputBand].input].raster;
    const ComPtr<MultidimensionalInfo> slices = raster.Slices();
    const String unit =
        slices && slices->cube.variables.size() > 1 ? String() : raster.FactsOf(m_sourceOfBand[outputBand].band).unit;
    if (!unit.empty()) binding.State(static_cast<std::int32_t>(outputBand), &BandFacts::unit, unit);
  }
}

// Returns all bands in one view. It only describes the output: each input is read through its own transform and filter.
Input CompositeBandFunction::ViewOfAllBands() const {
  Input stacked = m_inputs.front().Copy();
  RasterView& view = stacked.raster->view;
  view.bands.clear();
  std::vector<Variant> noData;
  for (const auto& [input, band] : m_sourceOfBand) {
    const RasterView& inputView = m_inputs[input].raster->view;
    view.bands.push_back(inputView.bands[static_cast<std::size_t>(band)]);
    view.pixelType = TypeForBoth(view.pixelType, inputView.pixelType);
    noData.push_back(NoDataElement(inputView.noData, band));
  }
  view.noData = JoinNoData(std::move(noData));
  return stacked;
}

HRESULT CompositeBandFunction::Read(const Request& request, PixelBlock& out) const {
  // For each input: its requested bands, and for each band of the block its index among these, or -1.
  struct RequestedBands {
    std::vector<std::int32_t> bands, indices;
  };
  std::vector<RequestedBands> requested(m_inputs.size());
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    if (request.OutputBand(band) >= std::ssize(m_sourceOfBand)) {
      out.Mask(band).SetAllInvalid();
      continue;
    }
    const Source& source = m_sourceOfBand[static_cast<std::size_t>(request.OutputBand(band))];
    RequestedBands& requestedOfInput = requested[source.input];
    requestedOfInput.indices.resize(static_cast<std::size_t>(out.Bands()), -1);
    requestedOfInput.indices[static_cast<std::size_t>(band)] = static_cast<std::int32_t>(requestedOfInput.bands.size());
    requestedOfInput.bands.push_back(source.band);
  }

  for (std::size_t i = 0; i < requested.size(); ++i) {
    const auto count = static_cast<std::int32_t>(requested[i].bands.size());
    if (count == 0) continue;
    Input input = m_inputs[i];
    input.raster = input.raster->WithBands(requested[i].bands);
    if (count == out.Bands()) return input.Read(request, out);  // no other input is needed
    const auto part = PixelBlock::Create(out.Width(), out.Height(), count, out.Type(), out.SeriesLength());
    RETURN_IF_FAILED(input.Read(request, *part));
    RETURN_IF_FAILED(Convert(*part, out, requested[i].indices));
  }
  return S_OK;
}

constexpr const char16_t* inputPropertiesNotPassedOn[] = {u"BAND_COUNT"};

constexpr FunctionClass about{
    .clsid = "B314F443-3D35-4E34-A389-C0822A187395"_guid,
    .name = u"CompositeBandFunction",
    .description = u"Combines rasters to form a multiband raster.",
    .help = u"Stacks the bands of several rasters into one raster.",
    .acceptsRasterAsArguments = true,
    .readsJsonAsRasters = true,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
};

const FunctionEntry<about, Args, CompositeBandFunction> entry({.clsid = "93FEFAAF-60F4-4AFD-9834-8ED682C67B6B"_guid,
                                                               .firstDocumentVersion = 10});

}  // namespace
}  // namespace tovi
