// Encodes trained models for JSON definitions.
#pragma once

#include <string>

namespace tovi::test {

// Returns the JSON members of a definition that contain these bytes.
inline std::string MembersOfModel(const std::string& bytes) {
  constexpr const char* digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); i += 3) {
    unsigned group = 0;
    for (std::size_t k = i; k < i + 3; ++k)
      group = group << 8 | (k < bytes.size() ? static_cast<unsigned char>(bytes[k]) : 0U);
    for (const int shift : {18, 12, 6, 0}) text += digits[group >> shift & 63];
  }
  return R"("SizeOfByteArray": )" + std::to_string(bytes.size()) + R"(, "ByteArrayAsArrayOfStrings": [")" + text +
         R"("])";
}

}  // namespace tovi::test
