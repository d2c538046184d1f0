// Bytes as text.
#pragma once

#include <string>

namespace tovi {

std::string ToBase64(const void* data, std::size_t bytes);
std::string FromBase64(std::string text);  // up to the first character that is none of the alphabet

}  // namespace tovi
