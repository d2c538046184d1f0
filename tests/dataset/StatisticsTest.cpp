// Statistics and histograms of chains, compared with those that numpy computes from the same pixels.
#include <cmath>
#include <cstdio>
#include <fstream>
#include <random>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/toolkit/arguments/Template.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Prints minimum, maximum, mean, standard deviation and count of a band, and its histogram with a bin for each value,
// or 2048 bins if there are more values.
constexpr char numpy[] = R"(
import sys
import numpy as np
from osgeo import gdal
file = gdal.Open(sys.argv[1])
band = file.GetRasterBand(1)
pixels = band.ReadAsArray()
valid = (band.GetMaskBand().ReadAsArray() != 0) & (pixels == pixels)
for ignored in sys.argv[2:]:
    valid &= pixels != float(ignored)
v = pixels[valid].astype(float)
low, high = v.min(), v.max()
if pixels.dtype == np.uint8:
    low, high = 0, 255
whole = pixels.dtype.kind in "iu" and high - low < 2048
bins = np.arange(low, high + 2) if whole else np.linspace(low, high, 2049)
counts, edges = np.histogram(v, bins)
print(*(repr(float(x)) for x in (v.min(), v.max(), v.mean(), v.std(), v.size, edges[0], edges[-1], *counts)))
)";

// Each test stores a small raster, binds a chain to it and computes through the chain's edit
// interfaces. The two halves of the check are kept apart: ComputeWithNumpy gives the expected
// numbers as a flat list and Expect compares a dataset's first band with that list.
class Statistics : public FolderTest {
 protected:
  // Returns the numbers in the order in which the script prints them: minimum, maximum, mean,
  // standard deviation, count, the two outer edges of the histogram, and from index 7 on the
  // counts of the bins. The values in `more`, separated by spaces, become further arguments of the
  // script, which leaves them out.
  std::vector<double> ComputeWithNumpy(const String& file, const std::string& more = {}) const {
    const std::string script = ToNative(PathOf(u"summary.py")), result = ToNative(PathOf(u"numbers"));
    // The temporary stream closes at the end of this statement, so the script is completely
    // written before Python starts.
    std::ofstream(script) << numpy;
    const std::string command = "/usr/bin/python3 " + script + " " + ToNative(file) + " " + more + " > " + result;
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::ifstream numbers(result);
    // Reading stops at the end or at the first text that is no number. A failed script thus gives
    // a short or empty list, which Expect rejects. As repr prints doubles so that they can be read
    // back exactly, comparing for equality is possible.
    return {std::istream_iterator<double>(numbers), {}};
  }

  // Checks band 0 only. Statistics and histogram must already exist, because their pointers are
  // used without a check.
  static void Expect(const BasicRasterDataset& dataset, const std::vector<double>& expected) {
    // Seven leading numbers and at least one bin must be there before the list is indexed below.
    ASSERT_GT(expected.size(), 7u);
    BandStatistics statistics;
    BandHistogram histogram;
    ASSERT_EQ(dataset.Statistics(0)->get_Values(&statistics), S_OK);
    ASSERT_EQ(dataset.Histogram(0)->get_Values(&histogram), S_OK);
    EXPECT_EQ(statistics.minimum, expected[0]);
    EXPECT_EQ(statistics.maximum, expected[1]);
    // Minimum and maximum are pixel values and must match exactly, but mean and deviation depend
    // on the order of the additions. The tolerance is relative: a mean near 1e6 may be off by
    // about 1e-7.
    EXPECT_NEAR(statistics.mean, expected[2], std::abs(expected[2]) * 1e-13);
    EXPECT_NEAR(statistics.standardDeviation, expected[3], expected[3] * 1e-13);
    EXPECT_EQ(statistics.pixelCount, expected[4]);
    EXPECT_EQ(histogram.low, expected[5]);
    EXPECT_EQ(histogram.high, expected[6]);
    // With four iterators the lengths are compared too, so a histogram with more or fewer bins
    // than that of numpy fails.
    EXPECT_TRUE(std::equal(histogram.counts.begin(), histogram.counts.end(), expected.begin() + 7, expected.end()));
  }

  // A raster wider than a tile, with missing pixels.
  String StoreNoise(rstPixelType type, double mean, double spread, bool hasHoles = true) const {
    // The fixed seed gives the same pixels in each run.
    std::mt19937 random(7);
    std::normal_distribution<double> noise(mean, spread);
    Values values(1100 * 200);
    // With holes, about one pixel in ten keeps its initial value and is the missing one. Integer
    // types need rounded noise, so that the stored pixels do not depend on how a fraction is
    // converted.
    for (auto& value : values)
      if (!hasHoles || random() % 10) value = IsInteger(type) ? std::round(noise(random)) : noise(random);
    return Store(u"noise.tif", {.columns = 1100, .rows = 200, .type = type, .bands = {values}});
  }
};

TEST_F(Statistics, EqualThoseOfNumpy) {
  // The cases reach each way of choosing bins: bytes have the fixed range 0 to 255, the 16-bit
  // noise around 5000 spans fewer than 2048 values and gets a bin for each, while a spread of 2000
  // exceeds that and gets 2048 bins, as do the floating-point types.
  const struct {
    rstPixelType type;
    double mean, spread;
  } cases[] = {{rstU8, 120, 20}, {rstU16, 5000, 100}, {rstS16, -1000, 2000}, {rstF32, 1e6, 3}, {rstF64, 0, 1e-3}};
  for (const auto& [type, mean, spread] : cases) {
    SCOPED_TRACE(int{type});
    const String file = StoreNoise(type, mean, spread);
    const auto chain = Chain("IdentityFunction", {{u"Raster", file}});
    // A new chain has no statistics until they are computed, so the numbers compared below cannot
    // come from elsewhere.
    EXPECT_EQ(chain->Statistics(0), nullptr);
    ASSERT_EQ(chain.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK);
    Expect(*chain, ComputeWithNumpy(file));
  }
}

TEST_F(Statistics, OmitIgnoredValues) {
  const String file = StoreNoise(rstS16, 0, 3);
  const auto chain = Chain("IdentityFunction", {{u"Raster", file}});
  // With a mean of 0 and a spread of 3, both values are frequent and lie inside the range. Leaving
  // them out changes count, mean and deviation and empties two bins, but not the outer edges.
  const double ignored[] = {0, 2};
  ASSERT_EQ(chain.Query<IRasterDatasetEdit3>()->ComputeStatsHistograms(/*skipX=*/1, /*skipY=*/1, MakeArray(ignored),
                                                                       /*secondPass=*/VARIANT_TRUE),
            S_OK);
  Expect(*chain, ComputeWithNumpy(file, "0 2"));
}

TEST_F(Statistics, CanBeComputedFromASampleOfOneBand) {
  Values wide(64);
  // Pixel 29 is in row 3 and column 5, so it gets 29 / 16 * 2 + 5 / 4 = 2 + 1 = 3. The eight cells
  // hold 0 to 7, whose mean is 3.5.
  for (std::size_t i = 0; i < 64; ++i) wide[i] = static_cast<double>(i / 16 * 2 + i % 8 / 4);  // cells of 4 x 2 pixels
  const auto chain =
      Chain("IdentityFunction",
            {{u"Raster", Store(u"wide.tif", {.columns = 8, .rows = 8, .type = rstU16, .bands = {wide, wide}})}});
  const auto edit = chain.Query<IRasterDatasetEdit3>();
  // Skipping 4 columns and 2 rows takes one pixel of each cell. The mean equals that of the whole
  // band, so it is the count of 8 instead of 64 that shows the sampling.
  ASSERT_EQ(chain->Band(1).Query<IRasterBandEdit2>()->ComputeStatsHistograms(/*skipX=*/4, /*skipY=*/2, /*ignored=*/{},
                                                                             /*secondPass=*/VARIANT_TRUE),
            S_OK);
  // Starts as true, so that a call that leaves it untouched fails the check below.
  VARIANT_BOOL has = VARIANT_TRUE;
  chain->Band(0)->get_HasStatistics(&has);
  EXPECT_FALSE(has);
  BandStatistics statistics;
  ASSERT_EQ(chain->Statistics(1)->get_Values(&statistics), S_OK);
  EXPECT_EQ(statistics.pixelCount, 8);
  EXPECT_EQ(statistics.mean, 3.5);
  EXPECT_EQ(statistics.skipFactorX, 4);
  EXPECT_EQ(statistics.skipFactorY, 2);

  ASSERT_EQ(chain->ComputeStatisticsForBands(Variant(u"0, -1, 7")), S_OK);  // ignores bands that do not exist
  // Band 0 is now computed from its 64 pixels, although the same list named two bands that do not
  // exist.
  ASSERT_EQ(chain->Statistics(0)->get_Values(&statistics), S_OK);
  EXPECT_EQ(statistics.pixelCount, 64);
  // An empty list is an error and does not stand for the whole dataset.
  EXPECT_EQ(chain->ComputeStatisticsForBands(Variant()), E_INVALIDARG);
  EXPECT_EQ(edit->ComputeStatsHistograms(/*skipX=*/0, /*skipY=*/1, /*ignored=*/{}, /*secondPass=*/VARIANT_TRUE),
            E_INVALIDARG);
  EXPECT_EQ(edit->ComputeStatistics(/*level=*/20), S_OK);  // of one pixel in 2^20 columns and rows, so one remains
  ASSERT_EQ(edit->DeleteStatsHistograms(), S_OK);
  chain->Band(1)->get_HasStatistics(&has);
  EXPECT_FALSE(has);
}

// Computing succeeds even if both pixels are missing, and a statistics object exists afterwards.
// Only S_FALSE from get_Values and the count of 0 tell that there is nothing in it, and S_FALSE
// passes a check for failure.
TEST_F(Statistics, OfBandsWithoutPixelsAreInvalid) {
  const String file = Store(u"empty.tif", {.columns = 2, .rows = 1, .type = rstU16, .bands = {{hole, hole}}});
  const auto chain = Chain("IdentityFunction", {{u"Raster", file}});
  ASSERT_EQ(chain.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK);
  BandStatistics statistics;
  EXPECT_EQ(chain->Statistics(0)->get_Values(&statistics), S_FALSE);
  EXPECT_EQ(statistics.pixelCount, 0);
}

// A template that was bound to another raster before must not keep its statistics.
TEST_F(Statistics, StayWithTheirRaster) {
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  const auto variable = Create<IRasterFunctionVariable>(CLSID_RasterFunctionVariable);
  // The variable has a name but no value, so each bind below can supply another raster under that
  // name.
  variable->put_Name(u"Raster");
  chain->put_Function(CreateFunction("IdentityFunction"));
  chain->put_Arguments(CreateArguments("IdentityFunction", {{u"Raster", variable}}));
  chain->put_Properties(MakePropertySet());
  for (const double value : {1, 5}) {
    ComPtr<BasicRasterDataset> dataset;
    const auto raster = MakeRaster({.columns = 1, .rows = 1, .bands = {{value}}});
    ASSERT_EQ(MakeFunctionDataset(chain.Query<IRasterFunction>(), raster->Identity(), dataset), S_OK);
    // The second pass matters here: the first one has computed statistics through the same
    // template, and they must not appear for the raster with the value 5.
    EXPECT_EQ(dataset->Statistics(0), nullptr);
    ASSERT_EQ(dataset.Query<IRasterDatasetEdit3>()->ComputeStatistics(/*level=*/0), S_OK);
  }
}

TEST_F(Statistics, ColormapsAreChangedAndDeleted) {
  const String file = Store(u"a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{0, 1}}});
  const auto coloured = SaveChain(Chain("IdentityFunction", {{u"Raster", file}}), u"coloured.zfr");
  const auto colormap = Create<IRasterColormap>(CLSID_RasterColormap);
  Variant colours = MakeArray(VT_I4, 2);
  ArrayElements<std::int32_t>(colours, VT_I4)[1] = -1;  // white
  colormap->put_Colors(colours);
  ASSERT_EQ(coloured.Query<IRasterDatasetEdit3>()->AlterColormap(colormap), S_OK);
  // Opening the file again shows that the change was saved and not only made in the open dataset.
  EXPECT_NE(Open(u"coloured.zfr")->Colormap(), nullptr);

  // The second chain has no colormap of its own and shows that of its input. Deleting it must
  // therefore hide the inherited one, also after reopening, without touching the input's file.
  const auto plain = SaveChain(Chain("IdentityFunction", {{u"Raster", PathOf(u"coloured.zfr")}}), u"plain.zfr");
  EXPECT_NE(plain->Colormap(), nullptr);
  ASSERT_EQ(plain.Query<IRasterDatasetEdit3>()->DeleteColormap(), S_OK);
  EXPECT_EQ(plain->Colormap(), nullptr);
  EXPECT_EQ(Open(u"plain.zfr")->Colormap(), nullptr);
  EXPECT_NE(Open(u"coloured.zfr")->Colormap(), nullptr);
}

TEST_F(Statistics, StoredWithTheInputAreUsedByChains) {
  const String file = StoreNoise(rstU8, 90, 10, /*hasHoles=*/false);
  const std::vector<double> expected = ComputeWithNumpy(file);
  // With -stats GDAL keeps the statistics for the file, so this has to run before the file is
  // opened below.
  ASSERT_EQ(std::system(("gdalinfo -stats -hist " + ToNative(file) + " > /dev/null").c_str()), 0);
  // Nothing is computed here: both the file itself and a chain above it must offer what was
  // stored.
  for (const auto& dataset : {Open(u"noise.tif"), Chain("IdentityFunction", {{u"Raster", file}})}) {
    BandStatistics statistics;
    BandHistogram histogram;
    ASSERT_EQ(dataset->Statistics(0)->get_Values(&statistics), S_OK);
    ASSERT_EQ(dataset->Histogram(0)->get_Values(&histogram), S_OK);
    EXPECT_NEAR(statistics.mean, expected[2], 1e-9);
    EXPECT_EQ(histogram.low, 0);
    // The upper edge is exclusive: 256 bins of width 1 begin at 0, the last one holding the value
    // 255.
    EXPECT_EQ(histogram.high, 256);
    EXPECT_TRUE(std::equal(histogram.counts.begin(), histogram.counts.end(), expected.begin() + 7, expected.end()));
  }
}

}  // namespace
}  // namespace tovi::test
