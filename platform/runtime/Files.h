// Files and folders. Writing a file keeps the previous one intact until the new one is complete.
#pragma once

#include <memory>

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Path.h"

namespace tovi {

std::string ToNative(TextView path);  // as a file name of the system, with "/" as separator

String FullPath(TextView path);  // an absolute path; a relative path starts in the working directory

bool FileExists(TextView path);  // true for a file or a folder
// Returns the file of a path to an item in it, like "/data/scene.nc\\wind"; any other path unchanged.
TextView ContainerOf(TextView path);
// Returns the file path within a data source name: "a.nc" in `NETCDF:"a.nc":wind`, "a.zip" in "/vsizip/a.zip/b.tif",
// "a.gpkg" in "a.gpkg/points". The file must exist, or be called `fileName` if that is given. Otherwise returns
// ContainerOf(name).
TextView FilePathIn(TextView name, TextView fileName = {});
// Replaces the relative file path within a data source name by what `find` returns for it, if that exists.
String ReplaceFilePath(TextView name, const std::function<String(const String&)>& find);
bool IsFolder(TextView path);
HRESULT MakeFolder(TextView path);         // creates its parents too; succeeds if it exists
HRESULT FlushFolderToDisk(TextView path);  // flushes its file system to disk

HRESULT ReadFile(TextView path, std::vector<char>& out);
HRESULT ReadFile(TextView path, String& out);  // a text in UTF-8 or UTF-16
// Writes a temporary file next to the target and renames it. After a failure, or if the process dies, the target is
// unchanged.
HRESULT WriteFile(TextView path, std::span<const char> bytes);
bool AreSameFiles(TextView file, TextView other);  // false if one of them cannot be read
// Like WriteFile, for content that is written in pieces.
class NewFile : NotCopied {
 public:
  explicit NewFile(TextView target);
  ~NewFile();  // discards the file unless Deliver was called

  HRESULT Write(std::span<const char> bytes);
  // Moves the file to its place. Returns the first failure, if there was one. Flushing thousands of files to disk one
  // by one is slow: pass false, and call FlushFolderToDisk once for all.
  HRESULT Deliver(bool flushesToDisk = true);

 private:
  struct Parts;
  std::unique_ptr<Parts> m_parts;
};
HRESULT CopyFile(TextView from, TextView to, bool failIfExists = false);
HRESULT MoveFile(TextView from, TextView to);  // E_FILE_EXISTS if the target exists
HRESULT DeleteFile(TextView path);
HRESULT GetTimeStamp(TextView path, double& date);  // time of the last change, as a date in UTC
HRESULT SetTimeStamp(TextView path, double date);
// Returns a text that changes whenever the file is modified or replaced, even if the modification date stays the same.
HRESULT GetFileVersion(TextView path, String& out);
// Deletes a folder with its contents. Links are removed, not followed. E_ACCESSDENIED for the root, the home and the
// temporary folder.
HRESULT DeleteFolder(TextView path);

String TempFolder();
String DocumentsFolder();  // the user's; empty if there is no home folder
String InstallFolder();    // the folder of this library
String GenerateFileName(TextView folder, TextView prefix, TextView extension);  // a path that does not exist yet
String GetUniqueName();                                                         // a random identifier
String GetFormattedTime();  // now in UTC, as 17 digits, valid in names of files and tables

// Deletes a file or folder in its destructor. Only works below the temporary folder; other paths are kept.
class ScratchFileHelper : NotCopied {
 public:
  explicit ScratchFileHelper(TextView path) : m_path(path) {}
  ~ScratchFileHelper();

  const String& Path() const { return m_path; }

 private:
  String m_path;
};

}  // namespace tovi
