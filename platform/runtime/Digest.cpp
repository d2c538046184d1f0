/*
 * Hashes bytes with SHA-1, either given directly or read from a stream.
 */
#include "platform/runtime/Digest.h"

#include <sha1.h>

namespace tovi {

String GetDigest(std::span<const char> bytes) {
  char text[SHA1_DIGEST_STRING_LENGTH];
  return FromUtf8(SHA1Data(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size(), text));
}

String GetDigest(IStream* memory) {
  ComPtr<IStream> content;
  // The clone has its own position, so rewinding and reading it leave the caller's stream where it
  // is.
  if (Failed(memory->Clone(&content)) || Failed(Rewind(content))) throw ResultError(E_FAIL);
  std::vector<char> bytes(BytesLeft(content));
  if (Failed(ReadRaw(content, bytes.data(), bytes.size()))) throw ResultError(E_FAIL);
  return GetDigest(bytes);
}

}  // namespace tovi
