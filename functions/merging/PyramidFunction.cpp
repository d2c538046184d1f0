// Combines rasters of one scene with different cell sizes. Readers with large cells get the pixels of the raster with
// that cell size.
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"

namespace tovi {
namespace {

// An earlier interface, in which hosts request a single raster. It is not implemented.
struct IPyramidFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "D3DE7D9C-E048-489B-BB2E-09A5191CE5C3"_guid;
  virtual HRESULT get_Raster(IUnknown**) { return E_NOTIMPL; }
  virtual HRESULT put_Raster(IUnknown*) { return E_NOTIMPL; }
  virtual HRESULT get_Pyramids(IUnknown**) { return E_NOTIMPL; }
  virtual HRESULT put_Pyramids(IUnknown*) { return E_NOTIMPL; }
};

struct IPyramidFunctionArguments2 : ArgumentsInterface {
  static constexpr GUID iid = "1E48A171-158E-46C8-A323-A9496E1B981B"_guid;
  ARGUMENT(IArray*, Rasters, .kind = ArgumentKind::Rasters, .codeIfAbsent = S_OK,
           .help =
               u"Rasters of the same scene with different cell sizes. Each read uses the raster with the closest cell "
               u"size, like an overview.")
  ARGUMENT(IRasterLODInfos*, LODInfos, .kind = ArgumentKind::DoubleArray, .codeIfAbsent = S_OK,
           .help =
               u"The cell size of each raster in map units, in the order of Rasters. Default: the cell sizes that the "
               u"rasters state.")
};

using Args = FunctionArguments<IPyramidFunctionArguments, IPyramidFunctionArguments2>;

// Returns one cell size per raster; fewer if the levels do not contain all.
std::vector<NumberPair> CellSizesOf(IRasterLODInfos& levels, std::size_t rasterCount) {
  std::vector<NumberPair> sizes;
  NumberPair size;
  while (sizes.size() < rasterCount &&
         Succeeded(levels.GetCellSize(static_cast<std::int32_t>(sizes.size()), &size.x, &size.y)))
    sizes.push_back(size);
  return sizes;
}

class PyramidFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  std::vector<Input> m_rasters;
  std::size_t m_finest = 0;  // the index of the raster with the smallest cells
  ComPtr<IRasterLODInfos> m_levels;
};

HRESULT PyramidFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.OpenList(Args::Rasters, m_rasters));
  for (const Input& input : m_rasters)
    if (input.BandCount() != m_rasters.front().BandCount()) return binding.Refuse(Args::Rasters, E_BAND_COUNTS_DIFFER);

  const Variant given = Args::LODInfos.Value(binding);
  std::vector<NumberPair> sizes;
  m_levels = ObjectOf<IRasterLODInfos>(given);
  if (m_levels) sizes = CellSizesOf(*m_levels, m_rasters.size());
  else if (!IsEmpty(given)) {
    for (const double size : NumbersOf(given)) sizes.push_back({size, size});
  } else {
    for (const Input& input : m_rasters) {
      const Grid& grid = input.raster->view.grid;
      sizes.push_back({grid.CellWidth(), grid.CellHeight()});
    }
  }
  if (sizes.empty() || sizes.size() > m_rasters.size()) return binding.Refuse(Args::LODInfos, E_INVALIDARG);
  if (!m_levels) m_levels = MakeRasterLODInfos(sizes);

  for (std::size_t i = 0; i < sizes.size(); ++i)
    if (sizes[i].x < sizes[m_finest].x) m_finest = i;
  RETURN_IF_FAILED(SharePacking(binding, m_rasters));
  RETURN_IF_FAILED(binding.Describe(
      m_rasters[m_finest],
      {.values = ResultValues::SomeFromInput, .cells = Cells::OfReaderOnAnyMap, .onlyRequestedBands = true}));
  binding.KeepCommonFacts(m_rasters);
  binding.info->put_FirstPyramidLevel(1);
  return binding.info->put_MaximumPyramidLevel(static_cast<std::int32_t>(m_rasters.size()));
}

HRESULT PyramidFunction::Read(const Request& request, PixelBlock& out) const {
  const Grid &requested = request.grid, &own = m_rasters[m_finest].raster->view.grid;
  NumberPair cell{requested.CellWidth(), requested.CellHeight()};
  if (NeedProjecting(requested.reference, own.reference))
    RETURN_IF_FAILED(ProjectCellSize(requested.extent, requested.reference, own.reference, cell));
  std::int32_t level = -1;  // chosen by the width of the cells only
  const auto levels = m_levels.Query<IRasterLODInfos2>();
  RETURN_IF_FAILED(levels ? levels->GetLevelEx(cell.x, cell.x, /*reserved=*/1, &level)
                          : m_levels->GetLevel(cell.x, cell.x, &level));
  if (level < 0 || level >= std::ssize(m_rasters)) return E_FAIL;
  // Level 0 is also returned if the cells of all levels are larger than requested.
  return m_rasters[level == 0 ? m_finest : static_cast<std::size_t>(level)].Read(request, out);
}

constexpr FunctionClass about{
    .clsid = "A86FF4F1-8E1B-4EDD-82A3-32C2FAC94CE8"_guid,
    .name = u"PyramidFunction",
    .description = u"Defines a set of rasters that act as pyramid levels for the primary input raster",
    .help = u"Uses files with several cell sizes as the overviews of one raster.",
    .arguments = IPyramidFunctionArguments2::iid,
    .firstDocumentVersion = 8,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, PyramidFunction> entry({.clsid = "C66F447E-F32F-47D4-A211-53213C7E62A2"_guid});

}  // namespace
}  // namespace tovi
