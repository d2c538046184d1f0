// Shared by the tests: loads the library as a host does, and makes small rasters with values written out in the tests.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "platform/host/rasters/MemoryDataset.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi::test {

// Return the full path of a file in the source tree, and of one in the build folder.
std::string SourceFile(const std::string& name);
std::string BuiltFile(const std::string& name);

// Marks an invalid pixel in lists of values.
inline constexpr std::nullopt_t hole = std::nullopt;
using Values = std::vector<std::optional<double>>;

struct Picture {
  std::int32_t columns, rows;
  rstPixelType type = rstF64;
  std::vector<Values> bands;               // row by row from the top
  double left = 0, top = 0, cellSize = 1;  // the upper left corner and the size of a cell
  const char* reference = nullptr;         // like "EPSG:32633"
};

// Makes a raster with these pixels.
ComPtr<Raster> MakeRaster(const Picture& picture);
// Makes an input for ExpectConsistentReads: 23 × 17 cells, so that rows end inside a byte of the mask, with random
// integers from 0 to 99 and different holes in each band.
ComPtr<Raster> MakeRandomRasterWithHoles(std::int32_t bands = 1, rstPixelType type = rstF32, std::uint32_t seed = 1);
inline Variant ValueOf(const ComPtr<Raster>& raster) { return Variant(static_cast<IRaster*>(raster)); }

// Named arguments of a function. Rasters, numbers, booleans and texts are converted to Variant.
using Named = std::vector<std::pair<const char16_t*, Variant>>;

ComPtr<IRasterFunction> CreateFunction(const char* name);  // "ArithmeticFunction"
// Creates the arguments class of that function, or the generic class if it has none.
ComPtr<IRasterFunctionArguments> CreateArguments(const char* function, const Named& values);

// Binds the function like a host. Returns the error code; the message is in ErrorText().
HRESULT Bind(const char* function, const Named& values, ComPtr<BasicRasterDataset>& out);
// Binds the function and returns its output as a raster on its own grid. Throws if the function fails.
ComPtr<Raster> Apply(const char* function, const Named& values);
// Returns the output as a step of an expression, which computes in this pixel type. Other callers that ask for the type
// get the function's own values converted.
ComPtr<Raster> ComputedInType(const ComPtr<Raster>& output, rstPixelType type);
// Returns the output if a host sets this pixel type on the function.
ComPtr<Raster> WithPixelTypeSetByHost(const ComPtr<Raster>& output, rstPixelType type);

// Returns the bytes that the object writes to a stream.
std::string Saved(IUnknown* object);

// Returns the same extent with other cell sizes, like for a thumbnail.
ComPtr<Raster> Resized(const Raster& raster, std::int32_t columns, std::int32_t rows);

// Reads all pixels of a band, in one block or in blocks of `blockSize` columns and rows.
Values Read(const ComPtr<Raster>& raster, std::int32_t band = 0, std::int32_t blockSize = 0);

// Compares with a tolerance; holes must match exactly.
void ExpectValues(const Values& actual, const Values& expected, double tolerance = 0);

// Whether a function's pixels may depend on the blocks that the caller reads. Only methods that work on blocks may,
// like one that takes its statistics from the current block.
enum class Blocks { DoNotMatter, Matter };

// Checks what every function guarantees; every function's test calls it. Pixels are the same if the raster is read
// whole, in small blocks, into blocks with any previous content, band by band, and by several threads at once. Pixels
// outside the raster are invalid. Call it before other reads, so that the threads also compete for what the function
// creates on its first use.
void ExpectConsistentReads(const ComPtr<Raster>& raster, Blocks blocks = Blocks::DoNotMatter);

void ExpectSamePixels(const ComPtr<Raster>& actual, const ComPtr<Raster>& expected);

// Checks that a read of the whole raster either fails, or sets every pixel or marks it invalid.
void ExpectEveryPixelSet(const ComPtr<Raster>& raster);

}  // namespace tovi::test
