/*
 * Holds the two arguments of the slope aspect index, a DEM and a factor for its heights, in an
 * object that is created through the object map; the accessors look up the rows of one table by
 * name.
 */
#include "functions/terrain/SAIFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

// The accessors find a row by its name, so a rename has to be made in both places.
constexpr ArgumentRow rows[] = {
    {.name = u"DEM", .kind = ArgumentKind::Raster},
    {.name = u"ZFactor", .kind = ArgumentKind::Double, .fallback = 1, .low = 0},
};

constexpr ArgumentsClass about{
    .clsid = "314E643B-44A2-43AD-9374-6F4EEADE11E9"_guid,
    .name = u"SAIFunctionArguments",
    .function = "0BDC2211-71C1-48DA-9CF6-6903730E302D"_guid,
    .rows = rows,
    .namesErrorSource = false,
};

class SAIFunctionArguments final : public Extended<BasicFunctionArguments, ISAIFunctionArguments> {
 public:
  SAIFunctionArguments() : Extended(about) {}

  HRESULT get_DEM(IUnknown** out) override { return GetObject(u"DEM", out); }
  HRESULT put_DEM(IUnknown* raster) override { return Put(u"DEM", raster); }
  HRESULT get_ZFactor(double* out) override { return Get(u"ZFactor", out); }
  HRESULT put_ZFactor(double factor) override { return PutInRange(u"ZFactor", factor); }
};

const ObjectMapEntry entry(ArgumentsRow<SAIFunctionArguments, about>);

}  // namespace
}  // namespace tovi
