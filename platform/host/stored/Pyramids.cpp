#include "platform/host/stored/Pyramids.h"

#include <gdal_priv.h>

#include "platform/host/gdal/Cancelling.h"
#include "platform/host/gdal/CheckedFiles.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

namespace fs = std::filesystem;

constexpr const char* pyramidExtension = ".ovr";

const char* MethodName(rstResamplingTypes method) {
  switch (method) {
    case rstNearest: return "NEAREST";
    case rstBilinear: return "BILINEAR";
    case rstCubic: return "CUBIC";
    case rstMajority: return "MODE";
    case rstCubicSpline: return "CUBICSPLINE";
  }
  return "NEAREST";
}

// Returns factors down to the size of a block, beyond which readers request no coarser level.
std::vector<int> Factors(GDALDataset& dataset, std::int32_t levels) {
  std::vector<int> factors;
  const int size = std::max(dataset.GetRasterXSize(), dataset.GetRasterYSize());
  for (int factor = 2; factor < (1 << 30) && size / factor > 0; factor *= 2) {
    if (levels >= 0 ? factors.size() >= static_cast<std::size_t>(levels) : size / (factor / 2) <= 256) break;
    factors.push_back(factor);
  }
  return factors;
}

}  // namespace

HRESULT BuildPyramids(const String& path, std::int32_t levels, rstResamplingTypes method) {
  const GdalUse gdal;
  ForgetGdalError();
  return Guard([&]() -> HRESULT {
    // GDAL writes beside the file that it opened. It opens a link in a temporary folder, so that unfinished levels are
    // never visible.
    const std::string pyramids = ToNative(path) + pyramidExtension;
    StagingFolder staging(pyramids);
    const fs::path link = staging.Link(ToNative(path));
    GDALDatasetUniquePtr dataset(GDALDataset::Open(CheckedPath(link).c_str(), GDAL_OF_RASTER));
    if (!dataset || dataset->GetRasterCount() == 0) return ChainGdalError(path);
    if (dataset->GetRasterBand(1)->GetOverviewCount() > 0) return S_FALSE;
    std::vector<int> factors = Factors(*dataset, levels);
    if (factors.empty()) return S_FALSE;
    const CPLErr built = dataset->BuildOverviews(MethodName(method), static_cast<int>(factors.size()), factors.data(),
                                                 0, nullptr, ContinueUnlessCancelled, nullptr);
    dataset.reset();
    if (built != CE_None || HasGdalError()) return ChainGdalError(path);
    fs::remove(fs::path(link) += ".aux.xml");  // the copy that `Link` has made for GDAL
    staging.Deliver();
    return S_OK;
  });
}

HRESULT DeletePyramids(const String& path) {
  const String pyramids = path + FromUtf8(pyramidExtension);
  return FileExists(pyramids) ? DeleteFile(pyramids) : S_FALSE;
}

}  // namespace tovi
