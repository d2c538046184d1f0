// What the tests share: the library loaded as a host loads it, and small rasters with the numbers written out.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "platform/host/rasters/MemoryDataset.h"
#include "platform/pelmora/chains/FunctionDataset.h"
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
inline Variant ValueOf(const ComPtr<Raster>& raster) { return Variant(static_cast<IRaster*>(raster)); }

// Named arguments of a function. Rasters, numbers, booleans and texts go in as they are.
using Named = std::vector<std::pair<const char16_t*, Variant>>;

ComPtr<IRasterFunction> CreateFunction(const char* name);  // "ArithmeticFunction"
// The arguments class of that function; the generic one when it has none.
ComPtr<IRasterFunctionArguments> CreateArguments(const char* function, const Named& values);

// Binds the function as a host does. The code is that of the failure; its message is in ErrorText().
HRESULT Bind(const char* function, const Named& values, ComPtr<BasicRasterDataset>& out);
// The same, expected to succeed; the output as a raster on its own grid.
ComPtr<Raster> Apply(const char* function, const Named& values);

// What the object writes into a stream.
std::string Saved(IUnknown* object);

// All pixels of a band, read in one block or in blocks of that many columns and rows.
Values Read(const ComPtr<Raster>& raster, std::int32_t band = 0, std::int32_t blockSize = 0);

// Compares with a tolerance; holes must match exactly.
void ExpectValues(const Values& actual, const Values& expected, double tolerance = 0);

}  // namespace tovi::test
