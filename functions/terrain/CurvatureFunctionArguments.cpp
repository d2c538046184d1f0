/*
 * Implements the COM object for the arguments of the curvature function: its accessors read and
 * write values by name in the base class, according to the table of rows.
 */
#include "functions/terrain/CurvatureFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"Type",
     .kind = ArgumentKind::Long,
     .fallback = toviCurvatureStandard,
     .alias = u"CurvatureType",
     .jsonName = u"CurvatureType"},
    {.name = u"ZFactor", .kind = ArgumentKind::Double, .fallback = 1, .low = 0},
};

constexpr ArgumentsClass about{
    .clsid = "1657D422-4370-4D05-9E73-6C565FFC655F"_guid,
    .name = u"CurvatureFunctionArguments",
    .function = "43C7A728-123B-4268-95D9-1B2BEB2D8F85"_guid,
    .rows = rows,
    .namesErrorSource = false,
    .documentVersion = 6,
};

// Implements a single interface, so its methods follow the order of ICurvatureFunctionArguments,
// with each getter before its setter.
class CurvatureFunctionArguments final : public Extended<BasicFunctionArguments, ICurvatureFunctionArguments> {
 public:
  CurvatureFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  // A null pointer gives E_POINTER. Otherwise the result of Get is dropped, so a missing type is
  // no error for the caller.
  HRESULT get_Type(std::int32_t* out) override { return out ? Get(u"Type", out), S_OK : E_POINTER; }
  HRESULT put_Type(std::int32_t type) override { return Put(u"Type", type); }
  HRESULT get_ZFactor(double* out) override { return Get(u"ZFactor", out); }
  // Goes through PutInRange, unlike the other setters, because its row has a lower bound of 0.
  HRESULT put_ZFactor(double factor) override { return PutInRange(u"ZFactor", factor); }
};

const ObjectMapEntry entry(ArgumentsRow<CurvatureFunctionArguments, about>);

}  // namespace
}  // namespace tovi
