// Extracts zip archives, whatever their extension.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

struct IArchiveExtractor : Interface<> {
  static constexpr GUID iid = "55DF03AE-B4F8-4387-B8B5-6FB22B15DDAC"_guid;
  virtual HRESULT Open(const char16_t* path) = 0;
  // Writes nothing if an entry is a link or would be outside the folder, or if its declared size is impossible. After
  // any other failure, some of the files may exist.
  virtual HRESULT ExtractAll(const char16_t* folder) = 0;
};
inline constexpr GUID CLSID_ArchiveExtractor = "FB1B2B36-A6C0-4A35-9DFE-C00C3E5AE700"_guid;

}  // namespace tovi
