// Finds the definitions of deep-learning models: in files, in packages, in data stores and on a portal. Packages are
// unpacked once, and again when they have changed.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

struct IDeepLearningModelManager : Interface<> {
  static constexpr GUID iid = "21C7DD06-9A5F-4B04-846E-2B361EA7C885"_guid;
  // The path of the definition for a path, an item's identifier or its address. S_FALSE when that is the reference
  // itself: a definition's path, or its text.
  virtual HRESULT ResolveModel(const char16_t* reference, BSTR* out) = 0;
  // What the portal said about each item that is unpacked here.
  virtual HRESULT GetModelItemInfos(IJSONArray** out) = 0;
  virtual HRESULT RemoveModel(const char16_t* reference) = 0;  // what was unpacked; S_FALSE for nothing
  virtual HRESULT get_ModelCacheFolder(BSTR* out) = 0;
};
inline constexpr GUID CLSID_DeepLearningModelManager = "7303BA9C-DE11-4568-8D14-A48CA9A9B834"_guid;

}  // namespace tovi
