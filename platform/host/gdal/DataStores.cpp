/*
 * Keeps one table of data stores for the process, which SetDataStore fills and DataStoreResolver
 * reads to turn a path in a store into the path of a file. RasterStoreCopier and GetStoreTimeStamp
 * do not use this table, but take paths on a disk or in cloud storage directly. For cloud storage,
 * they add the signature just where GDAL needs the path, and pass the path without it to error
 * messages.
 */
#include "platform/host/gdal/DataStores.h"

#include <filesystem>
#include <map>
#include <mutex>

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/FileBytes.h"
#include "platform/host/gdal/GdalSetup.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

struct Stores {
  std::mutex mutex;
  std::map<String, String, StringLess> folders;

  static Stores& OfProcess() {
    static Stores stores;
    return stores;
  }
};

// Returns whether the path is inside the folder after following links. Paths that do not exist have no links to follow.
bool StaysInside(const String& path, const String& folder) {
  std::error_code error;
  const std::filesystem::path file = std::filesystem::weakly_canonical(ToNative(path), error),
                              root = std::filesystem::weakly_canonical(ToNative(folder), error);
  // Compares whole names, so "/data/maps2/a.tif" is not inside "/data/maps".
  return !error && std::mismatch(root.begin(), root.end(), file.begin(), file.end()).first == root.end();
}

class DataStoreResolver final : public Object<IDataStoreResolver> {
 public:
  HRESULT ResolvePath(const char16_t* path, BSTR* out) override {
    return Guard([&] { return CopyToOut(Resolve(View(path)), out); });
  }

 private:
  // Returns an empty string for an unknown store or a refused name. "/shares/maps/a/b.tif" looks
  // up "/shares/maps", and appends "a" and "b.tif" to its folder.
  static String Resolve(TextView path) {
    const std::vector<String> names = Split(path, u"/\\");  // the type of the store, its name, and the path in it
    if (!path.starts_with(u'/') || names.size() < 2) return {};
    String folder;
    {
      Stores& stores = Stores::OfProcess();
      // The folder is copied under the lock, so that the lock is free again before links are
      // followed on the disk.
      const std::lock_guard lock(stores.mutex);
      const auto found = stores.folders.find(u"/" + names[0] + u"/" + names[1]);
      if (found == stores.folders.end()) return {};
      folder = found->second;
    }
    String file = folder;
    for (std::size_t i = 2; i < names.size(); ++i) {
      if (!IsPlainName(names[i])) return {};
      file = JoinPath(file, names[i]);
    }
    // Even a plain name can be a link that leads out of the folder. Cloud storage is exempt,
    // because links can be followed only on a disk.
    return IsCloudStorage(folder) || StaysInside(file, folder) ? file : String();
  }
};

class RasterStoreCopier final : public Object<IRasterStoreCopier> {
 public:
  HRESULT Copy(IStringArray* files, const char16_t* folder, std::int32_t, std::int32_t) override {
    if (!files || View(folder).empty()) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      const GdalUse gdal;
      RETURN_IF_FAILED(MakeFolder(View(folder)));
      // The first failure ends the copying, and files copied before it stay in the folder.
      for (const String& file : ElementsOf(files)) {
        if (!IsPlainName(FileOf(file))) return E_INVALIDARG;
        const String target = JoinPath(View(folder), FileOf(file));
        RETURN_IF_FAILED(IsCloudStorage(file) ? Download(file, target) : CopyFile(file, target));
      }
      return S_OK;
    });
  }

 private:
  static HRESULT Download(const String& from, const String& to) {
    ForgetGdalError();
    const FileBytes in(ToFileName(WithSignature(from)));
    if (!in.IsOpen()) return ChainGdalError(GetSecurePath(from), E_FILE_NOT_FOUND);
    NewFile out(to);
    constexpr std::uint64_t pieceBytes = 1 << 20;
    // Reading in pieces keeps large files out of memory: 2.5 MiB take three reads, the last of
    // 524288 bytes. An empty file skips the loop and is still delivered.
    for (std::uint64_t done = 0; done < in.Size(); done += pieceBytes) {
      const std::string piece = in.At(done, std::min(pieceBytes, in.Size() - done));
      if (piece.empty()) return ChainGdalError(GetSecurePath(from));
      RETURN_IF_FAILED(out.Write(piece));
    }
    return out.Deliver();
  }
};

const ClassRegistration resolver(CLSID_DataStoreResolver, u"DataStoreResolver", CreateObject<DataStoreResolver>);
const ClassRegistration copier(CLSID_RasterStoreCopier, u"RasterStoreCopier", CreateObject<RasterStoreCopier>);

}  // namespace

void SetDataStore(TextView store, TextView folder) {
  Stores& stores = Stores::OfProcess();
  const std::lock_guard lock(stores.mutex);
  // The name must have the form that Resolve builds, like "/shares/maps" without a slash at the
  // end, or it is not found.
  if (folder.empty()) stores.folders.erase(String(store));
  else stores.folders[String(store)] = folder;
}

HRESULT GetStoreTimeStamp(TextView path, double& date) {
  if (!IsCloudStorage(path)) return GetTimeStamp(path, date);
  const GdalUse gdal;
  VSIStatBufL about;
  ForgetGdalError();
  if (VSIStatL(ToFileName(WithSignature(path)).c_str(), &about) != 0)
    return ChainGdalError(GetSecurePath(path), E_FILE_NOT_FOUND);
  // GDAL gives seconds since 1970, so 86400, one day, becomes 86400000 milliseconds.
  date = DateFromMilliseconds(static_cast<double>(about.st_mtime) * 1000);
  return S_OK;
}

}  // namespace tovi
