// Data stores: folders to which the host gives names. Documents refer to their files as "/fileShares/NAME/…" and
// "/rasterStores/NAME/…", wherever the folders are. A folder may also be in a cloud.
#pragma once

#include "platform/host/documents/Array.h"

namespace tovi {

// Assigns a folder, like "/srv/models", to a store, like "/rasterStores/models". An empty folder removes the store.
// Only the host may decide this.
void SetDataStore(TextView store, TextView folder);

struct IDataStoreResolver : Interface<> {
  static constexpr GUID iid = "283A6CA6-4B32-4DEA-9FAA-57E629965AFE"_guid;
  // Returns an empty path for an unknown store, and if the path leaves its store.
  virtual HRESULT ResolvePath(const char16_t* path, BSTR* out) = 0;
};
inline constexpr GUID CLSID_DataStoreResolver = "3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF"_guid;

// Copies files, given by their resolved paths, into a local folder, keeping their names.
struct IRasterStoreCopier : Interface<> {
  static constexpr GUID iid = "131654F8-F2CD-4E79-9E16-DEBDBDD82470"_guid;
  virtual HRESULT Copy(IStringArray* files, const char16_t* folder, std::int32_t, std::int32_t) = 0;  // pass 0, 0
};
inline constexpr GUID CLSID_RasterStoreCopier = "C2D240C7-75CA-4530-94D2-5F21A181CD93"_guid;

// Like GetTimeStamp, also for files in a cloud.
HRESULT GetStoreTimeStamp(TextView path, double& date);

}  // namespace tovi
