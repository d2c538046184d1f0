// Statistics and histograms that are written into the side file of a raster.
#include <sys/resource.h>

#include <csignal>

#include "platform/host/rasters/StatisticsLists.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

constexpr std::int32_t ofAllPixels = 0;  // instead of the level of an overview

class StoredStatistics : public FolderTest {
 protected:
  StoredStatistics() {
    Store(u"a.tif", {.columns = 4, .rows = 1, .type = rstS16, .bands = {{-1, 1, 1, 3}, {5, 5, 9, 9}}});
  }
  // Read the statistics from the file, which is opened again.
  BandStatistics Statistics(std::int32_t band) const { return RecordOf(Open(u"a.tif")->Statistics(band).Get()); }
  BandHistogram Histogram(std::int32_t band) const { return RecordOf(Open(u"a.tif")->Histogram(band).Get()); }
};

TEST_F(StoredStatistics, AreComputedReplacedAndDeleted) {
  const auto dataset = Open(u"a.tif");
  const auto edit = dataset.Query<IRasterDatasetEdit3>();
  ASSERT_EQ(dataset->ComputeStatisticsForBands(Variant(0)), S_OK);
  EXPECT_EQ(Statistics(0).mean, 1);
  EXPECT_NEAR(Statistics(0).standardDeviation, std::sqrt(2), 1e-12);
  EXPECT_EQ(Histogram(0).low, -1);
  EXPECT_EQ(Histogram(0).counts, (std::vector<double>{1, 0, 2, 0, 1}));
  EXPECT_FALSE(Statistics(1).isValid);

  // Only of every second column, and without the value 9. The second pass counts the histograms.
  ASSERT_EQ(edit->ComputeStatsHistograms(/*skipX=*/2, /*skipY=*/1, /*ignored=*/Variant(9), /*secondPass=*/VARIANT_TRUE),
            S_OK);
  EXPECT_EQ(Statistics(1).maximum, 5);
  EXPECT_EQ(Statistics(1).skipFactorX, 2);

  const auto band = dataset->Band(1).Query<IRasterBandEdit2>();
  ASSERT_EQ(band->SetStatistics(MakeStatistics({.isValid = true, .minimum = 0, .maximum = 100})), S_OK);
  EXPECT_EQ(Statistics(1).maximum, 100);
  EXPECT_FALSE(Statistics(1).HasMoments());          // mean and standard deviation are not set
  EXPECT_EQ(Histogram(1).counts, std::vector{1.0});  // still that of the only counted pixel, a 5

  ASSERT_EQ(edit->DeleteStatsHistograms(), S_OK);
  EXPECT_FALSE(dataset->Statistics(0));
  EXPECT_FALSE(Statistics(0).isValid);
  EXPECT_TRUE(Histogram(1).counts.empty());
  EXPECT_EQ(edit->ComputeStatsHistograms(/*skipX=*/0, 1, Variant(), VARIANT_TRUE), E_INVALIDARG);
  EXPECT_EQ(dataset->ComputeStatisticsForBands(Variant(2)), E_INVALIDARG);
}

TEST_F(StoredStatistics, ThatCannotBeWrittenAreStillInMemory) {
  const auto dataset = Open(u"a.tif");
  std::filesystem::remove(ToNative(PathOf(u"a.tif.aux.xml")));
  MakeFolder(PathOf(u"a.tif.aux.xml"));  // takes the place of the side file
  EXPECT_EQ(dataset.Query<IRasterDatasetEdit3>()->ComputeStatistics(ofAllPixels), S_FALSE);
  EXPECT_EQ(RecordOf(dataset->Statistics(1).Get()).mean, 7);
}

TEST_F(StoredStatistics, AndPropertiesStayWithFilesOfAnyFormat) {
  const Picture picture{.columns = 4, .rows = 1, .type = rstU8, .bands = {{1, 2, 3, 4}}};
  for (const char16_t* name :
       {u"b.tif", u"b.img", u"c.bil", u"d.mrf", u"e.gpkg", u"f.nc", u"g.jp2", u"h.png", u"i.zrf"})
    ASSERT_EQ(SaveRaster(*MakeRaster(picture), PathOf(name), {.format = name == TextView(u"i.zrf") ? u"ZRF" : u""}),
              S_OK)
        << ToUtf8(name);
  const std::string_view list =
      "<VRTDataset rasterXSize='4' rasterYSize='1'><VRTRasterBand dataType='Byte' band='1'><SimpleSource>"
      "<SourceFilename relativeToVRT='1'>b.tif</SourceFilename></SimpleSource></VRTRasterBand></VRTDataset>";
  ASSERT_EQ(WriteFile(PathOf(u"j.vrt"), list), S_OK);
  for (const char16_t* name :
       {u"b.tif", u"b.img", u"c.bil", u"d.mrf", u"e.gpkg", u"f.nc", u"g.jp2", u"h.png", u"i.zrf", u"j.vrt"}) {
    SCOPED_TRACE(ToUtf8(name));
    // If GDAL cannot store a value, the call must fail instead of losing it silently.
    const bool keepsStatistics = name != TextView(u"e.gpkg"), keepsProperties = name != TextView(u"f.nc");
    const auto dataset = Open(name);
    const auto band = dataset->Band(0).Query<IRasterBandEdit2>();
    const BandStatistics put{.isValid = true, .minimum = 0, .maximum = 100, .mean = 2, .standardDeviation = 1};
    EXPECT_EQ(band->SetStatistics(MakeStatistics(put)), keepsStatistics ? S_OK : E_FAIL);
    EXPECT_EQ(dataset->SetProperty(u"Sensor", Variant(u"Eye")), keepsProperties ? S_OK : E_FAIL);
    const auto changed = Open(name);
    EXPECT_EQ(RecordOf(changed->Statistics(0).Get()).maximum, keepsStatistics ? 100 : 0);
    Variant sensor;
    EXPECT_EQ(changed->GetProperty(u"Sensor", &sensor), keepsProperties ? S_OK : S_FALSE);
    EXPECT_EQ(To<String>(sensor), keepsProperties ? u"Eye" : u"");
    EXPECT_EQ(Read(changed->FullRaster(), 0), (Values{1, 2, 3, 4}));
  }
}

// Limits the size of files, to simulate a full disk.
class FullDisk {
 public:
  explicit FullDisk(rlim_t mostBytes) {
    std::signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &m_before);
    const rlimit limit{mostBytes, m_before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_before); }
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;

 private:
  rlimit m_before{};
};

// The side file with the statistics also contains the image's georeferencing, which must not be lost.
TEST_F(StoredStatistics, AndPropertiesChangeTheSideFileAtOnceOrNotAtAll) {
  Store(u"a.png", {.columns = 4, .rows = 1, .type = rstU8, .bands = {{1, 2, 3, 4}}});
  const std::string_view place = "<PAMDataset><GeoTransform>500, 10, 0, 900, 0, -10</GeoTransform></PAMDataset>\n";
  ASSERT_EQ(WriteFile(PathOf(u"a.png.aux.xml"), place), S_OK);
  const auto dataset = Open(u"a.png");
  const auto edit = dataset.Query<IRasterDatasetEdit3>();
  for (const rlim_t mostBytes : {0, 20, 150}) {
    const FullDisk full(mostBytes);
    EXPECT_EQ(edit->ComputeStatistics(ofAllPixels), S_FALSE) << mostBytes;
    EXPECT_LT(dataset->SetProperty(u"Sensor", Variant(String(200, u'x'))), 0) << mostBytes;
    EXPECT_EQ(BytesOf(u"a.png.aux.xml"), place) << mostBytes;
  }
  ASSERT_EQ(edit->ComputeStatistics(ofAllPixels), S_OK);
  ASSERT_EQ(dataset->SetProperty(u"Sensor", Variant(u"Eye")), S_OK);
  const auto changed = Open(u"a.png");
  EXPECT_EQ(RecordOf(changed->Statistics(0).Get()).mean, 2.5);
  EXPECT_EQ(changed->About().extent.xmin, 500);
  Variant sensor;
  ASSERT_EQ(changed->GetProperty(u"Sensor", &sensor), S_OK);
  EXPECT_EQ(To<String>(sensor), u"Eye");
}

}  // namespace
}  // namespace tovi::test
