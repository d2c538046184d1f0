/*
 * Stores the settings of the slope function in an object that is created through the object map,
 * with accessors that look up the rows of one table by name.
 */
#include "functions/terrain/SlopeFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

// A name here has to match the string in its accessors. The two device rows are excluded from
// resolving and from JSON.
constexpr ArgumentRow rows[] = {
    {.name = u"DEM", .kind = ArgumentKind::Raster, .alias = u"Raster"},
    {.name = u"ZFactor", .kind = ArgumentKind::Double, .fallback = 1, .low = 0},
    psZFactorRow,
    psPowerRow,
    slopeTypeRow,
    removeEdgeEffectRow,
    {.name = u"AnalysisTargetDevice", .kind = ArgumentKind::Long, .fallback = 1, .resolves = false, .inJson = false},
    {.name = u"DeviceId", .kind = ArgumentKind::Long, .fallback = -1, .resolves = false, .inJson = false},
};

// SlopeFunction.cpp uses the same two IDs for the function and its arguments, so they have to
// change together.
constexpr ArgumentsClass about{
    .clsid = "C39388B1-0EB2-4B50-97F6-47BEB2C60D86"_guid,
    .name = u"SlopeFunctionArguments",
    .function = "BAF9A2DE-8B1A-4DC5-AEAE-138E2A7BCF3D"_guid,
    .rows = rows,
    .namesErrorSource = false,
};

class SlopeFunctionArguments final
    : public ScalesSlope<Extended<BasicFunctionArguments, ISlopeFunctionArguments, ISlopeScalingArguments>> {
 public:
  SlopeFunctionArguments() : ScalesSlope(about) {}

  HRESULT get_DEM(IUnknown** out) override { return GetObject(u"DEM", out); }
  HRESULT put_DEM(IUnknown* raster) override { return Put(u"DEM", raster); }
  HRESULT get_ZFactor(double* out) override { return Get(u"ZFactor", out); }
  HRESULT put_ZFactor(double factor) override { return PutInRange(u"ZFactor", factor); }
  // The comma drops the result of Get, so a null pointer has to be caught here, and with any other
  // pointer the caller gets S_OK, whatever Get returned.
  HRESULT get_AnalysisTargetDevice(std::int32_t* out) override {
    return out ? Get(u"AnalysisTargetDevice", out), S_OK : E_POINTER;
  }
  HRESULT put_AnalysisTargetDevice(std::int32_t device) override { return Put(u"AnalysisTargetDevice", device); }
  HRESULT get_DeviceId(std::int32_t* out) override { return Get(u"DeviceId", out); }
  HRESULT put_DeviceId(std::int32_t device) override { return Put(u"DeviceId", device); }
};

const ObjectMapEntry entry(ArgumentsRow<SlopeFunctionArguments, about>);

}  // namespace
}  // namespace tovi
