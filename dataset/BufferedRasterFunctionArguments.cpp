/*
 * Describes and registers the arguments of the buffered raster function. The accessors pass the
 * name of the argument to the base class, so they must use the same name as the row.
 */
#include "dataset/BufferedRasterFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

// KeepsBlocks has no row here; the header declares it without accessors and with a fallback of
// true.
constexpr ArgumentRow rows[] = {{.name = u"Raster", .kind = ArgumentKind::Raster}};

constexpr ArgumentsClass about{
    .clsid = CLSID_BufferedRasterFunctionArguments,
    .name = u"BufferedRasterFunctionArguments",
    .function = CLSID_BufferedRasterFunction,
    .rows = rows,
    .documentVersion = 7,
};

class BufferedRasterFunctionArguments final
    : public Extended<BasicFunctionArguments, IBufferedRasterFunctionArguments> {
 public:
  BufferedRasterFunctionArguments() : Extended(about) {}
  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
};

const ObjectMapEntry entry(ArgumentsRow<BufferedRasterFunctionArguments, about>);

}  // namespace
}  // namespace tovi
