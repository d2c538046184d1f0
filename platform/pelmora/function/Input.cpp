/*
 * Fills blocks with an input's pixels on the grid of the raster that is being read. The second
 * Read only makes a block, larger by the border, and leaves the filling to the first.
 */
#include "platform/pelmora/function/Input.h"

#include "platform/runtime/ErrorInfo.h"

namespace tovi {

HRESULT Input::Read(const Request& request, PixelBlock& block) const {
  if (!raster) return E_PENDING;
  const ComPtr<Raster> source = Settings().picksBands ? MatchBands(raster, request.output) : raster;
  ComPtr<Raster> reader = const_cast<Raster*>(request.output);
  if (reader && !m_variableNames.empty()) {
    // The output belongs to the reader, so its slice variables are renamed in a copy.
    reader = reader->Copy();
    for (SliceDefinition::Entry& entry : reader->view.slices.entries)
      for (const auto& [ofOutput, own] : m_variableNames)
        if (entry.variable == ofOutput) {
          // Each entry is renamed at most once. Without the break, a new name that also appears as
          // an output name would be renamed again.
          entry.variable = own;
          break;
        }
  }
  const HRESULT result = ReadAligned(*source, reader, request.column, request.row, block, Settings().options);
  return Failed(result) ? ChainError(result, {}, argument, u"The raster cannot be read.") : result;
}

HRESULT Input::Read(const Request& request, const PixelBlock& like, std::int32_t bands, rstPixelType type,
                    ComPtr<PixelBlock>& out, Border border) const {
  out = PixelBlock::Create(like.Width() + 2 * border.x, like.Height() + 2 * border.y, bands, type);
  return Read(request.Grown(border.x, border.y), *out);
}

}  // namespace tovi
