// Flow direction: the steepest of the eight directions around each cell of an elevation model (D8), in several forms.
// The input can also be a raster of records from this function, which it converts to a simpler form.
#include <bit>

#include "functions/terrain/Elevation.h"
#include "functions/terrain/Flow.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

enum toviFlowDirectionType : std::int32_t {
  toviFlowDirectionD8 = 1,       // the steepest of eight directions
  toviFlowDirectionDrop,         // the descent along it in percent
  toviFlowDirectionWeights,      // eight weights
  toviFlowDirectionVector,       // azimuth and descent
  toviFlowDirectionPartition,    // the share of the water that flows in each direction
  toviFlowDirectionPattern,      // rise and run in the steepest direction
  toviFlowDirectionAllPatterns,  // rise and run in each direction
};
constexpr Choice flowDirectionTypes[] = {
    {u"D8", toviFlowDirectionD8},
    {u"Drop", toviFlowDirectionDrop},
    {u"Weights", toviFlowDirectionWeights},
    {u"Vector", toviFlowDirectionVector},
    {u"Partition", toviFlowDirectionPartition},
    {u"Pattern", toviFlowDirectionPattern},
    {u"AllPatterns", toviFlowDirectionAllPatterns},
};

struct IFlowDirectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "FD89A54B-05D2-4377-B610-8E2EDDED3E42"_guid;
  ARGUMENT(IUnknown*, DEM, .alias = u"Raster",
           .help = u"A DEM. Only its first band is used. Sinks of a single cell are filled, larger ones are not.")
  ARGUMENT(toviFlowDirectionType, FlowDirectionType, .fallback = toviFlowDirectionD8, .choices = flowDirectionTypes,
           .help =
               u"D8 returns the steepest of eight directions: 1 is east, 2 southeast, 4 south and so on to 128 for "
               u"northeast. If several are equally steep, it returns the first of them. If none leads down, it returns "
               u"the sum of the level ones. Drop returns the descent in percent. Vector returns both, or 0 if several "
               u"are equally steep. The other types return records, for example with the share of the water that flows "
               u"in each direction.")
  ARGUMENT(bool, ForceFlow, .acceptsCatalogFields = false,
           .help =
               u"Whether water beside NoData cells always flows towards them. Otherwise, it does so only if no other "
               u"direction leads down.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .onlyWith = {u"FlowDirectionType", {toviFlowDirectionDrop, toviFlowDirectionVector}},
           .help =
               u"Factor for the descent that converts heights to the unit of the cell size. 1 converts them from the "
               u"unit that the file states. Directions do not depend on it.")
};

using Args = FunctionArguments<IFlowDirectionFunctionArguments>;

struct Form {
  rstPixelType pixelType;
  const char16_t* content;  // the output's data type property
};
constexpr Form forms[] = {
    {rstU8, c_value_Flow_Direction},       {rstF32, nullptr},
    {rstRecord15, c_value_Flow_MFD},       {rstS16, c_value_Vector_MagDir},
    {rstRecord16, c_value_Flow_Partition}, {rstRecord15, c_value_Flow_Pattern},
    {rstRecord22, c_value_Flow_Pattern},
};

// Returns whether the raster holds elevations, or records from which other forms can be computed.
bool CanRead(const RasterView& view) {
  if (view.pixelType != rstRecord15)
    return IsReal(view.pixelType) || view.pixelType == rstRecord16 || view.pixelType == rstRecord22;
  Variant content;  // weights and patterns share this type, but only weights can be converted
  if (BasicRasterDataset* dataset = view.Dataset()) dataset->GetProperty(c_name_DataType, &content);
  return !IsEqual(content, Variant(c_value_Flow_Pattern));
}

// The position of neighbour k relative to a cell: clockwise from east, with rows counted downwards.
constexpr std::int32_t columnOf[] = {1, 1, 0, -1, -1, -1, 0, 1}, rowOf[] = {0, 1, 1, 1, 0, -1, -1, -1};

// Returns the heights. A pit of a single cell is raised to its lowest neighbour, so that water can leave it.
std::vector<double> FillPits(const PixelBlock& elevations) {
  const std::int32_t width = elevations.Width();
  std::vector<double> heights(static_cast<std::size_t>(elevations.Count()));
  LoadPixels(elevations, /*band=*/0, /*first=*/0, elevations.Count(), heights.data());
  std::vector<double> filled = heights;
  const BitMask mask = elevations.Mask(0);
  ParallelRows(elevations.Height() - 2, width, [&](std::int32_t first, std::int32_t end) {
    for (std::int32_t row = first + 1; row <= end; ++row)
      for (std::int32_t column = 1; column < width - 1; ++column) {
        const std::int64_t cell = std::int64_t{row} * width + column;
        const double* height = heights.data() + cell;
        double lowest = std::numeric_limits<double>::infinity();
        bool isPit = true;
        for (int k = 0; k < 8 && isPit; ++k) {
          const double neighbour = height[rowOf[k] * width + columnOf[k]];
          isPit = neighbour > *height;
          lowest = std::min(lowest, neighbour);
        }
        if (isPit && mask.CountValidAroundValidPixel(cell) == 8) filled[static_cast<std::size_t>(cell)] = lowest;
      }
  });
  return filled;
}

class FlowDirectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  bool ReadsElevations() const { return IsReal(m_input.PixelType()); }
  bool CanCompute(std::int32_t form) const;
  HRESULT FromElevations(const Request& request, PixelBlock& out) const;
  HRESULT FromRecords(const Request& request, PixelBlock& out) const;
  // slopesAt(column, row, slopes) computes the slopes of a cell, in which `unit` is a descent by 1 over the length of a
  // cell.
  template <class SlopesAt>
  void Compute(const Grid& grid, PixelBlock& out, double unit, SlopesAt&& slopesAt) const;
  void WriteRecord(const Flow& flow, std::uint8_t* record) const;

  Input m_input;
  std::int32_t m_form = toviFlowDirectionD8;
  bool m_forceFlow = false;
  double m_zFactor = 1;
};

// Flow records contain less than elevations, so only some forms can be computed from them.
bool FlowDirectionFunction::CanCompute(std::int32_t form) const {
  switch (m_input.PixelType()) {
    case rstRecord15: return form <= toviFlowDirectionWeights || form == toviFlowDirectionPartition;
    case rstRecord16: return form == toviFlowDirectionD8 || form == toviFlowDirectionPartition;
    case rstRecord22: return form != toviFlowDirectionVector && form != toviFlowDirectionPattern;
    default: return true;
  }
}

HRESULT FlowDirectionFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::DEM, m_input, {.onlyFirstBand = true}));
  RasterView& view = m_input.raster->view;
  if (view.bands.empty()) return binding.Refuse(Args::DEM, E_BAND_COUNT);
  if (!CanRead(view)) return binding.Refuse(Args::DEM, E_PIXEL_TYPE);
  MaskMissingHeights(m_input);

  m_zFactor = Args::ZFactor(binding);
  m_forceFlow = Args::ForceFlow(binding);
  m_form = Args::FlowDirectionType(binding);
  if (m_form < toviFlowDirectionD8 || m_form > toviFlowDirectionAllPatterns || !CanCompute(m_form))
    return binding.Refuse(Args::FlowDirectionType, E_INVALIDARG);
  if (m_form == toviFlowDirectionDrop || m_form == toviFlowDirectionVector)  // the other forms do not use the ZFactor
    RETURN_IF_FAILED(ConvertToMapUnit(binding, m_input));

  const Form& form = forms[m_form - 1];  // types begin at 1
  if (form.content) binding.DefineKeyProperty(c_name_DataType, form.content);
  m_input.raster->view.overviewThreshold = 0.5;  // changes to coarser overviews earlier than usual
  return binding.Describe(m_input, {.values = ResultValues::Codes,
                                    .cells = ChooseSlopeCells(binding, m_input),
                                    .pixelType = form.pixelType,
                                    .bands = m_form == toviFlowDirectionVector ? 2 : 1,
                                    .readOptions = ReadGrid});
}

HRESULT FlowDirectionFunction::Read(const Request& request, PixelBlock& out) const {
  const rstPixelType type = forms[m_form - 1].pixelType;
  if (!request.reader || out.Bands() != (m_form == toviFlowDirectionVector ? 2 : 1)) return E_INVALIDARG;
  if (IsReal(type) ? !IsReal(out.Type()) : out.Type() != type) return E_INVALIDARG;
  if (type == m_input.PixelType() && !ReadsElevations()) return m_input.Read(request, out);
  return ReadsElevations() ? FromElevations(request, out) : FromRecords(request, out);
}

HRESULT FlowDirectionFunction::FromElevations(const Request& request, PixelBlock& out) const {
  // One cell for the neighbours, and another one to fill the pits among these.
  constexpr std::int32_t border = 2;
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, /*bands=*/1, m_input.TypeWithFractions(request), in, border));
  const BitMask mask = in->Mask(0);
  for (std::int32_t band = 0; band < out.Bands(); ++band)
    out.Mask(band).Copy(mask, /*toColumn=*/0, /*toRow=*/0, border, border, out.Width(), out.Height());

  const std::vector<double> heights = FillPits(*in);
  const std::int32_t width = in->Width();
  const bool allValid = mask.AllValid(), isSinglePrecision = in->Type() == rstF32;
  // NoData cells are steeper than all others, or just steep enough to be chosen if no other one leads down.
  const double slopeToMissing = m_forceFlow ? 1'000'000 : 0.000001;
  const InverseDistances inverse(request.grid.CellWidth(), request.grid.CellHeight());
  Compute(request.grid, out, /*unit=*/1, [&](std::int32_t column, std::int32_t row, Flow::Slopes& slopes) {
    const std::int64_t cell = std::int64_t{row + border} * width + column + border;
    const double* height = heights.data() + cell;
    for (int k = 0; k < 8; ++k) {
      const std::ptrdiff_t neighbour = rowOf[k] * width + columnOf[k];
      const double drop = *height - height[neighbour];
      slopes[k] = (isSinglePrecision ? static_cast<float>(drop) : drop) * inverse[k];
      if (!allValid && !mask.IsValid(cell + neighbour)) slopes[k] = slopeToMissing;
    }
  });
  return S_OK;
}

HRESULT FlowDirectionFunction::FromRecords(const Request& request, PixelBlock& out) const {
  const rstPixelType type = m_input.PixelType();
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, /*bands=*/1, type, in));
  out.Mask(0).Copy(in->Mask(0), 0, 0, 0, 0, out.Width(), out.Height());
  const auto read = type == rstRecord15 ? ReadWeights : type == rstRecord16 ? ReadPartition : ReadAllPatterns;
  const std::size_t size = PixelSize(type);
  const double unit = type == rstRecord15 ? 200 : 1;  // weights are slopes times 200
  Compute(request.grid, out, unit, [&](std::int32_t column, std::int32_t row, Flow::Slopes& slopes) {
    read(in->Pixels(0) + static_cast<std::size_t>(std::int64_t{row} * in->Width() + column) * size, slopes);
  });
  return S_OK;
}

template <class SlopesAt>
void FlowDirectionFunction::Compute(const Grid& grid, PixelBlock& out, double unit, SlopesAt&& slopesAt) const {
  const double scale = m_zFactor / ((grid.CellWidth() + grid.CellHeight()) * 0.5);
  const BitMask mask = out.Mask(0);
  const bool isRecord = !IsReal(out.Type());
  ParallelRows(out, [&](std::int32_t first, std::int32_t end) {
    std::vector<double> values(static_cast<std::size_t>(out.Width())), percents(values.size());
    for (std::int32_t row = first; row < end; ++row) {
      const std::int64_t start = std::int64_t{row} * out.Width();
      for (std::int32_t column = 0; column < out.Width(); ++column) {
        if (!mask.IsValid(start + column)) continue;
        Flow::Slopes slopes;
        slopesAt(column, row, slopes);
        const Flow flow(slopes);
        if (isRecord) {
          WriteRecord(flow, out.Pixels(0) + static_cast<std::size_t>(start + column) * out.BytesPerPixel());
          continue;
        }
        double &value = values[static_cast<std::size_t>(column)], &percent = percents[static_cast<std::size_t>(column)];
        percent = scale * 100 * flow.steepest / unit;
        if (m_form == toviFlowDirectionD8) {
          value = flow.Direction();
        } else if (m_form == toviFlowDirectionDrop) {
          value = percent;
        } else if (std::has_single_bit(flow.steepestNeighbours)) {
          value = (std::countr_zero(flow.steepestNeighbours) + 2) * 45 % 360;  // clockwise from north
          percent = std::floor(std::min(percent, 65535.0) + 0.5);
        } else {  // several directions are equally steep
          value = percent = 0;
        }
      }
      if (isRecord) continue;
      StorePixels(values.data(), out, /*band=*/0, start, out.Width(), Store::RoundClamp);
      if (out.Bands() > 1) StorePixels(percents.data(), out, /*band=*/1, start, out.Width(), Store::RoundClamp);
    }
  });
}

void FlowDirectionFunction::WriteRecord(const Flow& flow, std::uint8_t* record) const {
  switch (m_form) {
    case toviFlowDirectionWeights: return WriteWeights(flow, record);
    case toviFlowDirectionPattern: return WritePattern(flow, record);
    case toviFlowDirectionAllPatterns: return WriteAllPatterns(flow, record);
    default: break;
  }
  Flow::Slopes weights;  // records contain weights already
  for (int k = 0; k < 8; ++k) weights[k] = ReadsElevations() ? WeightOf(flow.slopes[k]) : flow.slopes[k];
  WritePartition(flow, weights, record);
}

constexpr FunctionClass about{
    .clsid = "95DE203B-6D7C-4182-AEAD-D5C1DB8DA35A"_guid,
    .name = u"FlowDirectionFunction",
    .description = u"Compute flow direction from a DEM.",
    .help = u"Flow direction of water from each cell, from a DEM.",
    .firstDocumentVersion = 9,
    .streamVersions = {{.sinceDocumentVersion = 4}},
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, FlowDirectionFunction> entry({.clsid = "200B5F90-07BA-44AF-974B-8DF0A5B285CC"_guid,
                                                               .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
