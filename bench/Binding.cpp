// Measures what a host waits for: opening a file and binding a chain of ten functions; reading the file's blocks of 256
// x 256 through this chain, and with GDAL alone; reading large blocks of a slope, with the library's own threads and
// without them. Prints wall time and processor time in seconds for each of the five, with one line per run.
#include <gdal_priv.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {

// The chain and plain GDAL read blocks of the same size, so their times can be compared; only the
// slope uses the large size.
constexpr std::int32_t blockSize = 256, largeBlockSize = 512;

// Finds both classes by name: Slope gives toviDataSourcesRaster.SlopeFunction and
// toviDataSourcesRaster.SlopeFunctionArguments. Sets out only after the dataset is made, so a
// failure leaves it unchanged.
static HRESULT BindFunction(const String& name, std::initializer_list<std::pair<const char16_t*, Variant>> values,
                            ComPtr<Raster>& out) {
  GUID function, argumentsClass;
  RETURN_IF_FAILED(CLSIDFromProgID(u"toviDataSourcesRaster." + name + u"Function", &function));
  RETURN_IF_FAILED(CLSIDFromProgID(u"toviDataSourcesRaster." + name + u"FunctionArguments", &argumentsClass));
  const auto arguments = Create<IRasterFunctionArguments>(argumentsClass);
  for (const auto& [argument, value] : values) arguments->PutValue(argument, value);
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(MakeFunctionDataset(Create<IRasterFunction>(function), arguments, dataset));
  out = dataset->FullRaster();
  return S_OK;
}

// Nests the functions: the first one gets the path of the file, each later one the raster of its
// predecessor. Their second operands are the constants 0 to 9, and out ends as the raster of the
// tenth function.
static HRESULT BindChain(const char* file, ComPtr<Raster>& out) {
  constexpr int length = 10;
  Variant value(FromUtf8(file));
  for (int i = 0; i < length; ++i) {
    RETURN_IF_FAILED(BindFunction(u"Arithmetic", {{u"Raster", value}, {u"Raster2", Variant(i)}}, out));
    value = Variant(static_cast<IRaster*>(out));
  }
  return S_OK;
}

// Calls read(column, row) for all complete blocks.
template <class Read>
static HRESULT ForeachBlock(std::int32_t size, std::int32_t columns, std::int32_t rows, const Read& read) {
  // Leaves out partial blocks at the right and bottom edges: with 1000 columns and a size of 256,
  // reads start at 0, 256 and 512, because 768 + 256 exceeds 1000. A raster smaller than one block
  // succeeds without any read.
  for (std::int32_t row = 0; row + size <= rows; row += size)
    for (std::int32_t column = 0; column + size <= columns; column += size) RETURN_IF_FAILED(read(column, row));
  return S_OK;
}

// All reads share one block of pixels, in the raster's own pixel type and with all its bands, so
// memory is not allocated again for each read.
static HRESULT ReadChain(const Raster& raster, std::int32_t size) {
  const auto block = PixelBlock::Create(size, size, raster.BandCount(), raster.view.pixelType);
  return ForeachBlock(size, raster.view.grid.columns, raster.view.grid.rows,
                      [&](std::int32_t column, std::int32_t row) { return raster.Read(column, row, *block); });
}

// Opens the file inside the measured time, while ReadChain gets a raster that is already bound.
// Reads only the first band, converted to float.
static HRESULT ReadFile(const char* path) {
  const GDALDatasetUniquePtr file(GDALDataset::Open(path, GDAL_OF_RASTER));
  if (!file) return E_FAIL;
  std::vector<float> pixels(std::size_t{blockSize} * blockSize);
  return ForeachBlock(blockSize, file->GetRasterXSize(), file->GetRasterYSize(),
                      [&](std::int32_t column, std::int32_t row) {
                        // Spacings of 0 tell GDAL that the buffer is packed: 4 bytes from pixel to
                        // pixel, and 1024 from row to row.
                        const CPLErr result =
                            file->GetRasterBand(1)->RasterIO(GF_Read, column, row, blockSize, blockSize, pixels.data(),
                                                             blockSize, blockSize, GDT_Float32, 0, 0, nullptr);
                        return result == CE_None ? S_OK : E_FAIL;
                      });
}

// Work that fails prints no numbers, and its error code is passed on. On POSIX systems std::clock
// adds up the processor time of all threads, so the second number can exceed the first when
// several threads work.
template <class Work>
static HRESULT PrintTimeOf(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  const std::clock_t processor = std::clock();
  RETURN_IF_FAILED(work());
  std::printf("%.6f %.6f ", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
              static_cast<double>(std::clock() - processor) / CLOCKS_PER_SEC);
  return S_OK;
}

// Each run binds a new chain and a new slope. The first failure ends all runs, which can leave an
// incomplete line.
static HRESULT TimeHost(const char* library, const char* file, int runs) {
  RETURN_IF_FAILED(LoadClassLibrary(library));
  for (int run = 0; run < runs; ++run) {
    ComPtr<Raster> chain, slope;
    RETURN_IF_FAILED(PrintTimeOf([&] { return BindChain(file, chain); }));
    RETURN_IF_FAILED(PrintTimeOf([&] { return ReadChain(*chain, blockSize); }));
    RETURN_IF_FAILED(PrintTimeOf([&] { return ReadFile(file); }));
    // This binding is not timed. Both reads below use the same slope raster.
    RETURN_IF_FAILED(BindFunction(u"Slope", {{u"DEM", Variant(FromUtf8(file))}}, slope));
    RETURN_IF_FAILED(PrintTimeOf([&] { return ReadChain(*slope, largeBlockSize); }));
    RETURN_IF_FAILED(PrintTimeOf([&] {
      // Lives until the lambda returns, so it spans the whole read and is gone before the next
      // run.
      const ThreadLimit oneThread(1);
      return ReadChain(*slope, largeBlockSize);
    }));
    std::printf("\n");
  }
  return S_OK;
}

}  // namespace tovi

// Exits with 2 for a wrong number of arguments, 1 if a step failed, and 0 otherwise.
int main(int count, char** arguments) {
  if (count != 4) {
    std::fprintf(stderr, "bench_binding LIBRARY FILE RUNS\n");
    return 2;
  }
  if (tovi::Succeeded(tovi::TimeHost(arguments[1], arguments[2], std::atoi(arguments[3])))) return 0;
  std::fprintf(stderr, "%s\n", tovi::ToUtf8(tovi::ErrorText()).c_str());
  return 1;
}
