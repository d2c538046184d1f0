// What the tests share: the library loaded as a host loads it, and small rasters with the numbers written out.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "platform/host/rasters/MemoryDataset.h"
#include "platform/pelmora/arguments/FunctionDataset.h"
#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi::test {

// The full path of a file of the source tree, and of one that the build made.
std::string SourceFile(const std::string& name);
std::string BuiltFile(const std::string& name);

// An invalid pixel in lists of values.
inline constexpr std::nullopt_t hole = std::nullopt;
using Values = std::vector<std::optional<double>>;

struct Picture {
  std::int32_t columns, rows;
  rstPixelType type = rstF64;
  std::vector<Values> bands;               // row by row from the top
  double left = 0, top = 0, cellSize = 1;  // the upper left corner and the size of a cell
  const char* reference = nullptr;         // like "EPSG:32633"
};

// A raster with these pixels.
ComPtr<Raster> MakeRaster(const Picture& picture);
// An input for ExpectSound: 23 × 17 cells, so that rows end inside a byte of the mask, with scattered whole numbers
// from 0 to 99 and holes that differ from band to band.
ComPtr<Raster> MakeSpeckledRaster(std::int32_t bands = 1, rstPixelType type = rstF32, std::uint32_t seed = 1);
inline Variant ValueOf(const ComPtr<Raster>& raster) { return Variant(static_cast<IRaster*>(raster)); }

// Named arguments of a function. Rasters, numbers, booleans and texts go in as they are.
using Named = std::vector<std::pair<const char16_t*, Variant>>;

ComPtr<IRasterFunction> CreateFunction(const char* name);  // "ArithmeticFunction"
// The arguments class of that function; the generic one when it has none.
ComPtr<IRasterFunctionArguments> CreateArguments(const char* function, const Named& values);

// Binds the function as a host does. The code is that of the failure; its message is in ErrorText().
HRESULT Bind(const char* function, const Named& values, ComPtr<BasicRasterDataset>& out);
// Binds the function and gives its output as a raster on its own grid. Throws when the function refuses.
ComPtr<Raster> Apply(const char* function, const Named& values);
// The function's output computed in pixels of that type, as within an expression. Other readers of the type get the
// function's own converted.
ComPtr<Raster> ComputedIn(const ComPtr<Raster>& output, rstPixelType type);
// The output as a host gets it that asks the function for a pixel type.
ComPtr<Raster> AskedFor(const ComPtr<Raster>& output, rstPixelType type);

// What the object writes into a stream.
std::string Saved(IUnknown* object);

// The same extent in other cells, as for a small picture of it.
ComPtr<Raster> Resized(const Raster& raster, std::int32_t columns, std::int32_t rows);

// All pixels of a band, read in one block or in blocks of that many columns and rows.
Values Read(const ComPtr<Raster>& raster, std::int32_t band = 0, std::int32_t blockSize = 0);

// Compares with a tolerance; holes must match exactly.
void ExpectValues(const Values& actual, const Values& expected, double tolerance = 0);

// Whether a function's pixels may depend on how a reader cuts the raster into blocks. They may only where the method
// itself works on blocks, as one that takes its statistics from the block in hand.
enum class Blocks { DoNotMatter, Matter };

// Checks what every function promises its readers; every function's test calls it. The raster gives the same pixels
// whole and in small blocks, whatever the reader's block held before, for one band alone, and to several threads at
// once; what a block has beyond the raster's edge is invalid. Call it before other reads, so that the threads also meet
// in what the function builds on first use.
void ExpectSound(const ComPtr<Raster>& raster, Blocks blocks = Blocks::DoNotMatter);

void ExpectSamePixels(const ComPtr<Raster>& actual, const ComPtr<Raster>& expected);

// A read of the whole raster fails, or it computes or marks invalid every pixel.
void ExpectDecided(const ComPtr<Raster>& raster);

}  // namespace tovi::test
