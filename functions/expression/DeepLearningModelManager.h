// Finds the definitions of deep-learning models in files, packages, data stores and on a portal. Packages are unpacked
// once, and again after they have changed.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

struct IDeepLearningModelManager : Interface<> {
  static constexpr GUID iid = "21C7DD06-9A5F-4B04-846E-2B361EA7C885"_guid;
  // Returns the path of the definition for a path, or for an item's identifier or URL. S_FALSE if the reference already
  // is the path or the text of a definition, which is then returned.
  virtual HRESULT ResolveModel(const char16_t* reference, BSTR* out) = 0;
  // Returns the portal's information about each unpacked item.
  virtual HRESULT GetModelItemInfos(IJSONArray** out) = 0;
  virtual HRESULT RemoveModel(const char16_t* reference) = 0;  // deletes the unpacked files; S_FALSE if there are none
  virtual HRESULT get_ModelCacheFolder(BSTR* out) = 0;
};
inline constexpr GUID CLSID_DeepLearningModelManager = "7303BA9C-DE11-4568-8D14-A48CA9A9B834"_guid;

}  // namespace tovi
