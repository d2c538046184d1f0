// ExpectConsistentReads: reads a raster in all the ways that a host may, and compares the results.
#include <cstring>
#include <future>
#include <iomanip>
#include <latch>
#include <sstream>

#include "platform/host/pixels/PixelRows.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// What a block contains before the read.
enum class Before { New, GarbageAndInvalid, GarbageAndValid };

struct Size {
  std::int32_t columns, rows;
};

// A way to read the whole raster.
struct Way {
  Size block;
  Before before;
};

std::string Describe(const Way& way) {
  const char* const states[] = {"new", "garbage, all invalid", "garbage, all valid"};
  return "in blocks of " + std::to_string(way.block.columns) + " x " + std::to_string(way.block.rows) + " (" +
         states[static_cast<int>(way.before)] + ")";
}

ComPtr<PixelBlock> MakeBlock(const Raster& raster, const Way& way) {
  constexpr int garbage = 0x5A;
  auto block = PixelBlock::Create(way.block.columns, way.block.rows, raster.BandCount(), raster.view.pixelType);
  if (way.before == Before::New) return block;
  for (std::int32_t band = 0; band < block->Bands(); ++band) {
    // A pixel that a read neither sets nor marks invalid keeps this pattern, and so shows up
    // against a read into a new block.
    std::memset(block->Pixels(band), garbage, static_cast<std::size_t>(block->Count()) * block->BytesPerPixel());
    if (way.before == Before::GarbageAndInvalid) block->Mask(band).SetAllInvalid();
  }
  return block;
}

// Formats the pixel so that different values have different texts; all NaNs are the same.
std::string TextOfPixel(const PixelBlock& block, std::int32_t band, std::int64_t pixel) {
  if (!block.Mask(band).IsValid(pixel)) return "invalid";
  if (IsReal(block.Type())) {
    double value = 0;
    LoadPixels(block, band, pixel, 1, &value);
    // 17 significant digits tell any two doubles apart: 0.1 becomes 0.10000000000000001.
    return std::isnan(value) ? "NaN" : (std::ostringstream() << std::setprecision(17) << value).str();
  }
  const std::uint8_t* bytes = block.Pixels(band) + static_cast<std::size_t>(pixel) * block.BytesPerPixel();
  return "bytes " + ::testing::PrintToString(std::vector<int>(bytes, bytes + block.BytesPerPixel()));
}

// Copies a block that was read at (left, top) into the picture of the whole raster. Throws if a pixel outside the
// raster is valid.
void Paste(const PixelBlock& block, std::int32_t left, std::int32_t top, PixelBlock& picture) {
  const std::size_t bytes = block.BytesPerPixel();
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int64_t from = 0; from < block.Count(); ++from) {
      // What lies below an invalid pixel is not copied, so leftover garbage there does not count
      // as a difference.
      if (!block.Mask(band).IsValid(from)) continue;
      // Pixel 9 of a block 7 wide at (14, 5) has column 14 + 2 = 16 and row 5 + 1 = 6.
      const std::int64_t column = left + from % block.Width(), row = top + from / block.Width();
      if (column >= picture.Width() || row >= picture.Height())
        throw std::runtime_error("a pixel beyond the raster's edge is valid");
      const std::int64_t to = row * picture.Width() + column;
      std::memcpy(picture.Pixels(band) + to * bytes, block.Pixels(band) + from * bytes, bytes);
      picture.Mask(band).SetValid(to);
    }
}

// A type of its own lets ExpectEveryPixelSet tell a read that fails from a pixel that differs. As
// a runtime_error it still becomes a test failure in the other checks.
struct ReadFailure : std::runtime_error {
  using runtime_error::runtime_error;
};

// Reads all pixels of the raster. Invalid ones become 0. Throws if a read fails.
ComPtr<PixelBlock> ReadAll(const Raster& raster, const Way& way) {
  const Grid& grid = raster.view.grid;
  auto picture = PixelBlock::Create(grid.columns, grid.rows, raster.BandCount(), raster.view.pixelType);
  picture->Clear();
  // The last blocks may reach over the edge: 20 columns in blocks of 7 start at 0, 7 and 14, and
  // the last block also covers column 20, which must come back invalid.
  for (std::int32_t row = 0; row < grid.rows; row += way.block.rows)
    for (std::int32_t column = 0; column < grid.columns; column += way.block.columns) {
      const auto block = MakeBlock(raster, way);
      if (Failed(raster.Read(column, row, *block)))
        throw ReadFailure("a read " + Describe(way) + " fails: " + ToUtf8(ErrorText()));
      Paste(*block, column, row, *picture);
    }
  return picture;
}

// Throws at the first pixel that differs. Band 0 of `actual` is compared with `firstBand` of `expected`.
void Compare(const PixelBlock& actual, const PixelBlock& expected, const std::string& how, std::int32_t firstBand = 0) {
  // Both blocks need the same size and pixel type, because one pixel index and one pixel size
  // serve both.
  const std::size_t bytes = actual.BytesPerPixel();
  for (std::int32_t own = 0; own < actual.Bands(); ++own) {
    const std::int32_t band = firstBand + own;
    for (std::int64_t pixel = 0; pixel < actual.Count(); ++pixel) {
      // Equal bytes need no texts. Bytes that differ may still mean the same, as with two NaNs, so
      // then the texts decide.
      if (actual.Mask(own).IsValid(pixel) == expected.Mask(band).IsValid(pixel) &&
          std::memcmp(actual.Pixels(own) + pixel * bytes, expected.Pixels(band) + pixel * bytes, bytes) == 0)
        continue;
      const std::string is = TextOfPixel(actual, own, pixel), was = TextOfPixel(expected, band, pixel);
      if (is == was) continue;
      throw std::runtime_error("band " + std::to_string(band) + ", column " + std::to_string(pixel % actual.Width()) +
                               ", row " + std::to_string(pixel / actual.Width()) + " is " + is + " when read " + how +
                               ", and otherwise " + was);
    }
  }
}

void CheckThreads(const Raster& raster, const Way& way) {
  constexpr int threadCount = 4;
  std::latch start(threadCount);
  std::vector<std::future<ComPtr<PixelBlock>>> readers;
  readers.reserve(threadCount);
  for (int i = 0; i < threadCount; ++i)
    readers.push_back(std::async(std::launch::async, [&] {
      // The latch holds each thread until all four are there, so that their reads can overlap from
      // the first block on.
      start.arrive_and_wait();
      return ReadAll(raster, way);
    }));
  // All threads must have ended before the raster is read alone, or the picture to compare with
  // would itself come from parallel reads.
  for (const auto& reader : readers) reader.wait();
  const auto alone = ReadAll(raster, way);
  // A failed read in a thread is thrown again by get, and ends the check here.
  for (auto& reader : readers) Compare(*reader.get(), *alone, "by several threads");
}

// Repeats the read into used blocks. A pixel that depends on the block's former contents differs
// from `expected`.
void CheckReusedBlocks(const Raster& raster, Size size, const PixelBlock& expected) {
  for (const Before before : {Before::GarbageAndInvalid, Before::GarbageAndValid})
    Compare(*ReadAll(raster, {size, before}), expected, Describe({size, before}));
}

void CheckSingleBands(const Raster& raster, Size size, const PixelBlock& expected) {
  if (raster.BandCount() == 1) return;
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    const std::int32_t only[] = {band};
    // Band 0 of the new raster is compared with `band` of the full read, so a mix-up of bands
    // shows.
    Compare(*ReadAll(*raster.WithBands(only), {size, Before::GarbageAndValid}), expected, "as the only band", band);
  }
}

void CheckReads(const Raster& raster, Blocks blocks) {
  const Size whole{raster.view.grid.columns, raster.view.grid.rows};
  constexpr Size small{7, 5}, single{1, 1};
  constexpr std::int64_t mostPixelsToReadSingly = 1000;
  // Comes first, so that no earlier read of this check has prepared anything that the threads
  // share.
  CheckThreads(raster, {small, Before::New});
  const auto expected = ReadAll(raster, {whole, Before::New});
  CheckReusedBlocks(raster, whole, *expected);
  CheckSingleBands(raster, whole, *expected);
  // Here the values may depend on the block's size, so small reads are compared with another small
  // read and not with the whole one.
  if (blocks == Blocks::Matter) return CheckReusedBlocks(raster, small, *ReadAll(raster, {small, Before::New}));
  CheckReusedBlocks(raster, small, *expected);
  // Each pixel costs a read of its own: a raster of 40 × 25 is still read so, one of 40 × 26 is
  // not.
  if (expected->Count() > mostPixelsToReadSingly) return;
  const Way singly{single, Before::GarbageAndValid};
  Compare(*ReadAll(raster, singly), *expected, Describe(singly));
}

}  // namespace

void ExpectConsistentReads(const ComPtr<Raster>& raster, Blocks blocks) {
  try {
    CheckReads(*raster, blocks);
  } catch (const std::runtime_error& fault) {
    ADD_FAILURE() << "The reads are not consistent: " << fault.what();
  }
}

void ExpectSamePixels(const ComPtr<Raster>& actual, const ComPtr<Raster>& expected) {
  // A difference in layout ends the function here, because Compare walks through both pictures
  // with the same index.
  ASSERT_EQ(actual->BandCount(), expected->BandCount());
  ASSERT_EQ(actual->view.pixelType, expected->view.pixelType);
  ASSERT_EQ(actual->view.grid.columns, expected->view.grid.columns);
  ASSERT_EQ(actual->view.grid.rows, expected->view.grid.rows);
  const Way whole{{expected->view.grid.columns, expected->view.grid.rows}, Before::New};
  try {
    Compare(*ReadAll(*actual, whole), *ReadAll(*expected, whole), "from the actual raster");
  } catch (const std::runtime_error& fault) {
    ADD_FAILURE() << "The rasters differ: " << fault.what();
  }
}

// Reads twice into the same garbage, marked invalid the first time and valid the second. A pixel
// that the raster leaves alone is then invalid in one picture and garbage in the other.
void ExpectEveryPixelSet(const ComPtr<Raster>& raster) {
  const Size whole{raster->view.grid.columns, raster->view.grid.rows};
  const Way invalidBefore{whole, Before::GarbageAndInvalid}, validBefore{whole, Before::GarbageAndValid};
  ComPtr<PixelBlock> first;
  try {
    first = ReadAll(*raster, invalidBefore);
  } catch (const ReadFailure&) {
    // A raster that can't be read has no pixels to judge, and passes. If only the second read
    // fails, the catch below reports it.
    return;
  }
  try {
    Compare(*ReadAll(*raster, validBefore), *first, Describe(validBefore));
  } catch (const std::runtime_error& fault) {
    ADD_FAILURE() << "Pixels are neither set nor marked invalid: " << fault.what();
  }
}

}  // namespace tovi::test
