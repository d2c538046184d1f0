#include "platform/host/stored/StoredReference.h"

#include <cpl_conv.h>
#include <gdal_pam.h>

#include <map>
#include <mutex>

#include "platform/host/gdal/TiffTags.h"

namespace tovi {
namespace {

// All that a TIFF file says about its spatial reference; "" where GDAL may have it from elsewhere.
std::string StatementOf(GDALDataset& dataset) {
  constexpr std::uint16_t cellSize = 33550, placement = 34264, keys = 34735, numbers = 34736, texts = 34737;
  const char* const sources = CPLGetConfigOption("GDAL_GEOREF_SOURCES", nullptr);
  const auto* const withSideFile = dynamic_cast<const GDALPamDataset*>(&dataset);
  double transform[6];
  if (sources || !withSideFile || dataset.GetDriverName() != std::string_view("GTiff") ||
      dataset.GetGeoTransform(transform) != CE_None || dataset.GetGCPCount() > 0)
    return {};
  if (withSideFile->GDALPamDataset::GetSpatialRef()) return {};  // the side file's own, which GDAL has read by now
  const TiffTags tags(dataset.GetDescription());
  // Without a placement of its own a file may have both from a side file.
  if (!tags.Has(keys) || (!tags.Has(cellSize) && !tags.Has(placement))) return {};
  std::string statement(1, tags.IsBigEndian() ? 'M' : 'I');
  for (const std::uint16_t tag : {keys, numbers, texts}) {
    const std::string bytes = tags.Bytes(tag);
    if (bytes.empty() && tags.Has(tag)) return {};
    statement += std::to_string(bytes.size()) + ':' + bytes;
  }
  return statement;
}

}  // namespace

ComPtr<ISpatialReference> ReferenceOf(GDALDataset& dataset) {
  static std::mutex mutex;
  static std::map<std::string, ComPtr<ISpatialReference>> known;
  const std::string statement = StatementOf(dataset);
  if (statement.empty()) return MakeSpatialReference(dataset.GetSpatialRef());
  {
    const std::lock_guard lock(mutex);
    if (const auto found = known.find(statement); found != known.end()) return found->second;
  }
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(dataset.GetSpatialRef());
  if (!reference) return nullptr;  // the next file may find PROJ's database again
  const std::lock_guard lock(mutex);
  return known.emplace(statement, reference).first->second;
}

}  // namespace tovi
