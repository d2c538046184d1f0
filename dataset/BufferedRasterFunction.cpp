// Keeps the last blocks that were read. Functions that read the same pixels several times, one band after the other for
// example, put it in front of their input.
#include "dataset/BufferedRasterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/function/BlockCache.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IBufferedRasterFunctionArguments>;

constexpr std::size_t bufferBytes = 256 << 20;

class BufferedRasterFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    return binding.Describe(m_input, {.picksBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    return m_cache.Read(request, out, [&](PixelBlock& block) { return m_input.Read(request, block); });
  }

 private:
  Input m_input;
  // One block for each thread that may be reading.
  BlockCache m_cache{bufferBytes, static_cast<std::size_t>(GetProcessorCount())};
};

constexpr FunctionClass about{
    .clsid = CLSID_BufferedRasterFunction,
    .name = u"BufferedRasterFunction",
    .title = u"Buffered Raster Function",
    .description = u"Buffers last accessed pixel block(s).",
    .make = MakeFunction<BufferedRasterFunction>,
    .documentVersion = 7,
    .streamVersions = {{6, 1}},
};

const ObjectMapEntry entry(FunctionRow<about>);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = CLSID_BufferedRasterFunctionArguments,
                                                              .documentVersion = 7}));

}  // namespace
}  // namespace tovi
