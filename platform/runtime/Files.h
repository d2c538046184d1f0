// Files and folders. Whoever writes a file leaves the earlier one whole until the new one is complete.
#pragma once

#include <memory>

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Path.h"

namespace tovi {

std::string ToNative(TextView path);  // as the disk wants it: with "/", whatever separated before

String FullPath(TextView path);  // from the root on; a relative path begins in the process's folder

bool FileExists(TextView path);  // a file or a folder
// The file that a path like "/data/scene.nc\\wind" leads into; any other path itself.
TextView ContainerOf(TextView path);
// Where the name of data has the path of a file: "a.nc" in `NETCDF:"a.nc":wind`, "a.zip" in "/vsizip/a.zip/b.tif",
// "a.gpkg" in "a.gpkg/points". The file is there, or its own name is given. Any other name is ContainerOf.
TextView FilePathIn(TextView name, TextView ownName = {});
// The name of data with another path for its file: what `find` answers for the relative path in it, when that is there.
String PlaceFile(TextView name, const std::function<String(const String&)>& find);
bool IsFolder(TextView path);
HRESULT MakeFolder(TextView path);                  // with its parents; an existing one is fine
HRESULT SaveFolderFromPowerFailure(TextView path);  // with all that is in it

HRESULT ReadFile(TextView path, std::vector<char>& out);
HRESULT ReadFile(TextView path, String& out);  // a text in UTF-8 or UTF-16
// Written beside the target and moved into its place. After a failure, or when the process dies, the target is what it
// was.
HRESULT WriteFile(TextView path, std::span<const char> bytes);
bool IsSameContent(TextView file, TextView other);  // false when one cannot be read
// The same for what comes in pieces.
class NewFile : NotCopied {
 public:
  explicit NewFile(TextView target);
  ~NewFile();  // without Deliver nothing has happened

  HRESULT Write(std::span<const char> bytes);
  // The first failure, should there have been one. Thousands of files take long to outlast a power failure one by one:
  // SaveFolderFromPowerFailure does it once for all.
  HRESULT Deliver(bool outlastsPowerFailure = true);

 private:
  struct Parts;
  std::unique_ptr<Parts> m_parts;
};
HRESULT CopyFile(TextView from, TextView to, bool failIfExists = false);
HRESULT MoveFile(TextView from, TextView to);  // E_FILE_EXISTS when there is something already
HRESULT DeleteFile(TextView path);
HRESULT GetTimeStamp(TextView path, double& date);  // of the last change, as a date in UTC
HRESULT SetTimeStamp(TextView path, double date);
// Another text whenever the file was changed or replaced, also by one of the same date.
HRESULT GetFileVersion(TextView path, String& out);
// With all that is in it; links are removed and not followed. E_ACCESSDENIED for a root, the home and the temporary
// folder.
HRESULT DeleteFolder(TextView path);

String TempFolder();
String DocumentsFolder();  // the user's; empty when there is no home
String InstallFolder();    // that holds the layer
String GenerateFileName(TextView folder, TextView prefix, TextView extension);  // a path that does not exist yet
String GetUniqueName();                                                         // never used before
String GetFormattedTime();  // now in UTC, as 17 digits that names of files and tables can hold

// A file or folder below the temporary folder, which goes when the object goes. Paths elsewhere stay.
class ScratchFileHelper : NotCopied {
 public:
  explicit ScratchFileHelper(TextView path) : m_path(path) {}
  ~ScratchFileHelper();

  const String& Path() const { return m_path; }

 private:
  String m_path;
};

}  // namespace tovi
