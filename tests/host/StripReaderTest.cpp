// Files that are compressed in wide strips, whose decoded pixels all readers of a dataset share.
#include <fstream>

#include "tests/Folders.h"

namespace tovi::test {
namespace {

using StripReaderTest = FolderTest;

TEST_F(StripReaderTest, ARefreshedDatasetShowsTheFileAsItIsNow) {
  constexpr std::int32_t columns = 1100;  // GDAL itself reads files of up to 1024 columns
  const auto store = [&](double value) { Store(u"wide.png", {columns, 1, rstU8, {Values(columns, value)}}); };
  store(1);
  const auto dataset = Open(u"wide.png");
  ExpectValues(Read(dataset->FullRaster()), Values(columns, 1));
  store(2);
  ASSERT_EQ(dataset->RefreshFromFunction(), S_OK);
  ExpectValues(Read(dataset->FullRaster()), Values(columns, 2));
}

// Otherwise, an image could mix pixels from before and after the change.
TEST_F(StripReaderTest, RefusesToReadAFileThatHasChangedSince) {
  for (const std::int32_t columns : {40, 1100})  // GDAL reads narrow files itself
    for (const bool isRefreshed : {true, false}) {
      Store(u"once.tif", {columns, 1, rstU8, {Values(columns, 1)}});
      const auto dataset = Open(u"once.tif");
      ExpectValues(Read(dataset->FullRaster()), Values(columns, 1));
      Store(u"twice.tif", {columns, 1, rstU8, {Values(columns, 2)}});
      std::ofstream(ToNative(PathOf(u"once.tif"))) << BytesOf(u"twice.tif");  // overwrites the file in place
      if (isRefreshed) {
        ASSERT_EQ(dataset->RefreshFromFunction(), S_OK);
        ExpectValues(Read(dataset->FullRaster()), Values(columns, 2));
        continue;
      }
      const auto block = PixelBlock::Create(columns, 1, 1, rstU8);
      EXPECT_EQ(dataset->FullRaster()->Read(0, 0, *block), E_FAIL);
      EXPECT_NE(ErrorText().find(u"changed while it was read"), String::npos) << ToUtf8(ErrorText());
    }
}

}  // namespace
}  // namespace tovi::test
