/*
 * Makes small rasters, applies raster functions to them and compares pixels. A test typically
 * builds its input with MakeRaster, passes it by name to Apply, and gives the result of Read to
 * ExpectValues. Pixels are optional numbers throughout, where no value means an invalid pixel.
 * Bind returns a failure as a result for tests that expect one, whereas Apply and Read throw the
 * library's error text.
 */
#include "tests/Support.h"

#include <cstring>
#include <random>

#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/arguments/FunctionCall.h"

namespace tovi::test {

ComPtr<Raster> MakeRaster(const Picture& p) {
  const auto block = PixelBlock::Create(p.columns, p.rows, static_cast<std::int32_t>(p.bands.size()), p.type);
  for (std::size_t band = 0; band < p.bands.size(); ++band) {
    const auto index = static_cast<std::int32_t>(band);
    // Each band must have exactly columns x rows pixels. A wrong size is reported as a failure of
    // the test.
    EXPECT_EQ(p.bands[band].size(), static_cast<std::size_t>(block->Count()));
    for (std::size_t i = 0; i < p.bands[band].size(); ++i) {
      const auto pixel = static_cast<std::int64_t>(i);
      // A missing value is stored as 0 and then marked in the mask of this band, so bands can have
      // different holes.
      const double value = p.bands[band][i].value_or(0);
      StorePixels(&value, *block, index, pixel, 1, Store::RoundClamp);
      if (!p.bands[band][i]) block->Mask(index).SetInvalid(pixel);
    }
  }
  // The picture is placed by its upper left corner, so the lower edge is derived: top 200 with 17
  // rows of size 10 gives 30.
  const WKSEnvelope extent{p.left, p.top - p.rows * p.cellSize, p.left + p.columns * p.cellSize, p.top};
  return MakeMemoryDataset({extent, p.columns, p.rows, p.reference ? MakeSpatialReference(p.reference) : nullptr},
                           block)
      ->FullRaster();
}

ComPtr<Raster> MakeRandomRasterWithHoles(std::int32_t bands, rstPixelType type, std::uint32_t seed) {
  constexpr std::int32_t columns = 23, rows = 17;
  constexpr unsigned pixelsPerHole = 16;
  // The standard fixes the numbers of this generator, so a seed gives the same raster on each
  // platform. That is not so for the standard distributions, hence the remainders below.
  std::mt19937 random(seed);
  std::vector<Values> pixels(static_cast<std::size_t>(bands), Values(std::size_t{columns} * rows));
  // Pixels start without a value, and about one in 16 stays so. The others draw a second number
  // for a value from 0 to 99.
  for (Values& band : pixels)
    for (auto& pixel : band)
      if (random() % pixelsPerHole != 0) pixel = random() % 100;
  return MakeRaster({.columns = columns, .rows = rows, .type = type, .bands = pixels});
}

ComPtr<IRasterFunction> CreateFunction(const char* name) {
  ComPtr<IUnknown> function;
  EXPECT_EQ(CreateByTypeName(FromUtf8(name), function), S_OK) << name;
  return function.Query<IRasterFunction>();
}

ComPtr<IRasterFunctionArguments> CreateArguments(const char* function, const Named& values) {
  const auto arguments = NewArgumentsOf(FromUtf8(function));
  for (const auto& [name, value] : values) EXPECT_EQ(arguments->PutValue(name, value), S_OK);
  return arguments;
}

HRESULT Bind(const char* function, const Named& values, ComPtr<BasicRasterDataset>& out) {
  // Removes errors of earlier calls, so that the text which Apply throws belongs to this one.
  ClearErrors();
  return MakeFunctionDataset(CreateFunction(function), CreateArguments(function, values), out);
}

ComPtr<Raster> Apply(const char* function, const Named& values) {
  ComPtr<BasicRasterDataset> dataset;
  const HRESULT result = Bind(function, values, dataset);
  if (Failed(result)) throw std::runtime_error(ToUtf8(ErrorText()));
  return dataset->FullRaster();
}

namespace {

// Binds a copy of the output's function to the same arguments, after `prepare` has changed the copy.
template <class Prepare>
ComPtr<Raster> BoundAnew(const Raster& output, const Prepare& prepare) {
  // The output must come from a function dataset, since its function and arguments are taken from
  // there.
  const auto chain = Query<IFunctionRasterDataset>(output.view.Dataset()->Identity());
  ComPtr<IRasterFunction> function, own;
  ComPtr<IUnknown> arguments;
  chain->get_Function(&function);
  chain->get_Arguments(&arguments);
  ComPtr<BasicRasterDataset> dataset;
  // Works on a copy, so the dataset behind the given output keeps its function as it was. The
  // arguments are passed on without copying.
  if (Failed(CopyFunction(function, own))) throw std::runtime_error(ToUtf8(ErrorText()));
  // Must come before the binding, which would otherwise not see the change.
  prepare(*own.Query<BasicFunction>());
  if (Failed(MakeFunctionDataset(own, arguments, dataset))) throw std::runtime_error(ToUtf8(ErrorText()));
  return dataset->FullRaster();
}

}  // namespace

ComPtr<Raster> ComputedInType(const ComPtr<Raster>& output, rstPixelType type) {
  const auto computed =
      BoundAnew(*output, [](BasicFunction& function) { function.SetExpressionPart(ExpressionPart::Step); });
  // The type is set on the view after binding, while WithPixelTypeSetByHost sets it on the
  // function before binding.
  computed->view.pixelType = type;
  return computed;
}

ComPtr<Raster> WithPixelTypeSetByHost(const ComPtr<Raster>& output, rstPixelType type) {
  return BoundAnew(*output, [type](BasicFunction& function) { function.put_PixelType(type); });
}

std::string Saved(IUnknown* object) {
  const auto stream = CreateMemoryStream();
  EXPECT_EQ(SaveObject(object, stream), S_OK);
  // Writing leaves the stream at its end, where no bytes would be left to count or read.
  Rewind(stream);
  std::string bytes(BytesLeft(stream), '\0');
  ReadRaw(stream, bytes.data(), bytes.size());
  return bytes;
}

ComPtr<Raster> Resized(const Raster& raster, std::int32_t columns, std::int32_t rows) {
  // The copy keeps the caller's raster at its own size. Only the numbers of columns and rows are
  // changed here.
  const ComPtr<Raster> resized = raster.Copy();
  resized->view.grid.columns = columns;
  resized->view.grid.rows = rows;
  return resized;
}

Values Read(const ComPtr<Raster>& raster, std::int32_t band, std::int32_t blockSize) {
  const Grid& grid = raster->view.grid;
  // Block size 0 takes the longer side of the grid, so each loop runs once and the raster is read
  // in one request.
  const std::int32_t size = blockSize ? blockSize : std::max(grid.columns, grid.rows);
  Values all(static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows));
  for (std::int32_t row = 0; row < grid.rows; row += size)
    for (std::int32_t column = 0; column < grid.columns; column += size) {
      // Blocks at the right and lower edges are cut to the grid: 23 columns in blocks of 10 are
      // read as 10, 10 and 3.
      const auto block = PixelBlock::Create(std::min(size, grid.columns - column), std::min(size, grid.rows - row),
                                            raster->BandCount(), raster->view.pixelType);
      // Fills the block with garbage, since a caller's block is not cleared either.
      std::memset(block->Pixels(band), 0x5A, static_cast<std::size_t>(block->Count()) * block->BytesPerPixel());
      if (const HRESULT result = raster->Read(column, row, *block); Failed(result))
        throw std::runtime_error(ToUtf8(ErrorText()));
      for (std::int64_t i = 0; i < block->Count(); ++i) {
        // Invalid pixels keep the empty value that they start with, whatever number the block
        // holds for them.
        if (!block->Mask(band).IsValid(i)) continue;
        double value = 0;
        LoadPixels(*block, band, i, 1, &value);
        // Converts the position in the block to one in the raster. For a block 3 wide at row 10,
        // column 20 of a grid with 23 columns, i = 4 is row 11, column 21, at index 11 * 23 + 21 =
        // 274.
        all[static_cast<std::size_t>((row + i / block->Width()) * grid.columns + column + i % block->Width())] = value;
      }
    }
  return all;
}

void ExpectValues(const Values& actual, const Values& expected, double tolerance) {
  // Ends the comparison if the sizes differ, since the loop uses one index for both lists.
  ASSERT_EQ(actual.size(), expected.size());
  for (std::size_t i = 0; i < expected.size(); ++i) {
    ASSERT_EQ(actual[i].has_value(), expected[i].has_value()) << "pixel " << i;
    // Equal values are accepted before the subtraction in EXPECT_NEAR, because the difference of
    // two equal infinities is NaN and would fail. Two NaN values also count as equal.
    if (!expected[i] || *actual[i] == *expected[i] || (std::isnan(*actual[i]) && std::isnan(*expected[i]))) continue;
    EXPECT_NEAR(*actual[i], *expected[i], tolerance) << "pixel " << i;
  }
}

}  // namespace tovi::test
