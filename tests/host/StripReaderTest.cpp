// Files that are compressed in wide strips, which all readers of a dataset share.
#include "tests/Folders.h"

namespace tovi::test {
namespace {

using StripReaderTest = FolderTest;

TEST_F(StripReaderTest, ARefreshedDatasetShowsTheFileAsItIsNow) {
  constexpr std::int32_t columns = 1100;
  const auto store = [&](double value) { Store(u"wide.png", {columns, 1, rstU8, {Values(columns, value)}}); };
  store(1);
  const auto dataset = Open(u"wide.png");
  ExpectValues(Read(dataset->FullRaster()), Values(columns, 1));
  store(2);
  ASSERT_EQ(dataset->RefreshFromFunction(), S_OK);
  ExpectValues(Read(dataset->FullRaster()), Values(columns, 2));
}

}  // namespace
}  // namespace tovi::test
