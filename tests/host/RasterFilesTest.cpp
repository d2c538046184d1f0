// Copying and deleting rasters that consist of several files, or share some files.
#include "platform/host/gdal/RasterFiles.h"

#include "platform/host/tables/TableFile.h"
#include "tests/Folders.h"
#include "tests/Queries.h"

namespace tovi::test {
namespace {

class StoredFiles : public FolderTest {
 protected:
  void Save(TextView name, double value, TextView format = {}) const {
    const auto raster = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{value, value + 1}}});
    ASSERT_EQ(SaveRaster(*raster, PathOf(name), {.format = String(format)}), S_OK) << ToUtf8(ErrorText());
  }
  void SaveText(TextView name, std::string_view text) const { ASSERT_EQ(WriteFile(PathOf(name), text), S_OK); }
  std::set<std::string> Names() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(ToNative(PathOf(u""))))
      names.insert(entry.path().filename().string());
    return names;
  }
  HRESULT Copy(TextView from, const char16_t* to) const {
    ComPtr<IDataset> copy;
    return Open(from).Query<IDataset>()->Copy(to, Workspace(), &copy);
  }
  HRESULT Delete(TextView name) const { return Open(name).Query<IDataset>()->Delete(); }
};

using Strings = std::set<std::string>;

TEST_F(StoredFiles, AreDeletedWithTheirRasterUnlessOthersUseThem) {
  // All images of a scene share one metadata file.
  Save(u"LC08_L1TP_1_B1.TIF", 1);
  Save(u"LC08_L1TP_1_B2.TIF", 5);
  SaveText(u"LC08_L1TP_1_MTL.txt",
           "GROUP = L1_METADATA_FILE\n  GROUP = PRODUCT_METADATA\n    SPACECRAFT_ID = \"LANDSAT_8\"\n"
           "  END_GROUP = PRODUCT_METADATA\nEND_GROUP = L1_METADATA_FILE\nEND\n");
  ASSERT_EQ(QueryFileList(PathOf(u"LC08_L1TP_1_B1.TIF")).size(), 2U);
  EXPECT_EQ(Copy(u"LC08_L1TP_1_B1.TIF", u"copy.tif"), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(Read(Open(u"copy.tif")->FullRaster(), 0), (Values{1, 2}));
  EXPECT_EQ(Delete(u"LC08_L1TP_1_B1.TIF"), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(Names(), (Strings{"LC08_L1TP_1_B2.TIF", "LC08_L1TP_1_MTL.txt", "copy.tif"}));
}

TEST_F(StoredFiles, OfOneNameMayBelongToSeveralRasters) {
  Save(u"e.dat", 1, u"ENVI");
  Save(u"other.dat", 3, u"ENVI");
  SaveText(u"other.hdr", BytesOf(u"other.hdr") + "; of its own\n");
  const std::string header = BytesOf(u"e.hdr");
  const Strings before = Names();
  EXPECT_EQ(Copy(u"other.dat", u"e.img"), E_FILE_EXISTS);
  EXPECT_EQ(BytesOf(u"e.hdr"), header);
  EXPECT_EQ(Names(), before);

  EXPECT_EQ(Copy(u"e.dat", u"e.img"), S_OK) << ToUtf8(ErrorText());  // both use the same header
  EXPECT_EQ(Delete(u"e.dat"), S_OK);
  EXPECT_EQ(Read(Open(u"e.img")->FullRaster(), 0), (Values{1, 2}));
  EXPECT_EQ(Delete(u"e.img"), S_OK);
  EXPECT_EQ(Names(), (Strings{"other.dat", "other.dat.aux.xml", "other.hdr"}));
}

TEST_F(StoredFiles, ThatGdalDoesNotListAreDeletedToo) {
  Save(u"a.mrf", 1);
  ASSERT_GT(Names().size(), 2U);
  EXPECT_EQ(Copy(u"a.mrf", u"b.mrf"), S_OK);
  EXPECT_EQ(Delete(u"a.mrf"), S_OK);
  EXPECT_EQ(Read(Open(u"b.mrf")->FullRaster(), 0), (Values{1, 2}));
  EXPECT_EQ(Delete(u"b.mrf"), S_OK);
  EXPECT_EQ(Names(), Strings());
}

TEST_F(StoredFiles, KeepTablesWhenARasterIsDeleted) {
  Save(u"p.gpkg", 1);
  ASSERT_EQ(WriteTableFile(PathOf(u"p.gpkg"), u"T", *QueryFields(), {}), S_OK);
  EXPECT_EQ(Delete(u"p.gpkg"), S_OK) << ToUtf8(ErrorText());
  EXPECT_TRUE(HasTable(PathOf(u"p.gpkg")));
  ComPtr<BasicRasterDataset> raster;
  EXPECT_LT(OpenRasterDataset(PathOf(u"p.gpkg"), raster), 0);
}

}  // namespace
}  // namespace tovi::test
