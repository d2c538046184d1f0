// Brings the data of a function dataset into the folder of its copy.
#pragma once

#include <map>
#include <optional>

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
  // The folder of the copy's own cache, which begins as a copy of the file of that name.
  String PlaceCache(const String& folder, const String& name);

 private:
  std::optional<String> OfferData(const String& path) const;
  String CopyData(const String& path) const;

  String m_folder;
  ComPtr<ICopyRelocation> m_service;  // null unless the host has one that wants offers
  std::map<String, String> m_places;
};

}  // namespace tovi
