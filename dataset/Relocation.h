// Copies the data of a function dataset into the folder of its copy.
#pragma once

#include <map>

#include "platform/pelmora/chains/CopyRelocation.h"

namespace tovi {

// Use one object per copy. It never replaces files in the folder, and throws if something fails.
class Relocation {
 public:
  explicit Relocation(TextView folder);
  const String& Folder() const { return m_folder; }

  // Copies a raster, a table or a chain with its data, and returns the path where the copy reads it. Data that are no
  // files, like those of a service, are read from their original place.
  String PlaceData(const String& path);
  // Of a catalog that is a chain, copies only the file, because it may be the dataset that is being copied.
  String PlaceCatalog(const String& path);
  // Returns the folder of the copy's own cache, which begins as a copy of the file with that name.
  String PlaceCache(const String& folder, const String& name);

 private:
  std::optional<String> OfferData(const String& path) const;
  String CopyFiles(const String& path) const;
  String CopyChain(const String& path) const;
  String Root() const;                         // the common root folder of everything that is copied
  String FolderFor(const String& path) const;  // if nothing is in the way

  String m_folder;
  ComPtr<ICopyRelocation> m_service;  // null unless the host has one that takes part
  std::map<String, String> m_places;
};

}  // namespace tovi
