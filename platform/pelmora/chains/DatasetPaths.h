// The places of the data that an object leads to, wherever their names stand in it.
#pragma once

#include "platform/host/datasets/Names.h"

namespace tovi {

// The paths of all files that the object reads, each once: of rasters, tables, definitions and Python modules.
HRESULT QueryDatasetPaths(IUnknown* object, std::vector<String>& out);
// Tells what the object reads, and what it makes of that, from any other. A failure when it reads data of which no file
// tells, like pixels in memory or on a server.
HRESULT IdentifySource(IUnknown* object, String& out);
// Also tells its pixels from those before a file of its data changed: the source, a "-", and what the files are like.
HRESULT IdentifyPixels(IUnknown* object, String& out);
TextView SourceIn(TextView identity);  // of pixels; empty for any other text
// Puts behind each chain in a file the data that it reads, as far as they are not among the paths.
HRESULT AddPathsOfChains(std::vector<String>& paths);
// The files of the rasters that the catalogs among the paths list, at any depth. There may be very many; with a target,
// those that writing it could touch are enough.
std::vector<String> FilesOfItems(std::vector<String> paths, TextView target = {});
// A copy of the object whose names lead to other places. The object stays as it is, and shares pixels in memory.
HRESULT CopyWithPlaces(IUnknown* object, const std::function<String(const String& path)>& place, ComPtr<IUnknown>& out);

// Puts `to` in the place of `from`, a path or its beginning up to a separator; false when it does not begin so.
bool ReplacePath(TextView from, TextView to, String& path);
// The path as long as something is there, else where the host says that its folder went, if it is there.
String FindMoved(const String& path);
// The folder inside `target` that receives data from `path`: the path's own folders are kept below it, so that equal
// names from two folders do not meet.
String GetNewPath(TextView target, TextView path);

// All files behind the paths, as for FilesBehind.
std::vector<String> FilesOfPaths(std::vector<String> paths, TextView target);

class Raster;
// All files that the raster's pixels come from, with their side files, as far as they can be found; of a catalog's
// items only those that writing the target could touch.
std::vector<String> FilesBehind(const Raster& raster, TextView target);

}  // namespace tovi
