/*
 * Opens the panchromatic, colour and infrared images and decides how the coarse ones are laid over
 * the fine one. Open must run before Describe, because it fills the inputs and settles which bands
 * are used. Describe then chooses between alignment by map coordinates, which fits any images, and
 * a plain stretch over the panchromatic extent. The stretch needs whole datasets that show the
 * same area, and it replaces the transform and the grid of the coarse rasters.
 */
#include "functions/bands/PansharpeningInputs.h"

#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/kernels/CommonGrid.h"

namespace tovi {

// Returns the description of the dataset if the raster contains its whole extent, and the dataset has its own cells.
// Null otherwise, because StretchOverPan cannot move other rasters.
static const BasicRasterDataset::Description* WholeImage(const Raster& raster) {
  const BasicRasterDataset* dataset = raster.view.Dataset();
  if (!dataset || dataset->About().cells == Cells::OfReaderOnAnyMap) return nullptr;
  const WKSEnvelope &viewed = raster.view.grid.extent, &whole = dataset->About().extent;
  // The comparison is exact: a raster that was clipped by a fraction of a cell is not whole.
  const bool isWhole =
      viewed.xmin == whole.xmin && viewed.xmax == whole.xmax && viewed.ymin == whole.ymin && viewed.ymax == whole.ymax;
  return isWhole ? &dataset->About() : nullptr;
}

// Whether two images with sensor models, or two without georeferencing, show the same area with different cell sizes.
// False for north-up rasters, which are always aligned on the map.
static bool HaveSameFootprint(const Raster& pan, const Raster& colour) {
  const auto *fine = WholeImage(pan), *coarse = WholeImage(colour);
  if (!fine || !coarse) return false;
  // The ratio of the columns must also fit the rows, to within one coarse row. With 8000 x 6000
  // fine and 2000 x 1500 coarse cells it is 4, and 6000 / 4 matches 1500. With 1502 coarse rows
  // the difference is 2, and the images do not match.
  const double ratio = static_cast<double>(fine->native.columns) / coarse->native.columns;
  if (std::abs(fine->native.rows / ratio - coarse->native.rows) > 1) return false;

  // Such an image has only pixel coordinates: cells of size 1, no spatial reference and no
  // transform that moves pixels.
  const auto isUnplaced = [](const BasicRasterDataset::Description& image) {
    return !MovesPixels(image.transform) && !IsValidSpatialReference(image.reference) &&
           image.native.CellWidth() == 1 && image.native.CellHeight() == 1;
  };
  // Without map coordinates the matching proportions are the only evidence, so they suffice.
  if (isUnplaced(*fine) && isUnplaced(*coarse)) return true;
  if (!MovesPixels(pan.view.transform) || !MovesPixels(colour.view.transform)) return false;

  // The corners of both images must match, with a tolerance of half a coarse cell.
  const auto cornersOf = [](const WKSEnvelope& box) {
    return std::array<WKSPoint, 4>{
        {{box.xmin, box.ymax}, {box.xmax, box.ymax}, {box.xmax, box.ymin}, {box.xmin, box.ymin}}};
  };
  // The fine corners go to the map and from there into the native coordinates of the coarse image,
  // where the tolerance is easily stated in cells. This needs one common spatial reference, which
  // is therefore compared before any point is transformed.
  auto corners = cornersOf(fine->native.extent);
  if (!IsSameSpatialReference(fine->reference, coarse->reference) ||
      Failed(pan.view.transform->TransformPoints(toviNativeToMap, 4, corners.data())) ||
      Failed(colour.view.transform->TransformPoints(toviMapToNative, 4, corners.data())))
    return false;
  return std::ranges::equal(corners, cornersOf(coarse->native.extent), [&](const WKSPoint& a, const WKSPoint& b) {
    return std::abs(a.x - b.x) <= coarse->native.CellWidth() / 2 &&
           std::abs(a.y - b.y) <= coarse->native.CellHeight() / 2;
  });
}

// Stretches the image over the native extent of the panchromatic one.
static void StretchOverPan(const Grid& panNative, Raster& raster) {
  // Taken from the dataset and not from the view, whose grid is replaced below. The raster must
  // have a dataset.
  const Grid& native = raster.view.Dataset()->About().native;
  raster.view.transform = MakeRectangleTransform(native.extent, panNative.extent, panNative.reference);
  // The numbers of columns and rows stay, so the cells grow and nothing is resampled here: 2000
  // columns over a panchromatic extent 8000 wide give cells 4 wide.
  raster.view.grid = {panNative.extent, native.columns, native.rows, panNative.reference};
}

// Suggests levels until columns and rows together are about 512, or 2^9.
static void SuggestPyramidLevels(IRasterInfo3& info, const Grid& grid) {
  std::int32_t levels = CallGetter(&info, &IRasterInfo::get_MaximumPyramidLevel);
  if (levels > 0) return;
  // Each level halves the sum. For 8000 x 6000 cells it is 14000, with a logarithm of about 13.77;
  // adding 0.99 and rounding down gives 14, so 5 levels are suggested, and 14000 / 32 is about
  // 438. Sums up to 512 get none.
  levels = static_cast<std::int32_t>(std::floor(std::log2(static_cast<double>(grid.columns) + grid.rows) + 0.99)) - 9;
  if (levels > 0) info.put_MaximumPyramidLevel(levels);
}

HRESULT PansharpeningInputs::Open(Binding& binding, HRESULT codeForTooFewBands) {
  RETURN_IF_FAILED(binding.Open(u"PanImage", pan, {.onlyFirstBand = true}));
  RETURN_IF_FAILED(binding.Open(u"MSImage", colour));
  std::vector<std::int32_t> withoutOpacity;  // because opacity is already in the masks
  for (std::int32_t band = 0; band < colour.BandCount(); ++band)
    if (!IsOpacity(*colour.raster, band)) withoutOpacity.push_back(band);
  // This precedes the counting of bands, so that red, green, blue and opacity count as three bands
  // and InfraredImage can still be used.
  if (std::ssize(withoutOpacity) < colour.BandCount()) colour.raster = colour.raster->WithBands(withoutOpacity);
  constexpr std::int32_t fewestBands = 3;
  if (colour.BandCount() < fewestBands)
    return binding.Refuse(colour.argument, codeForTooFewBands, u"The image needs at least three bands.");
  constexpr std::int32_t mostBands = 4;
  if (colour.BandCount() > mostBands) {
    std::vector<std::int32_t> bands;
    RETURN_IF_FAILED(FindSpectralBands(binding, colour,
                                       {{c_band_Red, c_band_Green, c_band_Blue, c_band_NearInfrared},
                                        {0, 1, 2, 3},
                                        u"Select others with ExtractBand first."},
                                       bands));
    colour.raster = colour.raster->WithBands(bands);
  }
  if (colour.BandCount() < mostBands)
    RETURN_IF_FAILED(binding.Open(u"InfraredImage", infrared, {.isOptional = true, .onlyFirstBand = true}));
  else if (const ArgumentRow* const unused = binding.arguments.FindRow(u"InfraredImage"))
    binding.WarnIfGiven(*unused, u"the fourth band of MSImage is used.");
  // The condition is negated as a whole, so that a cell size that is not a number is refused like
  // zero or a negative one.
  for (const Input* input : {&pan, &colour}) {
    const Grid& grid = input->raster->view.grid;
    if (!(grid.CellWidth() > 0 && grid.CellHeight() > 0)) return binding.Refuse(input->argument, E_FAIL);
  }
  return S_OK;
}

HRESULT PansharpeningInputs::Describe(Binding& binding) {
  // One reason is enough to align on the map. The infrared image has to match as well, because all
  // the colours are stretched in the same way.
  const bool alignOnMap = PansharpeningSwitches::Resampling(binding) || binding.HostWantsReaderGrid().value_or(false) ||
                          !HaveSameFootprint(*pan.raster, *colour.raster) ||
                          (infrared.raster && !HaveSameFootprint(*pan.raster, *infrared.raster));
  if (alignOnMap && !PansharpeningSwitches::AllowQuickOpen(binding)) {
    std::vector images{pan.raster, colour.raster};
    if (infrared.raster) images.push_back(infrared.raster);
    constexpr bool showOnePlace = true;  // even if the images were given different constant heights
    RETURN_IF_FAILED(binding.Check(colour.argument, ShareTerrain(images, showOnePlace)));
  }
  RETURN_IF_FAILED(binding.ShareSlices({&pan, &colour, &infrared}));
  // The cells come from the panchromatic image, but the pixel type and the number of bands from
  // the colours. An infrared image adds a weighted band and no output band.
  RETURN_IF_FAILED(binding.Describe(pan, {.values = ResultValues::NewQuantity,
                                          .cells = alignOnMap ? Cells::OfReaderOnAnyMap : Cells::OfReader,
                                          .pixelType = colour.PixelType(),
                                          .bands = colour.BandCount()}));
  binding.PassBandProperties(colour);
  KeepPacking(binding, colour);
  SuggestPyramidLevels(*binding.info, pan.raster->view.grid);

  if (alignOnMap) return S_OK;
  // Reached only if HaveSameFootprint was true for each raster, which guarantees the dataset that
  // StretchOverPan uses without a test.
  for (Input* input : {&colour, &infrared})
    if (input->raster) StretchOverPan(pan.raster->view.grid, *input->raster);
  return S_OK;
}

Request PansharpeningInputs::WithReader(const Request& request) const {
  return {request.column, request.row, request.reader ? request.reader : pan.raster.Get(), request.grid};
}

}  // namespace tovi
