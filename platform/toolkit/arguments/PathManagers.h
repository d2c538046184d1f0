// New places of paths while a host moves or copies data. Each thread has one object of each class; the classes are in
// the class library.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

// Maps folders that were moved.
struct IRelativePathManager : Interface<> {
  static constexpr GUID iid = "CFC7E9A2-2941-4832-92FF-9F21F2566951"_guid;
  virtual HRESULT ResolvePath(const char16_t* path, BSTR* out) = 0;  // S_FALSE if the path is not in a mapped folder
  // Also maps this number of the folder's parents to those of its replacement.
  virtual HRESULT AddPathMapping(const char16_t* folder, const char16_t* replacement, std::int32_t parents) = 0;
  virtual HRESULT RemovePathMapping(const char16_t* folder) = 0;
  virtual HRESULT Clear() = 0;
};
inline constexpr GUID CLSID_RelativePathManager = "C012229B-6FD7-4610-9130-002A588BF177"_guid;

// Maps copied files to their copies and folders. S_FALSE for unknown paths.
struct ICopyToPathManager : Interface<> {
  static constexpr GUID iid = "B6251DEE-BB8A-4006-ACA7-04A7A7D23B35"_guid;
  virtual HRESULT GetCopiedPath(const char16_t* source, BSTR* out) = 0;
  // Returns the new folder of the files that were copied from the folder of `source`.
  virtual HRESULT GetCopiedFolder(const char16_t* source, BSTR* out) = 0;
  virtual HRESULT AddCopy(const char16_t* source, const char16_t* target, const char16_t* folder) = 0;
  virtual HRESULT Clear() = 0;
};
inline constexpr GUID CLSID_CopyToPathManager = "C558BAB6-4A76-4C4B-9739-4511EAFA0B8E"_guid;

}  // namespace tovi
