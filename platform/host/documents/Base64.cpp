/*
 * Converts bytes to Base64 text and back with GDAL's CPL functions; decoding overwrites its own
 * by-value copy of the text in place, then cuts it to the decoded length.
 */
#include "platform/host/documents/Base64.h"

#include <cpl_conv.h>
#include <cpl_string.h>

#include <algorithm>

namespace tovi {

std::string ToBase64(const void* data, std::size_t bytes) {
  char* text = CPLBase64Encode(static_cast<int>(bytes), static_cast<const GByte*>(data));
  std::string encoded(text);
  CPLFree(text);
  return encoded;
}

std::string FromBase64(std::string text) {
  const int bytes = text.empty() ? 0 : CPLBase64DecodeInPlace(reinterpret_cast<GByte*>(text.data()));
  text.resize(static_cast<std::size_t>(std::max(bytes, 0)));
  return text;
}

}  // namespace tovi
