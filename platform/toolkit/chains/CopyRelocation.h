// A service with which hosts take over the data of copied function datasets, for instance to put them into a package.
// This library has no such class; a host registers its own.
#pragma once

#include "platform/host/datasets/Names.h"

namespace tovi {

// The library offers each folder that contains data of the copied dataset. If the service takes it, paths that begin
// with `old` now begin with `replacement`. Without a replacement, the data of a workspace are in the copy's cache
// folder.
struct ICopyRelocation : Interface<> {
  static constexpr GUID iid = "7D6332FB-5454-428A-AC19-863E30331367"_guid;
  virtual HRESULT get_UsesCacheFolder(VARIANT_BOOL* out) = 0;  // if false, the service wants no offers
  virtual HRESULT OfferPath(const char16_t* path, VARIANT_BOOL* isTaken, BSTR* old, BSTR* replacement) = 0;
  virtual HRESULT OfferWorkspace(IWorkspaceName* workspace, VARIANT_BOOL* isTaken, BSTR* old, BSTR* replacement) = 0;
};
inline constexpr GUID CLSID_CopyRelocation = "3E0B84E2-847D-4100-8618-0CBF98F73C4F"_guid;

}  // namespace tovi
