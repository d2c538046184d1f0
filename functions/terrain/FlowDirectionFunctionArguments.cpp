/*
 * Holds the arguments of the flow direction function in a COM object and enters it in the object
 * map. A table describes the arguments, and the class is built from it through `about`. Each typed
 * property passes on the name of its row with the value or the out pointer, so a renamed row needs
 * the same change in its getter and setter.
 */
#include "functions/terrain/FlowDirectionFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

// Alias, fallbacks, limit and `.resolves` are stated again at the ARGUMENT lines of the interface.
// Change both together.
constexpr ArgumentRow rows[] = {
    {.name = u"DEM", .kind = ArgumentKind::Raster, .alias = u"Raster"},
    {.name = u"FlowDirectionType", .kind = ArgumentKind::Long, .fallback = toviFlowDirectionD8},
    {.name = u"ForceFlow", .kind = ArgumentKind::Boolean, .resolves = false},
    {.name = u"ZFactor", .kind = ArgumentKind::Double, .fallback = 1, .low = 0},
};

constexpr ArgumentsClass about{
    .clsid = "200B5F90-07BA-44AF-974B-8DF0A5B285CC"_guid,
    .name = u"FlowDirectionFunctionArguments",
    .function = "95DE203B-6D7C-4182-AEAD-D5C1DB8DA35A"_guid,
    .rows = rows,
    .namesErrorSource = false,
    .documentVersion = 9,
};

class FlowDirectionFunctionArguments final : public Extended<BasicFunctionArguments, IFlowDirectionFunctionArguments> {
 public:
  FlowDirectionFunctionArguments() : Extended(about) {}

  HRESULT get_DEM(IUnknown** out) override { return GetObject(u"DEM", out); }
  HRESULT put_DEM(IUnknown* raster) override { return Put(u"DEM", raster); }
  HRESULT get_FlowDirectionType(std::int32_t* out) override { return Get(u"FlowDirectionType", out); }
  HRESULT put_FlowDirectionType(std::int32_t type) override { return Put(u"FlowDirectionType", type); }
  HRESULT get_ForceFlow(VARIANT_BOOL* out) override { return Get(u"ForceFlow", out); }
  // VARIANT_TRUE is -1, so the comparison passes on a bool instead of a 16-bit number; any nonzero
  // value counts as true.
  HRESULT put_ForceFlow(VARIANT_BOOL value) override { return Put(u"ForceFlow", value != 0); }
  HRESULT get_ZFactor(double* out) override { return Get(u"ZFactor", out); }
  // ZFactor is the only row here with a limit, hence the only setter that uses PutInRange.
  HRESULT put_ZFactor(double factor) override { return PutInRange(u"ZFactor", factor); }
};

const ObjectMapEntry entry(ArgumentsRow<FlowDirectionFunctionArguments, about>);

}  // namespace
}  // namespace tovi
