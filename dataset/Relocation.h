// Brings the data of a function dataset into the folder of its copy.
#pragma once

#include <map>

#include "platform/pelmora/chains/CopyRelocation.h"

namespace tovi {

// Serves one copy. Nothing that lies in the folder is replaced; failures are thrown.
class Relocation {
 public:
  explicit Relocation(TextView folder);
  const String& Folder() const { return m_folder; }

  // Copies a raster, a table or a chain with its data, and gives the path by which the copy reads it. Data that are no
  // files, like those of a service, are read from where they are.
  String PlaceData(const String& path);
  // A catalog that is a chain is copied as the file that it is: it may be the very dataset that is being copied.
  String PlaceCatalog(const String& path);
  // The folder of the copy's own cache, which begins as a copy of the file of that name.
  String PlaceCache(const String& folder, const String& name);

 private:
  std::optional<String> OfferData(const String& path) const;
  String CopyFiles(const String& path) const;
  String CopyChain(const String& path) const;
  String Root() const;                         // of all that is copied
  String FolderFor(const String& path) const;  // as long as nothing is in the way

  String m_folder;
  ComPtr<ICopyRelocation> m_service;  // null unless the host has one that wants offers
  std::map<String, String> m_places;
};

}  // namespace tovi
