#include "platform/host/gdal/ArchiveExtractor.h"

#include <minizip/unzip.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <vector>

#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr std::uint64_t largestRatio = 1032;  // of deflate
constexpr std::uint32_t madeOnUnix = 3;

struct Entry {
  String path;  // below the folder, with "/"
  bool isFolder = false;
  std::uint64_t size = 0;
  unz64_file_pos place{};
};

class ArchiveExtractor final : public Object<IArchiveExtractor> {
 public:
  HRESULT Open(const char16_t* path) override {
    return Guard([&]() -> HRESULT {
      m_path = View(path);
      m_file.reset(FileExists(m_path) ? unzOpen64(ToNative(m_path).c_str()) : nullptr);
      if (m_file) return S_OK;
      return FileExists(m_path) ? Refuse({}, u"This is no archive.") : E_FILE_NOT_FOUND;
    });
  }

  HRESULT ExtractAll(const char16_t* folder) override {
    if (!m_file) return E_UNEXPECTED;
    if (View(folder).empty()) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      std::vector<Entry> entries;
      RETURN_IF_FAILED(List(entries));
      RETURN_IF_FAILED(MakeFolder(View(folder)));
      std::uint64_t needed = 0;
      for (const Entry& entry : entries) needed += entry.size;
      if (std::filesystem::space(ToNative(View(folder))).available < needed) return E_DISK_FULL;
      for (const Entry& entry : entries) {
        const String target = JoinPath(View(folder), entry.path);
        RETURN_IF_FAILED(MakeFolder(entry.isFolder ? target : String(FolderOf(target))));
        if (!entry.isFolder) RETURN_IF_FAILED(Extract(entry, target));
      }
      return S_OK;
    });
  }

 private:
  HRESULT Refuse(TextView entry, TextView reason) const { return ChainError(E_FAIL, m_path, entry, reason); }

  // All entries, or a failure when one of them must not be written.
  HRESULT List(std::vector<Entry>& entries) const {
    int result = unzGoToFirstFile(m_file.get());
    for (; result == UNZ_OK; result = unzGoToNextFile(m_file.get())) {
      unz_file_info64 about{};
      std::string name(UINT16_MAX, '\0');
      if (unzGetCurrentFileInfo64(m_file.get(), &about, name.data(), name.size(), nullptr, 0, nullptr, 0) != UNZ_OK)
        break;
      name.resize(about.size_filename);
      Entry entry;
      unzGetFilePos64(m_file.get(), &entry.place);
      entry.path = FromFileName(name);
      std::ranges::replace(entry.path, u'\\', u'/');
      entry.isFolder = entry.path.ends_with(u'/');
      entry.size = about.uncompressed_size;
      const bool isLink = about.version >> 8 == madeOnUnix && S_ISLNK(about.external_fa >> 16);
      const std::vector<String> names = Split(entry.path, u"/");
      if (isLink || IsFullPath(entry.path) || names.empty() || !std::ranges::all_of(names, IsPlainName))
        return Refuse(entry.path, u"An entry leads out of the archive's folder.");
      if (entry.size / largestRatio > about.compressed_size) return Refuse(entry.path, u"The sizes are wrong.");
      entries.push_back(std::move(entry));
    }
    return result == UNZ_END_OF_LIST_OF_FILE ? S_OK : Refuse({}, u"The archive is damaged.");
  }

  HRESULT Extract(const Entry& entry, const String& target) const {
    int result = unzGoToFilePos64(m_file.get(), &entry.place);
    if (result == UNZ_OK) result = unzOpenCurrentFile(m_file.get());
    if (result != UNZ_OK) return Refuse(entry.path, u"The entry cannot be read.");
    NewFile file(target);
    std::vector<char> piece(1 << 20);
    std::uint64_t done = 0;
    while ((result = unzReadCurrentFile(m_file.get(), piece.data(), static_cast<unsigned>(piece.size()))) > 0) {
      done += static_cast<std::uint64_t>(result);
      if (Failed(file.Write({piece.data(), static_cast<std::size_t>(result)}))) break;
    }
    const int closed = unzCloseCurrentFile(m_file.get());  // compares the check sum
    RETURN_IF_FAILED(file.Write({}));
    if (result < 0 || closed != UNZ_OK || done != entry.size) return Refuse(entry.path, u"The entry is damaged.");
    return file.Deliver();
  }

  struct Closer {
    void operator()(void* file) const { unzClose(file); }
  };
  std::unique_ptr<void, Closer> m_file;
  String m_path;
};

const LayerClass extractor(CLSID_ArchiveExtractor, u"ArchiveExtractor", CreateObject<ArchiveExtractor>);

}  // namespace
}  // namespace tovi
