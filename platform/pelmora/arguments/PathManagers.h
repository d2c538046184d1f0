// Where paths have gone, while a host moves or copies data. Each thread has one object of each class; the classes
// belong to the class library.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

// Folders that moved.
struct IRelativePathManager : Interface<> {
  static constexpr GUID iid = "CFC7E9A2-2941-4832-92FF-9F21F2566951"_guid;
  virtual HRESULT ResolvePath(const char16_t* path, BSTR* out) = 0;  // S_FALSE for a path in no mapped folder
  // Also maps as many parents of the folder to those of its replacement.
  virtual HRESULT AddPathMapping(const char16_t* folder, const char16_t* replacement, std::int32_t parents) = 0;
  virtual HRESULT RemovePathMapping(const char16_t* folder) = 0;
  virtual HRESULT Clear() = 0;
};
inline constexpr GUID CLSID_RelativePathManager = "C012229B-6FD7-4610-9130-002A588BF177"_guid;

// What was copied, and into which folder. Unknown paths are S_FALSE.
struct ICopyToPathManager : Interface<> {
  static constexpr GUID iid = "B6251DEE-BB8A-4006-ACA7-04A7A7D23B35"_guid;
  virtual HRESULT GetCopiedPath(const char16_t* source, BSTR* out) = 0;
  virtual HRESULT GetCopiedFolder(const char16_t* source, BSTR* out) = 0;  // of a path whose neighbours were copied
  virtual HRESULT AddCopy(const char16_t* source, const char16_t* target, const char16_t* folder) = 0;
  virtual HRESULT Clear() = 0;
};
inline constexpr GUID CLSID_CopyToPathManager = "C558BAB6-4A76-4C4B-9739-4511EAFA0B8E"_guid;

}  // namespace tovi
