// Trained models, which definitions contain as Base64.
#include "platform/toolkit/kernels/ModelBytes.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

TEST(Definitions, ModelBytesComeFromWholeGroupsOfFour) {
  const struct {
    const char16_t* json;
    HRESULT result;
    std::vector<std::uint8_t> bytes;
  } cases[] = {
      {uR"({"SizeOfByteArray": 5, "ByteArrayAsArrayOfStrings": ["AAEC", "-_8A"]})", S_OK, {0, 1, 2, 0xFB, 0xFF}},
      {uR"({"SizeOfByteArray": 3, "ByteArrayAsArrayOfStrings": ["AAECAw"]})", S_OK, {0, 1, 2}},
      {uR"({"SizeOfByteArray": 0, "ByteArrayAsArrayOfStrings": ["AAEC"]})", S_OK, {}},
      {uR"({"SizeOfByteArray": 4, "ByteArrayAsArrayOfStrings": ["AAEC"]})", E_FAIL, {}},
      {uR"({"SizeOfByteArray": 3, "ByteArrayAsArrayOfStrings": ["AAE="]})", E_FAIL, {}},
      {uR"({"SizeOfByteArray": 3, "ByteArrayAsArrayOfStrings": ["AAE\u0141"]})", E_FAIL, {}},
      {uR"({"SizeOfByteArray": 3, "ByteArrayAsArrayOfStrings": [7]})", E_FAIL, {}},
      {uR"({"SizeOfByteArray": 3})", E_FAIL, {}},
      {uR"({"SizeOfByteArray": -3, "ByteArrayAsArrayOfStrings": ["AAEC"]})", E_INVALIDARG, {}},
      {uR"({"ByteArrayAsArrayOfStrings": ["AAEC"]})", E_INVALIDARG, {}},
  };
  for (const auto& each : cases) {
    std::vector<std::uint8_t> bytes{9};
    String fault;
    EXPECT_EQ(ReadByteArrayAsStrings({ParseJSONObject(each.json), fault}, bytes), each.result) << ToUtf8(each.json);
    EXPECT_EQ(bytes, each.bytes) << ToUtf8(each.json);
  }
}

}  // namespace
}  // namespace tovi::test
