#include "platform/host/stored/StripReader.h"

#include <set>

#include "platform/host/gdal/Items.h"
#include "platform/runtime/UsableMemory.h"

namespace tovi {
namespace {

// Most reads request windows of about this width, so narrower files are read in whole rows anyway.
constexpr int widestWindow = 1024;
// Thin strips are decoded and kept together, in slabs of about this size.
constexpr std::size_t slabBytes = std::size_t{1} << 20;
// Threads work on two rows of windows at a time: the end of one and the beginning of the next.
constexpr std::size_t windowRowsKept = 2;
// To go back in a sequential file, decoding begins again at the top, so at least this much is kept.
constexpr std::size_t sequentialBytes = std::size_t{32} << 20;

// Returns the limit for the strips of all files together.
std::size_t MemoryLimit() { return static_cast<std::size_t>(UsableMemory() / 4); }

// Adjacent strips of some bands, band after band. The pixels never change after they were decoded.
struct Slab {
  std::mutex decoding;
  std::unique_ptr<std::uint8_t[]> pixels;
  std::uint64_t lastUse = 0;
};

}  // namespace

// The strips of bands that are read together.
class StripStream {
 public:
  StripStream(const StripReader::Layout& layout, std::span<const int> bands, const HandlePool& handles);
  ~StripStream();
  CPLErr Read(const StripWindow& window);

 private:
  // All streams of the process, which share the memory. The mutex also guards their lists of slabs.
  struct Registry {
    std::mutex mutex;
    std::set<StripStream*> streams;
    std::size_t bytes = 0;
    std::uint64_t clock = 0;
  };
  static Registry& AllStreams();

  std::vector<std::shared_ptr<Slab>> GetSlabs(int first, int last);
  void LimitMemory();
  void DropOldestSlab();
  CPLErr DecodeInParallel(int first, std::span<const std::shared_ptr<Slab>> slabs);
  CPLErr DecodeInOrder(int first, std::span<const std::shared_ptr<Slab>> slabs);
  CPLErr Decode(GDALDataset& dataset, int index, Slab& slab) const;
  CPLErr DecodeStrip(GDALRasterBand& band, int strip, std::uint8_t* out) const;
  void CopyOut(int index, const Slab& slab, const StripWindow& window) const;

  std::size_t BandBytes() const { return m_layout.RowBytes() * static_cast<std::size_t>(m_slabRows); }
  std::size_t SlabBytes() const { return BandBytes() * m_bands.size(); }

  const StripReader::Layout m_layout;
  const std::vector<int> m_bands;
  const HandlePool& m_handles;
  int m_slabRows;

  std::map<int, std::shared_ptr<Slab>> m_slabs;  // by number, from the top
  std::atomic<std::size_t> m_mostSlabs;
  std::uint64_t m_lastUse = 0;

  // For a sequential file: the only decoder, and the slab that it has reached.
  std::mutex m_decoderMutex;
  Handle m_decoder;
  int m_nextSlab = 0;
};

StripStream::Registry& StripStream::AllStreams() {
  static Registry& registry = *new Registry;  // a host may release datasets while the process ends
  return registry;
}

StripStream::StripStream(const StripReader::Layout& layout, std::span<const int> bands, const HandlePool& handles)
    : m_layout(layout), m_bands(bands.begin(), bands.end()), m_handles(handles) {
  const std::size_t stripBytes = layout.RowBytes() * static_cast<std::size_t>(layout.stripRows) * bands.size();
  m_slabRows = layout.stripRows * static_cast<int>(std::max<std::size_t>(slabBytes / stripBytes, 1));
  m_mostSlabs = layout.isSequential ? sequentialBytes / SlabBytes() : 0;
  const std::lock_guard lock(AllStreams().mutex);
  AllStreams().streams.insert(this);
}

StripStream::~StripStream() {
  const std::lock_guard lock(AllStreams().mutex);
  AllStreams().streams.erase(this);
  AllStreams().bytes -= m_slabs.size() * SlabBytes();
}

// Returns the slabs with these numbers, decoded or not. They stay alive as long as the caller holds them.
std::vector<std::shared_ptr<Slab>> StripStream::GetSlabs(int first, int last) {
  Registry& registry = AllStreams();
  const std::lock_guard lock(registry.mutex);
  std::vector<std::shared_ptr<Slab>> slabs;
  for (int index = first; index <= last; ++index) {
    std::shared_ptr<Slab>& slab = m_slabs[index];
    if (!slab) {
      slab = std::make_shared<Slab>();
      registry.bytes += SlabBytes();
    }
    slab->lastUse = ++registry.clock;
    slabs.push_back(slab);
  }
  m_lastUse = registry.clock;
  m_mostSlabs = std::max(m_mostSlabs.load(), windowRowsKept * slabs.size());
  LimitMemory();
  return slabs;
}

// Beyond the memory limit, drops the slabs of files that were not read for longest.
void StripStream::LimitMemory() {
  while (m_slabs.size() > m_mostSlabs) DropOldestSlab();
  while (AllStreams().bytes > MemoryLimit()) {
    StripStream* oldest = this;
    for (StripStream* stream : AllStreams().streams)
      if (!stream->m_slabs.empty() && stream->m_lastUse < oldest->m_lastUse) oldest = stream;
    if (oldest == this) return;
    while (!oldest->m_slabs.empty()) oldest->DropOldestSlab();
  }
}

void StripStream::DropOldestSlab() {
  m_slabs.erase(std::ranges::min_element(m_slabs, {}, [](const auto& entry) { return entry.second->lastUse; }));
  AllStreams().bytes -= SlabBytes();
}

// Bypasses GDAL's cache, which would hold a second copy. But decoding one band may have put the others there.
CPLErr StripStream::DecodeStrip(GDALRasterBand& band, int strip, std::uint8_t* out) const {
  GDALRasterBlock* const cached = band.TryGetLockedBlockRef(0, strip);
  if (!cached) return band.ReadBlock(0, strip, out);
  std::memcpy(out, cached->GetDataRef(), m_layout.RowBytes() * static_cast<std::size_t>(m_layout.stripRows));
  cached->DropLock();
  return CE_None;
}

CPLErr StripStream::Decode(GDALDataset& dataset, int index, Slab& slab) const {
  auto pixels = std::make_unique_for_overwrite<std::uint8_t[]>(SlabBytes());
  const int top = index * m_slabRows, rows = std::min(m_slabRows, m_layout.rows - top);
  for (int row = 0; row < rows; row += m_layout.stripRows) {
    const int strip = (top + row) / m_layout.stripRows;
    std::uint8_t* out = pixels.get() + static_cast<std::size_t>(row) * m_layout.RowBytes();
    for (const int band : m_bands) {
      if (DecodeStrip(*dataset.GetRasterBand(band), strip, out) != CE_None || HasGdalError()) return CE_Failure;
      out += BandBytes();
    }
    for (int band = 1; band <= m_layout.bandCount && !m_layout.hasStripsPerBand; ++band)
      dataset.GetRasterBand(band)->FlushBlock(0, strip, FALSE);
  }
  slab.pixels = std::move(pixels);
  return CE_None;
}

// Threads that need the same slabs share the work: each decodes those that no other thread is decoding, and then waits
// for the rest.
CPLErr StripStream::DecodeInParallel(int first, std::span<const std::shared_ptr<Slab>> slabs) {
  for (const bool waits : {false, true})
    for (std::size_t i = 0; i < slabs.size(); ++i) {
      std::unique_lock lock(slabs[i]->decoding, std::defer_lock);
      if (waits) lock.lock();
      else if (!lock.try_lock()) continue;
      if (slabs[i]->pixels) continue;
      Handle handle = m_handles.Borrow();
      if (!handle || Decode(*handle, first + static_cast<int>(i), *slabs[i]) != CE_None) return CE_Failure;
      m_handles.Return(std::move(handle));
    }
  return CE_None;
}

CPLErr StripStream::DecodeInOrder(int first, std::span<const std::shared_ptr<Slab>> slabs) {
  const std::lock_guard lock(m_decoderMutex);
  // If this thread is ahead of others, keeps the rows that the decoder passes on its way, because the others will need
  // them.
  const auto reach = static_cast<int>(m_mostSlabs / windowRowsKept);
  const int begin = first - m_nextSlab <= reach ? std::min(first, m_nextSlab) : first;
  for (int index = begin; index < first + std::ssize(slabs); ++index) {
    const std::shared_ptr<Slab> slab = index < first ? GetSlabs(index, index).front() : slabs[index - first];
    if (slab->pixels) continue;
    Handle decoder = m_decoder ? std::move(m_decoder) : m_handles.Borrow();
    if (!decoder || Decode(*decoder, index, *slab) != CE_None) return CE_Failure;
    m_nextSlab = index + 1;
    // Closes the decoder at the end of the file, because its buffers can be as large as the image.
    if (std::int64_t{m_nextSlab} * m_slabRows < m_layout.rows) m_decoder = std::move(decoder);
  }
  return CE_None;
}

void StripStream::CopyOut(int index, const Slab& slab, const StripWindow& window) const {
  const int top = index * m_slabRows;
  const int begin = std::max(window.row, top);
  const int end = top + std::min(window.row + window.rows - top, m_slabRows);
  const int storedSize = GDALGetDataTypeSizeBytes(m_layout.type), wantedSize = GDALGetDataTypeSizeBytes(window.type);
  for (std::size_t band = 0; band < m_bands.size(); ++band) {
    const std::uint8_t* from = slab.pixels.get() + band * BandBytes() + std::int64_t{window.column} * storedSize;
    std::uint8_t* to = window.pixels + static_cast<GSpacing>(band) * window.bandBytes;
    for (int row = begin; row < end; ++row)
      GDALCopyWords(from + static_cast<std::size_t>(row - top) * m_layout.RowBytes(), m_layout.type, storedSize,
                    to + (row - window.row) * window.lineBytes, window.type, wantedSize, window.columns);
  }
}

CPLErr StripStream::Read(const StripWindow& window) {
  const int first = window.row / m_slabRows, last = (window.row + window.rows - 1) / m_slabRows;
  const std::vector<std::shared_ptr<Slab>> slabs = GetSlabs(first, last);
  const CPLErr result = m_layout.isSequential ? DecodeInOrder(first, slabs) : DecodeInParallel(first, slabs);
  if (result != CE_None) return result;
  int index = first;
  for (const std::shared_ptr<Slab>& slab : slabs) CopyOut(index++, *slab, window);
  return CE_None;
}

// ---- the reader

std::unique_ptr<StripReader> StripReader::For(GDALDataset& dataset, const HandlePool& handles) {
  const std::string_view driver = dataset.GetDriverName();
  const bool isCompressedTiff = driver == "GTiff" && !TextOfItem(dataset, "COMPRESSION", "IMAGE_STRUCTURE").empty();
  if (!isCompressedTiff && driver != "PNG" && driver != "JPEG") return nullptr;
  int blockColumns = 0, blockRows = 0;  // in these formats all bands have the same blocks and type
  dataset.GetRasterBand(1)->GetBlockSize(&blockColumns, &blockRows);
  const bool hasWideStrips = blockColumns == dataset.GetRasterXSize() && blockColumns > widestWindow;
  return hasWideStrips ? std::make_unique<StripReader>(dataset, handles) : nullptr;
}

StripReader::StripReader(GDALDataset& dataset, const HandlePool& handles) : m_handles(handles) {
  GDALRasterBand& band = *dataset.GetRasterBand(1);
  band.GetBlockSize(&m_layout.columns, &m_layout.stripRows);
  m_layout.rows = dataset.GetRasterYSize();
  m_layout.bandCount = dataset.GetRasterCount();
  m_layout.type = band.GetRasterDataType();
  m_layout.hasStripsPerBand = TextOfItem(dataset, "INTERLEAVE", "IMAGE_STRUCTURE") == "BAND";
  // If a file has a single strip, GDAL presents its rows as strips, but the last of these has no offset in the file.
  const int lastStrip = (m_layout.rows - 1) / m_layout.stripRows;
  m_layout.isSequential = lastStrip == 0 || !band.GetMetadataItem(CPLSPrintf("BLOCK_OFFSET_0_%d", lastStrip), "TIFF");
  ForgetGdalError();
}

StripReader::~StripReader() = default;

bool StripReader::HasRoomFor(int rows, std::size_t bands) const {
  // For a strip that is higher than the window, GDAL would need the memory too, and once for each thread.
  return rows <= m_layout.stripRows ||
         windowRowsKept * m_layout.RowBytes() * static_cast<std::size_t>(rows) * bands <= MemoryLimit();
}

void StripReader::DropStrips() const {
  const std::lock_guard lock(m_mutex);
  m_streams.clear();
}

std::shared_ptr<StripStream> StripReader::StreamOf(std::span<const int> bands) const {
  const std::lock_guard lock(m_mutex);
  std::shared_ptr<StripStream>& stream = m_streams[{bands.begin(), bands.end()}];
  if (!stream) stream = std::make_shared<StripStream>(m_layout, bands, m_handles);
  return stream;
}

CPLErr StripReader::Read(std::span<const int> bands, const StripWindow& window) const {
  if (!m_layout.hasStripsPerBand) return StreamOf(bands)->Read(window);
  StripWindow ofBand = window;
  for (const int& band : bands) {
    if (StreamOf({&band, 1})->Read(ofBand) != CE_None) return CE_Failure;
    ofBand.pixels += window.bandBytes;
  }
  return CE_None;
}

}  // namespace tovi
