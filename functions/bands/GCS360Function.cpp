// Extends a raster of the whole world by 180 degrees beyond its western and its eastern edge.
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {
namespace {

struct IGCS360FunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "794FCA51-4EF8-4955-9F6C-2AE6FF618155"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(
      bool, WGS84, .acceptsCatalogFields = false,
      .help = u"Whether the output is in degrees of WGS 84. Otherwise, it keeps the spatial reference of the raster.")
};

using Args = FunctionArguments<IGCS360FunctionArguments>;

// Whether the extent is -180 to 180 or 0 to 360 degrees. Half a cell may be missing at each end.
bool CoversAllLongitudes(const WKSEnvelope& degrees, double cellWidth) {
  constexpr double tolerance = 0.001;
  const double west = degrees.xmin - cellWidth * 0.5 - tolerance, east = degrees.xmax + cellWidth * 0.5 + tolerance;
  return (west <= -180 && east >= 180) || (west <= 0 && east >= 360);
}

bool HasData(const PixelBlock& block, std::int32_t row) {
  const std::int64_t first = std::int64_t{row} * block.Width();
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int64_t pixel = first; pixel < first + block.Width(); ++pixel)
      if (block.Mask(band).IsValid(pixel)) return true;
  return false;
}

void CopyRow(PixelBlock& block, std::int32_t from, std::int32_t to) {
  const auto row = PixelBlock::Create(block.Width(), /*height=*/1, block.Bands(), block.Type(), block.SeriesLength());
  CopyWindow(block, /*sourceColumn=*/0, from, *row, /*column=*/0, /*row=*/0, block.Width(), /*height=*/1);
  CopyWindow(*row, /*sourceColumn=*/0, /*sourceRow=*/0, block, /*column=*/0, to, block.Width(), /*height=*/1);
}

// Resampling may lose the outermost row of data, which would be visible as a seam at the poles. So an empty row at the
// raster's edge gets the pixels of the row beside it. Other empty rows are gaps, like land in a raster of the sea.
void FillEdgeRows(const Request& request, PixelBlock& block) {
  std::int32_t first = 0;
  while (first < block.Height() && !HasData(block, first)) ++first;
  if (first == block.Height()) return;
  std::int32_t end = first + 1;
  while (end < block.Height() && HasData(block, end)) ++end;
  if (first > 0 && request.row + first <= 1) CopyRow(block, first, first - 1);
  if (end < block.Height() && request.row + end >= request.grid.rows - 1) CopyRow(block, end - 1, end);
}

class GCS360Function final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    Grid grid = m_input.raster->view.grid;
    const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference("EPSG:4326");
    WKSEnvelope degrees = grid.extent;
    NumberPair cell{grid.CellWidth(), grid.CellHeight()};
    if (Failed(Project(degrees, grid.reference, wgs84)) ||
        Failed(ProjectCellSize(grid.extent, grid.reference, wgs84, cell)) || !CoversAllLongitudes(degrees, cell.x))
      return binding.Refuse(Args::Raster, E_INVALIDARG, u"The raster does not cover all longitudes.");
    if (Args::WGS84(binding)) {
      constexpr double toNearest = 0.5;
      grid = SnapGrid(degrees, cell.x, cell.y, wgs84, toNearest);
      grid.extent = degrees;  // the cells are stretched a little to fit
    }
    if (grid.columns > std::numeric_limits<std::int32_t>::max() / 2 - 1)  // because their number is doubled below
      return binding.Refuse(Args::Raster, E_CELL_SIZE);

    m_inputExtent = grid.extent;
    const std::int32_t halfTurn = (grid.columns + 1) / 2;  // whole cells, so that no cell is moved
    const double margin = halfTurn * grid.CellWidth();
    grid.extent.xmin -= margin;
    grid.extent.xmax += margin;
    grid.columns += 2 * halfTurn;
    return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .grid = grid, .onlyRequestedBands = true});
  }

  // The columns to the west of the original extent, inside it, and to its east are read separately.
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!request.reader) return E_INVALIDARG;
    const std::int32_t west = ColumnsBefore(m_inputExtent.xmin, request, out),
                       east = ColumnsBefore(m_inputExtent.xmax, request, out);
    RETURN_IF_FAILED(ReadShiftedColumns(request, /*first=*/0, west, m_inputExtent.Width(), out));
    RETURN_IF_FAILED(ReadShiftedColumns(request, west, east, /*shift=*/0, out));
    RETURN_IF_FAILED(ReadShiftedColumns(request, east, out.Width(), -m_inputExtent.Width(), out));
    FillEdgeRows(request, out);
    return S_OK;
  }

 private:
  // Returns how many columns of the block have their centres to the west of x. A centre at x itself is to its east.
  static std::int32_t ColumnsBefore(double x, const Request& request, const PixelBlock& block) {
    constexpr double rounding = 1e-7;  // in cells
    const double columns = std::ceil((x - request.X(0.5)) / request.grid.CellWidth() - rounding);
    return static_cast<std::int32_t>(std::clamp<double>(columns, 0, block.Width()));
  }

  // Fills some columns of the block with the pixels that are `shift` further east.
  HRESULT ReadShiftedColumns(const Request& request, std::int32_t first, std::int32_t end, double shift,
                             PixelBlock& out) const {
    if (first >= end) return S_OK;
    const ComPtr<Raster> reader = request.reader->Copy();
    Grid& grid = reader->view.grid;
    grid.extent.xmin = request.X(first) + shift;
    grid.extent.xmax = request.X(end) + shift;
    grid.columns = end - first;
    const Request shifted{/*column=*/0, request.row, reader, grid};
    if (grid.columns == out.Width()) return m_input.Read(shifted, out);
    const auto piece = PixelBlock::Create(grid.columns, out.Height(), out.Bands(), out.Type(), out.SeriesLength());
    RETURN_IF_FAILED(m_input.Read(shifted, *piece));
    CopyWindow(*piece, /*sourceColumn=*/0, /*sourceRow=*/0, out, first, /*row=*/0, grid.columns, out.Height());
    return S_OK;
  }

  Input m_input;
  WKSEnvelope m_inputExtent;  // in the output's coordinates
};

constexpr FunctionClass about{
    .clsid = "F78CEC15-6B9A-4EAD-9560-E265857D0AC4"_guid,
    .name = u"GCS360Function",
    .title = u"GCS 360 Function",
    .description = u"Wrap around a world raster in 360 degrees.",
    .help = u"Repeats a global raster beyond its edges, to cross the date line.",
    .firstDocumentVersion = 8,
    .streamVersions = {{.sinceDocumentVersion = 4}},
};

const FunctionEntry<about, Args, GCS360Function> entry({.clsid = "3BF55773-21CF-42B5-9496-ADC2756D0E38"_guid,
                                                        .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
