// Two maps from old to new paths: of folders that were moved, and of data that were copied. The case of the old paths
// does not matter.

#include "platform/toolkit/arguments/PathManagers.h"
#include "module/ObjectMap.h"

namespace tovi {
namespace {

using PathMap = std::map<String, String>;

constexpr int copiedLevels = 3;  // how many folders above a copied file are mapped to the folder of the copy

// Returns the position of the last "\", or else of the last "/". One at the very beginning separates nothing.
std::size_t LastSeparator(TextView path) {
  for (const char16_t separator : {u'\\', u'/'})
    if (const std::size_t at = path.rfind(separator); at != TextView::npos && at > 0) return at;
  return TextView::npos;
}

void RemoveTrailingSeparator(String& path) {
  if (const std::size_t last = LastSeparator(path); last != String::npos && last + 1 == path.size()) path.pop_back();
}

// Changes the path to its parent. False at the first component, which is a drive or a root and never moves.
bool GoUp(String& path) {
  const std::size_t last = LastSeparator(path);
  if (last == String::npos || TextView(path).substr(0, last).find_first_of(u"\\/") == TextView::npos) return false;
  path.resize(last);
  return true;
}

HRESULT LookUp(const PathMap& map, const String& key, BSTR* out) {
  const auto found = map.find(key);
  return found == map.end() ? S_FALSE : CopyToOut(found->second, out);
}

class RelativePathManager final : public Object<IRelativePathManager> {
 public:
  HRESULT ResolvePath(const char16_t* path, BSTR* out) override {
    return Guard([&] {
      String key = MakeLower(View(path));
      do {
        if (const auto found = m_folders.find(key); found != m_folders.end())
          return CopyToOut(found->second + String(View(path).substr(key.size())), out);
      } while (GoUp(key));
      return S_FALSE;
    });
  }
  HRESULT AddPathMapping(const char16_t* folder, const char16_t* replacement, std::int32_t parents) override {
    return Guard([&] {
      String from = MakeLower(View(folder)), to(View(replacement));
      RemoveTrailingSeparator(from);
      RemoveTrailingSeparator(to);
      for (; parents >= 0; --parents) {
        m_folders[from] = to;
        if (!GoUp(from) || !GoUp(to)) break;
      }
    });
  }
  HRESULT RemovePathMapping(const char16_t* folder) override {
    return Guard([&] { m_folders.erase(MakeLower(View(folder))); });
  }
  HRESULT Clear() override {
    m_folders.clear();
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RelativePathManager, out); }

 private:
  PathMap m_folders;
};

class CopyToPathManager final : public Object<ICopyToPathManager> {
 public:
  HRESULT GetCopiedPath(const char16_t* source, BSTR* out) override {
    return Guard([&] { return LookUp(m_paths, MakeLower(View(source)), out); });
  }
  HRESULT GetCopiedFolder(const char16_t* source, BSTR* out) override {
    return Guard([&] {
      String key = MakeLower(View(source));
      for (int level = 0; level < copiedLevels && GoUp(key); ++level)
        if (const HRESULT result = LookUp(m_folders, key, out); result != S_FALSE) return result;
      return S_FALSE;
    });
  }
  // Also maps the source, and as many folders above it as there are between `target` and `folder`, to `folder`.
  HRESULT AddCopy(const char16_t* source, const char16_t* target, const char16_t* folder) override {
    return Guard([&] {
      String from = MakeLower(View(source)), to(View(target)), top(View(folder));
      for (String* path : {&from, &to, &top}) RemoveTrailingSeparator(*path);
      m_paths[from] = to;
      for (int level = 0; level < copiedLevels; ++level) {
        m_folders[from] = top;
        if (!GoUp(from) || !GoUp(to) || EqualNoCase(to, top)) break;
      }
    });
  }
  HRESULT Clear() override {
    m_paths.clear();
    m_folders.clear();
    return S_OK;
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_CopyToPathManager, out); }

 private:
  PathMap m_paths, m_folders;
};

const ObjectMapEntry relativePathManagerEntry({.clsid = CLSID_RelativePathManager,
                                               .name = u"RelativePathManager",
                                               .create = CreateObject<RelativePathManager>,
                                               .oneInstancePerThread = true});
const ObjectMapEntry copyToPathManagerEntry({.clsid = CLSID_CopyToPathManager,
                                             .name = u"CopyToPathManager",
                                             .create = CreateObject<CopyToPathManager>,
                                             .oneInstancePerThread = true});

}  // namespace
}  // namespace tovi
