#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/Xml.h"
#include "platform/runtime/Files.h"
#include "tests/Queries.h"
#include "tests/Samples.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

void WriteSeed(const std::string& reader, std::size_t number, const std::string& bytes) {
  const String folder = FromUtf8(SourceFile("tests/fuzz/corpus/") + reader);
  ASSERT_EQ(MakeFolder(folder), S_OK);
  ASSERT_EQ(WriteFile(folder + FormatString(u"/sample%02lu", number), bytes), S_OK);
}

// Rewrites the fuzzing seeds after a document format has changed:
// test_framework --gtest_also_run_disabled_tests --gtest_filter=CorpusTest.*
TEST(CorpusTest, DISABLED_WritesSeeds) {
  std::size_t number = 0;
  for (const auto& object : PersistedObjects()) {
    String text;
    ComPtr<IUnknown> json;
    ++number;
    WriteSeed("stream", number, Saved(object));
    ASSERT_EQ(SaveAsXmlString(object, u"Object", text), S_OK);
    WriteSeed("xml", number, ToUtf8(text));
    if (Failed(ObjectToJSON(object, json))) continue;  // a dataset has no JSON, only its name has
    ASSERT_EQ(TextOf(json, text), S_OK);
    WriteSeed("json", number, ToUtf8(text));
  }
  const auto queries = QueryAnswers();
  for (std::size_t i = 0; i < queries.size(); i += 8) WriteSeed("where", i / 8 + 1, ToUtf8(queries[i].first));
}

}  // namespace
}  // namespace tovi::test
