#include "platform/runtime/Digest.h"

#include <boost/uuid/detail/sha1.hpp>

namespace tovi {

String GetDigest(std::span<const char> bytes) {
  boost::uuids::detail::sha1 sha;
  sha.process_bytes(bytes.data(), bytes.size());
  unsigned int words[5];
  sha.get_digest(words);
  String text;
  for (const unsigned int word : words) text += FormatString(u"%08x", word);
  return text;
}

String GetDigest(IStream* memory) {
  ComPtr<IStream> content;
  if (Failed(memory->Clone(&content)) || Failed(Rewind(content))) throw ResultError(E_FAIL);
  std::vector<char> bytes(BytesLeft(content));
  if (Failed(ReadRaw(content, bytes.data(), bytes.size()))) throw ResultError(E_FAIL);
  return GetDigest(bytes);
}

}  // namespace tovi
