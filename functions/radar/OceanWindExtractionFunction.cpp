// The wind over the sea, as a vector field on coarse cells, from one radar image.

#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/radar/OceanWindExtractionOperator.h"
#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {
namespace {

struct IOceanWindExtractionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2BBFA486-ABB4-4330-B35A-5F9394892515"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"An image of the sea in the polarisation VV or HH, not in decibels. It does not show whether the wind "
               u"blows eastwards, as the output states, or in the opposite direction.")
};

using Args = FunctionArguments<IOceanWindExtractionFunctionArguments>;
using Operator = OceanWindExtractionOperator;

// Returns the band in VV, else that in HH; noBand if there is neither.
std::int32_t FindBand(const Raster& raster, bool& isHH) {
  // The names of the raster come first; those of the dataset are used only if it has none.
  std::vector<String> names = GetBandNames(raster);
  if (names.empty()) names = DatasetBandNames(raster);
  // The order makes VV win when both polarisations exist. isHH is set before each search, so it
  // fits the band that is returned and means nothing with noBand.
  for (const char16_t* name : {u"VV", u"VVVV", u"HH", u"HHHH"}) {
    isHH = *name == u'H';
    if (const std::int32_t band = FindBandName(names, name); band != noBand) return band;
  }
  return noBand;
}

// Bind chooses the band and the cells and hands them to m_operator, which does the computing. Read
// only passes on the request, together with the corner that DescribeCells has stored.
class OceanWindExtractionFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return m_operator.Read(RadarUtil::AdjustTLC(request, m_corner), request.reader, out);
  }

 private:
  HRESULT DescribeCells(Binding& binding, Operator::Settings& settings);

  Operator m_operator;
  WKSPoint m_corner{};  // upper left corner of the output
};

HRESULT OceanWindExtractionFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  if (HoldsDecibels(*m_image.raster)) return binding.Refuse(Args::Raster, E_DECIBEL_REFUSED);
  if (FindHistoryStep(m_image, u"TerrainFlatten"))
    return binding.Refuse(Args::Raster, E_INVALIDARG,
                          u"Do not flatten the terrain of an image of the sea: use the image before that step.");
  Operator::Settings settings{.bands = {Operator::U, Operator::V}};
  const std::int32_t band = FindBand(*m_image.raster, settings.isHH);
  if (band == noBand)
    return binding.Refuse(Args::Raster, E_POLARIZATION,
                          u"The image needs a band with the description VV or HH, its polarisation.");
  // Narrowed to the one band before DescribeCells, which changes the view of this raster. The
  // operator later gets the same raster, with its transform removed and passed separately in the
  // settings.
  m_image.raster = m_image.raster->WithBands({&band, 1});
  RETURN_IF_FAILED(DescribeCells(binding, settings));

  String product;
  RETURN_IF_FAILED(binding.Check(Args::Raster, RadarUtil::GetProductID(*m_image.raster, product)));
  settings.image = m_image.raster;
  // The settings are moved from here, so everything the operator needs must be in them by now.
  RETURN_IF_FAILED(binding.Check(Args::Raster, m_operator.Create(std::move(settings))));

  binding.NameBands({Operator::ChannelName(Operator::U), Operator::ChannelName(Operator::V)});
  binding.DefineKeyProperty(c_name_DataType, c_value_Vector_UV);
  binding.DefineKeyProperty(c_name_Unit, u"U-V (m/s)");
  binding.DefineProcessingHistory(m_image, u"OceanWindExtraction", MakePropertySet({{u"Raster", product}}));
  return S_OK;
}

// Cells are about square on the map: ten pixels in the direction in which pixels are longer, and more in the other one.
// They are stretched slightly to cover the whole image.
HRESULT OceanWindExtractionFunction::DescribeCells(Binding& binding, Operator::Settings& settings) {
  RasterView& view = m_image.raster->view;
  // A reference into the settings: the transform taken from the image, and the new map reference
  // it may get below, reach the operator as well.
  ComPtr<IGeodataXform>& transform = settings.transform;
  RadarUtil::RemoveGeodataXform(view, std::addressof(transform));
  Grid& cells = settings.cells;
  cells = view.grid;
  NumberPair pixel{cells.CellWidth(), cells.CellHeight()};
  if (transform) {
    // The size of a pixel on the map varies over the image, so that in the middle stands for all
    // of it. Without a transform, the size in the image's own units is used.
    const WKSPoint middle{(cells.extent.xmin + cells.extent.xmax) / 2, (cells.extent.ymin + cells.extent.ymax) / 2};
    if (!IsGeographic(MapReferenceOf(transform)))
      RETURN_IF_FAILED(binding.Check(Args::Raster, transform->put_SpatialReference(MakeSpatialReference("EPSG:4326"))));
    RETURN_IF_FAILED(binding.Check(Args::Raster, TransformCellSize(*transform, toviNativeToMap, middle, pixel)));
  }
  // Pixels of 10 by 20 give cells of 20 by 10 pixels. Then 1010 columns make 1010.5 / 20, so 50
  // cells of 20.2 pixels each.
  const auto count = [](std::int32_t pixels, double side, double otherSide) {
    // Without the tolerance, ten times 0.3 / 0.1 would be truncated to 29 instead of 30.
    constexpr double tolerance = 1e-9;  // 0.3 / 0.1 is less than 3
    const double pixelsPerCell = std::trunc(10 * std::max(1.0, otherSide / side) + tolerance);
    return static_cast<std::int32_t>((pixels + 0.5) / pixelsPerCell);
  };
  cells.columns = count(view.grid.columns, pixel.x, pixel.y);
  cells.rows = count(view.grid.rows, pixel.y, pixel.x);
  // Happens, for example, with fewer than ten pixels in one direction: 9.5 / 10 is truncated to 0.
  if (cells.columns < 1 || cells.rows < 1)
    return binding.Refuse(Args::Raster, E_INVALIDARG, u"The image is smaller than one cell of the output.");

  // The cells keep the extent of the image, which is what stretches them, so this is the corner of
  // the image too.
  m_corner = {cells.extent.xmin, cells.extent.ymax};
  RETURN_IF_FAILED(DescribeRadar(
      binding, m_image, {.values = ResultValues::NewQuantity, .pixelType = rstF32, .bands = 2, .grid = cells}));
  // Replaces the size of the image by that of the output, which counts cells.
  binding.DefineKeyProperty(u"SAR_Product_Rows", cells.rows);
  binding.DefineKeyProperty(u"SAR_Product_Cols", cells.columns);
  // An image without a transform is accepted, and its output is not placed on a map either.
  return binding.Check(Args::Raster, transform ? PlaceOnMap(binding, *transform, cells) : S_OK);
}

constexpr FunctionClass about{
    .clsid = "0D13E625-E1D5-4001-A95B-45A124F18929"_guid,
    .name = u"OceanWindExtractionFunction",
    .description = u"Extract Ocean Wind from a SAR dataset.",
    .help = u"Wind over the sea (U, V) from a radar image, ambiguous by 180 degrees.",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RadarObject<OceanWindExtractionFunction>> entry(
    {.clsid = "1E6EA152-CA94-4957-84AD-A71C8710695C"_guid});

}  // namespace
}  // namespace tovi
