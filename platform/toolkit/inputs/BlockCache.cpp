#include "platform/toolkit/inputs/BlockCache.h"

#include "platform/host/pixels/PixelRows.h"

namespace tovi {

HRESULT BlockCache::Read(const Request& request, PixelBlock& out, FunctionRef<HRESULT(PixelBlock&)> compute) const {
  if (!request.reader || out.Bytes() > m_mostBytes) return compute(out);
  CachedPixels wanted{PixelKey(request.reader->view), {request.column, request.row}, nullptr};
  CellOffset window{0, 0};
  ComPtr<PixelBlock> pixels = Find(wanted, out, window);
  if (!pixels) {
    pixels = PixelBlock::ForReading(out.Width(), out.Height(), out.Bands(), out.Type(), out.SeriesLength());
    RETURN_IF_FAILED(compute(*pixels));
    wanted.pixels = pixels;
    Insert(std::move(wanted));
  }
  CopyWindow(*pixels, static_cast<std::int32_t>(window.column), static_cast<std::int32_t>(window.row), out,
             /*column=*/0, /*row=*/0, out.Width(), out.Height());
  return S_OK;
}

void BlockCache::Clear() const {
  const std::lock_guard lock(m_mutex);
  m_entries.clear();
  m_bytes = 0;
}

ComPtr<PixelBlock> BlockCache::Find(const CachedPixels& wanted, const PixelBlock& shape, CellOffset& window) const {
  const std::lock_guard lock(m_mutex);
  for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry) {
    const std::optional<CellOffset> found = entry->Find(wanted, shape);
    if (!found) continue;
    window = *found;
    m_entries.splice(m_entries.begin(), m_entries, entry);  // moves it to the front
    return entry->pixels;
  }
  return nullptr;
}

void BlockCache::Insert(CachedPixels entry) const {
  const std::lock_guard lock(m_mutex);
  m_entries.push_front(std::move(entry));
  m_bytes += m_entries.front().pixels->Bytes();
  while (m_bytes > m_mostBytes || m_entries.size() > m_mostBlocks) {
    m_bytes -= m_entries.back().pixels->Bytes();
    m_entries.pop_back();
  }
}

}  // namespace tovi
