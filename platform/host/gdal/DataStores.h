// Data stores: folders that the host gives a name. Documents name their files "/fileShares/NAME/…" and
// "/rasterStores/NAME/…", wherever the folders are; one may also lie in a cloud.
#pragma once

#include "platform/host/documents/Array.h"

namespace tovi {

// For the host's own decisions, like "/rasterStores/models" and "/srv/models". An empty folder takes the name away.
void SetDataStore(TextView store, TextView folder);

struct IDataStoreResolver : Interface<> {
  static constexpr GUID iid = "283A6CA6-4B32-4DEA-9FAA-57E629965AFE"_guid;
  // Empty for a store that nobody knows, and for a path that leaves its store.
  virtual HRESULT ResolvePath(const char16_t* path, BSTR* out) = 0;
};
inline constexpr GUID CLSID_DataStoreResolver = "3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF"_guid;

// Copies files, as the resolver names them, into a folder of this machine under their own names.
struct IRasterStoreCopier : Interface<> {
  static constexpr GUID iid = "131654F8-F2CD-4E79-9E16-DEBDBDD82470"_guid;
  virtual HRESULT Copy(IStringArray* files, const char16_t* folder, std::int32_t, std::int32_t) = 0;
};
inline constexpr GUID CLSID_RasterStoreCopier = "C2D240C7-75CA-4530-94D2-5F21A181CD93"_guid;

// GetTimeStamp for these files too.
HRESULT GetStoreTimeStamp(TextView path, double& date);

}  // namespace tovi
