/*
 * Unpacks a zip archive into a folder, trusting the archive's directory only as far as it can be
 * checked. Open must succeed before ExtractAll, which first lists and tests all entries, then
 * compares their total size with the free space, and only then writes. Minizip walks the directory
 * and locates the data; the compressed bytes are read through a second stream on the same path and
 * inflated with zlib. Size and checksum are compared before a file is delivered.
 */
#include "platform/host/gdal/ArchiveExtractor.h"

#include <minizip/unzip.h>
#include <sys/stat.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>

#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr std::uint64_t largestRatio = 1032;  // the best that deflate can achieve
constexpr std::uint32_t madeOnUnix = 3;

struct Entry {
  String path;  // relative to the folder, with "/"
  bool isFolder = false;
  // Both sizes come from the archive's directory, after FindLargeSizes has corrected them.
  std::uint64_t size = 0, packedSize = 0;
  std::uint64_t checkSum = 0;
  // Lets Extract return to the entry after List has walked the whole directory.
  unz64_file_pos place{};
};

// Reads the sizes of an entry from its extra field. Archives that were written as a stream, or contain more than 4 GB,
// have them there, which minizip overlooks.
void FindLargeSizes(std::span<const std::uint8_t> extra, unz_file_info64& about) {
  constexpr std::uint64_t inExtraField = 0xFFFFFFFF, kindOfSizes = 1;
  const auto readNumber = [&extra](std::size_t count) {
    std::uint64_t number = 0;
    // The lowest byte comes first: 01 02 gives 0x0201, which is 513.
    for (std::size_t i = 0; i < count; ++i) number |= std::uint64_t{extra[i]} << (8 * i);
    extra = extra.subspan(count);
    return number;
  };
  // Each record has a four-byte header, its kind and its length, so fewer remaining bytes cannot
  // hold another one.
  while (extra.size() >= 4) {
    const std::uint64_t kind = readNumber(2), length = readNumber(2);
    // A record that claims more than is left ends the search, and the sizes stay as they were.
    if (length > extra.size()) return;
    if (kind != kindOfSizes) {
      extra = extra.subspan(length);
      continue;
    }
    extra = extra.first(length);
    // The record holds only the sizes whose own field has the marker, uncompressed first. If just
    // the compressed size is marked, the first eight bytes are that one, so the order of these two
    // lines matters.
    if (about.uncompressed_size == inExtraField && extra.size() >= 8) about.uncompressed_size = readNumber(8);
    if (about.compressed_size == inExtraField && extra.size() >= 8) about.compressed_size = readNumber(8);
    return;
  }
}

class ArchiveExtractor final : public Object<IArchiveExtractor> {
 public:
  HRESULT Open(const char16_t* path) override {
    return Guard([&]() -> HRESULT {
      m_path = View(path);
      // A failed Open also drops an archive opened earlier, so that ExtractAll then returns
      // E_UNEXPECTED.
      m_file.reset(FileExists(m_path) ? unzOpen64(ToNative(m_path).c_str()) : nullptr);
      if (m_file) return S_OK;
      return FileExists(m_path) ? Refuse(/*entry=*/{}, u"This is no archive.") : E_FILE_NOT_FOUND;
    });
  }

  HRESULT ExtractAll(const char16_t* folder) override {
    if (!m_file) return E_UNEXPECTED;
    if (View(folder).empty()) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      std::vector<Entry> entries;
      // Must precede MakeFolder: a refused entry, even the last one, then leaves the disk
      // untouched.
      RETURN_IF_FAILED(List(entries));
      RETURN_IF_FAILED(MakeFolder(View(folder)));
      std::uint64_t needed = 0;
      for (const Entry& entry : entries) needed += entry.size;
      if (std::filesystem::space(ToNative(View(folder))).available < needed) return E_DISK_FULL;
      for (const Entry& entry : entries) {
        const String target = JoinPath(View(folder), entry.path);
        // Creates the parent folder for files too, since an archive need not have entries for its
        // folders.
        RETURN_IF_FAILED(MakeFolder(entry.isFolder ? target : String(FolderOf(target))));
        if (!entry.isFolder) RETURN_IF_FAILED(Extract(entry, target));
      }
      return FlushFolderToDisk(View(folder));
    });
  }

 private:
  HRESULT Refuse(TextView entry, TextView reason) const { return ChainError(E_FAIL, m_path, entry, reason); }

  // Lists all entries. Fails if any of them must not be extracted.
  HRESULT List(std::vector<Entry>& entries) const {
    // Names and extra fields have 16-bit lengths in a zip archive, so these buffers fit the
    // longest.
    std::string longName(UINT16_MAX, '\0');
    std::vector<std::uint8_t> extra(UINT16_MAX);
    int result = unzGoToFirstFile(m_file.get());
    for (; result == UNZ_OK; result = unzGoToNextFile(m_file.get())) {
      unz_file_info64 about{};
      if (unzGetCurrentFileInfo64(m_file.get(), &about, longName.data(), longName.size(), extra.data(), extra.size(),
                                  nullptr, 0) != UNZ_OK)
        break;
      // Must come before the sizes are copied and their ratio is tested below.
      FindLargeSizes(std::span(extra).first(std::min<std::size_t>(about.size_file_extra, extra.size())), about);
      Entry entry;
      unzGetFilePos64(m_file.get(), &entry.place);
      entry.path = FromFileName(longName.substr(0, about.size_filename));
      // Precedes the tests, so that "a\..\b" is split into its three names rather than taken for
      // one.
      std::ranges::replace(entry.path, u'\\', u'/');
      entry.isFolder = entry.path.ends_with(u'/');
      entry.size = about.uncompressed_size;
      entry.packedSize = about.compressed_size;
      entry.checkSum = about.crc;
      // The high byte of the version tells which system made the entry. For Unix, the upper 16
      // bits of the attributes are the file mode: 0xA1FF0000 gives 0xA1FF, a link.
      const bool isLink = about.version >> 8 == madeOnUnix && S_ISLNK(about.external_fa >> 16);
      const std::vector<String> names = Split(entry.path, u"/");
      if (isLink || IsFullPath(entry.path) || names.empty() || !std::ranges::all_of(names, IsPlainName))
        return Refuse(entry.path, u"The entry is a link, or would be written outside the folder.");
      // Dividing avoids the overflow that multiplying the packed size could cause. For example,
      // 10320 bytes from 9 packed ones are refused, as 10320 / 1032 = 10.
      if (entry.size / largestRatio > about.compressed_size) return Refuse(entry.path, u"The sizes are wrong.");
      entries.push_back(std::move(entry));
    }
    // If reading an entry's details failed, the loop was left with UNZ_OK, which also counts as
    // damage here.
    return result == UNZ_END_OF_LIST_OF_FILE ? S_OK : Refuse(/*entry=*/{}, u"The archive is damaged.");
  }

  // Decompresses the entry here, because minizip does not know the sizes. It only finds the start of the compressed
  // bytes.
  HRESULT Extract(const Entry& entry, const String& target) const {
    int method = 0, level = 0, result = unzGoToFilePos64(m_file.get(), &entry.place);
    if (result == UNZ_OK) result = unzOpenCurrentFile2(m_file.get(), &method, &level, /*raw=*/1);
    if (result != UNZ_OK || (method != 0 && method != Z_DEFLATED))
      return Refuse(entry.path, u"The entry cannot be read.");
    std::ifstream archive(ToNative(m_path), std::ios::binary);
    // The position belongs to the entry that is open, so it must be fetched before the entry is
    // closed.
    archive.seekg(static_cast<std::streamoff>(unzGetCurrentFileZStreamPos64(m_file.get())));
    unzCloseCurrentFile(m_file.get());
    z_stream stream{};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return E_OUTOFMEMORY;  // negative: without a zlib header
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> owner(&stream, inflateEnd);

    NewFile file(target);
    std::uint64_t done = 0;
    uLong checkSum = 0;
    // Returns false if the entry is larger than the archive states, because space was only checked for that size.
    const auto write = [&](std::span<const char> bytes) {
      done += bytes.size();
      // Stored and inflated bytes both pass through here, so one running checksum serves both
      // methods.
      checkSum = crc32_z(checkSum, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
      return done <= entry.size && Succeeded(file.Write(bytes));
    };
    constexpr std::uint64_t mostBytes = 1 << 20;  // `piece` has one more, so that it is never empty
    // The extra byte also exposes entries that are too long: for a stated size of 10, an eleventh
    // byte fits into the piece and makes `write` return false.
    std::vector<char> packed(std::min(entry.packedSize, mostBytes)), piece(std::min(entry.size, mostBytes) + 1);
    bool continues = true;
    for (std::uint64_t left = entry.packedSize; continues && left > 0;) {
      const std::uint64_t count = std::min<std::uint64_t>(left, packed.size());
      // If the archive ends early, the size or checksum comparison after the loop reports it.
      if (!archive.read(packed.data(), static_cast<std::streamsize>(count))) break;
      left -= count;
      if (method == 0) {
        continues = write(std::span(packed).first(count));
        continue;
      }
      stream.next_in = reinterpret_cast<Bytef*>(packed.data());
      stream.avail_in = static_cast<uInt>(count);
      // A full output piece can mean that zlib holds more output for the same input, so it is
      // called again until it leaves space.
      do {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = static_cast<uInt>(piece.size());
        const int state = inflate(&stream, Z_NO_FLUSH);
        // Z_STREAM_END stops the loops as well, so packed bytes after the end of the stream are
        // ignored.
        continues = state == Z_OK || state == Z_BUF_ERROR;  // the latter means that more input is needed
        // `write` stands first so that it runs even when inflating has ended; otherwise the last
        // piece would be lost.
        continues = write(std::span(piece).first(piece.size() - stream.avail_out)) && continues;
      } while (continues && stream.avail_out == 0);
    }
    RETURN_IF_FAILED(file.Write({}));  // returns an earlier failure: if the disk is full, the entry is not damaged
    if (done != entry.size || checkSum != entry.checkSum) return Refuse(entry.path, u"The entry is damaged.");
    // Files are not flushed one by one; ExtractAll flushes the folder once at the end.
    return file.Deliver(/*flushesToDisk=*/false);
  }

  struct Closer {
    void operator()(void* file) const { unzClose(file); }
  };
  // Null until Open succeeds.
  std::unique_ptr<void, Closer> m_file;
  // Names the archive in errors, and Extract opens it a second time by this path.
  String m_path;
};

const ClassRegistration extractor(CLSID_ArchiveExtractor, u"ArchiveExtractor", CreateObject<ArchiveExtractor>);

}  // namespace
}  // namespace tovi
