/*
 * Derives a square part size from a memory limit, and fills a block by calling a reader for each
 * part and copying the result into place.
 */
#include "platform/toolkit/inputs/Parts.h"

#include <bit>

#include "platform/host/pixels/PixelRows.h"
#include "platform/runtime/UsableMemory.h"

namespace tovi {

TileSize PartSizeWithin(std::int64_t mostBytes, std::int64_t bytesOfPixel) {
  constexpr std::uint32_t least = 64, most = 1 << 15;
  const double pixels =
      static_cast<double>(MemoryUpTo(mostBytes)) / static_cast<double>(std::max<std::int64_t>(bytesOfPixel, 1));
  // Rounding down keeps to the limit: 64 MiB at 100 bytes a pixel, if all usable, gives a root of
  // 819 and a side of 512.
  const auto side = std::bit_floor(static_cast<std::uint32_t>(std::clamp<double>(std::sqrt(pixels), least, most)));
  return {static_cast<std::int32_t>(side), static_cast<std::int32_t>(side)};
}

HRESULT ReadInParts(const Request& request, PixelBlock& out, TileSize size,
                    FunctionRef<HRESULT(const Request&, PixelBlock&)> read) {
  if (out.Width() <= size.width && out.Height() <= size.height) return read(request, out);
  for (std::int32_t row = 0; row < out.Height(); row += size.height)
    for (std::int32_t column = 0; column < out.Width(); column += size.width) {
      // Parts at the right and lower borders are cut: with parts of 512, a width of 1000 gives 512
      // and 488.
      const std::int32_t width = std::min(size.width, out.Width() - column);
      const std::int32_t height = std::min(size.height, out.Height() - row);
      const auto part = PixelBlock::Create(width, height, out.Bands(), out.Type(), out.SeriesLength());
      // If a part fails, those already copied stay in the output.
      RETURN_IF_FAILED(read({request.column + column, request.row + row, request.reader, request.grid}, *part));
      CopyWindow(*part, /*sourceColumn=*/0, /*sourceRow=*/0, out, column, row, width, height);
    }
  return S_OK;
}

}  // namespace tovi
