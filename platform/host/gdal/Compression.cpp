/*
 * Packs and unpacks zlib and gzip data in memory with GDAL's zlib functions. Both unpacking
 * functions guess the size of the content and pass it to Inflate, which retries with larger
 * buffers up to a bound that does not depend on the guess. A wrong guess therefore costs time, but
 * does not decide whether the data can be unpacked.
 */
#include "platform/host/gdal/Compression.h"

#include <cpl_conv.h>
#include <cpl_vsi.h>

#include <memory>

namespace tovi {

constexpr int usualLevel = 6;

// Decompresses zlib or gzip data. If the buffer is too small, this fails like for damaged data, and a larger one is
// tried.
static bool Inflate(std::span<const std::uint8_t> packed, std::size_t expectedSize, std::string& out) {
  constexpr std::size_t mostBytes = std::size_t{1} << 30, mostCompression = 1032;  // the best ratio of deflate
  // Deflate cannot exceed this ratio, so a failure with a buffer of this size is final. 100 packed
  // bytes give a limit of 103200; with an expected size of 800, the tries have 4096, 32768 and
  // 103200 bytes.
  const std::size_t limit = std::min(mostBytes, packed.size() * mostCompression);
  for (std::size_t bufferSize = std::max<std::size_t>(expectedSize, 4096);; bufferSize *= 8) {
    std::size_t size = 0;
    out.resize(std::min(bufferSize, limit));
    const bool isWhole = CPLZLibInflate(packed.data(), packed.size(), out.data(), out.size(), &size);
    if (isWhole) out.resize(size);
    if (isWhole || bufferSize >= limit) return isWhole;
  }
}

HRESULT CompressBuffer(IStream* stream, Variant& out) {
  if (!stream) return E_POINTER;
  RETURN_IF_FAILED(Rewind(stream));
  std::vector<std::uint8_t> bytes(BytesLeft(stream));
  if (!bytes.empty()) RETURN_IF_FAILED(ReadRaw(stream, bytes.data(), bytes.size()));
  std::size_t size = 0;
  // GDAL allocates the packed data, so VSIFree has to release it.
  const std::unique_ptr<void, decltype(&VSIFree)> packed(
      CPLZLibDeflate(bytes.data(), bytes.size(), usualLevel, nullptr, 0, &size), VSIFree);
  if (!packed) return E_FAIL;
  out = MakeArray(VT_UI1, size);
  std::copy_n(static_cast<const std::uint8_t*>(packed.get()), size, ArrayElements<std::uint8_t>(out, VT_UI1).begin());
  return S_OK;
}

HRESULT UncompressBuffer(const VARIANT& packed, ComPtr<IStream>& out) {
  const std::span<const std::uint8_t> bytes = ArrayElements<std::uint8_t>(packed, VT_UI1);
  std::string content;
  if (!Inflate(bytes, /*expectedSize=*/bytes.size() * 8, content)) return E_FAIL;
  out = CreateMemoryStream();
  RETURN_IF_FAILED(WriteRaw(out, content.data(), content.size()));
  return Rewind(out);
}

HRESULT UnpackGzip(std::span<const std::uint8_t> bytes, std::string& out) {
  out.assign(bytes.begin(), bytes.end());
  if (!out.starts_with("\x1F\x8B")) return S_OK;
  std::size_t size = 0;  // stored in the last four bytes, but may be wrong
  // The size is stored with its lowest byte first, so this starts at the last byte: 10 27 00 00
  // gives 0x2710, or 10000.
  for (std::size_t i = 1; i <= std::min<std::size_t>(bytes.size(), 4); ++i) size = size << 8 | bytes[bytes.size() - i];
  return Inflate(bytes, size, out) ? S_OK : E_FAIL;
}

}  // namespace tovi
