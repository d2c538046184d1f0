/*
 * Runs "RasterCacheFunction" on small sources and checks both the pixels it returns and the files
 * it leaves in the folder "caches". The fixture stores a source with StoreNumbers, turns its path
 * into arguments with On, and counts the resulting files with CountFiles. Tests reveal whether
 * pixels come from the cache or the source by changing the source, deleting the folder or counting
 * reads between two calls. Two datasets defined here replace stored files where a test must act
 * during a read or needs several slices. Cached tiles appear only after a read in whole tiles, so
 * such a read comes before the checks of files.
 */
#include "functions/expression/RasterCacheFunctionArguments.h"

#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/toolkit/chains/TileCache.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

constexpr char cacheFunction[] = "RasterCacheFunction";
constexpr std::int32_t cachedTileSide = 256;  // only whole tiles are cached, and other blocks come from the source

class RasterCache : public FolderTest {
 protected:
  // Stores 600 × 300 cells with different values, some of which are missing.
  String StoreNumbers(TextView name, double first) const {
    // Cells start out missing and the loop fills in the others. Cells 5, 102, 199 and so on stay
    // missing, while cells 0 and 1 hold first and first + 1, which several tests compare.
    Values pixels(600 * 300);
    for (std::size_t i = 0; i < pixels.size(); ++i)
      if (i % 97 != 5) pixels[i] = first + static_cast<double>(i);
    return Store(name, {.columns = 600, .rows = 300, .type = rstS32, .bands = {pixels}, .reference = "EPSG:32633"});
  }
  Named On(const String& path, const Named& more = {}) const {
    Named all{{u"Raster", path}, {u"CacheLocation", PathOf(u"caches")}};
    // The additional values go after the two standard ones, so a test can add a CacheName without
    // repeating the path and the location.
    all.insert(all.end(), more.begin(), more.end());
    return all;
  }
  void ExpectRefusal(const Named& values, const char* reason) const {
    ComPtr<BasicRasterDataset> dataset;
    // Any failure code is accepted here. The reason is checked by a part of the error text.
    EXPECT_LT(Bind(cacheFunction, values, dataset), 0);
    EXPECT_NE(ToUtf8(ErrorText()).find(reason), std::string::npos) << ToUtf8(ErrorText());
  }
  std::size_t CountFiles(TextView name, const char* extension) const {
    std::size_t count = 0;
    std::error_code error;
    // Passing an error code makes a folder that cannot be opened an empty range, so the count is 0
    // and no exception is thrown. Extensions are compared with their dot.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(ToNative(PathOf(name)), error))
      count += entry.path().extension() == extension;
    return count;
  }
};

TEST_F(RasterCache, HoldsThePixelsOfItsSource) {
  const String path = StoreNumbers(u"a.tif", 0);
  // The expected values must be read now, because the file is overwritten further down.
  const Values expected = Read(Open(u"a.tif")->FullRaster());
  const auto output = Apply(cacheFunction, On(path));
  ExpectConsistentReads(output);
  // Reading in blocks of 256 cells matches the tiles, so this call goes through the cache: 600 ×
  // 300 cells need 3 × 2 tiles.
  ExpectValues(Read(output, 0, cachedTileSide), expected);
  EXPECT_EQ(CountFiles(u"caches/cache", ".tif"), 1U);  // 600 × 300 cells fit into one file
  EXPECT_EQ(CountFiles(u"caches", ".lock"), 0U);

  // A new function reads the same files instead of the source.
  const auto again = Apply(cacheFunction, On(path));
  // The source is replaced by ones, but gets its old time back, so its time does not reveal the
  // change. Reading ones afterwards would mean that the source was used, and the old numbers prove
  // that the files were.
  const auto changed = std::filesystem::last_write_time(ToNative(path));
  Store(u"a.tif",
        {.columns = 600, .rows = 300, .type = rstS32, .bands = {Values(600 * 300, 1.0)}, .reference = "EPSG:32633"});
  std::filesystem::last_write_time(ToNative(path), changed);
  ExpectValues(Read(again, 0, cachedTileSide), expected);
}

TEST_F(RasterCache, DistinguishesSources) {
  // Both sources have the same size, type and reference, and differ in path and values only. Tiles
  // filed by the shape of the raster alone would be mixed up.
  const String first = StoreNumbers(u"a.tif", 0), second = StoreNumbers(u"b.tif", 7);
  const auto a = Apply(cacheFunction, On(first)), b = Apply(cacheFunction, On(second));
  EXPECT_EQ(Read(a, 0, cachedTileSide)[0], 0);
  EXPECT_EQ(Read(b, 0, cachedTileSide)[0], 7);
  // The first source is read again after the second one, to show that the tiles of b have not
  // replaced those of a.
  EXPECT_EQ(Read(a, 0, cachedTileSide)[1], 1);
  // A source with other data is treated as another source.
  StoreNumbers(u"a.tif", 50);
  // Moving the time ahead by an hour makes the change visible even if both versions were written
  // within the resolution of the file system's clock.
  std::filesystem::last_write_time(ToNative(first),
                                   std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
  EXPECT_EQ(Read(Apply(cacheFunction, On(first)), 0, cachedTileSide)[0], 50);
}

TEST_F(RasterCache, ReadsTheSourceIfItCannotStoreTiles) {
  const String path = StoreNumbers(u"a.tif", 0);
  const Values expected = Read(Open(u"a.tif")->FullRaster());
  // The name "none" turns storing off, but the pixels must still be right.
  ExpectValues(Read(Apply(cacheFunction, On(path, {{u"CacheName", u"none"}})), 0, cachedTileSide), expected);
  const auto output = Apply(cacheFunction, On(path));
  ExpectValues(Read(output, 0, 100), expected);  // not aligned with tiles
  // The view is changed on a copy, so that output keeps its own grid.
  const auto moved = output->Copy();
  // Both edges move by the same amount, which keeps the width but puts the cells half a cell away
  // from those of the tiles. The pixels of this read are not compared, only its effect on the
  // folder.
  moved->view.grid.extent.xmin += 0.5;
  moved->view.grid.extent.xmax += 0.5;
  moved->view.resampling = rstNearest;
  Read(moved, 0, cachedTileSide);
  // This single check covers the three reads above, since any of them would have created the
  // folder by storing a tile.
  EXPECT_FALSE(FileExists(PathOf(u"caches")));
}

TEST_F(RasterCache, ClearsItsOwnFoldersOnly) {
  const String path = StoreNumbers(u"a.tif", 0);
  // One file lies beside the cache folder and one in a neighbouring folder, to show how far
  // clearing reaches.
  MakeFolder(PathOf(u"caches/project"));
  WriteFile(PathOf(u"caches/letter.txt"), std::string("kept"));
  ASSERT_EQ(WriteFile(PathOf(u"caches/project/letter.txt"), std::string("kept")), S_OK);
  const auto function = CreateFunction(cacheFunction);
  const auto arguments = CreateArguments(cacheFunction, On(path));
  ComPtr<BasicRasterDataset> dataset;
  ASSERT_EQ(MakeFunctionDataset(function, arguments, dataset), S_OK) << ToUtf8(ErrorText());
  // Without this read there would be no cache folder, and the check after clearing would prove
  // nothing.
  Read(dataset->FullRaster(), 0, cachedTileSide);
  EXPECT_TRUE(FileExists(PathOf(u"caches/cache")));
  EXPECT_EQ(dataset.Query<IFunctionRasterDataset>()->ClearCache(), S_OK);
  EXPECT_FALSE(FileExists(PathOf(u"caches/cache")));
  EXPECT_EQ(BytesOf(u"caches/project/letter.txt"), "kept");

  // A folder that exists but was not made as a cache is refused by its content, a name that leads
  // out of the location by its form, and a missing location by its argument.
  ExpectRefusal(On(path, {{u"CacheName", u"project"}}), "no cache");
  ExpectRefusal(On(path, {{u"CacheName", u"../elsewhere"}}), "CacheName");
  ExpectRefusal({{u"Raster", path}}, "CacheLocation");
}

TEST_F(RasterCache, CanBeClearedWhileItIsInUse) {
  const String first = StoreNumbers(u"a.tif", 0), second = StoreNumbers(u"b.tif", 7);
  const Values expected = Read(Open(u"a.tif")->FullRaster());
  // Chain returns the dataset, which is needed to call ClearCache, whereas Apply returns a raster.
  // The first two readers share a source, so three readers produce two files.
  const auto cleared = Chain(cacheFunction, On(first));
  const auto same = Apply(cacheFunction, On(first)), other = Apply(cacheFunction, On(second));
  for (const auto& reader : {cleared->FullRaster(), same, other}) Read(reader, 0, cachedTileSide);
  EXPECT_EQ(CountFiles(u"caches", ".tif"), 2U);
  ASSERT_EQ(cleared.Query<IFunctionRasterDataset>()->ClearCache(), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(CountFiles(u"caches", ".tif"), 1U) << "The tiles of another source stay.";
  // This reader was created before its files were deleted and must still deliver the right pixels.
  ExpectValues(Read(same, 0, cachedTileSide), expected);
  EXPECT_EQ(Read(other, 0, cachedTileSide)[0], 7);
}

// A source that clears the cache whenever it is read, like another process might, so its tiles are deleted before they
// are used.
class CacheClearingSource final : public BasicRasterDataset {
 public:
  explicit CacheClearingSource(String cache) : m_cache(std::move(cache)) {
    // The raster serves only as a description of size, type and reference. Its zeros differ from
    // the 7 that ReadPixels delivers, so they would be noticed in the result.
    m_about = MakeRaster({.columns = 300, .rows = 2, .bands = {Values(600, 0.0)}, .reference = "EPSG:32633"})
                  ->view.Dataset()
                  ->About();
    m_about.isComputed = true;
    m_about.cells = Cells::OfReaderOnAnyMap;
  }
  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster&, PixelBlock& block) override {
    // The folder is deleted during the read, which is after the cache has asked for the pixels and
    // before it can use a tile made from them.
    DeleteFolder(m_cache);
    block.SetAllValid();
    // The block is written as doubles, so the pixel type in the description has to be the 64-bit
    // floating-point one.
    const std::span pixels(reinterpret_cast<double*>(block.Pixels(0)), static_cast<std::size_t>(block.Count()));
    std::ranges::fill(pixels, 7);
    return S_OK;
  }

 private:
  const String m_cache;
};

TEST_F(RasterCache, ReadsTheSourceIfTilesAreDeletedBeforeUse) {
  const auto source = Make<CacheClearingSource>(PathOf(u"caches"));
  const Named arguments{{u"Raster", ValueOf(source->FullRaster())}, {u"CacheLocation", PathOf(u"caches")}};
  ExpectValues(Read(Apply(cacheFunction, arguments), 0, cachedTileSide), Values(600, 7.0));
}

TEST_F(RasterCache, ReturnsTilesAsFiles) {
  const String path = StoreNumbers(u"a.tif", 0);
  const auto function = CreateFunction(cacheFunction);
  const auto cache = function.Query<IRasterCacheFunction>();
  Variant tile;
  // A tile cannot be requested before Bind has supplied a source, and the code says so by
  // "pending" and not by "invalid argument".
  EXPECT_EQ(cache->GetTile(/*level=*/0, /*row=*/0, /*column=*/1, /*slice=*/0, &tile), E_PENDING);
  ASSERT_EQ(function->Bind(CreateArguments(cacheFunction, On(path))), S_OK);
  // The source has a single slice with index 0, so 1 is out of range. Row and column 9 would start
  // at cell 9 × 256 = 2304, far outside the 600 × 300 cells.
  EXPECT_EQ(cache->GetTile(0, 0, 1, 1, &tile), E_INVALIDARG);
  EXPECT_LT(cache->GetTile(0, 9, 9, 0, &tile), 0);
  ASSERT_EQ(cache->GetTile(0, 0, 1, 0, &tile), S_OK) << ToUtf8(ErrorText());
  // The variant holds the bytes of a complete TIFF file, so writing them unchanged gives a raster
  // that can be opened.
  ASSERT_EQ(WriteFile(PathOf(u"tile.tif"), ArrayElements<char>(tile, VT_UI1)), S_OK);
  const auto pixels = Open(u"tile.tif")->FullRaster();
  EXPECT_EQ(pixels->view.grid.columns, 256);
  // Column 1 of the tiles starts at cell 256 of the first row, so its second pixel is cell 257,
  // which has the value 257.
  EXPECT_EQ(Read(pixels)[1], 257);

  ComPtr<IRasterDataset3> opened;
  // Without a name, the default folder "cache" is used, and the code of the requested reference is
  // appended to it, which keeps tiles of different references apart.
  ASSERT_EQ(cache->OpenCache(/*name=*/nullptr, MakeSpatialReference("EPSG:3857"), &opened), S_OK)
      << ToUtf8(ErrorText());
  BString folder;
  opened->get_CompleteName(&folder);
  EXPECT_NE(ToUtf8(folder.Text()).find("/caches/cache_3857/"), std::string::npos) << ToUtf8(folder.Text());
  // Tile 40 is in packet 0xa, and tile 1021 in packet 0xff, because packets have 4 × 4 tiles.
  EXPECT_EQ(FormatLockPath(u"f", /*variable=*/{}, /*level=*/3, 40, 1021, /*slice=*/-1), u"f/L03_R000aC00ff.lock");
  EXPECT_EQ(FormatLockPath(u"f", u"temp", /*level=*/3, 40, 1021, /*slice=*/2), u"f/temp_S0002_L03_R000aC00ff.lock");
}

// Each slice of the variable "a" is filled with its time, and "floor", which has no dimensions, with -1.
class Days final : public BasicRasterDataset {
 public:
  Days() {
    m_about = MakeRaster({.columns = 300, .rows = 2, .bands = {Values(600, 0.0)}, .reference = "EPSG:32633"})
                  ->view.Dataset()
                  ->About();
    m_about.isComputed = true;
    m_about.cells = Cells::OfReaderOnAnyMap;
    // The three times of "a" have the indices 0 to 2, and "floor" follows as index 3.
    m_about.slices = Make<MultidimensionalInfo>(
        CubeInfo{{{.name = u"a", .dimensions = {{u"StdTime", {{1, 1}, {2, 2}, {3, 3}}}}}, {.name = u"floor"}}});
  }
  HRESULT ReadPixels(std::int64_t, std::int64_t, const Raster& reader, PixelBlock& block) override {
    const CubeInfo& cube = m_about.slices->cube;
    // The first slice that matches the reader's selection is used, and at() throws if there is
    // none. An empty selection therefore leads to time 1.
    const Slice slice = MatchSlices(cube, reader.view.slices).Slices(1).at(0);
    block.SetAllValid();
    const std::span pixels(reinterpret_cast<double*>(block.Pixels(0)), static_cast<std::size_t>(block.Count()));
    // "floor" has no time, so the position is looked up for variable 0 only.
    std::ranges::fill(pixels, slice.variable == 0 ? cube.PositionOf(slice, u"StdTime") : -1);
    ++reads;
    return S_OK;
  }
  // Blocks may be read by several threads, and an atomic counter stays exact then.
  std::atomic<int> reads{0};
};

TEST_F(RasterCache, KeepsSlicesApart) {
  const auto days = Make<Days>();
  const Named arguments{{u"Raster", ValueOf(days->FullRaster())}, {u"CacheLocation", PathOf(u"caches")}};
  const auto output = Apply(cacheFunction, arguments);
  ASSERT_TRUE(output->Slices());
  EXPECT_EQ(output->SliceCount(), 3);
  // The selection is set on a copy, so that one call does not influence the next. The last cell is
  // returned, which lies in the second of the two tiles that 300 columns need.
  const auto valueAt = [](const ComPtr<Raster>& from, const SliceDefinition& slices) {
    const auto view = from->Copy();
    view->view.slices = slices;
    return Read(view, 0, cachedTileSide).back();
  };
  const SliceDefinition second{{{u"a", u"StdTime", {{2, 2}}}}}, third{{{u"a", u"StdTime", {{3, 3}}}}};
  // The slices are requested out of order, so a cache that ignored the selection would return the
  // value of an earlier call. One read for each of three slices makes 3, and the second round must
  // not add to it.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(valueAt(output, third), 3);
    EXPECT_EQ(valueAt(output, {}), 1);
    EXPECT_EQ(valueAt(output, {{{u"floor"}}}), -1);
    EXPECT_EQ(days->reads, 3) << "the second round reads the cached files";
  }
  EXPECT_EQ(CountFiles(u"caches/cache", ".tif"), 3U);

  // A source with only some of the slices is treated as another source.
  const auto late = days->FullRaster();
  // This source has time 2 as its first slice. If it shared the files of the full source, its
  // slice 0 would yield 1.
  late->view.slices = second;
  const Named some{{u"Raster", ValueOf(late)}, {u"CacheLocation", PathOf(u"caches")}};
  EXPECT_EQ(Read(Apply(cacheFunction, some), 0, cachedTileSide)[0], 2);

  const auto function = CreateFunction(cacheFunction);
  ASSERT_EQ(function->Bind(CreateArguments(cacheFunction, arguments)), S_OK);
  const auto cache = function.Query<IRasterCacheFunction>();
  // Index 1 is the second time, and index 3 comes after the times and reaches "floor". Index 4 is
  // one past the end and is refused below.
  const struct {
    std::int32_t slice;
    double value;
  } tiles[] = {{-5, 1}, {1, 2}, {3, -1}};  // negative numbers stand for the first slice
  for (const auto& [slice, value] : tiles) {
    Variant tile;
    ASSERT_EQ(cache->GetTile(0, 0, 0, slice, &tile), S_OK) << ToUtf8(ErrorText());
    ASSERT_EQ(WriteFile(PathOf(u"tile.tif"), ArrayElements<char>(tile, VT_UI1)), S_OK);
    EXPECT_EQ(Read(Open(u"tile.tif")->FullRaster())[0], value) << slice;
  }
  Variant tile;
  EXPECT_EQ(cache->GetTile(0, 0, 0, 4, &tile), E_INVALIDARG);
}

}  // namespace
}  // namespace tovi::test
