#include "platform/host/gdal/Compression.h"

#include <cpl_conv.h>
#include <zlib.h>

#include <memory>

namespace tovi {

constexpr int usualLevel = 6;
constexpr std::size_t mostBytes = std::size_t{1} << 30;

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

HRESULT UnpackGzip(std::span<const std::uint8_t> bytes, std::string& out) {
  out.clear();
  if (bytes.size() < 2 || bytes[0] != 0x1F || bytes[1] != 0x8B) {
    out.assign(bytes.begin(), bytes.end());
    return S_OK;
  }
  constexpr int gzipOnly = 16 + MAX_WBITS;
  z_stream stream{};
  if (bytes.size() > std::numeric_limits<uInt>::max() || inflateInit2(&stream, gzipOnly) != Z_OK) return E_FAIL;
  const std::unique_ptr<z_stream, decltype(&inflateEnd)> owner(&stream, inflateEnd);
  stream.next_in = const_cast<Bytef*>(bytes.data());
  stream.avail_in = static_cast<uInt>(bytes.size());
  // The last four bytes tell the size, if they are true. Room for one more byte lets the end be seen in the same step.
  std::size_t room = 1;
  for (std::size_t i = 0; i < std::min<std::size_t>(bytes.size(), 4); ++i)
    room += std::size_t{bytes[bytes.size() - 1 - i]} << 8 * (3 - i);
  constexpr std::size_t mostTimes = 1032;  // that deflate makes anything smaller
  room = std::min(room, bytes.size() * mostTimes);
  std::size_t size = 0;
  for (int result = Z_OK; result != Z_STREAM_END; room = std::max<std::size_t>(2 * size, 4096)) {
    out.resize(std::min(room, mostBytes));
    stream.next_out = reinterpret_cast<Bytef*>(out.data()) + size;
    stream.avail_out = static_cast<uInt>(out.size() - size);
    result = inflate(&stream, Z_NO_FLUSH);
    const bool isStuck = result == Z_OK && size == out.size() - stream.avail_out;
    size = out.size() - stream.avail_out;
    if ((result != Z_OK && result != Z_STREAM_END) || isStuck) return E_FAIL;
  }
  out.resize(size);
  return S_OK;
}

}  // namespace tovi
