#include "platform/host/gdal/TruncatedFiles.h"

#include <gdal_priv.h>

#include <array>
#include <bit>
#include <cstdlib>
#include <map>

#include "platform/host/gdal/ClassicNetcdf.h"
#include "platform/host/gdal/FileBytes.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

std::uint64_t DecimalAt(const FileBytes& bytes, std::uint64_t place, std::size_t digits) {
  return std::strtoull(bytes.At(place, digits).c_str(), nullptr, 10);
}

// The superblock contains the end-of-file address, after two other addresses.
bool IsTruncatedHdf5(const FileBytes& bytes) {
  const std::string version = bytes.At(8, 1);
  if (version.empty()) return true;
  const std::uint64_t firstPlace = version[0] >= 2 ? 12 : version[0] == 1 ? 28 : 24;
  const std::string addressSize = bytes.At(version[0] >= 2 ? 9 : 13, 1);
  if (addressSize != "\x08") return addressSize.empty();
  std::uint64_t end = 0;
  const std::string place = bytes.At(firstPlace + 16, sizeof end);
  if (place.empty()) return true;
  static_assert(std::endian::native == std::endian::little);
  std::memcpy(&end, place.data(), sizeof end);
  return end != ~std::uint64_t{0} && end > bytes.Size();  // all bits are set if it is not known
}

// Return a number at a position in a part of a file; 0 beyond its end.
std::uint64_t DecimalIn(std::string_view part, std::size_t place, std::size_t digits) {
  return place + digits > part.size() ? 0 : std::strtoull(std::string(part.substr(place, digits)).c_str(), nullptr, 10);
}
template <class Number>
std::uint64_t BinaryIn(std::string_view part, std::size_t place) {
  Number number = 0;
  if (place + sizeof number <= part.size()) std::memcpy(&number, part.data() + place, sizeof number);
  return number;
}

// The directory of tiles in a PCIDSK file. It lists the layers, which are images or their overviews, and the blocks of
// segments in which each layer is stored. The format defines the positions and lengths of its fields.
class TileDirectory {
 public:
  explicit TileDirectory(const FileBytes& bytes) : m_bytes(bytes) {
    constexpr std::uint64_t unit = 512, header = 1024;
    constexpr std::size_t entry = 32;
    const std::string list =
        bytes.At((std::max<std::uint64_t>(DecimalAt(bytes, 440, 16), 1) - 1) * unit, DecimalAt(bytes, 456, 8) * unit);
    for (std::size_t at = 0; at < list.size(); at += entry) {
      if (list[at] != 'A' && list[at] != 'L') continue;  // deleted
      const std::uint64_t start = (std::max<std::uint64_t>(DecimalIn(list, at + 12, 11), 1) - 1) * unit + header;
      m_segments[at / entry + 1] = start;
      const std::string name = list.substr(at + 4, 8);
      if (name != "SysBMDir" && name != "TileDir ") continue;
      m_isText = name == "SysBMDir";
      const std::uint64_t left = bytes.Size() - std::min(bytes.Size(), start);
      m_directory = bytes.At(start, std::min(DecimalIn(list, at + 23, 9) * unit, left));
    }
  }

  bool ReachesBeyondFile() const {
    const std::uint64_t layers = m_isText ? DecimalIn(m_directory, 10, 8) : BinaryIn<std::uint32_t>(m_directory, 10);
    const std::uint64_t blockSize = m_isText ? 8192 : BinaryIn<std::uint32_t>(m_directory, 14);
    constexpr std::size_t placeOfOrder = 509;  // the byte order, L for little-endian
    if (blockSize == 0 || m_directory.size() <= placeOfOrder || m_directory[placeOfOrder] != 'L') return false;
    // Sizes of the entries. In the binary format, one more layer entry, of the free blocks, precedes those of the
    // blocks.
    const std::uint64_t layerEntry = m_isText ? 24 : 18, blockEntry = m_isText ? 28 : 6, tilingEntry = 38, start = 512;
    const std::uint64_t firstLayer = m_isText ? start + DecimalIn(m_directory, 18, 8) * blockEntry : start,
                        firstTiling = firstLayer + layers * layerEntry,
                        firstBlock = m_isText ? start : firstTiling + layers * tilingEntry + layerEntry;
    for (std::uint64_t layer = 0; layer < layers; ++layer) {
      const std::uint64_t at = firstLayer + layer * layerEntry;
      if (at + layerEntry > m_directory.size()) break;
      const std::uint64_t size =
          m_isText ? DecimalIn(m_directory, at + 12, 12) : BinaryIn<std::uint64_t>(m_directory, at + 10);
      // The table of tiles may be incomplete until a tile is written.
      if (size <= SizeOfTable(firstTiling + layer * tilingEntry, blockSize)) continue;
      std::uint64_t block = m_isText ? DecimalIn(m_directory, at + 4, 8) : BinaryIn<std::uint32_t>(m_directory, at + 2);
      const std::uint64_t end =
          std::min(size, m_directory.size() / blockEntry * blockSize);  // a list of blocks may be cyclic
      for (std::uint64_t done = 0; done < end; done += blockSize) {
        const std::uint64_t entry = firstBlock + block * blockEntry;
        if (entry + blockEntry > m_directory.size()) break;
        const auto segment =
            m_segments.find(m_isText ? DecimalIn(m_directory, entry, 4) : BinaryIn<std::uint16_t>(m_directory, entry));
        const std::uint64_t place =
            m_isText ? DecimalIn(m_directory, entry + 4, 8) : BinaryIn<std::uint32_t>(m_directory, entry + 2);
        if (segment == m_segments.end()) break;
        if (segment->second + place * blockSize + std::min(blockSize, size - done) > m_bytes.Size()) return true;
        block = m_isText ? DecimalIn(m_directory, entry + 20, 8) : block + 1;
      }
    }
    return false;
  }

 private:
  // Returns the size of the table of tile positions, with which each layer starts.
  std::uint64_t SizeOfTable(std::size_t tiling, std::uint64_t blockSize) const {
    const auto countTiles = [&](std::size_t placeOfSize, std::size_t placeOfTileSize) -> std::uint64_t {
      const std::uint64_t length = BinaryIn<std::uint32_t>(m_directory, tiling + placeOfTileSize);
      return length ? (BinaryIn<std::uint32_t>(m_directory, tiling + placeOfSize) + length - 1) / length : 0;
    };
    const std::uint64_t tiles = countTiles(0, 8) * countTiles(4, 12), bytes = m_isText ? 128 + 20 * tiles : 12 * tiles;
    return (bytes + blockSize - 1) / blockSize * blockSize;
  }

  const FileBytes& m_bytes;
  std::map<std::uint64_t, std::uint64_t> m_segments;  // the start of each segment's data
  std::string m_directory;
  bool m_isText = false;  // the older format
};

// The header contains the number of blocks in the file. If channels are in files of their own or in tiles, these are
// checked instead.
bool IsTruncatedPcidsk(const std::string& file, const FileBytes& bytes) {
  constexpr std::uint64_t block = 512, channelHeader = 1024;
  if (!bytes.At(360, 8).starts_with("FILE")) return DecimalAt(bytes, 16, 16) * block > bytes.Size();
  const std::uint64_t columns = DecimalAt(bytes, 384, 8), rows = DecimalAt(bytes, 392, 8);
  const std::uint64_t first = (std::max<std::uint64_t>(DecimalAt(bytes, 336, 16), 1) - 1) * block;
  bool hasTiles = false;
  for (std::uint64_t channel = 0; channel < DecimalAt(bytes, 376, 8); ++channel) {
    const std::uint64_t place = first + channel * channelHeader;
    std::string name = bytes.At(place + 64, 64);
    if (name.empty()) return true;
    name.resize(name.find_last_not_of(std::string_view(" \0", 2)) + 1);
    hasTiles |= name.starts_with("/");
    if (name.empty() || name.starts_with("/")) continue;
    const FileBytes pixels(CPLFormFilename(CPLGetPath(file.c_str()), name.c_str(), nullptr));
    const std::uint64_t end = DecimalAt(bytes, place + 168, 16) + DecimalAt(bytes, place + 192, 8) * (rows - 1) +
                              DecimalAt(bytes, place + 184, 8) * columns;
    if (rows > 0 && pixels.Size() > 0 && end > pixels.Size()) return true;
  }
  return hasTiles && TileDirectory(bytes).ReachesBeyondFile();
}

// GDAL returns zeros for pixels that are missing at the end of some uncompressed files.
bool LacksPixels(GDALDataset& dataset) {
  GDALDataset::RawBinaryLayout layout;
  if (dataset.GetRasterCount() == 0 || !dataset.GetRawBinaryLayout(layout)) return false;
  const auto reach = [](GIntBig step, int count) { return std::max<GIntBig>(step, 0) * (count - 1); };
  const GIntBig end = static_cast<GIntBig>(layout.nImageOffset) + reach(layout.nPixelOffset, dataset.GetRasterXSize()) +
                      reach(layout.nLineOffset, dataset.GetRasterYSize()) +
                      reach(layout.nBandOffset, dataset.GetRasterCount()) + GDALGetDataTypeSizeBytes(layout.eDataType);
  const FileBytes bytes(layout.osRawFilename);
  return bytes.Size() > 0 && static_cast<std::uint64_t>(end) > bytes.Size();
}

constexpr std::string_view markOfHdf5 = "\x89HDF\r\n\x1a\n", markOfPcidsk = "PCIDSK  ", markOfNetcdf = "CDF";

bool FormatContainsFileSize(std::string_view header) {
  return header.starts_with(markOfNetcdf) || header.starts_with(markOfHdf5) || header.starts_with(markOfPcidsk);
}

// Returns the file to check: a.nc for NETCDF:"a.nc":rain and NETCDF:a.nc:rain. Empty if the format contains no size.
std::string FileToCheck(const GDALOpenInfo& info) {
  std::string_view name = info.pszFilename;
  const std::string_view header(reinterpret_cast<const char*>(info.pabyHeader),
                                static_cast<std::size_t>(std::max(info.nHeaderBytes, 0)));
  if (info.fpL) return FormatContainsFileSize(header) ? info.pszFilename : "";
  const std::size_t prefix = name.find(':');
  if (prefix == std::string_view::npos) return {};
  name.remove_prefix(prefix + 1);
  return std::string(name.starts_with('"') ? name.substr(1, name.find('"', 1) - 1) : name.substr(0, name.rfind(':')));
}

constexpr std::array checkedDrivers{"netCDF", "HDF5", "HDF5Image", "BAG", "PCIDSK", "ENVI"};
std::array<GDALDataset* (*)(GDALOpenInfo*), checkedDrivers.size()> originalOpen{};  // GDAL's own functions

template <std::size_t driver>
GDALDataset* OpenUnlessTruncated(GDALOpenInfo* info) {
  if (!GdalUse::IsOnThisThread()) return originalOpen[driver](info);  // called by the host
  std::unique_ptr<GDALDataset> dataset;
  const bool isCut = IsTruncated(FileToCheck(*info));
  if (!isCut) dataset.reset(originalOpen[driver](info));
  if (!isCut && (!dataset || !LacksPixels(*dataset))) return dataset.release();
  CPLError(CE_Failure, CPLE_FileIO, "The file is cut short.");
  return nullptr;
}

template <std::size_t... drivers>
void GuardDrivers(std::index_sequence<drivers...>) {
  const auto guard = [](const char* name, auto& original, auto* checked) {
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(name);
    if (driver && driver->pfnOpen) original = std::exchange(driver->pfnOpen, checked);
  };
  (guard(checkedDrivers[drivers], originalOpen[drivers], OpenUnlessTruncated<drivers>), ...);
}

}  // namespace

bool IsTruncated(const std::string& file) {
  const FileBytes bytes(file);
  const std::string mark = bytes.At(0, markOfHdf5.size());
  if (mark.starts_with(markOfNetcdf)) return IsTruncatedNetcdf(file);
  if (mark == markOfHdf5) return IsTruncatedHdf5(bytes);
  return mark == markOfPcidsk && IsTruncatedPcidsk(file, bytes);
}

String WhyUnreadable(const std::string& file) {
  const std::string begin = FileBytes(file).At(0, 4);
  if (begin.starts_with("\x1F\x8B"))
    return u"It is compressed. Decompress it first: gunzip -k '" + FromFileName(file) + u"'";
  if (!begin.starts_with("PK\3\4")) return u"GDAL reads no raster from it.";
  return u"It is a ZIP archive. Extract its files first: unzip '" + FromFileName(file) + u"'";
}

void RefuseTruncatedFiles() { GuardDrivers(std::make_index_sequence<checkedDrivers.size()>()); }

}  // namespace tovi
