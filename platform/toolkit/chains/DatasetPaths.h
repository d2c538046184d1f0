// Finds the paths of the data that an object refers to, at any depth.
#pragma once

#include "platform/host/datasets/Names.h"

namespace tovi {

// Returns the paths of all files that the object reads, without duplicates: rasters, tables, definitions and Python
// modules.
HRESULT QueryDatasetPaths(IUnknown* object, std::vector<String>& out);
// Returns an identifier for the data that the object reads, and for what it computes from them. Fails if it reads data
// that are not in files, like pixels in memory or on a server.
HRESULT IdentifySource(IUnknown* object, String& out);
// Returns an identifier that also changes if a data file does: that of IdentifySource, a "-", and a digest of the
// files' versions.
HRESULT IdentifyPixels(IUnknown* object, String& out);
// Returns the part of such an identifier that comes from IdentifySource; empty for any other text.
TextView SourceIdentityIn(TextView identity);
// After each file with a function chain, inserts the paths of the data that the chain reads, unless they are already in
// the list.
HRESULT AddPathsOfChains(std::vector<String>& paths);
// Returns the files of the rasters in the catalogs among the paths, at any depth. There may be very many. With a
// target, returns only those that may be affected when it is written.
std::vector<String> FilesOfCatalogs(std::vector<String> paths, TextView target = {});
// Returns a copy of the object, in which `newPath` replaces each path. The original is not changed, and pixels in
// memory are shared.
HRESULT CopyWithNewPaths(IUnknown* object, const std::function<String(const String& path)>& newPath,
                         ComPtr<IUnknown>& out);

// If the path is `from`, or begins with it up to a separator, replaces this part by `to`; else returns false.
bool ReplacePath(TextView from, TextView to, String& path);
// Returns the path if it exists, else the place to which the host says that its folder was moved, if the file exists
// there.
String FindMoved(const String& path);
// Returns the folder inside `target` for data from `path`. It contains the folders of the original path, so that files
// with equal names from different folders do not collide.
String GetNewPath(TextView target, TextView path);

// Returns all files for the paths, as in SourceFilesOf.
std::vector<String> FilesOfPaths(std::vector<String> paths, TextView target);

class Raster;
// Returns all files from which the raster's pixels come, with their sidecar files, as far as they can be found. Of a
// catalog's items, returns only those that may be affected when the target is written.
std::vector<String> SourceFilesOf(const Raster& raster, TextView target);

}  // namespace tovi
