// Extracts bursts from an image that stacks them.

#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/radar/S1Bursts.h"

namespace tovi {
namespace {

struct ITOPSARSplitFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "9FE125B7-D99E-419B-914D-2EF7602593F1"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, FirstBurstIndex, .fallback = 1, .low = 1,
           .help = u"The first burst of the output, counted from 1.")
  ARGUMENT(std::int32_t, LastBurstIndex, .fallback = 1, .low = 1, .high = 9999,
           .help = u"The last burst of the output, counted from 1.")
};

using Args = FunctionArguments<ITOPSARSplitFunctionArguments>;

// Fits the transform of a whole image again, for the part that begins at `firstRow`. Places between the control points
// are computed in a continuous image (S1Bursts::Transform), because the last rows of a burst show the same ground as
// the next burst. Null if the transform has no control points.
ComPtr<IGeodataXform> FitToRows(IGeodataXform* whole, const RadarUtil::S1Bursts& bursts, const Grid& part,
                                std::int64_t firstRow) {
  constexpr int steps = 10, order = 3;  // of the grid of new control points, and of the fitted polynomial
  ComPtr<IGeodataXform> copy;
  CopyTransform(WithoutTolerance(whole), copy);
  const auto fitted = copy.Query<IControlPointXform>();
  if (!fitted) return nullptr;
  std::vector<WKSPoint> native, map;
  std::int32_t givenOrder = 0;
  if (Failed(fitted->GetControlPoints(native, map, givenOrder)) || Failed(bursts.Transform(native)) ||
      Failed(fitted->DefineFromControlPoints(std::move(native), std::move(map), givenOrder)))
    return nullptr;
  // Image coordinates are x = column and y = -row. At first, `map` has the places in the whole image.
  native.clear();
  map.clear();
  for (int i = 0; i <= steps; ++i)
    for (int k = 0; k <= steps; ++k) {
      const double column = (part.columns - 1.0) * k / steps, row = std::round((part.rows - 1.0) * i / steps);
      native.push_back({column, -row});
      map.push_back({column, -row - static_cast<double>(firstRow)});
    }
  const bool isFitted =
      Succeeded(bursts.Transform(map)) &&
      Succeeded(copy->TransformPoints(toviNativeToMap, static_cast<std::int32_t>(map.size()), map.data())) &&
      Succeeded(fitted->DefineFromControlPoints(std::move(native), std::move(map), order));
  return isFitted ? copy : nullptr;
}

class TOPSARSplitFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
    m_image.UseOwnSettings({.options = IgnoreReaderSettings});  // its rows are not those of the reader
    const std::int32_t first = Args::FirstBurstIndex(binding), last = Args::LastBurstIndex(binding);
    BasicRasterDataset* const dataset = m_image.raster->view.Dataset();
    RadarUtil::S1Bursts bursts;
    RETURN_IF_FAILED(RefuseClippedImage(binding, m_image));
    if (!dataset || Failed(bursts.Initialize(*dataset)) || bursts.burstCount == 0)
      return binding.Refuse(Args::Raster, E_FAIL, u"The raster is no image of bursts.");
    ComPtr<IPropertySet> keys;
    if (Failed(bursts.GetSelectionProperties(first, last, keys)))
      return binding.Refuse(first < 1 || first > bursts.burstCount ? Args::FirstBurstIndex : Args::LastBurstIndex,
                            E_INVALIDARG, FormatString(u"The image has the bursts 1 to %d.", bursts.burstCount));

    RETURN_IF_FAILED(DescribeRows(binding, bursts, std::int64_t{first - 1} * bursts.linesPerBurst,
                                  (last - first + 1) * bursts.linesPerBurst));
    for (const auto& [name, value] : ValuesOf(keys)) binding.DefineKeyProperty(name, value);
    binding.DefineProcessingHistory(m_image, u"TOPSARSplit",
                                    MakePropertySet({{Args::FirstBurstIndex, first}, {Args::LastBurstIndex, last}}));
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return m_image.Read({request.column, request.row + m_firstRow, request.reader, request.grid}, out);
  }

 private:
  // The rows become a new image. If it has a transform, its first row is 0.
  HRESULT DescribeRows(Binding& binding, const RadarUtil::S1Bursts& bursts, std::int64_t firstRow, std::int32_t rows) {
    m_firstRow = firstRow;
    ComPtr<IGeodataXform> transform;
    RadarUtil::RemoveGeodataXform(m_image.raster->view, std::addressof(transform));
    Grid grid = m_image.raster->view.grid;
    const double height = grid.CellHeight(), top = grid.extent.ymax;
    grid.rows = rows;
    grid.extent.ymin = top - rows * height;
    transform = transform ? FitToRows(transform, bursts, grid, firstRow) : nullptr;
    if (!transform) {
      grid.extent.ymax = top - static_cast<double>(firstRow) * height;
      grid.extent.ymin = grid.extent.ymax - rows * height;
    }
    RETURN_IF_FAILED(
        binding.Describe(m_image, {.values = ResultValues::SomeFromInput, .cells = Cells::Own, .grid = grid}));
    binding.DefineKeyProperty(u"SAR_Product_Rows", rows);
    return transform ? PlaceOnMap(binding, *transform, grid) : S_OK;
  }

  std::int64_t m_firstRow = 0;
};

constexpr FunctionClass about{
    .clsid = "61E01435-8915-4966-89F6-36FDFF5B4C3B"_guid,
    .name = u"TOPSARSplitFunction",
    .description = u"Splits a TOPSAR RADAR raster dataset.",
    .help = u"Selects bursts of a Sentinel-1 image.",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RadarObject<TOPSARSplitFunction>> entry(
    {.clsid = "8DE99197-46D5-4A88-BA32-D250AD7EB004"_guid});

}  // namespace
}  // namespace tovi
