// The entry points of libFuzzer, for the reader of documents (Readers.h) that the build selects.
#include <cstdint>

#include "platform/runtime/ErrorInfo.h"
#include "tests/fuzz/Readers.h"

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  tovi::fuzz::SetUp();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const tovi::fuzz::Reader& reader = tovi::fuzz::FindReader(QUARNEL_READER);
  reader.read({reinterpret_cast<const char*>(data), size});
  tovi::ClearErrors();
  return 0;
}
