// Base64 encoding of bytes.
#pragma once

#include <string>

namespace tovi {

std::string ToBase64(const void* data, std::size_t bytes);
std::string FromBase64(std::string text);  // up to the first character outside the alphabet

}  // namespace tovi
