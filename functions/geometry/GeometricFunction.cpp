// Rectifies an image with a geodata transform, its own or a given one. Sensor models use the heights of a DEM. The
// function only builds the transform, and the raster resamples through it.
#include "functions/geometry/GeometricFunctionArguments.h"
#include "functions/geometry/Georeferencing.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/radar/SensorModelXform.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Settings.h"
#include "platform/toolkit/arguments/GeodataXformFunction.h"
#include "platform/toolkit/binding/HeightUnits.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IGeometricFunctionArguments3>;

// Returns the DEM to use, or nothing. UseDEM is false for no DEM, or a DEM itself. The setting "_DEM" overrides it.
Variant ChooseDem(const BasicFunctionArguments& arguments) {
  Variant choice;
  if (const auto settings = Create<IEnvironmentSettings>(CLSID_EnvironmentSettings)) settings->Get(u"_DEM", &choice);
  if (IsEmpty(choice)) choice = Args::UseDEM.Value(arguments);
  if (ObjectOf<IUnknown>(choice)) return choice;
  return choice.vt == VT_BOOL && choice.boolVal == VARIANT_FALSE ? Variant() : Args::DEM.Value(arguments);
}

bool HasHeights(const BasicFunctionArguments& arguments) {
  return !IsEmpty(ChooseDem(arguments)) || Args::ConstantZ.IfGiven(arguments);
}

// Warns of missing heights, unless UseDEM shows that they are left out on purpose.
void CheckHeights(const Binding& binding) {
  if (!HasHeights(binding) && !Args::UseDEM.IsGiven(binding))
    WarnOfNoHeights(binding, u"Set DEM=FILE, or UseDEM=false to confirm.");
}

// Returns the orbit model of a radar image, which is exact for every height, while its control points ignore the
// mountains between them. Null for any other image.
ComPtr<IGeodataXform> OrbitModelOf(BasicRasterDataset* dataset, IGeodataXform* fitted) {
  if (!WithoutTolerance(fitted).Query<IControlPointXform>()) return nullptr;
  auto model = Create<IGeodataXform>(CLSID_SensorModelXform);
  const auto reader = model.Query<IDatasetTransform>();
  const bool isReady = reader && Succeeded(reader->put_RasterDataset(dataset)) &&
                       Succeeded(model->put_SpatialReference(MapReferenceOf(fitted)));
  return isReady ? model : nullptr;
}

// Returns where the transform places the image if no heights are known, clipped to the requested extent.
Grid AreaOnMap(const Grid& native, IGeodataXform& transform, IEnvelope* requestedExtent) {
  Grid area;
  area.extent = native.extent;
  if (Failed(TransformExtent(transform, toviNativeToMap, area.extent))) return area;
  area.reference = MapReferenceOf(&transform);
  WKSEnvelope window = CoordsOf(requestedExtent);
  if (!requestedExtent || Failed(Project(window, ReferenceOf(requestedExtent), area.reference))) return area;
  if (window = PartOf(area.extent, area.reference, window); !window.IsEmpty()) area.extent = window;
  return area;
}

HRESULT PutDem(const Binding& binding, const Grid& image, IElevationSettings& settings) {
  Input dem;
  if (Failed(binding.Open(Args::DEM, ChooseDem(binding), dem, {.isOptional = true, .onlyFirstBand = true})))
    return binding.Refuse(Args::DEM, E_DEM);
  if (dem.raster && !dem.raster->view.Dataset()) return binding.Refuse(Args::DEM, E_INVALIDARG);
  const bool isAboveSea = AreHeightsAboveSea(binding, Args::CorrectGeoid, dem.raster.Get(), image);
  if (const HRESULT result = settings.put_CorrectGeoid(ToVariantBool(isAboveSea)); Failed(result))
    return binding.Refuse(Args::CorrectGeoid, result, u"The grid of the geoid EGM96 is not installed.");
  RETURN_IF_FAILED(ConvertToMetres(binding, Args::DEM, dem.raster));
  return settings.put_ElevationRaster(dem.raster);
}

HRESULT PutElevation(const Binding& binding, const Grid& image, IGeometricFunctionArguments3& typed,
                     IElevationSettings2& settings) {
  RETURN_IF_FAILED(PutDem(binding, image, settings));
  if (const auto factor = Args::ZFactor.IfGiven(binding)) settings.put_ZFactor(*factor);
  if (const auto offset = Args::ZOffset.IfGiven(binding)) settings.put_ZOffset(*offset);
  if (const double z = Args::MinimumZ(binding); z > UndefinedElevation) settings.put_MinimumZ(z);
  if (const double z = Args::MaximumZ(binding); z > UndefinedElevation) settings.put_MaximumZ(z);
  if (const auto z = Args::ConstantZ.IfGiven(binding)) return settings.put_ConstantZ(*z);
  // Writes the sensor model's height into the arguments, unless ConstantZ is a variable.
  ComPtr<IUnknown> variable;
  binding.arguments.GetObject(Args::ConstantZ, &variable);
  double height = 0;
  return !variable && settings.get_ConstantZ(&height) == S_OK ? typed.put_ConstantZ(height) : S_OK;
}

class GeometricFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return m_returnsCoordinates ? ReadCoordinates(request, out) : m_input.Read(request, out);
  }

  IGeodataXform* Transform() const { return m_transform; }
  const Grid& NativeGrid() const { return NativeGridOf(m_input.raster->view); }
  BasicRasterDataset* Dataset() const { return m_input.raster->view.Dataset(); }
  bool KeepsSensorPixels() const { return m_keepsNativePixels && ElevationSettingsOf(m_transform); }

 private:
  HRESULT ChooseTransform(const Binding& binding);
  HRESULT SetUpSensor(const Binding& binding) const;
  HRESULT ChooseGrid(const Binding& binding, Grid& grid) const;
  void AllowTolerance(double tolerance);
  HRESULT ReadCoordinates(const Request& request, PixelBlock& out) const;

  Input m_input;
  ComPtr<IGeodataXform> m_transform;  // the function's own copy
  bool m_returnsCoordinates = false;  // two bands: x and y in the native space of the image, usually column and -row
  bool m_keepsNativePixels = false;   // readers rectify them by the transform
};

HRESULT GeometricFunction::ChooseTransform(const Binding& binding) {
  const RasterView& view = m_input.raster->view;
  ComPtr<IGeodataXform> original, given = Args::GeodataXform(binding);
  if (!given && Args::GeodataXform.IsGiven(binding))
    return binding.Refuse(Args::GeodataXform, E_INVALIDARG,
                          u"This is not a transform, or its points do not determine it.");
  RETURN_IF_FAILED(binding.Check(Args::Raster, CopyTransform(view.transform, original)));
  RETURN_IF_FAILED(binding.Check(Args::GeodataXform, CopyTransform(ComPtr(given), given)));  // its own copy
  m_transform = original ? original : MakeIdentityTransform(NativeGrid().reference);
  if (!given) {
    if (const ComPtr<IGeodataXform> exact = OrbitModelOf(Dataset(), original)) {
      if (HasHeights(binding)) m_transform = exact;
      else CheckHeights(binding);
    } else if (!MovesPixels(original) && HasHeights(binding) && Dataset()) {
      // The image is on the map, but only as if the ground were flat.
      if (const ComPtr<IGeodataXform> camera = CameraOfMappedFile(Dataset()->About().path)) {
        m_transform = camera;
        return camera->put_SpatialReference(NativeGrid().reference);
      }
    }
    return S_OK;
  }

  if (ElevationSettingsOf(given)) RETURN_IF_FAILED(RefuseIfOnMap(binding, m_input));
  if (const auto reader = given.Query<IDatasetTransform>()) reader->put_RasterDataset(Dataset());
  const bool appends = Args::AppendGeodataXform(binding) && MovesPixels(original);
  // A transform without a spatial reference does not change the reference of the coordinates.
  if (!IsValidSpatialReference(MapReferenceOf(given)))
    given->put_SpatialReference(appends ? MapReferenceOf(original) : NativeGrid().reference);
  if (appends && !MovesPixels(given)) return m_transform->put_SpatialReference(MapReferenceOf(given));
  m_transform = appends ? ChainTransforms(original, given) : given;
  return S_OK;
}

HRESULT GeometricFunction::SetUpSensor(const Binding& binding) const {
  const auto settings = ElevationSettingsOf(m_transform).Query<IElevationSettings2>();
  if (!settings) {
    if (!IsEmpty(ChooseDem(binding)))
      binding.WarnIfGiven(Args::DEM, u"the raster has no sensor model. Apply Geometric before other functions.");
    else if (!MovesPixels(m_transform))
      binding.Warn(
          u"The raster has neither control points nor a sensor model. Add points with gdal_translate -gcp, or set "
          u"GeodataXform.");
    return S_OK;
  }
  CheckHeights(binding);
  if (!HasHeights(binding)) {
    binding.WarnIfGiven(Args::ZFactor, whyNoHeightsChange);
    binding.WarnIfGiven(Args::ZOffset, whyNoHeightsChange);
  }
  const Grid area = AreaOnMap(NativeGrid(), *m_transform, ComPtr<IEnvelope>(Args::Extent(binding)));
  if (const auto typed = binding.Typed<IGeometricFunctionArguments3>())
    RETURN_IF_FAILED(PutElevation(binding, area, *typed, *settings));
  const auto product = settings.Query<IProductModelTransform>();
  const Variant model = product ? m_input.raster->Property(u"_DPM") : Variant();  // the product model
  return IsEmpty(model) ? S_OK : product->put_ProductModel(model);
}

// `grid` has the transform's reference. Its columns and rows only change if an extent or cell sizes are given.
HRESULT GeometricFunction::ChooseGrid(const Binding& binding, Grid& grid) const {
  const Grid& native = NativeGrid();
  const bool hasExtent = Args::Extent.IsGiven(binding);
  NumberPair cell{Args::XCellsize(binding), Args::YCellsize(binding)};
  const bool hasCells = cell.x >= 0 && cell.y >= 0;
  if (!hasExtent || !hasCells) {
    const ComPtr<IEnvelope> placed = MakeEnvelope(native.extent);
    const HRESULT result = m_transform->TransformExtent(toviNativeToMap, placed);
    grid.extent = CoordsOf(placed);
    if (Failed(result) || !(grid.extent.Width() > 0 && grid.extent.Height() > 0))
      return binding.Refuse(Args::GeodataXform.IsGiven(binding) ? Args::GeodataXform.name : Args::Raster.name, E_FAIL,
                            u"The transform does not place the raster on the map.");
  }
  const WKSEnvelope whole = grid.extent;
  if (!hasCells) cell = {grid.CellWidth(), grid.CellHeight()};
  if (hasExtent) {
    const ComPtr<IEnvelope> requestedExtent = Args::Extent(binding);
    grid.extent = CoordsOf(requestedExtent);
    if (Failed(Project(grid.extent, ReferenceOf(requestedExtent), grid.reference)) ||
        !(grid.extent.Width() > 0 && grid.extent.Height() > 0))
      return binding.Refuse(Args::Extent, E_INVALIDARG);
    if (!hasCells && PartOf(whole, grid.reference, grid.extent).IsEmpty())
      return binding.Refuse(Args::Extent, E_INVALIDARG,
                            FormatString(u"The image does not cover this extent, but %.9g %.9g %.9g %.9g.", whole.xmin,
                                         whole.ymin, whole.xmax, whole.ymax));
  } else if (!hasCells) {
    return S_OK;
  }

  if (cell.x == 0 || cell.y == 0) {  // 0 requests the size of the image's pixels on the map
    // With a DEM, the size is measured across half of the image, because a single pixel may lie on a slope.
    const double pixels = ElevationRasterOf(m_transform) ? std::max(std::min(native.columns, native.rows) / 2, 1) : 1;
    cell = {pixels * native.CellWidth(), pixels * native.CellHeight()};
    WKSPoint middle{(grid.extent.xmin + grid.extent.xmax) / 2, (grid.extent.ymin + grid.extent.ymax) / 2};
    if (Failed(m_transform->TransformPoints(toviMapToNative, 1, &middle)) ||
        Failed(TransformCellSize(*m_transform, toviNativeToMap, middle, cell)))
      return binding.Refuse(Args::XCellsize, E_CELL_SIZE);
    cell = {cell.x / pixels, cell.y / pixels};
  }
  constexpr double rounding = 0.6;  // a cell at the edge counts if at least 0.4 of it is covered
  const HRESULT result = CutIntoCells(grid.extent, cell, grid.reference, rounding, grid);
  return Failed(result) ? binding.Refuse(hasCells ? Args::XCellsize.name : Args::Extent.name, result, tooManyCells)
                        : S_OK;
}

void GeometricFunction::AllowTolerance(double tolerance) {
  if (!(tolerance > 0) || !MovesPixels(m_transform)) return;
  if (const auto precision = WithoutTolerance(m_transform).Query<ITransformPrecision>())
    precision->put_CellSize(0);  // exact, so that errors stay below the tolerance
  m_transform = MakeToleranceTransform(m_transform, tolerance);
}

HRESULT GeometricFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  if (m_input.BandCount() == 0 || NativeGrid().extent.IsEmpty()) return binding.Refuse(Args::Raster, E_FAIL);
  RETURN_IF_FAILED(ChooseTransform(binding));
  RETURN_IF_FAILED(SetUpSensor(binding));
  AllowTolerance(Args::Tolerance(binding));
  PutTransform(m_input.raster->view, m_transform);
  RETURN_IF_FAILED(ChooseGrid(binding, m_input.raster->view.grid));
  const Grid grid = m_input.raster->view.grid;

  m_returnsCoordinates = Args::asxy(binding);
  if (m_returnsCoordinates)
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity,
                                      .cells = Cells::OfReaderOnAnyMap,
                                      .pixelType = Always(rstF64),
                                      .bands = 2,
                                      .grid = grid});

  // Keeps the native pixels if possible: later functions work best on them, and they are resampled only once. If an
  // extent or a cell size is given, or the host has set Resampling, the pixels must be on the map.
  const bool rectifies =
      binding.HostWantsReaderGrid().value_or(m_input.ComputesOnAnyGrid() && !ElevationSettingsOf(m_transform));
  const bool hasCells = Args::XCellsize(binding) >= 0 && Args::YCellsize(binding) >= 0;
  m_keepsNativePixels = MovesPixels(m_transform) && !rectifies && !hasCells && !Args::Extent.IsGiven(binding);
  return binding.Describe(m_input,
                          {.values = m_keepsNativePixels ? ResultValues::AllFromInput : ResultValues::SomeFromInput,
                           .cells = rectifies ? Cells::OfReaderOnAnyMap : Cells::OfReader,
                           .grid = m_keepsNativePixels ? std::nullopt : std::optional(grid),
                           .onlyRequestedBands = true});
}

HRESULT GeometricFunction::ReadCoordinates(const Request& request, PixelBlock& out) const {
  if (out.Bands() != 2) return E_INVALIDARG;
  const ComPtr<ISpatialReference> reference = MapReferenceOf(m_transform);
  if (const auto area = WithoutTolerance(m_transform).Query<ITransformArea>()) {
    constexpr double margin = 1.1;
    const ComPtr<IEnvelope> surroundings = MakeEnvelope(request.Extent(out), request.grid.reference);
    surroundings->Expand(margin, margin, VARIANT_TRUE);  // by a factor, not by map units
    area->Prepare(toviNativeToMap, request.grid.CellWidth(), request.grid.CellHeight(), surroundings);
  }
  out.SetAllValid();
  return ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    constexpr std::int32_t rowsOfBatch = 64;
    for (std::int32_t row = firstRow; row < endRow; row += rowsOfBatch) {
      std::vector<WKSPoint> points = PixelCentres(request, out.Width(), row, std::min(row + rowsOfBatch, endRow));
      const auto count = static_cast<std::int32_t>(points.size());
      RETURN_IF_FAILED(Project(points, request.grid.reference, reference));
      RETURN_IF_FAILED(m_transform->TransformPoints(toviMapToNative, count, points.data()));
      for (const std::int32_t band : {0, 1}) {
        std::vector<double> values;
        for (const WKSPoint& point : points)
          values.push_back(point.IsEmpty() ? noCoordinate : band == 0 ? point.x : point.y);
        StorePixels(values.data(), out, band, std::int64_t{row} * out.Width(), count,
                    Store::RoundClamp.With(Store::NaN::Invalid));
      }
    }
    return S_OK;
  });
}

class GeometricObject final : public FunctionObject<GeometricFunction, IGeometricFunction, ILeafRasterFunction,
                                                    IGeodataXformFunction, IRadarRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT get_Resampling(std::int16_t* out) override { return BasicFunction::get_Resampling(out); }
  HRESULT put_Resampling(std::int16_t value) override { return BasicFunction::put_Resampling(value); }

  HRESULT get_GeodataXform(IGeodataXform** out) override {
    const auto bound = Bound();
    return CopyToOut(bound ? bound->Transform() : nullptr, out);
  }
  HRESULT get_NativeExtent(IEnvelope** out) override {
    const auto bound = Bound();
    if (!bound) return SetOut(nullptr, out);
    return Guard(
        [&] { return CopyToOut(MakeEnvelope(bound->NativeGrid().extent, bound->NativeGrid().reference), out); });
  }
  HRESULT get_NativeCellSize(IPnt** out) override {
    const auto bound = Bound();
    const Grid native = bound ? bound->NativeGrid() : Grid();
    return Guard([&] { return CopyToOut(Make<Pnt>(native.CellWidth(), native.CellHeight()), out); });
  }

  HRESULT GetRadarProperties(IRadarAdapter** out) override {
    const auto bound = Bound();
    const auto radar = Query<IRadarDataset>(bound ? bound->Dataset() : nullptr);
    return radar ? radar->get_RadarProperties(out) : E_FAIL;
  }

 protected:
  // ILeafRasterFunction promises the native blocks of the input, which a rectified output does not have.
  void* Find(const GUID& requested) noexcept override {
    if (requested != ILeafRasterFunction::iid) return FunctionObject::Find(requested);
    const auto bound = Bound();
    return bound && bound->KeepsSensorPixels() ? FunctionObject::Find(requested) : nullptr;
  }
};

constexpr const char16_t* inputPropertiesNotPassedOn[] = {c_name_LowCellSize, c_name_HighCellSize, c_name_MaxCellSize,
                                                          c_name_MinCellSize};

constexpr FunctionClass about{
    .clsid = "1013A267-0E0E-428F-8816-5551F450D711"_guid,
    .name = u"GeometricFunction",
    .description =
        u"Rectifies an image based on the geodata transform that is supplied with the raster. This can be used to "
        u"orthorectify rasters based on a sensor definition and a terrain model. ",
    .help = u"Orthorectifies an image by its sensor model, or by control points.",
    .acceptsRasterAsArguments = true,
    .streamVersions = {{.sinceDocumentVersion = 4, .version = 2}},
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
};

const FunctionEntry<about, Args, GeometricObject> entry({.clsid = "562F6FF5-2351-42D1-B464-BA03DE92E7EF"_guid,
                                                         .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
