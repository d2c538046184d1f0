// Curvature of a surface (Zevenbergen-Thorne): total, along the slope or across it. The unit is 1/100 of the inverse of
// the cell size's unit.
#include "functions/terrain/Elevation.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/HeightUnits.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

enum toviCurvatureType : std::int32_t {
  toviCurvatureStandard = 0,
  toviCurvatureProfile = 1,   // along the slope
  toviCurvaturePlanform = 2,  // across it; also for all other values
};
constexpr Choice curvatureTypes[] = {
    {u"Standard", toviCurvatureStandard}, {u"Profile", toviCurvatureProfile}, {u"Planform", toviCurvaturePlanform}};

struct ICurvatureFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "67D656E6-D7B1-4819-AF72-BBB6C1AEEAD4"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A DEM with one band. Results are wrong at the raster's edge and beside NoData, because missing "
               u"neighbours count as level.")
  ARGUMENT(toviCurvatureType, Type, .alias = u"CurvatureType", .choices = curvatureTypes, .jsonName = u"CurvatureType",
           .codeIfAbsent = S_OK,
           .help =
               u"100 times the second derivative of the heights, per map unit: overall (Standard), along the slope "
               u"(Profile) or across it (Planform). On a dome, Standard and Planform are positive, Profile negative.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0,
           .help =
               u"Factor that converts the heights to the unit of the cell size. 1 converts them from the unit that the "
               u"file states.")
};

using Args = FunctionArguments<ICurvatureFunctionArguments>;

// Bind fills the members, and Read, which is const, only uses them. So Bind has to succeed before
// the first Read.
class CurvatureFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    m_type = Args::Type(binding);
    m_zFactor = Args::ZFactor(binding);
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input, {.resampling = rstBilinear}));
    // Refuses a raster with several bands, where OpenElevation would take the first one.
    RETURN_IF_FAILED(binding.CheckBandCount(m_input, {1}));
    // The formulas divide by the sides of a cell, so a raster without a cell size is refused
    // before anything is read.
    if (!HasCellSize(m_input)) return binding.Refuse(Args::Raster, E_CELL_SIZE);
    // Has to follow Open, because it changes the view of the opened raster.
    MaskMissingHeights(m_input);
    RETURN_IF_FAILED(ConvertToMapUnit(binding, m_input));
    m_input.raster->view.overviewThreshold = 0.5;  // changes to an overview halfway to its cell size
    // ChooseSlopeCells also warns of depths here, by default. They matter, because negated heights
    // flip the sign of all three types.
    return binding.Describe(m_input, {.values = ResultValues::NewQuantity,
                                      .cells = ChooseSlopeCells(binding, m_input),
                                      .pixelType = Remembered(rstF32)});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    // Cell sides come from the grid of the request, so the derivatives fit the cells that are
    // read, also when these are coarser than the native ones.
    const double width = request.grid.CellWidth(), height = request.grid.CellHeight();
    // The method's d and e are half of a second derivative, hence the doubling; 100 gives
    // hundredths. A ZFactor of 1 makes k = 200.
    const double k = (m_zFactor + m_zFactor) * 100;  // below, d to h are the coefficients of the method
    // Runs a formula on each neighbourhood and hands it d and e, which all types need. The type is
    // thus chosen once per request and not per pixel.
    const auto map = [&](auto&& formula) {
      return MapNeighbourhoods<SurfaceCurvature>(
          m_input, request, out, Store::RoundWrap, [=](const SurfaceCurvature& surface) {
            return formula(surface, surface.x / (width * width), surface.y / (height * height));
          });
    };
    // Needs no slope, so level cells such as a summit get a value too. With cells of 10 by 10 and
    // surface.x = surface.y = -1, d and e are -0.01 and the result is -200 · -0.02 = 4.
    if (m_type == toviCurvatureStandard)
      return map([=](const SurfaceCurvature&, double d, double e) { return -k * (d + e); });

    // Bind does not check the type, so a value such as 7 ends up as Planform.
    const bool isProfile = m_type == toviCurvatureProfile;
    return map([=](const SurfaceCurvature& surface, double d, double e) {
      const double f = surface.mixedDifference / (4 * (width * height));
      // East and north are differences across two cells, hence the factor 2. The ZFactor is left
      // out of g and h because it would cancel in the division by the steepness; k applies it
      // once.
      const double g = surface.east / (2 * width), h = surface.north / (2 * height), steepness = g * g + h * h;
      // The signs are chosen so that Planform minus Profile equals Standard wherever the cell is
      // not level. Changing one of them breaks this relation.
      const double bend =
          isProfile ? k * (d * (g * g) + e * (h * h) + f * g * h) : -k * (d * (h * h) + e * (g * g) - f * g * h);
      // A level cell has no direction along or across the slope, and 0 / 0 would give NaN.
      return steepness == 0 ? 0 : bend / steepness;
    });
  }

 private:
  Input m_input;
  toviCurvatureType m_type = toviCurvatureStandard;
  double m_zFactor = 1;
};

constexpr FunctionClass about{
    .clsid = "43C7A728-123B-4268-95D9-1B2BEB2D8F85"_guid,
    .name = u"CurvatureFunction",
    .description = u"Calculates the curvature from raster.",
    .help = u"Curvature of the terrain, from a DEM.",
    .firstDocumentVersion = 6,
    .inputPropertiesNotPassedOn = bandDescriptions,
    .pixelType = rstF32,
};

// This class ID is that of the arguments class in CurvatureFunctionArguments.cpp, which in turn
// names the ID of this function. The two pairs have to stay equal.
const FunctionEntry<about, Args, CurvatureFunction> entry({.clsid = "1657D422-4370-4D05-9E73-6C565FFC655F"_guid,
                                                           .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
