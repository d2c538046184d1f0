/*
 * Copies the raw bytes of a model's samples into a pixel block, after checking that type and
 * length fit. The COM class only checks and unwraps its arguments and leaves the rest to
 * DecodePixelBlock.
 */
#include "platform/toolkit/kernels/PixelBlockDecoder.h"

#include <bit>

namespace tovi {
namespace {

class PixelBlockDecoder final : public Object<IPixelBlockDecoder> {
 public:
  HRESULT Decode(SAFEARRAY* bytes, IPixelBlock* block) override {
    if (!bytes || !block) return E_POINTER;
    const ComPtr<PixelBlock> pixels = Query<PixelBlock>(block);
    if (!pixels || bytes->kind != VT_UI1 || bytes->bounds.size() != 1) return E_INVALIDARG;
    return DecodePixelBlock({static_cast<const std::uint8_t*>(bytes->data), bytes->Count()}, *pixels);
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_PixelBlockDecoder, out); }
};

const ClassRegistration PixelBlockDecoderClass{CLSID_PixelBlockDecoder, u"PixelBlockDecoder",
                                               CreateObject<PixelBlockDecoder>};

}  // namespace

HRESULT DecodePixelBlock(std::span<const std::uint8_t> bytes, PixelBlock& block) {
  // The bytes are copied without swapping, which is right only where the host has the same byte
  // order.
  static_assert(std::endian::native == std::endian::little);
  if (block.Bands() != 1 || block.Type() != rstF64) return E_INVALIDARG;
  const auto count = static_cast<std::size_t>(block.Count());
  // The length must match exactly: 10 pixels of 3 doubles need 240 bytes. This also keeps the copy
  // within both buffers.
  if (bytes.size() != count * block.BytesPerPixel()) return E_FAIL;
  std::memcpy(block.Pixels(0), bytes.data(), bytes.size());
  block.SetAllValid();
  return S_OK;
}

}  // namespace tovi
