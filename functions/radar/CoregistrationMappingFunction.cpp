// Finds the place in a secondary radar image that shows the same ground as each pixel of a reference image. The orbit
// of the reference gives the ground point of a pixel, and the orbit of the secondary image gives its place there.

#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/parallel/Threads.h"
#include "platform/radar/S1Bursts.h"
#include "platform/radar/SensorModelXform.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

// Models that find a ground point in the secondary image.
constexpr const char16_t *sensorModel = u"SARXform", *rangeDopplerModel = u"RDXform";
// MakeTransforms compares the argument with these names one by one, so a name added here also
// needs a branch there, or it is refused.
constexpr const char16_t* reverseXforms[] = {sensorModel, rangeDopplerModel};

// CoregistrationFunction passes all of these but ReverseXformName, and so gets the default model.
struct ICoregistrationMappingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "28781D7E-0CD2-4B47-A844-013490DF20E5"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The secondary image, in which positions are searched.")
  ARGUMENT(IUnknown*, ReferenceRaster,
           .help = u"The reference image, whose pixels are searched in the secondary image.")
  ARGUMENT(IUnknown*, DEM, .need = Need::Never, .help = helpOfOptionalDEM)
  ARGUMENT(bool, CorrectGeoid, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
  ARGUMENT(String, ReverseXformName, .text = u"SARXform", .texts = reverseXforms,
           .help =
               u"The model that locates a point on the ground in the secondary image: SARXform, or the range-Doppler "
               u"model RDXform.")
};

using Args = FunctionArguments<ICoregistrationMappingFunctionArguments>;

// The order is fixed in three places that must agree: the names in Bind, the values in Store, and
// CoregistrationFunction, which reads the first two bands as offsets.
constexpr std::int32_t bandCount = 5;  // offsets to the right and upwards, then the ground: x, y and height

// Properties that must be the same in both products.
struct ProductKind {
  bool isSicd = false;
  std::optional<bool> isFirstColumnFarthest;  // from the satellite; empty if unknown

  // A product without a type is an error, but one without a pixel order is not: the order then
  // stays empty, and CheckProducts decides what that means.
  HRESULT Read(const Input& image) {
    const SARProperties keys(*image.raster);
    String type;
    RETURN_IF_FAILED(RadarUtil::GetProductType(keys, type));
    isSicd = EqualNoCase(type, u"SICD");
    // Any text other than "Decreasing" counts as nearest first.
    if (const auto order = keys.Text(u"SAR_Product_PixelTimeOrdering"))
      isFirstColumnFarthest = EqualNoCase(*order, u"Decreasing");
    return S_OK;
  }
};

// Bind checks that the products fit together, builds one transform per image and pairs their
// bursts. Read then works in small strips: CollectPixels lists the pixels that have samples, the
// reference transform takes them to the ground, the secondary transform takes the ground points
// into the other image, and Store writes the offsets and the ground. The threads of Read share the
// transforms and burst tables, which are set in Bind.
class CoregistrationMappingFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT CheckProducts(const Binding& binding);  // also sets m_isSicd
  HRESULT MakeTransforms(const Binding& binding);
  HRESULT LevelGround(const Binding& binding);
  HRESULT PairBursts(const Binding& binding);
  HRESULT RecordMapping(Binding& binding) const;

  // The burst is -1 if the images have no bursts.
  struct Pixel {
    std::int32_t column, row, burst;  // column and row of the block, burst of the secondary image
  };
  // The three vectors run in parallel: index i is the same pixel in each. `ground` first holds
  // image coordinates, which Read replaces by the ground points in place.
  struct Points {
    std::vector<Pixel> pixels;
    std::vector<WKSPointZ> ground, secondary;
  };
  void CollectPixels(RadarUtil::ImagePlace place, std::int32_t row, std::int32_t first, std::int32_t end,
                     Points& out) const;
  bool MoveToBurst(std::int32_t burst, WKSPointZ& point) const;
  template <class T>
  void Store(RadarUtil::ImagePlace place, const Points& points, PixelBlock& out) const;

  // `m_image` is the reference, because the output has its pixels.
  Input m_secondary;
  ComPtr<Raster> m_elevation;         // null for level ground
  bool m_areHeightsAboveSea = false;  // else above the ellipsoid
  ComPtr<IGeodataXform> m_referenceTransform, m_secondaryTransform;
  WKSPoint m_corner{};    // the upper left one of the whole reference image
  bool m_isSicd = false;  // the azimuth direction is then across the image, and not down
  RadarUtil::S1Bursts m_referenceBursts, m_secondaryBursts;  // either both have some, or neither
  bool m_countsContinuousLines = false;                      // the secondary transform uses lines of a continuous image
  std::int32_t m_secondaryBurstOffset = 0;  // burst b of the reference shows the same ground as burst b + offset
};

// The order of the steps matters. MakeTransforms needs the elevation, PairBursts needs finished
// transforms including the level height, and RecordMapping reads that height back.
HRESULT CoregistrationMappingFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_secondary));
  RETURN_IF_FAILED(binding.Open(Args::ReferenceRaster, m_image));
  Input elevation;  // without elevation, the ground is level
  RETURN_IF_FAILED(binding.Open(Args::DEM, elevation, {.isOptional = true}));
  m_elevation = elevation.raster;
  RETURN_IF_FAILED(CheckProducts(binding));
  RETURN_IF_FAILED(MakeTransforms(binding));
  RETURN_IF_FAILED(PairBursts(binding));

  // Any requested type other than rstF32 becomes rstF64, because Read accepts just these two.
  const rstPixelType type = binding.PixelType() == rstF32 ? rstF32 : rstF64;
  RETURN_IF_FAILED(DescribeRadar(
      binding, m_image,
      {.values = ResultValues::NewQuantity, .pixelType = Always(type), .bands = bandCount, .slices = nullptr}));
  m_corner = RadarUtil::CornerInWholeImage(*m_image.raster->view.Dataset());
  // For SICD only the names of the first two bands are swapped; Store computes the offsets to the
  // right and upwards alike for all products.
  const String across = m_isSicd ? u"Azim" : u"Range", down = m_isSicd ? u"Range" : u"Azim";
  binding.NameBands({across, down, u"Lon", u"Lat", u"Alt"});
  // Hosts expect these two values, although the bands are offsets and coordinates.
  binding.DefineKeyProperty(c_name_Unit, u"Amplitude");
  binding.DefineKeyProperty(u"SAR_Product_PixelValue", u"Amplitude");
  return RecordMapping(binding);
}

// Checks each image by itself first, so that a refusal names the argument at fault, and then
// compares the two.
HRESULT CoregistrationMappingFunction::CheckProducts(const Binding& binding) {
  ProductKind kinds[2];
  // The reference must come first, because the results are unpacked in this order below.
  const Input* const images[] = {&m_image, &m_secondary};
  for (std::size_t i = 0; i < std::size(images); ++i) {
    const Input& image = *images[i];
    BasicRasterDataset* const dataset = image.raster->view.Dataset();
    if (!dataset || !MovesPixels(image.raster->view.transform))
      return binding.Refuse(image.argument, E_INVALIDARG, u"The raster is no radar image as it was taken.");
    if (const HRESULT result = kinds[i].Read(image); Failed(result))
      return binding.Refuse(image.argument, result, u"The raster does not state its type of radar product.");
    RETURN_IF_FAILED(RefuseClippedImage(binding, image, E_INVALIDARG));
  }
  const auto& [reference, secondary] = kinds;
  // An unknown order of the reference counts as nearest first, and an unknown order of the
  // secondary image as equal to the reference's. So a secondary image that states "Decreasing" is
  // refused if the reference states nothing.
  const bool isFirstColumnFarthest = reference.isFirstColumnFarthest.value_or(false);
  if (reference.isSicd != secondary.isSicd ||
      secondary.isFirstColumnFarthest.value_or(isFirstColumnFarthest) != isFirstColumnFarthest)
    return binding.Refuse(Args::Raster, E_NOTIMPL, u"The two images order their pixels in different ways.");
  if (reference.isSicd && isFirstColumnFarthest)
    return binding.Refuse(Args::ReferenceRaster, E_NOTIMPL, u"The image begins with its farthest pixels.");
  m_isSicd = reference.isSicd;
  return S_OK;
}

HRESULT CoregistrationMappingFunction::MakeTransforms(const Binding& binding) {
  m_areHeightsAboveSea = AreHeightsAboveSea(binding, Args::CorrectGeoid, m_elevation.Get(), m_image.raster->view.grid);
  // The conversion gets a pointer of its own, so m_elevation still refers to the raster given as
  // DEM, whose file name RecordMapping stores.
  ComPtr<Raster> heights = m_elevation;
  RETURN_IF_FAILED(ConvertToMetres(binding, Args::DEM, heights));
  // Both images get the same heights and the same meaning of height; otherwise a ground point of
  // one would not be the same place for the other. No constant height is given yet, as LevelGround
  // sets it if there is no elevation.
  const auto makeModel = [&](const Input& image) {
    return RadarUtil::GetSARXform2(image.raster->view.Dataset(), SARSysCnst::SAR_SENSOR_MODEL_RGZERO, heights,
                                   m_areHeightsAboveSea, /*constantZ=*/SARSysCnst::DOUBLE_NAN);
  };
  const auto refuse = [&](const Input& image) {
    return binding.Refuse(image.argument, E_FAIL, u"The product does not tell from where the image was taken.");
  };
  // The reference comes first because the range-Doppler model is paired with its transform below.
  m_referenceTransform = makeModel(m_image);
  if (!m_referenceTransform) return refuse(m_image);

  const String name = Args::ReverseXformName(binding);
  if (EqualNoCase(name, sensorModel)) {
    m_secondaryTransform = makeModel(m_secondary);
  } else if (EqualNoCase(name, rangeDopplerModel)) {
    // PairBursts and MoveToBurst read this flag to convert between continuous lines and the
    // stacked lines of the bursts.
    m_countsContinuousLines = true;
    const auto model = Create<IRangeDopplerXform>(CLSID_RangeDopplerXform);
    const auto settings = model.Query<IElevationSettings>();
    // If the model cannot be set up from the product, the secondary transform stays null, and the
    // check after the branches refuses the image.
    if (model->InitializeFromProperties(m_secondary.raster->view.Dataset()) == S_OK) {
      RETURN_IF_FAILED(model->putref_PairedXform(m_referenceTransform));
      RETURN_IF_FAILED(settings->put_ElevationRaster(heights));
      RETURN_IF_FAILED(settings->put_CorrectGeoid(ToVariantBool(m_areHeightsAboveSea)));
      m_secondaryTransform = model.Query<IGeodataXform>();
    }
  } else {
    return binding.Refuse(Args::ReverseXformName, E_NOTIMPL);
  }
  if (!m_secondaryTransform) return refuse(m_secondary);

  // Both transforms need the same spatial reference, because ground points are passed from one to the other.
  const ComPtr<ISpatialReference> reference = MapReferenceOf(m_image.raster->view.transform);
  RETURN_IF_FAILED(m_referenceTransform->put_SpatialReference(reference));
  RETURN_IF_FAILED(m_secondaryTransform->put_SpatialReference(reference));
  // The level height is found last, because it needs the reference transform in its final spatial
  // reference.
  return m_elevation ? S_OK : LevelGround(binding);
}

// Sets the height of both transforms to that of the reference image's centre.
HRESULT CoregistrationMappingFunction::LevelGround(const Binding& binding) {
  const Grid& image = m_image.raster->view.Dataset()->About().native;
  // Rows count downwards but y upwards, so the centre of 1000 columns and 601 rows is (500, -300).
  WKSPointZ centre{static_cast<double>(image.columns / 2), -static_cast<double>(image.rows / 2), 0};
  RETURN_IF_FAILED(m_referenceTransform.Query<IPointTransform3D>()->TransformPoints3D(toviNativeToMap, 1, &centre));
  // The sum is not finite if any of the three is not, so one test covers them all.
  if (!std::isfinite(centre.x + centre.y + centre.z))
    return binding.Refuse(Args::ReferenceRaster, E_INVALIDARG, u"The middle of the image is not on the ground.");
  // Both transforms must use the same height, or level ground would itself shift one image against
  // the other.
  for (const ComPtr<IGeodataXform>& transform : {m_referenceTransform, m_secondaryTransform})
    RETURN_IF_FAILED(ElevationSettingsOf(transform)->put_ConstantZ(centre.z));
  return S_OK;
}

// Finds the offset between the bursts by looking up the centre of each secondary burst in the reference.
HRESULT CoregistrationMappingFunction::PairBursts(const Binding& binding) {
  SARLineTimes ofReference, ofSecondary;
  if (Failed(ofReference.Initialize(*m_image.raster))) return binding.Refuse(Args::ReferenceRaster, E_FAIL);
  if (Failed(ofSecondary.Initialize(*m_secondary.raster))) return binding.Refuse(Args::Raster, E_FAIL);
  m_referenceBursts = ofReference.Bursts();
  m_secondaryBursts = ofSecondary.Bursts();
  if ((m_referenceBursts.burstCount == 0) != (m_secondaryBursts.burstCount == 0))
    return binding.Refuse(Args::Raster, E_INVALIDARG, u"Only one of the two images consists of bursts.");
  // This follows the check above, so a SICD pair in which only one image has bursts is still
  // refused. With both tables empty, the other methods treat the images as continuous.
  if (m_isSicd) m_referenceBursts = m_secondaryBursts = {};  // its bursts are not stacked
  if (m_referenceBursts.burstCount == 0) return S_OK;

  const std::int32_t columns = m_secondary.raster->view.Dataset()->About().native.columns;
  std::vector<WKSPoint> centres;
  // This is a row of the stacked image: burst 3 with 1500 lines has its centre at 3.5 * 1500 =
  // 5250.
  const auto centreOf = [&](std::size_t burst) {
    return (static_cast<double>(burst) + 0.5) * m_secondaryBursts.linesPerBurst;
  };
  for (std::int32_t burst = 0; burst < m_secondaryBursts.burstCount; ++burst)
    centres.push_back({static_cast<double>(columns / 2), -centreOf(static_cast<std::size_t>(burst))});
  // The centres are rows of stacked bursts, which a model that counts continuous lines would
  // misread.
  if (m_countsContinuousLines) RETURN_IF_FAILED(m_secondaryBursts.Transform(centres));
  RETURN_IF_FAILED(
      m_secondaryTransform->TransformPoints(toviNativeToMap, m_secondaryBursts.burstCount, centres.data()));
  // The same array goes from the secondary image to the ground and on to the reference, so
  // afterwards it holds places in the reference image.
  RETURN_IF_FAILED(
      m_referenceTransform->TransformPoints(toviMapToNative, m_secondaryBursts.burstCount, centres.data()));
  double sum = 0, count = 0;
  for (std::size_t burst = 0; burst < centres.size(); ++burst) {
    // A centre without a place in the reference is left out, as it would spoil the mean.
    if (centres[burst].IsEmpty()) continue;
    // y is the negative row, so this is the difference of the rows in bursts. If the centre at
    // 5250 is found at row 2240 of the reference, (5250 - 2240) / 1500 is about 2.007, which
    // rounds to 2: burst 1 of the reference matches burst 3.
    sum += (centreOf(burst) + centres[burst].y) / m_referenceBursts.linesPerBurst;
    ++count;
  }
  // If no centre is in the reference, the offset is so large that no burst has a counterpart.
  m_secondaryBurstOffset =
      count > 0 ? static_cast<std::int32_t>(std::round(sum / count)) : m_secondaryBursts.burstCount;
  return S_OK;
}

HRESULT CoregistrationMappingFunction::RecordMapping(Binding& binding) const {
  const ComPtr<IPropertySet> settings = MakePropertySet();
  for (const auto& [name, image] : {std::pair{u"ReferenceRaster", &m_image}, {u"SecondaryRaster", &m_secondary}}) {
    String product;
    RETURN_IF_FAILED(binding.Check(image->argument, RadarUtil::GetProductID(*image->raster, product)));
    settings->SetProperty(name, Variant(product));
  }
  settings->SetProperty(u"geoid", Variant(ToVariantBool(m_areHeightsAboveSea)));
  // The history holds either the file of the elevation or the constant height, depending on which
  // one the transforms used.
  if (m_elevation) {
    settings->SetProperty(u"DEM", Variant(FileNameOf(*m_elevation)));
  } else {
    double height = 0;
    // LevelGround gave both transforms the same height, so either could be asked.
    ElevationSettingsOf(m_referenceTransform)->get_ConstantZ(&height);
    settings->SetProperty(u"ConstantZ", Variant(height));
  }
  binding.DefineProcessingHistory(m_image, u"CoregistrationMapping", settings);
  return S_OK;
}

// Collects the pixels in a part of a row for which the reference image has samples, as points of this image: x =
// column, y = -row.
void CoregistrationMappingFunction::CollectPixels(RadarUtil::ImagePlace place, std::int32_t row, std::int32_t first,
                                                  std::int32_t end, Points& out) const {
  const Grid& image = m_image.raster->view.grid;
  const std::int64_t line = place.row + row;
  // A block may reach beyond the image, and rows out there add no points.
  if (line < 0 || line >= image.rows) return;
  // Both bounds are inclusive; bursts narrow them further below.
  std::int64_t left = 0, right = image.columns - 1;
  std::int32_t secondaryBurst = -1;
  if (m_referenceBursts.burstCount > 0) {
    const std::int64_t burst = line / m_referenceBursts.linesPerBurst;
    const auto b = static_cast<std::size_t>(burst),
               l = static_cast<std::size_t>(line % m_referenceBursts.linesPerBurst);
    secondaryBurst = static_cast<std::int32_t>(burst) + m_secondaryBurstOffset;
    // Nothing is collected if the paired burst does not exist, or if the line has no valid
    // samples, which a negative first sample marks. The range is checked here because MoveToBurst
    // uses the burst as an index unchecked.
    if (secondaryBurst < 0 || secondaryBurst >= m_secondaryBursts.burstCount ||
        m_referenceBursts.firstValidSamples[b][l] < 0)
      return;
    left = std::max<std::int64_t>(left, m_referenceBursts.firstValidSamples[b][l]);
    right = std::min<std::int64_t>(right, m_referenceBursts.lastValidSamples[b][l]);
  }
  for (std::int32_t column = first; column < end; ++column) {
    const std::int64_t imageColumn = place.column + column;
    if (imageColumn < left || imageColumn > right) continue;
    out.pixels.push_back({column, row, secondaryBurst});
    // One entry is added to each vector, to keep their indices equal. The height 0 is a
    // placeholder until the transform replaces the point.
    out.ground.push_back({static_cast<double>(imageColumn), -static_cast<double>(line), 0});
  }
}

// Moves the point to the given burst, because two bursts may show the same ground. Returns false if this one does not
// show it.
bool CoregistrationMappingFunction::MoveToBurst(std::int32_t burst, WKSPointZ& point) const {
  const RadarUtil::S1Bursts& bursts = m_secondaryBursts;
  const double lines = bursts.linesPerBurst, row = -point.y;
  const auto startOf = [&](double which) { return bursts.burstStartTimes[static_cast<std::size_t>(which)]; };
  // These values hold for continuous lines, which count from the time of the first line. For
  // stacked bursts, both are replaced below.
  double line = row, start = bursts.firstLineTime;
  if (!m_countsContinuousLines) {
    const double foundBurst = std::trunc(row / lines);
    // The burst is used as an index right after this, so it must be in range; the negated form
    // also rejects NaN.
    if (!(foundBurst >= 0 && foundBurst < bursts.burstCount)) return false;
    line = row - foundBurst * lines;
    start = startOf(foundBurst);
  }
  line += (start - startOf(burst)) / bursts.azimuthTimeInterval;
  // The point is changed even if the method then returns false, so the caller must drop it in that
  // case.
  point.y = -(burst * lines + line);
  const double nearest = std::round(line);
  // The rounded line is the index into the tables, so it is the one that is checked: with 1500
  // lines, 1499.6 rounds to 1500 and is refused.
  if (!(nearest >= 0 && nearest < lines)) return false;
  const auto b = static_cast<std::size_t>(burst), l = static_cast<std::size_t>(nearest);
  return bursts.firstValidSamples[b][l] >= 0 && point.x >= bursts.firstValidSamples[b][l] &&
         point.x <= bursts.lastValidSamples[b][l];
}

template <class T>
void CoregistrationMappingFunction::Store(RadarUtil::ImagePlace place, const Points& points, PixelBlock& out) const {
  constexpr double margin = 3;  // pixels, which interpolation needs around a place
  const Grid& image = m_secondary.raster->view.Dataset()->About().native;
  for (std::size_t i = 0; i < points.pixels.size(); ++i) {
    const Pixel& pixel = points.pixels[i];
    const WKSPointZ& ground = points.ground[i];
    // This is a copy, because MoveToBurst changes the point.
    WKSPointZ found = points.secondary[i];
    if (found.IsEmpty() || (pixel.burst >= 0 && !MoveToBurst(pixel.burst, found))) continue;
    const double row = -found.y;
    // In an image of 1000 columns, x may be from 3 to just below 997. ReadPart in
    // CoregistrationFunction reads from 2 pixels before to 3 after, so the last pixel it needs is
    // 996 + 3 = 999. A smaller margin would make it reach beyond the image.
    const bool isInside =
        found.x >= margin && found.x < image.columns - margin && row >= margin && row < image.rows - margin;
    if (!isInside || !std::isfinite(ground.x + ground.y + ground.z)) continue;
    // A pixel at column 106 and row 51 that is found at x = 108.4 and row 49.5 gets the offsets
    // 2.4 and 1.5. The row is subtracted the other way round, so that upwards is positive, and
    // ReadPart relies on this sign.
    const double values[bandCount] = {found.x - static_cast<double>(place.column + pixel.column),
                                      static_cast<double>(place.row + pixel.row) - row, ground.x, ground.y, ground.z};
    const std::int64_t index = std::int64_t{pixel.row} * out.Width() + pixel.column;
    // All bands become valid together, so readers may test the mask of just one. Pixels skipped
    // above stay invalid in every band.
    for (std::int32_t band = 0; band < bandCount; ++band) {
      out.Pixels<T>(band)[index] = static_cast<T>(values[band]);
      out.Mask(band).SetValid(index);
    }
  }
}

HRESULT CoregistrationMappingFunction::Read(const Request& request, PixelBlock& out) const {
  constexpr std::int32_t rowsAtOnce = 8, columnsAtOnce = 1024;  // the heights for these pixels are read together
  // Store writes all five bands without looking at the block, so a block with fewer must not get
  // that far.
  if (out.Bands() != bandCount) return E_INVALIDARG;
  if (out.Type() != rstF32 && out.Type() != rstF64) return E_FAIL;
  for (std::int32_t band = 0; band < bandCount; ++band) out.Mask(band).SetAllInvalid();
  // The request is converted to places in the whole reference image, from which CollectPixels and
  // Store both count.
  const RadarUtil::ImagePlace place = RadarUtil::AdjustTLC(request, m_corner);
  const auto toGround = m_referenceTransform.Query<IPointTransform3D>(),
             toSecondary = m_secondaryTransform.Query<IPointTransform3D>();

  const auto fill = [&](std::int32_t column, std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    Points points;
    // The pixels of several rows go into one list, so each transform is called once for up to 8 *
    // 1024 = 8192 points.
    for (std::int32_t row = firstRow; row < endRow; ++row)
      CollectPixels(place, row, column, std::min(column + columnsAtOnce, out.Width()), points);
    if (points.pixels.empty()) return S_OK;
    const auto count = static_cast<std::int32_t>(points.pixels.size());
    RETURN_IF_FAILED(toGround->TransformPoints3D(toviNativeToMap, count, points.ground.data()));
    // The transform overwrites its points, but Store also needs the ground, so the second step
    // works on a copy.
    points.secondary = points.ground;
    RETURN_IF_FAILED(toSecondary->TransformPoints3D(toviMapToNative, count, points.secondary.data()));
    // The type was checked at the start, so anything but rstF32 is rstF64 here.
    if (out.Type() == rstF32) Store<float>(place, points, out);
    else Store<double>(place, points, out);
    return S_OK;
  };
  return ParallelRows(out, [&](std::int32_t first, std::int32_t end) -> HRESULT {
    for (std::int32_t row = first; row < end; row += rowsAtOnce)
      for (std::int32_t column = 0; column < out.Width(); column += columnsAtOnce)
        RETURN_IF_FAILED(fill(column, row, std::min(row + rowsAtOnce, end)));
    return S_OK;
  });
}

constexpr FunctionClass about{
    .clsid = "06824E0C-E623-4CFA-BA5A-B737A61AFBCF"_guid,
    .name = u"CoregistrationMappingFunction",
    .description = u"Compute the Mapping to Coregister a raster to a reference raster.",
    .help = u"Position of each pixel of a radar image in a second radar image.",
    .firstDocumentVersion = 11,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RadarObject<CoregistrationMappingFunction>> entry(
    {.clsid = "0420C6FD-4BD0-430A-8BD9-A7C961C14C9E"_guid});

}  // namespace
}  // namespace tovi
