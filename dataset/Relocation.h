// Copies the data of a function dataset into the folder of its copy.
#pragma once

#include <map>

#include "platform/toolkit/chains/CopyRelocation.h"

namespace tovi {

// Use one object for each copy of a dataset. It never replaces files in the folder, and throws if something fails.
class Relocation {
 public:
  explicit Relocation(TextView folder);
  const String& Folder() const { return m_folder; }

  // Copies a raster, a table or a chain with its data, and returns the path of the copy. If the data are not in files,
  // like those of a service, copies nothing and returns the same path.
  String CopyData(const String& path);
  // The same for a catalog. If it is a chain, copies only its file and not the data, because it may be the dataset that
  // is being copied.
  String CopyProductFile(const String& path);
  // Returns a new folder for the cache of the copy. If `folder` contains a cache of this name, copies it there.
  String CopyCache(const String& folder, const String& name);

 private:
  // Returns the new path if the host's service copies the data.
  std::optional<String> OfferDataToHost(const String& path) const;
  String CopyFiles(const String& path) const;
  String CopyChain(const String& path) const;
  String Root() const;                         // the common root folder of everything that is copied
  String FolderFor(const String& path) const;  // where a file is copied, unless another file is there

  String m_folder;
  ComPtr<ICopyRelocation> m_hostService;  // copies some data for the host; null if the host does not want that
  std::map<String, String> m_newPaths;    // by old path
};

}  // namespace tovi
