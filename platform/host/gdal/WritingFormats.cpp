#include "platform/host/gdal/WritingFormats.h"

#include <cpl_conv.h>
#include <gdal_priv.h>

#include <array>

#include "platform/host/gdal/GdalSetup.h"

namespace tovi {
namespace {

struct WritingFormat {
  const char* driver;
  const char* mark;                               // only files with this text write; "" for all
  std::array<const char*, 3> endings;             // extensions that name the format
  const char* service = "";                       // prefix of a service's name
  const char* cachingOption = "";                 // GDAL option that enables writing; "" if there is none
  GDALDataset* (*open)(GDALOpenInfo*) = nullptr;  // GDAL's own function
  int (*identify)(GDALOpenInfo*) = nullptr;
};

constexpr const char* keepsTiles = "GDAL_ENABLE_WMS_CACHE";

std::array formats{
    WritingFormat{"WMS", "", {"xml", "wms", "wmts"}, "WMS:", keepsTiles},
    WritingFormat{"WMTS", "", {"xml", "wmts", ""}, "WMTS:", keepsTiles},
    WritingFormat{"WCS", "", {"xml", "wcs", ""}, "WCS:"},
    WritingFormat{"MRF", "CachedSource", {"mrf", "", ""}},
    WritingFormat{"OGR_VRT", "SrcSQL", {"vrt", "", ""}},
};

thread_local const std::string* datasetNamedByUser = nullptr;

bool NamesItsFormat(const WritingFormat& format, const char* name) {
  if (*format.service && (STARTS_WITH_CI(name, format.service) || STARTS_WITH_CI(name, "http"))) return true;
  const std::string ending = CPLGetExtension(name);
  return !ending.empty() &&
         std::ranges::any_of(format.endings, [&](const char* known) { return EQUAL(known, ending.c_str()); });
}

// Instead of a file name, GDAL also accepts the content of a file.
bool MayWrite(const WritingFormat& format, GDALOpenInfo& info) {
  constexpr int longest = 10 << 20;
  if (strcasestr(info.pszFilename, format.mark)) return true;  // always true if the mark is ""
  if (!info.fpL) return !std::strchr(info.pszFilename, '<');   // the name of a service, not the content of a file
  return !info.TryToIngest(longest) || strcasestr(reinterpret_cast<const char*>(info.pabyHeader), format.mark);
}

template <std::size_t index>
GDALDataset* OpenGuarded(GDALOpenInfo* info) {
  const WritingFormat& format = formats[index];
  if (!GdalUse::IsOnThisThread()) return format.open(info);  // called by the host
  if (datasetNamedByUser && NamesItsFormat(format, datasetNamedByUser->c_str())) return format.open(info);
  if (format.identify && !format.identify(info)) return nullptr;
  if (!MayWrite(format, *info)) return format.open(info);
  const char* const name = info->pszFilename;
  if (*format.cachingOption && (NamesItsFormat(format, name) || std::strchr(name, '<'))) {
    const CPLConfigOptionSetter keepsNothing(format.cachingOption, "NO", /*bSetOnlyIfUndefined=*/false);
    return format.open(info);
  }
  CPLError(CE_Failure, CPLE_NotSupported,
           "Reading it can write files, as GDAL's format %s does. Only a file that is named *.%s may do so.",
           format.driver, format.endings[0]);
  return nullptr;
}

template <std::size_t... index>
void GuardEach(std::index_sequence<index...>) {
  const auto guard = [](WritingFormat& format, GDALDataset* (*open)(GDALOpenInfo*)) {
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(format.driver);
    if (!driver || !driver->pfnOpen) return;
    format.identify = driver->pfnIdentify;
    format.open = std::exchange(driver->pfnOpen, open);
  };
  (guard(formats[index], OpenGuarded<index>), ...);
}

}  // namespace

void GuardWritingFormats() { GuardEach(std::make_index_sequence<formats.size()>()); }

DatasetNamedByUser::DatasetNamedByUser(const std::string& name) : m_outer(std::exchange(datasetNamedByUser, &name)) {}
DatasetNamedByUser::~DatasetNamedByUser() { datasetNamedByUser = m_outer; }

}  // namespace tovi
