#include "platform/host/gdal/Compression.h"

#include <cpl_conv.h>

#include <algorithm>
#include <memory>

namespace tovi {
namespace {

constexpr int usualLevel = 6;
constexpr std::size_t mostBytes = std::size_t{1} << 30;

}  // namespace

HRESULT CompressBuffer(IStream* stream, Variant& out) {
  if (!stream) return E_POINTER;
  RETURN_IF_FAILED(Rewind(stream));
  std::vector<std::uint8_t> bytes(BytesLeft(stream));
  if (!bytes.empty()) RETURN_IF_FAILED(ReadRaw(stream, bytes.data(), bytes.size()));
  std::size_t size = 0;
  const std::unique_ptr<void, decltype(&VSIFree)> packed(
      CPLZLibDeflate(bytes.data(), bytes.size(), usualLevel, nullptr, 0, &size), VSIFree);
  if (!packed) return E_FAIL;
  out = MakeArray(VT_UI1, size);
  std::copy_n(static_cast<const std::uint8_t*>(packed.get()), size, ArrayElements<std::uint8_t>(out, VT_UI1).begin());
  return S_OK;
}

HRESULT UncompressBuffer(const VARIANT& packed, ComPtr<IStream>& out) {
  const std::span<const std::uint8_t> bytes = ArrayElements<std::uint8_t>(packed, VT_UI1);
  if (bytes.empty()) return E_FAIL;
  // The size is not stated. A buffer that is too small fails like damaged bytes, and the next one is tried.
  for (std::size_t room = std::max<std::size_t>(bytes.size() * 8, 4096); room <= 8 * mostBytes; room *= 8) {
    const std::size_t allowed = std::min(room, mostBytes);
    const std::unique_ptr<std::uint8_t[]> content(new std::uint8_t[allowed]);
    std::size_t size = 0;
    if (!CPLZLibInflate(bytes.data(), bytes.size(), content.get(), allowed, &size)) continue;
    out = CreateMemoryStream();
    RETURN_IF_FAILED(WriteRaw(out, content.get(), size));
    return Rewind(out);
  }
  return E_FAIL;
}

}  // namespace tovi
