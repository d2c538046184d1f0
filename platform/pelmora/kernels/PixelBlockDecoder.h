// Samples that travel inside a trained model: a block whose pixels are lists of numbers.
#pragma once

#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

// Fills a block of one band, made for so many doubles in each pixel, and sets it all valid. The bytes are the numbers
// row by row, each with its lowest byte first, and nothing else: another length is E_FAIL.
HRESULT DecodePixelBlock(std::span<const std::uint8_t> bytes, PixelBlock& block);

// The same for hosts.
struct IPixelBlockDecoder : Interface<> {
  static constexpr GUID iid = "05D7D838-0F41-4B17-B7EF-A2E9829AA218"_guid;
  virtual HRESULT Decode(SAFEARRAY* bytes, IPixelBlock* block) = 0;
};
inline constexpr GUID CLSID_PixelBlockDecoder = "5369EC50-E5DA-4F8C-BB45-9BBA1AC04E47"_guid;

}  // namespace tovi
