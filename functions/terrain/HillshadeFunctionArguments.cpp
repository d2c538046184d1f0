/*
 * Holds the arguments of the hillshade function in a COM object that answers to three interfaces,
 * and enters it in the object map. The table gives kinds, fallbacks and limits, and the typed
 * properties reach their values by the names in it. The rows for scaling the slope and removing
 * the edge effect are shared ones, defined elsewhere.
 */
#include "functions/terrain/HillshadeFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"DEM", .kind = ArgumentKind::Raster, .alias = u"Raster"},
    {.name = u"Azimuth", .kind = ArgumentKind::Double, .fallback = 315, .low = 0, .high = 360},
    {.name = u"ZFactor", .kind = ArgumentKind::Double, .fallback = 1, .low = 0},
    {.name = u"Altitude", .kind = ArgumentKind::Double, .fallback = 45, .low = -90, .high = 90},
    psZFactorRow,
    psPowerRow,
    slopeTypeRow,
    {.name = u"HillshadeType", .kind = ArgumentKind::Long, .fallback = toviHillshadeTraditional},
    removeEdgeEffectRow,
};

// The two ids mirror those in HillshadeFunction.cpp: `.function` is the function's clsid there,
// and `.clsid` is the one given to its FunctionEntry. They must stay equal.
constexpr ArgumentsClass about{
    .clsid = "80186241-15DF-4C3A-94DA-50FA3F73FCB2"_guid,
    .name = u"HillshadeFunctionArguments",
    .function = "77B291D1-4581-4B4F-A802-791DE874BC89"_guid,
    .rows = rows,
    .namesErrorSource = false,
};

using Typed = Extended<BasicFunctionArguments, IHillshadeFunctionArguments, IMultidirectionalHillshadeArguments,
                       ISlopeScalingArguments>;

// Only the properties of the first two interfaces are written out here; those of
// ISlopeScalingArguments are left to ScalesSlope.
class HillshadeFunctionArguments final : public ScalesSlope<Typed> {
 public:
  HillshadeFunctionArguments() : ScalesSlope(about) {}

  HRESULT get_DEM(IUnknown** out) override { return GetObject(u"DEM", out); }
  HRESULT put_DEM(IUnknown* raster) override { return Put(u"DEM", raster); }
  HRESULT get_Azimuth(double* out) override { return Get(u"Azimuth", out); }
  HRESULT put_Azimuth(double degrees) override { return PutInRange(u"Azimuth", degrees); }
  HRESULT get_Altitude(double* out) override { return Get(u"Altitude", out); }
  // Negative altitudes put the light below the horizon. At -90 level ground would get -255, which
  // the function cuts off to 0; at the fallback of 45 it gets cos 45° × 255, about 180.
  HRESULT put_Altitude(double degrees) override { return PutInRange(u"Altitude", degrees); }
  HRESULT get_ZFactor(double* out) override { return Get(u"ZFactor", out); }
  HRESULT put_ZFactor(double factor) override { return PutInRange(u"ZFactor", factor); }
  HRESULT get_HillshadeType(std::int32_t* out) override { return Get(u"HillshadeType", out); }
  // The row has no limits, so this is a plain Put. The function's Bind refuses
  // toviHillshadeReserved with E_NOTIMPL.
  HRESULT put_HillshadeType(std::int32_t type) override { return Put(u"HillshadeType", type); }
};

const ObjectMapEntry entry(ArgumentsRow<HillshadeFunctionArguments, about>);

}  // namespace
}  // namespace tovi
