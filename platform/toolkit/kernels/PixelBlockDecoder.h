// Reads the samples in a trained model: a block in which each pixel is a list of numbers.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// Fills a block of one band, which must have been created for this number of doubles per pixel, and makes it valid. The
// bytes are little-endian numbers in row-major order. E_FAIL if their length does not match.
HRESULT DecodePixelBlock(std::span<const std::uint8_t> bytes, PixelBlock& block);

// DecodePixelBlock for hosts.
struct IPixelBlockDecoder : Interface<> {
  static constexpr GUID iid = "05D7D838-0F41-4B17-B7EF-A2E9829AA218"_guid;
  virtual HRESULT Decode(SAFEARRAY* bytes, IPixelBlock* block) = 0;
};
inline constexpr GUID CLSID_PixelBlockDecoder = "5369EC50-E5DA-4F8C-BB45-9BBA1AC04E47"_guid;

}  // namespace tovi
