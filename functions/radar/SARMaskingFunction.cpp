// Masks the sea in a radar image, or the outside or inside of polygons.
#include "functions/radar/RadarFunction.h"
#include "functions/radar/SARMask.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

// The names accepted for ClippingType. Only these two values are offered, and OpenFeatures treats
// any number but Inside as Outside.
constexpr Choice maskedSides[] = {{u"Outside", toviClippingOutside}, {u"Inside", toviClippingInside}};

// DEM and PolygonFeatureClass can each be left out, but SARMask::Build fails without both. If both
// are given, the polygons define the mask and the DEM only helps to place the image.
struct ISARMaskingFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "86E43BE4-6176-4B08-A806-EA06EE1600E5"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, DEM, .need = Need::Depends,
           .help = u"A DEM in metres, which separates land from sea, and locates the image.")
  ARGUMENT(bool, CorrectGeoid, .helpOmitsDefault = true, .help = helpOfCorrectGeoid)
  ARGUMENT(ITable*, PolygonFeatureClass, .alias = u"Table", .acceptsCatalogFields = false,
           .help = u"Polygons that define the areas, instead of the land.")
  ARGUMENT(toviClippingType, ClippingType, .fallback = toviClippingOutside, .choices = maskedSides,
           .settersAcceptAnyNumber = true, .codeIfAbsent = S_OK, .onlyWith = {u"PolygonFeatureClass"},
           .help = u"Whether pixels outside or inside the polygons of PolygonFeatureClass become NoData.")
};

using Args = FunctionArguments<ISARMaskingFunctionArguments>;

// Describes the output's extent by its transform, in longitudes and latitudes. `reference` is the image's spatial
// reference on the map.
HRESULT PlaceInDegrees(Binding& binding, const Grid& image, ComPtr<ISpatialReference>& reference) {
  ComPtr<IGeodataXform> given, own;
  binding.info->get_GeodataXform(&given);
  reference = image.reference;
  // Without a transform that moves pixels, the image is already on its map and keeps a valid
  // reference, even a projected one. With one, a reference that is not geographic is replaced by
  // WGS 84.
  if (MovesPixels(given)) {
    RETURN_IF_FAILED(CopyTransform(given, own));  // the given one belongs to the input
    reference = MapReferenceOf(own);
  }
  if (!IsValidSpatialReference(reference) || (own && !IsGeographic(reference)))
    reference = MakeSpatialReference("EPSG:4326");
  if (!own) return S_OK;
  // Has to come before PlaceOnMap, so that the extent is computed in the reference that the caller
  // receives.
  RETURN_IF_FAILED(own->put_SpatialReference(reference));
  return PlaceOnMap(binding, *own, image);
}

// Bind collects the sources and Read builds the mask from them through m_mask when pixels are
// first needed, so binding does not wait for elevation or polygons to be read. After Bind,
// m_sources must stay unchanged, because the mask depends on it.
class SARMaskingFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT OpenFeatures(const Binding& binding);
  void RecordMasking(Binding& binding, const String& product) const;

  SARMaskSources m_sources;
  bool m_isSicd = false;
  Lazy<SARMask> m_mask;
};

// A table that cannot be opened and one without shapes both leave features null, and get the same
// error.
HRESULT SARMaskingFunction::OpenFeatures(const Binding& binding) {
  if (!Args::PolygonFeatureClass.IsGiven(binding)) return S_OK;
  ComPtr<ITable> table;
  if (Succeeded(OpenTable(Args::PolygonFeatureClass.Value(binding), table)))
    m_sources.features = table.Query<IFeatureClass>();
  m_sources.masksInside = Args::ClippingType(binding) == toviClippingInside;
  return m_sources.features ? S_OK : binding.Refuse(Args::PolygonFeatureClass, E_FEATURE_SOURCE);
}

// Runs before the heights are converted to metres, so the name recorded is that of the DEM as it
// was opened.
void SARMaskingFunction::RecordMasking(Binding& binding, const String& product) const {
  const ComPtr<IPropertySet> settings =
      MakePropertySet({{u"Raster", product}, {u"geoid", ToVariantBool(m_sources.areHeightsAboveSea)}});
  if (m_sources.elevation) settings->SetProperty(u"DEM", Variant(FileNameOf(*m_sources.elevation)));
  binding.DefineProcessingHistory(m_image, u"SARMasking", settings);
}

HRESULT SARMaskingFunction::Bind(Binding& binding) {
  Input elevation;
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  RETURN_IF_FAILED(binding.Open(Args::DEM, elevation, {.isOptional = true, .onlyFirstBand = true}));
  // Needs both inputs to be open, as it looks at the elevation and at the image's grid.
  m_sources.areHeightsAboveSea =
      AreHeightsAboveSea(binding, Args::CorrectGeoid, elevation.raster.Get(), m_image.raster->view.grid);
  RETURN_IF_FAILED(OpenFeatures(binding));
  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.onlyRequestedBands = true}));

  const SARProperties keys(*m_image.raster);
  String type, product;
  if (!keys || Failed(RadarUtil::GetProductType(keys, type)) ||
      Failed(RadarUtil::GetProductID(*m_image.raster, product)))
    return binding.Refuse(Args::Raster, E_FAIL, u"The raster does not state its type of radar product.");
  m_isSicd = EqualNoCase(type, u"SICD");
  // Decides how the mask is made: a geocoded image is compared with cells on the map, any other
  // goes through the sensor model.
  m_sources.isGeocoded = EqualNoCase(type, u"GEO") || EqualNoCase(type, u"GCOV") ||
                         FindHistoryStep(m_image, u"GeometricTerrainCorrection");
  // Only a warning, because polygons can be placed without a DEM. The sensor model then assumes a
  // height of 0 everywhere, which shifts them where the ground is high.
  if (m_sources.features && !elevation.raster && !m_sources.isGeocoded) WarnOfNoHeights(binding, u"Set DEM=FILE.");
  m_sources.image = m_image.raster;
  m_sources.elevation = elevation.raster;
  // Initialize may have filled some fields before it failed, so the object is reset, and the image
  // counts as continuous.
  if (Failed(m_sources.bursts.Initialize(keys))) m_sources.bursts = {};  // the product has none
  // Also fills mapReference, which SARMask needs to project pixels and polygons.
  RETURN_IF_FAILED(
      binding.Check(Args::Raster, PlaceInDegrees(binding, m_image.raster->view.grid, m_sources.mapReference)));
  RecordMasking(binding, product);
  // Classify compares heights with a limit in metres, so other units have to be converted before
  // the mask is built.
  return ConvertToMetres(binding, Args::DEM, m_sources.elevation);
}

HRESULT SARMaskingFunction::Read(const Request& request, PixelBlock& out) const {
  // Refused here and not in Bind, so the output can still be bound and described.
  if (m_isSicd && m_sources.bursts.burstCount > 1)
    return ChainError(E_NOTIMPL, {}, u"Raster", u"A SICD product with bursts cannot be masked.");
  const SARMask* mask = nullptr;
  RETURN_IF_FAILED(m_mask.Get(mask, [&](SARMask& newMask) { return newMask.Build(m_sources); }));
  RETURN_IF_FAILED(m_image.Read(request, out));
  OwnMask validPixels(out.Width(), out.Height());
  RETURN_IF_FAILED(mask->Select(request, validPixels));
  // A pixel stays valid only if it was valid in the input and the mask selects it. Pixel values
  // are not touched, and each band gets the same mask.
  for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).Intersect(validPixels);
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "BB232B16-CE11-4BBC-93F2-EFF4077C355D"_guid,
    .name = u"SARMaskingFunction",
    .description = u"Generate a SAR mask based on a DEM or a polygon feature class.",
    .help = u"Masks the sea in a radar image, or the outside of polygons.",
    .firstDocumentVersion = 11,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RadarObject<SARMaskingFunction>> entry(
    {.clsid = "ED4CEDCD-680A-44FE-ADD9-160591CFB53D"_guid});

}  // namespace
}  // namespace tovi
