// What a host waits for: to open a file and bind a chain of ten functions over it, then for the file's blocks of
// 256 x 256 through that chain, and for the same blocks through GDAL alone. Prints seconds of wall and of processor
// time for each of the three, one line for each run.
#include <gdal_priv.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "platform/pelmora/function/FunctionDataset.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr std::int32_t side = 256;

HRESULT BindChain(const char* file, ComPtr<Raster>& out) {
  constexpr int length = 10;
  Variant value(FromUtf8(file));
  for (int i = 0; i < length; ++i) {
    GUID function, argumentsClass;
    RETURN_IF_FAILED(CLSIDFromProgID(u"toviDataSourcesRaster.ArithmeticFunction", &function));
    RETURN_IF_FAILED(CLSIDFromProgID(u"toviDataSourcesRaster.ArithmeticFunctionArguments", &argumentsClass));
    const auto arguments = Create<IRasterFunctionArguments>(argumentsClass);
    arguments->PutValue(u"Raster", value);
    arguments->PutValue(u"Raster2", Variant(i));
    ComPtr<BasicRasterDataset> dataset;
    RETURN_IF_FAILED(MakeFunctionDataset(Create<IRasterFunction>(function), arguments, dataset));
    out = dataset->FullRaster();
    value = Variant(static_cast<IRaster*>(out));
  }
  return S_OK;
}

// Calls read(column, row) for all whole blocks.
template <class Read>
HRESULT ForeachBlock(std::int32_t columns, std::int32_t rows, const Read& read) {
  for (std::int32_t row = 0; row + side <= rows; row += side)
    for (std::int32_t column = 0; column + side <= columns; column += side) RETURN_IF_FAILED(read(column, row));
  return S_OK;
}

HRESULT ReadChain(const Raster& raster) {
  const auto block = PixelBlock::Create(side, side, raster.BandCount(), raster.view.pixelType);
  return ForeachBlock(raster.view.grid.columns, raster.view.grid.rows,
                      [&](std::int32_t column, std::int32_t row) { return raster.Read(column, row, *block); });
}

HRESULT ReadFile(const char* path) {
  const GDALDatasetUniquePtr file(GDALDataset::Open(path, GDAL_OF_RASTER));
  if (!file) return E_FAIL;
  std::vector<float> pixels(std::size_t{side} * side);
  return ForeachBlock(file->GetRasterXSize(), file->GetRasterYSize(), [&](std::int32_t column, std::int32_t row) {
    const CPLErr result = file->GetRasterBand(1)->RasterIO(GF_Read, column, row, side, side, pixels.data(), side, side,
                                                           GDT_Float32, 0, 0, nullptr);
    return result == CE_None ? S_OK : E_FAIL;
  });
}

template <class Work>
HRESULT PrintTimeOf(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  const std::clock_t processor = std::clock();
  RETURN_IF_FAILED(work());
  std::printf("%.6f %.6f ", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
              static_cast<double>(std::clock() - processor) / CLOCKS_PER_SEC);
  return S_OK;
}

HRESULT TimeHost(const char* library, const char* file, int runs) {
  RETURN_IF_FAILED(LoadClassLibrary(library));
  for (int run = 0; run < runs; ++run) {
    ComPtr<Raster> chain;
    RETURN_IF_FAILED(PrintTimeOf([&] { return BindChain(file, chain); }));
    RETURN_IF_FAILED(PrintTimeOf([&] { return ReadChain(*chain); }));
    RETURN_IF_FAILED(PrintTimeOf([&] { return ReadFile(file); }));
    std::printf("\n");
  }
  return S_OK;
}

}  // namespace
}  // namespace tovi

int main(int count, char** words) {
  if (count != 4) {
    std::fprintf(stderr, "bench_binding LIBRARY FILE RUNS\n");
    return 2;
  }
  if (tovi::Succeeded(tovi::TimeHost(words[1], words[2], std::atoi(words[3])))) return 0;
  std::fprintf(stderr, "%s\n", tovi::ToUtf8(tovi::ErrorText()).c_str());
  return 1;
}
