// Keeps the last blocks that were read. Functions that read the same pixels several times, one band after the other for
// example, put it in front of their input.
#include <list>
#include <mutex>

#include "dataset/BufferedRasterFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IBufferedRasterFunctionArguments>;

constexpr double tolerance = 1e-5;  // of a cell

// What makes the pixels of a block what they are.
struct Place {
  WKSEnvelope box;  // of the block on the map
  double cellWidth, cellHeight;
  ComPtr<ISpatialReference> reference;
  rstResamplingTypes resampling;
  std::vector<std::int32_t> bands;

  Place(const Request& request, const PixelBlock& block) {
    const RasterView& view = request.output->view;
    const Grid& grid = view.grid;
    cellWidth = grid.CellWidth();
    cellHeight = grid.CellHeight();
    box.xmin = grid.extent.xmin + static_cast<double>(request.column) * cellWidth;
    box.ymax = grid.extent.ymax - static_cast<double>(request.row) * cellHeight;
    box.xmax = box.xmin + block.Width() * cellWidth;
    box.ymin = box.ymax - block.Height() * cellHeight;
    reference = grid.reference;
    resampling = view.resampling;
    for (const BandOf& band : view.bands) bands.push_back(band.index);
  }
};

struct Buffer {
  Place place;
  ComPtr<PixelBlock> pixels;

  // The window of the buffer that holds a block; false when it holds none of that place and type.
  bool Find(const Place& wanted, const PixelBlock& block, std::int32_t& column, std::int32_t& row) const {
    if (pixels->Type() != block.Type() || pixels->Bands() != block.Bands() || place.bands != wanted.bands ||
        pixels->SeriesLength() != block.SeriesLength() || place.resampling != wanted.resampling ||
        !(std::fabs(place.cellWidth / wanted.cellWidth - 1) <= tolerance) ||
        !(std::fabs(place.cellHeight / wanted.cellHeight - 1) <= tolerance) ||
        !IsSameSpatialReference(place.reference, wanted.reference))
      return false;
    const double left = (wanted.box.xmin - place.box.xmin) / wanted.cellWidth;
    const double top = (place.box.ymax - wanted.box.ymax) / wanted.cellHeight;
    const double wholeLeft = std::floor(left + 0.5), wholeTop = std::floor(top + 0.5);
    if (!(std::fabs(left - wholeLeft) <= tolerance && std::fabs(top - wholeTop) <= tolerance) || wholeLeft < 0 ||
        wholeTop < 0 || wholeLeft + block.Width() > pixels->Width() || wholeTop + block.Height() > pixels->Height())
      return false;
    column = static_cast<std::int32_t>(wholeLeft);
    row = static_cast<std::int32_t>(wholeTop);
    return true;
  }
};

class BufferedRasterFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    binding.picksBands = true;
    return binding.Describe(m_input);
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!request.output) return m_input.Read(request, out);
    const Place wanted(request, out);
    std::int32_t column = 0, row = 0;
    ComPtr<PixelBlock> pixels = FindBuffer(wanted, out, column, row);
    if (!pixels) {
      pixels = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), out.Type(), out.SeriesLength());
      RETURN_IF_FAILED(m_input.Read(request, *pixels));
      Keep({wanted, pixels});
    }
    CopyWindow(*pixels, column, row, out, 0, 0, out.Width(), out.Height());
    return S_OK;
  }

 private:
  ComPtr<PixelBlock> FindBuffer(const Place& wanted, const PixelBlock& block, std::int32_t& column,
                                std::int32_t& row) const {
    const std::lock_guard lock(m_mutex);
    for (auto buffer = m_buffers.begin(); buffer != m_buffers.end(); ++buffer)
      if (buffer->Find(wanted, block, column, row)) {
        m_buffers.splice(m_buffers.begin(), m_buffers, buffer);
        return buffer->pixels;
      }
    return nullptr;
  }
  // One block for each thread that may be reading.
  void Keep(Buffer buffer) const {
    const std::lock_guard lock(m_mutex);
    m_buffers.push_front(std::move(buffer));
    if (m_buffers.size() > static_cast<std::size_t>(GetProcessorCount())) m_buffers.pop_back();
  }

  Input m_input;
  mutable std::mutex m_mutex;
  mutable std::list<Buffer> m_buffers;  // the last used one first; their pixels never change
};

constexpr FunctionClass about{
    .clsid = CLSID_BufferedRasterFunction,
    .name = u"BufferedRasterFunction",
    .title = u"Buffered Raster Function",
    .description = u"Buffers last accessed pixel block(s).",
    .make = MakeFunction<BufferedRasterFunction>,
    .documentVersion = 6,
};

const ObjectMapEntry entry(FunctionRow<about>);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = CLSID_BufferedRasterFunctionArguments,
                                                              .documentVersion = 7}));

}  // namespace
}  // namespace tovi
