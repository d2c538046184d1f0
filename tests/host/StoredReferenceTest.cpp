// Spatial references are the same as GDAL's, and files with equal references share one object.
#include <gdal_priv.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/SpatialReference.h"
#include "platform/names/Names.h"
#include "tests/Folders.h"
#include "tests/Queries.h"

namespace tovi::test {
namespace {

class ReferencesOfFiles : public FolderTest {
 protected:
  static constexpr bool withGeoTransform = true;

  const GdalUse gdal;

  void Create(TextView name, int code, bool hasGeoTransform, std::initializer_list<const char*> options = {}) const {
    std::vector<const char*> list(options);
    list.push_back(nullptr);
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("GTiff");
    const GDALDatasetUniquePtr file(
        driver->Create(ToNative(PathOf(name)).c_str(), 2, 2, 1, GDT_Int16, const_cast<char**>(list.data())));
    double geoTransform[] = {500000, 10, 0, 5000000, 0, -10};
    OGRSpatialReference system;
    system.importFromEPSG(code);
    if (hasGeoTransform) file->SetGeoTransform(geoTransform);
    file->SetSpatialRef(&system);
  }
  // Returns the reference as GDAL reads it.
  static ComPtr<ISpatialReference> StatedIn(const String& path) {
    const GDALDatasetUniquePtr file(GDALDataset::Open(ToNative(path).c_str(), GDAL_OF_RASTER));
    return file ? MakeSpatialReference(file->GetSpatialRef()) : nullptr;
  }
};

TEST_F(ReferencesOfFiles, AreTheSameAsGdals) {
  Create(u"a.tif", 32633, withGeoTransform);
  Create(u"b.tif", 32633, withGeoTransform, {"TILED=YES", "COMPRESS=LZW"});
  Create(u"large.tif", 32633, withGeoTransform, {"BIGTIFF=YES"});
  Create(u"bigendian.tif", 32633, withGeoTransform, {"ENDIANNESS=BIG"});
  Create(u"other.tif", 32634, withGeoTransform);
  Create(u"degrees.tif", 4326, withGeoTransform);
  Create(u"feet.tif", 2225, withGeoTransform);
  Create(u"grads.tif", 27561, withGeoTransform);
  CPLSetConfigOption("OSR_USE_NON_DEPRECATED", "NO");
  Create(u"outdated.tif", 3359, withGeoTransform);
  CPLSetConfigOption("OSR_USE_NON_DEPRECATED", nullptr);
  Create(u"heights.tif", 9518, withGeoTransform);  // with a vertical datum
  Create(u"sidefile.tif", 32633, withGeoTransform);
  WriteFile(PathOf(u"sidefile.tif.aux.xml"), "<PAMDataset><SRS>EPSG:3035</SRS></PAMDataset>");
  Create(u"table.tif", 32633, !withGeoTransform);
  WriteFile(
      PathOf(u"table.tab"),
      "!table\n!version 300\n!charset WindowsLatin1\n\nDefinition Table\n  File \"table.tif\"\n  Type \"RASTER\"\n"
      "  (10,50) (0,0) Label \"Pt 1\",\n  (12,50) (2,0) Label \"Pt 2\",\n  (12,48) (2,2) Label \"Pt 3\"\n"
      "  CoordSys Earth Projection 1, 104\n  Units \"degree\"\n");
  std::set<ISpatialReference*> different;
  for (const TextView name :
       {u"a.tif", u"b.tif", u"large.tif", u"bigendian.tif", u"other.tif", u"degrees.tif", u"feet.tif", u"grads.tif",
        u"outdated.tif", u"heights.tif", u"sidefile.tif", u"table.tif", u"a.tif"}) {
    const ComPtr<ISpatialReference> own = Open(name)->About().reference, stated = StatedIn(PathOf(name));
    EXPECT_TRUE(own) << ToUtf8(name);
    EXPECT_EQ(own.Get(), stated.Get()) << ToUtf8(name);  // equal definitions share one object
    different.insert(own.Get());
  }
  EXPECT_EQ(different.size(), 9U);  // the first four files have the same reference
}

// If a band has no unit, GDAL returns the height unit of the file's reference, like for heights.tif. So does the
// library.
TEST_F(ReferencesOfFiles, DoNotReplaceTheUnitOfTheFile) {
  const auto open = [this](TextView name, GDALAccess access) {
    return GDALDatasetUniquePtr(GDALDataset::FromHandle(GDALOpen(ToNative(PathOf(name)).c_str(), access)));
  };
  Create(u"none.tif", 32633, withGeoTransform);
  Create(u"own.tif", 32633, withGeoTransform);
  open(u"own.tif", GA_Update)->GetRasterBand(1)->SetUnitType("m");
  Create(u"sidefile.tif", 32633, withGeoTransform);
  open(u"sidefile.tif", GA_ReadOnly)->GetRasterBand(1)->SetUnitType("K");
  Create(u"heights.tif", 9518, withGeoTransform);
  for (const TextView name : {u"none.tif", u"own.tif", u"sidefile.tif", u"heights.tif"}) {
    const String stated = FromUtf8(open(name, GA_ReadOnly)->GetRasterBand(1)->GetUnitType());
    Variant own;
    Open(name)->GetBandProperty(c_name_ValueUnit, 0, &own);
    EXPECT_EQ(IsEmpty(own) ? String() : To<String>(own), stated) << ToUtf8(name);
    EXPECT_EQ(stated.empty(), name == u"none.tif") << ToUtf8(name);
  }
}

}  // namespace
}  // namespace tovi::test
