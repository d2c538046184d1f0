/*
 * Keeps computed pixels of a raster in TIFF files, one per packet, and serves blocks and single
 * tiles from them. OpenTileCache chooses a folder whose name identifies the source, so rasters
 * with different pixels don't share files. A read goes from Locate, which maps a block to a level
 * and a cell position, through ReadPackets and ReadPacket to OpenPacket. This looks among the
 * opened packets, then on disk, and then has MakePacket compute the file under a lock file.
 * Threads share the list of opened packets under a mutex, and processes share the folder, which
 * any of them may clear during a read.
 */
#include "platform/toolkit/chains/TileCache.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/LastUsed.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileLock.h"
#include "platform/runtime/FileNames.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/writing/Saving.h"

namespace tovi {
namespace {

constexpr const char16_t* marker = u"tilecache";                // a folder without this file is not a cache
constexpr double levelTolerance = 1e-6, placeTolerance = 1e-3;  // relative to the cell size, and in cells
// A packet has 256 × 4 = 1024 cells on each side. Levels run from 0 to 31.
constexpr std::int32_t packetSide = TileCache::tileSide * TileCache::packetTiles, levels = 32;

// Identifies the source of the pixels. If they are in memory, the cache is only used by the same process.
String IdentityOf(const Raster& source) {
  // Set once per process, so that later calls give the same text for the same pixels in memory,
  // while another process gets a different one.
  static const String process = FormatString(u"%d %s", getpid(), GetFormattedTime());
  if (String identity; Succeeded(IdentifyPixels(source.Copy()->Identity(), identity))) return identity;
  String text = process;
  for (const BandOf& band : source.view.bands)
    text += FormatString(u" %lld %d", static_cast<std::int64_t>(band.dataset->About().serial), band.index);
  static std::atomic<std::int32_t> viewNumber{0};  // gives each view that cannot be compared with others its own number
  const ComPtr<IStream> view = CreateMemoryStream();
  // The number rises with each call, so a view with a filter doesn't get the same identity twice.
  if (source.view.filter || Failed(WriteView(source.view, view))) text += FormatString(u" %d", ++viewNumber);
  return GetDigest(ToUtf8(text + GetDigest(view)));
}

// Waits for a lock for at most the time that packets may take, unless the read is cancelled.
HRESULT Acquire(FileLock& lock, const String& path) {
  using namespace std::chrono_literals;
  const auto end = std::chrono::steady_clock::now() + 60s;
  // The pauses are 5, 10, 20, 40, 80 and 160 ms, and then 300 ms each, so short waits end quickly
  // and long ones cost little.
  for (auto pause = 5ms;; pause = std::min(2 * pause, 300ms)) {
    const HRESULT result = lock.TryAcquire(path);
    // S_FALSE means that the lock is held elsewhere. Success and real errors both end the wait.
    if (result != S_FALSE) return result;
    if (IsCancelled()) return E_CANCELLED;
    if (std::chrono::steady_clock::now() > end)
      return ChainError(E_FAIL, {}, path, u"Another process has been working on this part of the cache for too long.");
    std::this_thread::sleep_for(pause);
  }
}

// The dataset of one source in one cache folder. It works on its own copy of the source, which is
// not changed after construction; methods that need another grid or slice copy it again. This lets
// several threads read at once, with only m_openPackets behind the mutex.
class StoredTileCache final : public TileCache {
 public:
  StoredTileCache(String folder, const Raster& source)
      : m_folder(std::move(folder)), m_source(source.Copy()), m_slices(m_source->Slices()) {
    const RasterView& view = m_source->view;
    m_about.format = u"TileCache";
    m_about.path = m_folder;
    m_about.PutMapGrid(view.grid);
    m_about.bandCount = m_source->BandCount();
    m_about.blockWidth = m_about.blockHeight = tileSide;
    m_about.pixelType = view.pixelType;
    m_about.noData = view.noData;
    m_about.isComputed = true;
    m_about.slices = m_slices;
  }

  // ---- cells

  double CellSize(std::int32_t level) const { return std::ldexp(m_source->view.grid.CellWidth(), level); }
  // Returns the level with this cell size, or -1. With source cells of 10, a size of 40 gives
  // log2(4) = 2 and matches level 2. A size of 30 rounds to level 2 as well, but differs from 40
  // by a quarter and gives -1. The size must be positive, which both callers check.
  std::int32_t LevelOf(double cellSize) const {
    const auto level = static_cast<std::int32_t>(std::lround(std::log2(cellSize / CellSize(0))));
    return level >= 0 && level < levels && std::fabs(1 - cellSize / CellSize(level)) <= levelTolerance ? level : -1;
  }
  std::int64_t Columns(std::int32_t level) const {
    // A partly covered last column counts, but a rounding error doesn't add one: 1001 source
    // columns give 500.5 and so 501 at level 1, while 500.0004 gives 500.
    return std::llround(std::ceil(m_source->view.grid.extent.Width() / CellSize(level) - placeTolerance));
  }
  std::int64_t Rows(std::int32_t level) const {
    return std::llround(std::ceil(m_source->view.grid.extent.Height() / CellSize(level) - placeTolerance));
  }

  bool Locate(const Grid& grid, const SliceDefinition& slices, std::int64_t column, std::int64_t row,
              const PixelBlock& block, TilePlace& out) const override {
    const double width = grid.CellWidth(), height = grid.CellHeight();
    // Written so that NaN is refused too. Levels have one cell size for both directions, so cells
    // must be square.
    if (!(width > 0 && height > 0) || std::fabs(1 - width / height) > levelTolerance) return false;
    if (!IsSameSpatialReference(grid.reference, m_source->view.grid.reference)) return false;
    const std::int32_t level = LevelOf(width);
    if (level < 0) return false;
    const WKSEnvelope& origin = m_source->view.grid.extent;
    // The distance from the origin in cells of the requested level. With cells of 40, a block that
    // starts 10240 units to the right of the origin has left = 256, the second tile.
    const double left = (grid.extent.xmin + static_cast<double>(column) * width - origin.xmin) / width;
    const double top = (origin.ymax - grid.extent.ymax + static_cast<double>(row) * height) / height;
    // The cache only contains pixels at its own cell positions.
    const auto isBetweenCells = [](double place) { return std::fabs(place - std::round(place)) > placeTolerance; };
    if (isBetweenCells(left) || isBetweenCells(top)) return false;
    // Filled before the last checks, so the place is only valid if this method returns true.
    out = {level, std::llround(left), std::llround(top)};
    if (m_slices && Failed(Select(slices, /*number=*/0, out.slice))) return false;
    // With 600 columns, a block from 512 to 600 is accepted because it ends at the edge, and one
    // from 512 to 562 is refused.
    const auto endsWithTile = [](std::int64_t end, std::int64_t all) { return end % tileSide == 0 || end >= all; };
    return out.column >= 0 && out.row >= 0 && out.column % tileSide == 0 && out.row % tileSide == 0 &&
           endsWithTile(out.column + block.Width(), Columns(level)) &&
           endsWithTile(out.row + block.Height(), Rows(level));
  }

  // ---- slices

  // Returns the selected slice with this index.
  HRESULT Select(const SliceDefinition& definition, std::int32_t number, TileSlice& out) const {
    const CubeInfo& cube = m_slices->cube;
    const auto index = static_cast<std::size_t>(number);
    const std::vector<Slice> selected = MatchSlices(cube, definition).Slices(index + 1);
    if (index >= selected.size()) return E_INVALIDARG;
    const Slice& slice = selected[index];
    // The index comes from the slice that was found. It can differ from `number`, which counts the
    // slices that match the definition.
    out = {cube.variables[slice.variable].name, slice.index, cube.DefinitionOf(slice)};
    return IsPlainName(out.variable) ? S_OK : E_INVALIDARG;  // it is used in file names
  }
  HRESULT FindSlice(std::int32_t number, TileSlice& out) const override {
    out = {};
    if (m_slices) return Select({}, std::max(number, 0), out);
    // Without slices, `out` keeps its empty variable, which leaves the slice out of the file
    // names.
    return number < 1 ? S_OK : E_INVALIDARG;
  }

  // ---- reading

  HRESULT Read(const TilePlace& place, PixelBlock& block) override {
    // Creates missing packets whatever put_ReadsThrough was set to. Only ReadPixels and GetTile
    // can leave them missing.
    return ReadPackets(place, block, IfMissing::Create);
  }

  HRESULT ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster, PixelBlock& block) override {
    TilePlace place{};
    // Blocks that fit the tiles come from packets. The others are computed from the source on each
    // call and not stored, or give S_FALSE if the cache doesn't read through.
    if (Locate(raster.view.grid, raster.view.slices, column, row, block, place)) {
      const HRESULT result = ReadPackets(place, block, m_readsThrough ? IfMissing::Create : IfMissing::ReturnFalse);
      if (result != S_FALSE || !m_readsThrough) return result;
    } else if (!m_readsThrough) {
      return S_FALSE;
    }
    const ComPtr<Raster> source = m_source->Copy();
    source->view.grid = raster.view.grid;
    // Only the requested entries are taken over. Without a request, the source keeps the slices of
    // its own view.
    if (m_slices && !raster.view.slices.entries.empty()) source->view.slices = {.entries = raster.view.slices.entries};
    constexpr bool readsBeyondExtent = true;
    return source->Read(column, row, block, readsBeyondExtent);
  }

  HRESULT FillTile(const TileSlice& slice, std::int32_t level, std::int32_t row, std::int32_t column) override {
    // Negative numbers must be refused before the division, which rounds towards zero: -1 / 4 is 0
    // and would select the first packet.
    if (level < 0 || level >= levels || row < 0 || column < 0) return E_INVALIDARG;
    ComPtr<Raster> packet;
    // Tile row 5 is in packet row 5 / 4 = 1. The raster itself isn't needed here, but it stays
    // among the opened packets for later reads.
    return OpenPacket({slice, level, row / packetTiles, column / packetTiles}, IfMissing::Create, packet);
  }

  // ---- for hosts

  HRESULT put_ReadsThrough(VARIANT_BOOL value) override { return SetMember(m_readsThrough, value != VARIANT_FALSE); }
  HRESULT GetLevel(double cellSize, std::int32_t* out) override {
    return SetOut(cellSize > 0 ? LevelOf(cellSize) : -1, out);
  }
  HRESULT GetCellSize(std::int32_t level, double* out) override {
    return level >= 0 && level < levels ? SetOut(CellSize(level), out) : E_INVALIDARG;
  }
  HRESULT get_Origin(IMapPoint** out) override {
    return Guard([&] { return MakeEnvelope(m_about.extent, m_about.reference)->get_UpperLeft(out); });
  }
  // Cuts one tile out of a packet that exists already, by saving it as a temporary TIFF file and
  // returning the bytes. It doesn't compute missing packets, even if the cache reads through.
  HRESULT GetTile(const char16_t* variable, std::int32_t level, std::int32_t row, std::int32_t column,
                  std::int32_t slice, VARIANT* out) override {
    if (!out) return E_POINTER;
    if (level < 0 || level >= levels || row < 0 || column < 0) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      ComPtr<Raster> packet;
      TileSlice tileSlice;
      // The slice is counted within the named variable, not in the list of all slices.
      if (m_slices)
        RETURN_IF_FAILED(Select({.entries = {{.variable = String(View(variable))}}}, std::max(slice, 0), tileSlice));
      const HRESULT found =
          OpenPacket({tileSlice, level, row / packetTiles, column / packetTiles}, IfMissing::ReturnFalse, packet);
      if (found != S_OK) return found;
      // The opened packet is shared with other threads, so the grid is set on a copy.
      const ComPtr<Raster> tile = packet->Copy();
      // The grid has the full size of a tile even at the edge of the raster, so tiles don't differ
      // in size.
      tile->view.grid =
          GridOf(level, std::int64_t{column} * tileSide, std::int64_t{row} * tileSide, tileSide, tileSide);
      const String file = GenerateFileName(TempFolder(), u"tile-", u"tif");
      std::vector<char> bytes;
      HRESULT result =
          SaveRaster(*tile, file, {.compression = Compression::Lossless, .isReadInsteadOfRaster = true, .threads = 1});
      if (Succeeded(result)) result = ReadFile(file, bytes);
      // Done before the result is checked, so that the file is also removed if saving or reading
      // returned an error.
      DeleteFile(file);
      RETURN_IF_FAILED(result);
      Variant array = MakeArray(VT_UI1, bytes.size());
      std::ranges::copy(bytes, ArrayElements<char>(array, VT_UI1).begin());
      *out = array.Detach();
      return S_OK;
    });
  }
  HRESULT get_Description(IPropertySet** out) override {
    return Guard([&] {
      const ComPtr<IPropertySet> about = MakePropertySet();
      about->SetProperty(u"Format", Variant(u"TIFF"));
      about->SetProperty(u"TileWidth", Variant(tileSide));
      about->SetProperty(u"TileHeight", Variant(tileSide));
      about->SetProperty(u"PacketSize", Variant(packetTiles));
      return CopyToOut(about, out);
    });
  }

 protected:
  // Lets a query for the class itself succeed, in addition to the interfaces that the base class
  // knows.
  void* Find(const GUID& wanted) noexcept override { return wanted == TileCache::iid ? this : TileCache::Find(wanted); }

 private:
  // What to do if a packet does not exist: create it from the source, or return S_FALSE.
  enum class IfMissing { Create, ReturnFalse };

  // Rows count downwards from the upper edge. With cells of 40 and an upper edge at 5000, row 10
  // starts at 5000 - 400 = 4600, and 5 rows end at 4400.
  Grid GridOf(std::int32_t level, std::int64_t column, std::int64_t row, std::int32_t columns,
              std::int32_t rows) const {
    const double cell = CellSize(level);
    const WKSEnvelope& all = m_source->view.grid.extent;
    const double left = all.xmin + static_cast<double>(column) * cell, top = all.ymax - static_cast<double>(row) * cell;
    return {{left, top - rows * cell, left + columns * cell, top}, columns, rows, m_source->view.grid.reference};
  }

  // Puts the block together from each packet that it touches. A block from column 768 to 1280
  // takes 256 columns from packet 0 and 256 from packet 1. The first packet that doesn't give S_OK
  // ends the loop, and the block is then only partly filled.
  HRESULT ReadPackets(const TilePlace& place, PixelBlock& block, IfMissing ifMissing) {
    // The loops stop at the edge of the raster, so cells of the block beyond it are not written
    // later.
    block.Clear();
    const std::int64_t endColumn = std::min(place.column + block.Width(), Columns(place.level));
    const std::int64_t endRow = std::min(place.row + block.Height(), Rows(place.level));
    for (std::int64_t row = place.row / packetSide; row * packetSide < endRow; ++row)
      for (std::int64_t column = place.column / packetSide; column * packetSide < endColumn; ++column) {
        // The part of the block inside the packet.
        const std::int64_t left = std::max(place.column, column * packetSide);
        const std::int64_t top = std::max(place.row, row * packetSide);
        const auto width = static_cast<std::int32_t>(std::min(endColumn, (column + 1) * packetSide) - left);
        const auto height = static_cast<std::int32_t>(std::min(endRow, (row + 1) * packetSide) - top);
        const auto part = PixelBlock::Create(width, height, block.Bands(), block.Type());
        const HRESULT read = ReadPacket({place.slice, place.level, row, column}, ifMissing, left - column * packetSide,
                                        top - row * packetSide, *part);
        if (read != S_OK) return read;
        CopyWindow(*part, /*sourceColumn=*/0, /*sourceRow=*/0, block, static_cast<std::int32_t>(left - place.column),
                   static_cast<std::int32_t>(top - place.row), width, height);
      }
    return S_OK;
  }

  struct Packet {
    // Only a reference, so a Packet must not outlive the slice it was made with.
    const TileSlice& slice;
    std::int32_t level;
    std::int64_t row, column;  // in packets
  };

  // For the variable "temp", slice 3, level 2, packet row 1 and column 10, the name is
  // "temp_S0003_L02_R0001C000a.tif". Row, column and slice are hexadecimal. With no variable and a
  // negative index, the name starts at "L02".
  String PathOf(const Packet& packet) const {
    const auto& [slice, level, row, column] = packet;
    String prefix = slice.variable.empty() ? String() : slice.variable + u"_S";
    if (slice.index >= 0) prefix += FormatString(u"%04x", slice.index);
    if (!prefix.empty()) prefix += u"_";
    return JoinPath(m_folder, prefix + FormatString(u"L%02d_R%04xC%04x.tif", level, row, column));
  }

  // Other processes may clear the cache at any time, so a packet that was deleted is created again.
  HRESULT ReadPacket(const Packet& packet, IfMissing ifMissing, std::int64_t column, std::int64_t row,
                     PixelBlock& part) {
    const String path = PathOf(packet);
    const auto read = [&]() -> HRESULT {
      ComPtr<Raster> opened;
      const HRESULT result = OpenPacket(packet, ifMissing, opened);
      return result == S_OK ? opened->Read(column, row, part) : result;
    };
    const HRESULT result = read();
    // If the file is still there, the failure has another cause, and a second try would not help.
    if (Succeeded(result) || result == E_CANCELLED || FileExists(path)) return result;
    ClearErrors();
    {
      const std::lock_guard lock(m_mutex);
      // Without this, the second try would find the same opened raster of the deleted file again.
      m_openPackets.Erase(path);
    }
    const HRESULT again = read();
    if (again != E_FILE_NOT_FOUND || FileExists(path)) return again;
    ClearErrors();  // it was deleted again, so the source is read directly
    // Read in the source's pixel type and then converted, because the block may have another one.
    // Nothing is written to the cache on this path.
    const auto made = PixelBlock::ForReading(part.Width(), part.Height(), part.Bands(), m_source->view.pixelType);
    RETURN_IF_FAILED(SourceOf(packet)->Read(column, row, *made));
    return Convert(*made, part);
  }

  ComPtr<Raster> SourceOf(const Packet& packet) const {
    const std::int64_t column = packet.column * packetSide, row = packet.row * packetSide;
    const ComPtr<Raster> source = m_source->Copy();
    source->view.grid =
        GridOf(packet.level, column, row,
               static_cast<std::int32_t>(std::min<std::int64_t>(packetSide, Columns(packet.level) - column)),
               static_cast<std::int32_t>(std::min<std::int64_t>(packetSide, Rows(packet.level) - row)));
    if (m_slices) source->view.slices = packet.slice.definition;
    source->view.slicesAreFixed = true;  // a packet contains only one slice
    return source;
  }

  // The file of a packet may have a larger pixel type than the source. OpenReplacement restores the source's type.
  HRESULT OpenPacket(const Packet& packet, IfMissing ifMissing, ComPtr<Raster>& out) {
    const String path = PathOf(packet);
    // An opened packet is returned without a look at the disk, so its file may be gone by now.
    // ReadPacket handles this.
    if (FindOpen(path, out)) return S_OK;
    if (!FileExists(path) || Failed(OpenReplacement(path, out))) {  // a file that cannot be opened is created again
      ClearErrors();
      // The errors were cleared above, because a missing packet is a normal answer here.
      if (ifMissing == IfMissing::ReturnFalse) return S_FALSE;
      RETURN_IF_FAILED(MakePacket(packet, path));
      RETURN_IF_FAILED(OpenReplacement(path, out));
    }
    // The mutex is not held while a file is opened or computed, so reads of other packets don't
    // wait for it. If two threads open the same path, the later one replaces the entry.
    const std::lock_guard lock(m_mutex);
    m_openPackets.Put(path, out);
    return S_OK;
  }

  // The marker is created first and atomically, so that other processes never see a folder with contents but without
  // it.
  HRESULT CreateMarkedFolder() const {
    const String cache(FolderOf(m_folder));
    RETURN_IF_FAILED(MakeFolder(cache));
    // Opened for appending, which creates the file if needed and leaves an existing one as it is.
    const std::ofstream mark(ToNative(JoinPath(cache, marker)), std::ios::app);
    // Runs only while this source has no folder yet, which is also the case after its data changed
    // and its identity with it.
    if (!FileExists(m_folder)) DeleteOutdatedPixels();
    return mark ? MakeFolder(m_folder) : ChainError(E_ACCESSDENIED, {}, cache);
  }

  // Deletes pixels from before the source's data changed, because they are never read again.
  void DeleteOutdatedPixels() const {
    namespace fs = std::filesystem;
    // The name of the folder identifies the source, followed by the versions of its files.
    const TextView name = FileOf(m_folder), source = SourceIdentityIn(name);
    std::error_code none;
    // An empty identity would match the other folders that have none and delete pixels of
    // unrelated sources.
    if (source.empty()) return;
    for (const fs::directory_entry& entry : fs::directory_iterator(ToNative(FolderOf(m_folder)), none))
      if (const String other = FromFileName(entry.path().filename().string());
          other != name && SourceIdentityIn(other) == source)
        DeleteFolder(FromFileName(entry.path().string()));
  }

  HRESULT MakePacket(const Packet& packet, const String& path) {
    const auto& [slice, level, row, column] = packet;
    // Refuses packets that lie outside the raster. With 1500 columns, packet 1 starts at 1024 and
    // is allowed, while packet 2 would start at 2048.
    if (column * packetSide >= Columns(level) || row * packetSide >= Rows(level)) return E_INVALIDARG;
    // Must come before the lock, because the lock file is inside this folder.
    RETURN_IF_FAILED(CreateMarkedFolder());
    FileLock lock;
    // FormatLockPath expects tiles and divides by packetTiles, so the packet's row and column are
    // multiplied first.
    RETURN_IF_FAILED(Acquire(
        lock, FormatLockPath(m_folder, slice.variable, level, row * packetTiles, column * packetTiles, slice.index)));
    ComPtr<Raster> made;
    // Another process may have created the packet in the meantime.
    if (FileExists(path) && Succeeded(OpenReplacement(path, made))) return S_OK;
    ClearErrors();
    return SaveRaster(*SourceOf(packet), path,
                      {.compression = Compression::Lossless, .isReadInsteadOfRaster = true, .threads = 1});
  }

  // ---- opened packets

  bool FindOpen(const String& path, ComPtr<Raster>& out) {
    // The pointer from Find refers into the shared list, so the raster is copied out before the
    // mutex is released.
    const std::lock_guard lock(m_mutex);
    const ComPtr<Raster>* const found = m_openPackets.Find(path);
    if (found) out = *found;
    return found;
  }

  const String m_folder;
  const ComPtr<Raster> m_source;
  // Must stay below m_source, because members are initialized in this order and the constructor
  // reads the slices from it.
  const ComPtr<MultidimensionalInfo> m_slices;  // null for a source without slices
  std::atomic<bool> m_readsThrough{true};
  std::mutex m_mutex;
  LastUsed<String, ComPtr<Raster>> m_openPackets{100};  // by path
};

class TileCacheFactory final : public Object<ITileCacheFactory> {
 public:
  // The property set is not read, because the size of packets is fixed by TileCache::packetTiles.
  HRESULT OpenOrCreate(const char16_t* folder, const char16_t* name, IRaster* source, IPropertySet*,
                       IRasterDataset3** out) override {
    const auto raster = Query<Raster>(source);
    if (!raster) return E_INVALIDARG;
    RETURN_IF_FAILED(SetOut(nullptr, out));
    ComPtr<TileCache> cache;
    RETURN_IF_FAILED(OpenTileCache(View(folder), View(name), *raster, cache));
    return CopyToOut(cache, out);
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_TileCacheFactory, out); }
};

const ClassRegistration factory(CLSID_TileCacheFactory, u"TileCacheFactory", CreateObject<TileCacheFactory>);

}  // namespace

HRESULT OpenTileCache(TextView folder, TextView name, const Raster& source, ComPtr<TileCache>& out) {
  if (folder.empty() || !IsPlainName(name)) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    const String path = JoinPath(FullPath(folder), name);
    // A folder with this name that contains anything else is not changed.
    std::error_code error;
    // A missing or empty folder is accepted, and one with contents only if it has the marker.
    if (FileExists(path) && !std::filesystem::is_empty(ToNative(path), error) && !FileExists(JoinPath(path, marker)))
      return ChainError(E_ACCESSDENIED, {}, path, u"The folder is no cache.");
    // The path is the folder, the cache's name and the source's identity. Nothing is written to
    // disk here; folders are made with the first packet.
    out = Make<StoredTileCache>(JoinPath(path, IdentityOf(source)), source);
    return S_OK;
  });
}

HRESULT DeleteTiles(TextView folder, TextView name, const Raster& source) {
  namespace fs = std::filesystem;
  // Caches in other spatial references have a suffix.
  const String identity = IdentityOf(source), inOtherReference = String(name) + u"_";
  const TextView sourceOfOwn = SourceIdentityIn(identity);
  const auto isOwn = [&](TextView tiles) {
    // Other versions of the same source count as its own, but only if the identity names a source
    // at all.
    return tiles == identity || (!sourceOfOwn.empty() && SourceIdentityIn(tiles) == sourceOfOwn);
  };
  std::error_code error;
  // Stays S_FALSE until a folder with pixels was deleted.
  HRESULT result = S_FALSE;
  for (const fs::directory_entry& entry : fs::directory_iterator(ToNative(folder), error)) {
    const String cache = FromFileName(entry.path().filename().string());
    // Links are skipped and the marker must be a regular file itself, so nothing is deleted
    // through a link or in a folder that is no cache.
    if ((cache != name && !cache.starts_with(inOtherReference)) || entry.is_symlink() ||
        !fs::is_regular_file(fs::symlink_status(entry.path() / ToUtf8(marker), error)))
      continue;
    bool isEmpty = true;
    for (const fs::directory_entry& tiles : fs::directory_iterator(entry, error)) {
      const String path = FromFileName(tiles.path().string());
      if (FileOf(path) == marker) continue;
      if (!isOwn(FileOf(path))) {
        isEmpty = false;
        continue;
      }
      if (const HRESULT deleted = DeleteFolder(path); Failed(deleted)) return ChainError(deleted, {}, path);
      result = S_OK;
    }
    // Removes a cache in which only the marker is left. Pixels of other sources keep it in place.
    if (isEmpty) DeleteFolder(FromFileName(entry.path().string()));
  }
  return result;
}

// Takes tiles, not packets: tile row 5 and column 9 at level 2 are in packet row 1 and column 2,
// so the file is "L02_R0001C0002.lock". All tiles of a packet therefore share one lock.
String FormatLockPath(TextView folder, TextView variable, std::int32_t level, std::int64_t tileRow,
                      std::int64_t tileColumn, std::int32_t slice) {
  const std::int64_t row = tileRow / TileCache::packetTiles, column = tileColumn / TileCache::packetTiles;
  if (variable.empty() || slice < 0) return FormatString(u"%s/L%02d_R%04xC%04x.lock", folder, level, row, column);
  // The name becomes part of a path. The error is thrown because the return value is the path
  // itself.
  if (!IsPlainName(variable)) throw ResultError(E_INVALIDARG);
  return FormatString(u"%s/%s_S%04x_L%02d_R%04xC%04x.lock", folder, variable, slice, level, row, column);
}

}  // namespace tovi
