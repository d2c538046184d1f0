#include "apps/render/Messages.h"

#include <cstdio>
#include <stdexcept>

#include "platform/runtime/ErrorInfo.h"

namespace tovi::render {

void Warn(const std::string& message) { std::fprintf(stderr, "render: Warning: %s\n", message.c_str()); }

void Complain(const std::string& message) { throw std::runtime_error(message); }

std::string LibraryError(HRESULT result) {
  const String text = ErrorText();
  if (!text.empty()) return ToUtf8(text);
  const char16_t* const meaning = RasterErrorMessage(result);
  return ToUtf8(meaning ? meaning : RasterErrorMessage(E_FAIL));
}

void Require(HRESULT result) {
  if (Failed(result)) Complain(LibraryError(result));
}

std::string Listed(const std::vector<std::string>& items) {
  std::string list;
  for (const std::string& item : items) list += (list.empty() ? "" : ", ") + item;
  return list.empty() ? "none" : list;
}

}  // namespace tovi::render
