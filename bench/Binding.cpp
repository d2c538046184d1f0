// Prints the seconds that it takes to open a file and bind a chain of ten functions over it, one line for each run.
#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "platform/pelmora/function/FunctionDataset.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

HRESULT BindChain(const char* file) {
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
    value = Variant(static_cast<IRaster*>(dataset->FullRaster()));
  }
  return S_OK;
}

HRESULT TimeBinding(const char* library, const char* file, int runs) {
  RETURN_IF_FAILED(LoadClassLibrary(library));
  for (int run = 0; run < runs; ++run) {
    const auto start = std::chrono::steady_clock::now();
    RETURN_IF_FAILED(BindChain(file));
    std::printf("%.6f\n", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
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
  if (tovi::Succeeded(tovi::TimeBinding(words[1], words[2], std::atoi(words[3])))) return 0;
  std::fprintf(stderr, "%s\n", tovi::ToUtf8(tovi::ErrorText()).c_str());
  return 1;
}
