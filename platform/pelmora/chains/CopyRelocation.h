// A service by which a host takes over the data of function datasets that are copied, to put them into a package of
// its own for example. The layer has no such class; a host that has one registers it.
#pragma once

#include "platform/host/datasets/Names.h"

namespace tovi {

// An offer that is taken may say that paths which begin with `old` begin with `replacement` from now on. Otherwise
// the service has put the data into the copy's folder of caches.
struct ICopyRelocation : Interface<> {
  static constexpr GUID iid = "7D6332FB-5454-428A-AC19-863E30331367"_guid;
  virtual HRESULT get_UsesCacheFolder(VARIANT_BOOL* out) = 0;  // false: the service wants no offers
  virtual HRESULT OfferPath(const char16_t* path, VARIANT_BOOL* isTaken, BSTR* old, BSTR* replacement) = 0;
  virtual HRESULT OfferWorkspace(IWorkspaceName* workspace, VARIANT_BOOL* isTaken, BSTR* old, BSTR* replacement) = 0;
};
inline constexpr GUID CLSID_CopyRelocation = "3E0B84E2-847D-4100-8618-0CBF98F73C4F"_guid;

}  // namespace tovi
