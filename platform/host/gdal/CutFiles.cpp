/*
 * Detects files that end earlier than their own headers say, and makes GDAL refuse them.
 * GuardAgainstCutFiles replaces the open functions of some drivers by OpenWhole. That checks the
 * file with IsCutShort, then calls the driver's own function, kept in openPlainly, and finally
 * compares the raw layout of the opened raster with the file's size. IsCutShort chooses its check
 * by the first bytes of the file, so the file's name does not matter.
 */
#include "platform/host/gdal/CutFiles.h"

#include <gdal_priv.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>
#include <utility>

#include "platform/host/gdal/ClassicNetcdf.h"
#include "platform/host/gdal/FileBytes.h"

namespace tovi {
namespace {

// Copies just the digits of one field, so that a number directly behind it is not read along. A
// blank field gives 0.
std::uint64_t DecimalAt(const FileBytes& bytes, std::uint64_t place, std::size_t digits) {
  return std::strtoull(bytes.At(place, digits).c_str(), nullptr, 10);
}

// The superblock has the place of the file's end, behind two other places.
bool IsCutHdf5(const FileBytes& bytes) {
  const std::string version = bytes.At(8, 1);
  if (version.empty()) return true;
  // The first place is at byte 24 in version 0, four bytes later in version 1, and at byte 12 from
  // version 2 on. The file's end is 16 bytes further, so at byte 40 in version 0.
  const std::uint64_t firstPlace = version[0] >= 2 ? 12 : version[0] == 1 ? 28 : 24;
  const std::string size = bytes.At(version[0] >= 2 ? 9 : 13, 1);
  if (size != "\x08") return size.empty();
  std::uint64_t end = 0;
  const std::string place = bytes.At(firstPlace + 16, sizeof end);
  if (place.empty()) return true;
  static_assert(std::endian::native == std::endian::little);
  std::memcpy(&end, place.data(), sizeof end);
  // In HDF5, a place with all bits set is undefined, so it says nothing about the size.
  return end != ~std::uint64_t{0} && end > bytes.Size();
}

// The header counts the file's blocks. Where each channel lies in a file of its own, or in tiles, only these tell.
bool IsCutPcidsk(const std::string& file, const FileBytes& bytes) {
  constexpr std::uint64_t block = 512, channelHeader = 1024;
  if (!bytes.At(360, 8).starts_with("FILE")) return DecimalAt(bytes, 16, 16) * block > bytes.Size();
  const std::uint64_t columns = DecimalAt(bytes, 384, 8), rows = DecimalAt(bytes, 392, 8);
  // Blocks are counted from 1, so block 3 begins at byte 1024. A missing number is taken as 1,
  // because 0 - 1 would wrap around.
  const std::uint64_t first = (std::max<std::uint64_t>(DecimalAt(bytes, 336, 16), 1) - 1) * block;
  for (std::uint64_t channel = 0; channel < DecimalAt(bytes, 376, 8); ++channel) {
    const std::uint64_t place = first + channel * channelHeader;
    std::string name = bytes.At(place + 64, 64);
    if (name.empty()) return true;
    name.resize(name.find_last_not_of(std::string_view(" \0", 2)) + 1);
    if (name.empty() || name.starts_with("/")) continue;
    const FileBytes pixels(CPLFormFilename(CPLGetPath(file.c_str()), name.c_str(), nullptr));
    // The last row reaches only to its last pixel: with start 0, 50 rows of 200 bytes and 100
    // columns of 2 bytes, the end is 200 * 49 + 2 * 100 = 10000. With 0 rows, rows - 1 wraps
    // around, which is why the result is used only if there are rows.
    const std::uint64_t end = DecimalAt(bytes, place + 168, 16) + DecimalAt(bytes, place + 192, 8) * (rows - 1) +
                              DecimalAt(bytes, place + 184, 8) * columns;
    if (rows > 0 && pixels.Size() > 0 && end > pixels.Size()) return true;
  }
  return false;
}

// GDAL takes what is missing at the end of some plain files for zeros that nobody wrote.
bool LacksPixels(GDALDataset& dataset) {
  GDALDataset::RawBinaryLayout layout;
  if (dataset.GetRasterCount() == 0 || !dataset.GetRawBinaryLayout(layout)) return false;
  // A negative step leads towards the start of the file, so it does not move the end.
  const auto reach = [](GIntBig step, int count) { return std::max<GIntBig>(step, 0) * (count - 1); };
  const GIntBig end = static_cast<GIntBig>(layout.nImageOffset) + reach(layout.nPixelOffset, dataset.GetRasterXSize()) +
                      reach(layout.nLineOffset, dataset.GetRasterYSize()) +
                      reach(layout.nBandOffset, dataset.GetRasterCount()) + GDALGetDataTypeSizeBytes(layout.eDataType);
  const FileBytes bytes(layout.osRawFilename);
  return bytes.Size() > 0 && static_cast<std::uint64_t>(end) > bytes.Size();
}

constexpr std::string_view markOfHdf5 = "\x89HDF\r\n\x1a\n", markOfPcidsk = "PCIDSK  ", markOfNetcdf = "CDF";

bool HasSize(std::string_view header) {
  return header.starts_with(markOfNetcdf) || header.starts_with(markOfHdf5) || header.starts_with(markOfPcidsk);
}

// NETCDF:"a.nc":rain and NETCDF:a.nc:rain stand for a variable of a.nc. Empty for what tells no size.
std::string FileWithSize(const GDALOpenInfo& info) {
  std::string_view name = info.pszFilename;
  const std::string_view header(reinterpret_cast<const char*>(info.pabyHeader),
                                static_cast<std::size_t>(std::max(info.nHeaderBytes, 0)));
  if (info.fpL) return HasSize(header) ? info.pszFilename : "";
  const std::size_t prefix = name.find(':');
  if (prefix == std::string_view::npos) return {};
  name.remove_prefix(prefix + 1);
  // The last colon is taken, since the file name may contain one itself, as in
  // NETCDF:C:\a.nc:rain.
  return std::string(name.starts_with('"') ? name.substr(1, name.find('"', 1) - 1) : name.substr(0, name.rfind(':')));
}

constexpr std::array guarded{"netCDF", "HDF5", "HDF5Image", "BAG", "PCIDSK", "ENVI"};
std::array<GDALDataset* (*)(GDALOpenInfo*), guarded.size()> openPlainly{};  // GDAL's own way

// GDAL calls a plain function pointer, which cannot carry data, so each driver gets its own
// instance that knows its entry in openPlainly.
template <std::size_t driver>
GDALDataset* OpenWhole(GDALOpenInfo* info) {
  std::unique_ptr<GDALDataset> dataset;
  const bool isCut = IsCutShort(FileWithSize(*info));
  if (!isCut) dataset.reset(openPlainly[driver](info));
  if (!isCut && (!dataset || !LacksPixels(*dataset))) return dataset.release();
  CPLError(CE_Failure, CPLE_FileIO, "The file is cut short.");
  return nullptr;
}

template <std::size_t... drivers>
void GuardDrivers(std::index_sequence<drivers...>) {
  const auto guard = [](const char* name, auto& plainly, auto* whole) {
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(name);
    // A second run would store OpenWhole as the driver's own function, and it would then call
    // itself without end. Nothing locks openPlainly, so no other thread may open files meanwhile.
    if (driver && driver->pfnOpen) plainly = std::exchange(driver->pfnOpen, whole);
  };
  (guard(guarded[drivers], openPlainly[drivers], OpenWhole<drivers>), ...);
}

}  // namespace

bool IsCutShort(const std::string& file) {
  const FileBytes bytes(file);
  const std::string mark = bytes.At(0, markOfHdf5.size());
  if (mark.starts_with(markOfNetcdf)) return IsCutNetcdf(file);
  if (mark == markOfHdf5) return IsCutHdf5(bytes);
  return mark == markOfPcidsk && IsCutPcidsk(file, bytes);
}

void GuardAgainstCutFiles() { GuardDrivers(std::make_index_sequence<guarded.size()>()); }

}  // namespace tovi
