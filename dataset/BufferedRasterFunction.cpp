// Caches the last blocks that were read. Functions that read the same pixels several times, for example one band after
// the other, put it in front of their input.
#include "dataset/BufferedRasterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/inputs/BlockCache.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IBufferedRasterFunctionArguments>;

constexpr std::size_t bufferBytes = 256 << 20;

class BufferedRasterFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    m_keepsBlocks = Args::KeepsBlocks(binding);
    // Uses the pixel type that the reader requests, as if there were no cache: a function below may compute fractions
    // for readers that accept them.
    return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!m_keepsBlocks) return m_input.Read(request, out);
    return m_cache.Read(request, out, [&](PixelBlock& block) { return m_input.Read(request, block); });
  }
  void ClearBlocks() const { m_cache.Clear(); }

 private:
  Input m_input;
  bool m_keepsBlocks = true;
  // One block for each thread that may be reading.
  BlockCache m_cache{bufferBytes, static_cast<std::size_t>(GetProcessorCount())};
};

class BufferedRasterObject final : public FunctionObject<BufferedRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  // The function stays bound, but reads its input again.
  HRESULT Update() override {
    if (const auto bound = Bound()) bound->ClearBlocks();
    return S_OK;
  }
};

constexpr FunctionClass about{
    .clsid = CLSID_BufferedRasterFunction,
    .name = u"BufferedRasterFunction",
    .description = u"Buffers last accessed pixel block(s).",
    .help = u"Caches the blocks that were read last in memory.",
    .acceptsRasterAsArguments = true,
    .firstDocumentVersion = 7,
    .streamVersions = {{.sinceDocumentVersion = 6}},  // chains of version 6 can contain it, too
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, BufferedRasterObject> entry({.clsid = CLSID_BufferedRasterFunctionArguments});

}  // namespace
}  // namespace tovi
