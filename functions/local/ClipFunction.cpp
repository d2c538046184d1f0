// Passes on the pixels of a raster, and makes those outside an area, or inside it, NoData.

#include <numeric>

#include "module/ObjectMap.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/GeoreferenceCheck.h"
#include "platform/toolkit/catalogs/FeatureBounds.h"

namespace tovi {
namespace {

constexpr Choice clippingTypes[] = {{u"Outside", toviClippingOutside}, {u"Inside", toviClippingInside}};

struct IClipFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "79B3DEB7-E147-4233-B3C2-5C69AA3555CD"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IGeometry*, ClippingGeometry, .need = Need::Depends, .onlyWithout = u"ClippingRaster",
           .help =
               u"The area to clip. Needed unless Extent or ClippingRaster is given. The output keeps the extent of the "
               u"raster, unless "
               u"ComputeExtent=true shrinks it to the area.")
  ARGUMENT(toviClippingType, ClippingType, .fallback = toviClippingOutside, .choices = clippingTypes,
           .codeIfAbsent = S_OK, .help = u"Which pixels become NoData: those outside the area, or those inside.")
  ARGUMENT(IEnvelope*, Extent, .need = Need::Depends,
           .help =
               u"The extent of the output, within that of the raster. Default: the extent of the raster. \"X Y X Y\" "
               u"selects the cell at a point. \"-180 -90 180 90\" converts longitudes from 0 to 360 into -180 to 180. "
               u"To extend a raster, use RasterInfo with extent, dx and dy.")
};
struct IClipFunctionArguments2 : Interface<IClipFunctionArguments> {
  static constexpr GUID iid = "6C38E640-980E-4076-9751-ABDBDB87D4B3"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(IUnknown*, ClippingRaster, .acceptsCatalogFields = false, .need = Need::Never,
           .help = u"A raster that defines the area by its pixels other than 0, instead of ClippingGeometry.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, UseInputFeatureGeometry,
      .help = u"Whether the output shrinks to the extent of ClippingGeometry, like ComputeExtent.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, ComputeExtent,
      .help = u"Whether the output shrinks to the extent of ClippingGeometry, if Extent is not given.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, KeepStatistics,
                             .help = u"Whether the output keeps the statistics of the whole raster.")
};

class ClipFunctionArguments final : public FunctionArguments<IClipFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Returns the area, also if it was given as JSON, or as a file, whose shapes become a geometry bag. S_FALSE if there
  // is none.
  HRESULT get_ClippingGeometry(IGeometry** out) override;
  HRESULT get_Extent(IEnvelope** out) override;  // of the output; S_FALSE if it is that of the input
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
};

// A geometry that had to be read replaces the argument's value, so that it is read only once. But for a large layer the
// path is kept: most of its shapes are never needed, and they would be saved with the arguments.
HRESULT ClipFunctionArguments::get_ClippingGeometry(IGeometry** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const Variant value = ClippingGeometry.Value(*this);
    ComPtr<IGeometry> geometry;
    RETURN_IF_FAILED(ReadGeometryOf(value, geometry));
    if (!geometry) return S_FALSE;
    if (!ObjectOf<IGeometry>(value) && !IsReadInParts(geometry)) RETURN_IF_FAILED(put_ClippingGeometry(geometry));
    return CopyToOut(geometry, out);
  });
}

HRESULT ClipFunctionArguments::get_Extent(IEnvelope** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  if (const auto extent = Extent(*this)) return CopyToOut(extent, out);
  ComPtr<IGeometry> geometry;
  if (ComputeExtent(*this) || UseInputFeatureGeometry(*this)) get_ClippingGeometry(&geometry);
  return geometry ? geometry->get_Envelope(out) : S_FALSE;
}

// A missing extent, and the spatial reference of a geometry without one, are taken from the raster.
HRESULT ClipFunctionArguments::Resolve(IRow* row, IPropertySet* properties) {
  RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
  return Guard([&]() -> HRESULT {
    const Variant value = Raster.Value(*this);
    if (IsEmpty(value)) return S_FALSE;
    const auto hasReference = [](IGeometry* geometry) { return IsValidSpatialReference(ReferenceOf(geometry)); };
    ComPtr<IEnvelope> extent;
    ComPtr<IGeometry> area;
    RETURN_IF_FAILED(get_ClippingGeometry(&area));
    RETURN_IF_FAILED(get_Extent(&extent));
    if (ClippingRaster.IsGiven(*this) || (hasReference(extent) && hasReference(area))) return S_OK;

    ComPtr<tovi::Raster> raster;
    RETURN_IF_FAILED(OpenRaster(value, raster));
    const Grid& grid = raster->view.grid;
    if (!extent) extent = MakeEnvelope(grid.extent, grid.reference);
    if (!area) area = extent;
    const auto addReference = [&]<class T>(ComPtr<T>& geometry) {
      const ComPtr<T> given = geometry;
      if (hasReference(given)) return S_OK;
      RETURN_IF_FAILED(CloneAs<T>(given.Get(), &geometry));
      return geometry->putref_SpatialReference(grid.reference);
    };
    RETURN_IF_FAILED(addReference(extent));
    RETURN_IF_FAILED(addReference(area));
    RETURN_IF_FAILED(put_Extent(extent));
    return put_ClippingGeometry(area);
  });
}

// If there is an extent but no area, the extent is also the area.
HRESULT ClipFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  for (const char16_t* name : {UseInputFeatureGeometry.name, ComputeExtent.name}) {
    bool isSet = false;  // hosts read these two as 16-bit integers
    if (TryGet(json, name, isSet)) RETURN_IF_FAILED(PutValue(name, Variant(ToVariantBool(isSet))));
  }
  const auto extent = Extent(*this);
  return extent && !ClippingGeometry.IsGiven(*this) ? put_ClippingGeometry(extent) : S_OK;
}

using Args = ClipFunctionArguments;

// Returns the first cell that a range touches on one axis, and the one after the last. The ends are counted in cells.
// An end that extends less than a tenth of a cell beyond a border is moved to this border; if nothing is left of the
// range, the cell in its middle remains.
std::pair<double, double> CellsUnder(double from, double to, std::int32_t count) {
  const double first = std::floor(from + 0.1), end = std::floor(to + 0.9);
  if (first < end) return {first, end};
  const double middle = std::min(std::floor((from + to) / 2), count - 1.0);
  return {middle, middle + 1};
}

// Returns the extent of all cells that a box touches, even outside the raster.
WKSEnvelope SnapToCells(const WKSEnvelope& box, const Grid& grid) {
  const WKSEnvelope& extent = grid.extent;
  const double width = grid.CellWidth(), height = grid.CellHeight();
  const auto [left, right] =
      CellsUnder((box.xmin - extent.xmin) / width, (box.xmax - extent.xmin) / width, grid.columns);
  const auto [top, bottom] =
      CellsUnder((extent.ymax - box.ymax) / height, (extent.ymax - box.ymin) / height, grid.rows);
  return {extent.xmin + left * width, extent.ymax - bottom * height, extent.xmin + right * width,
          extent.ymax - top * height};
}

// Whether ClippingGeometry is only a copy of Extent, which documents store if there is no other area. Then the cells
// that the extent touches are kept whole.
bool IsExtentAlone(const BasicFunctionArguments& arguments) {
  const auto area = ObjectOf<IClone>(Args::ClippingGeometry.Value(arguments));
  const auto extent = Args::Extent(arguments).Query<IClone>();
  VARIANT_BOOL areSame = VARIANT_FALSE;
  return area && extent && area->IsEqual(extent, &areSame) == S_OK && areSame;
}

void ClearInvalidPixels(PixelBlock& block, std::int32_t band) {
  const BitMask mask = block.Mask(band);
  if (!IsReal(block.Type()) || mask.AllValid()) return;
  const auto size = static_cast<std::int64_t>(block.BytesPerPixel());
  for (std::int64_t first = 0, end; first < block.Count(); first = end + 1) {
    for (end = first; end < block.Count() && !mask.IsValid(end);) ++end;
    std::memset(block.Pixels(band) + first * size, 0, static_cast<std::size_t>((end - first) * size));
  }
}

class ClipFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT OpenClippingRaster(const Binding& binding);
  HRESULT CropOutput(const Binding& binding, IEnvelope* requestedExtent, WKSEnvelope& cells) const;
  HRESULT MakeFilter(const ComPtr<IGeometry>& area);
  HRESULT SelectByArea(const Request& request, BitMask& kept) const;
  HRESULT SelectByRaster(const Request& request, BitMask& kept) const;

  Input m_input;
  Input m_clippingRaster;
  std::unique_ptr<GeometryClipFilter> m_filter;  // used if there is no clipping raster
  std::int32_t m_clippingType = toviClippingOutside;
};

HRESULT ClipFunction::OpenClippingRaster(const Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::ClippingRaster, m_clippingRaster,
                                {.isOptional = true, .onlyFirstBand = true, .isMask = true}));
  return m_clippingRaster.raster && m_clippingRaster.BandCount() == 0
             ? binding.Refuse(m_clippingRaster.argument, E_BAND_COUNT)
             : S_OK;
}

// Reduces the output to the cells that the extent touches. If it touches none, the output is not changed, and `cells`
// stays empty. The output has the longitudes of the extent: for example -88, even if the raster has 272 there.
HRESULT ClipFunction::CropOutput(const Binding& binding, IEnvelope* requestedExtent, WKSEnvelope& cells) const {
  Grid grid = m_input.raster->view.grid;
  WKSEnvelope box = CoordsOf(requestedExtent);
  RETURN_IF_FAILED(ProjectRaster(box, ReferenceOf(requestedExtent), grid.reference));
  WKSEnvelope common = PartOf(box, grid.reference, grid.extent);
  if (common.Width() > grid.extent.Width() + grid.CellWidth() / 10)  // otherwise, some cells would appear twice
    common = PartOf(grid.extent, grid.reference, box);
  // A point, whose sides are 0, selects a cell.
  const auto onlyTouch = [](double shared, double side) { return shared == 0 && side > 0; };
  if (common.IsEmpty() || onlyTouch(common.Width(), box.Width()) || onlyTouch(common.Height(), box.Height()))
    return S_OK;
  if (const double fullTurn = WidthOfGlobe(grid.reference); fullTurn > 0) {
    const double shift = fullTurn * std::floor((std::midpoint(common.xmin, common.xmax) - grid.extent.xmin) / fullTurn);
    grid.extent.xmin += shift;
    grid.extent.xmax += shift;
  }
  cells = SnapToCells(common, grid);
  const ComPtr<IEnvelope> extent = MakeEnvelope(cells, grid.reference);
  RETURN_IF_FAILED(binding.info->put_Extent(extent));
  return binding.info->put_NativeExtent(extent);
}

// Keeps only the part of the area around the input. Distant parts cannot clip it, and may be outside the range of the
// spatial references in which the output is read.
HRESULT ClipFunction::MakeFilter(const ComPtr<IGeometry>& area) {
  const Grid& grid = m_input.raster->view.grid;
  if (!IsValidSpatialReference(ReferenceOf(area)))
    area->putref_SpatialReference(grid.reference);  // because it also determines whether x is a longitude
  const ComPtr<ISpatialReference> reference = ReferenceOf(area);
  WKSEnvelope box = grid.extent;
  ComPtr<IGeometry> nearbyPart = area;
  if (!IsReadInParts(area) && Succeeded(Project(box, grid.reference, reference))) {
    const ComPtr<IEnvelope> surroundings = MakeEnvelope(box);
    surroundings->Expand(1.5, 1.5, /*asRatio=*/VARIANT_TRUE);
    nearbyPart = CutShape(area, surroundings);
  }
  m_filter = std::make_unique<GeometryClipFilter>(nearbyPart, m_clippingType);
  return NeedProjecting(reference, grid.reference) && !ThreadTransformation(reference, grid.reference) ? E_FAIL : S_OK;
}

HRESULT ClipFunction::Bind(Binding& binding) {
  const auto typed = binding.Typed<IClipFunctionArguments2>();
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  RETURN_IF_FAILED(OpenClippingRaster(binding));
  ComPtr<IGeometry> given, area;
  const Variant geometryArgument = Args::ClippingGeometry.Value(binding);
  if (m_clippingRaster.raster) {
    RETURN_IF_FAILED(binding.ShareSlices({&m_input, &m_clippingRaster}));
    CopyMissingReference(m_clippingRaster.raster, m_input.raster);
  } else {
    RETURN_IF_FAILED(binding.Check(Args::ClippingGeometry, typed->get_ClippingGeometry(&given)));
    area = CollectAreas(given);
    ShapesWithoutArea shapes;
    shapes.Add(given);
    shapes.AddWarnings(binding, Args::ClippingGeometry);
    ComPtr<IEnvelope> box;
    if (area && Succeeded(area->get_Envelope(&box)))
      WarnOfUnplacedShapes(binding, geometryArgument, box, m_input.raster->view.grid);
  }

  RETURN_IF_FAILED(binding.Describe(
      m_input, {.values = Args::KeepStatistics(binding) ? ResultValues::AllFromInput : ResultValues::SomeFromInput,
                .cells = Cells::OfReaderOnAnyMap,
                .pixelDecision = PixelDecision::Results,
                .onlyRequestedBands = true}));
  const ComPtr<ISpatialReference> reference = m_input.raster->view.grid.reference;
  ComPtr<IEnvelope> requestedExtent;
  typed->get_Extent(&requestedExtent);
  if (WKSEnvelope bounds;
      requestedExtent && area && !Args::Extent.IsGiven(binding) && FindBounds(area, reference, bounds) == S_OK)
    requestedExtent = MakeEnvelope(bounds, reference);
  const ComPtr<ISpatialReference> stated = area ? ReferenceOf(area) : ReferenceOf(requestedExtent);
  String hint = IsGeographic(stated ? stated : reference) ? u"Write XMIN YMIN XMAX YMAX; longitudes are X."
                : stated                                  ? u"Write XMIN YMIN XMAX YMAX."
                                                          : u"Add EPSG:4326 if it is in degrees.";
  if (IsValidSpatialReference(stated) && !IsValidSpatialReference(reference)) {
    hint = DescribeMissingReference(*m_input.raster, u"so that of the area is assumed");
    binding.Warn(hint);
  }
  if (requestedExtent) {
    WKSEnvelope cells;
    RETURN_IF_FAILED(binding.Check(Args::Extent, CropOutput(binding, requestedExtent, cells)));
    if ((!given || IsExtentAlone(binding)) && !cells.IsEmpty()) area = MakePolygon(cells, reference);
  }

  m_clippingType = Args::ClippingType(binding);
  if (m_clippingRaster.raster) return S_OK;
  if (!area)
    return requestedExtent && !given
               ? binding.Refuse(Args::Extent, E_INVALIDARG, u"It does not overlap the raster. " + hint)
               : binding.Refuse(Args::ClippingGeometry, E_INVALIDARG, given ? WhyNoAreas(geometryArgument) : String());
  if (m_clippingType == toviClippingOutside) binding.DefineKeyProperty(c_name_Footprint, Variant(area));
  return binding.Check(Args::ClippingGeometry, MakeFilter(area));
}

// If the requested grid has no spatial reference, it is in that of the raster, or else in that of the area.
HRESULT ClipFunction::SelectByArea(const Request& request, BitMask& kept) const {
  Grid grid = request.grid;
  if (!IsValidSpatialReference(grid.reference)) grid.reference = m_input.raster->view.grid.reference;
  return m_filter->Select({grid, request.column, request.row}, kept);
}

// The area consists of all cells that are valid and not 0. Complex cells only have to be valid, and ClippingType does
// not apply to them.
HRESULT ClipFunction::SelectByRaster(const Request& request, BitMask& kept) const {
  const auto cells = PixelBlock::Create(kept.GetWidth(), kept.GetHeight(), 1, m_clippingRaster.PixelType());
  RETURN_IF_FAILED(m_clippingRaster.Read(request, *cells));
  if (IsReal(cells->Type())) MaskValue(*cells, /*band=*/0, /*value=*/0, /*hasValue=*/true, /*nanToo=*/false);
  kept.Copy(cells->Mask(0), 0, 0, 0, 0, kept.GetWidth(), kept.GetHeight());  // the whole mask
  if (!IsReal(cells->Type())) return S_OK;
  if (m_clippingType == toviClippingInside) kept.Invert();
  return S_OK;
}

HRESULT ClipFunction::Read(const Request& request, PixelBlock& out) const {
  OwnMask kept(out.Width(), out.Height());
  RETURN_IF_FAILED(m_clippingRaster.raster ? SelectByRaster(request, kept) : SelectByArea(request, kept));
  if (!kept.AnyValid()) {
    out.Clear();
    return S_OK;
  }
  RETURN_IF_FAILED(m_input.Read(request, out));
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    out.Mask(band).Intersect(kept);
    ClearInvalidPixels(out, band);
  }
  return S_OK;
}

constexpr const char16_t* inputPropertiesNotPassedOn[] = {c_name_CloudCover};  // it applies to the whole image

constexpr FunctionClass about{
    .clsid = "DFF0D3B8-FD42-4250-BE65-842828DC8E99"_guid,
    .name = u"ClipFunction",
    .description = u"Extracts or excludes an area in a raster according to a set of extents.",
    .help = u"Clips (crops) a raster to polygons, an extent or another raster.",
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
};

const FunctionEntry<about, Args, ClipFunction> entry({.clsid = "F72BE5E4-FA3F-4626-95CF-4A78102F5F6E"_guid});

}  // namespace
}  // namespace tovi
