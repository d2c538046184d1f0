/*
 * Implements the name objects that describe where a dataset or folder is and can open it later. A
 * complete path is split into a workspace and a name where possible, and joined again by
 * CompleteName for opening and saving. While a document is saved or loaded, the current DataPlaces
 * of the thread supplies paths relative to the document, so that data is found again after both
 * have moved together. Opening goes through three global functions, which must be set before a
 * name is opened.
 */
#include "platform/host/datasets/Names.h"

#include <glob.h>

#include "platform/host/datasets/Dataset.h"
#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/Subdatasets.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// The top of a stack for each thread, linked through m_outer. Saving and loading code reaches it
// by DataPlaces::Current() instead of a parameter.
thread_local DataPlaces* innermost = nullptr;

// Returns whether the file exists, or any file that matches a pattern like "ndvi_*.tif".
bool MatchesFiles(const String& path) {
  // Zeroed, because globfree below also runs when glob was never called. FileExists comes first,
  // so that an existing file with a character like "[" in its name is not taken for a pattern.
  glob_t found{};
  const bool matches = FileExists(path) || glob(ToFileName(path).c_str(), GLOB_NOSORT, nullptr, &found) == 0;
  globfree(&found);
  return matches;
}

// A data source name, split around the path of its file: NETCDF:"a.nc":wind. If the file may be missing, `fileName`
// tells what it is called.
struct NameWithFile {
  NameWithFile(TextView name, TextView fileName) {
    // FilePathIn must return a part of `name` itself and not of a copy, as the difference of the
    // two pointers gives the position. The three parts joined always give the whole name again, so
    // WithFile replaces just the path.
    const TextView path = FilePathIn(name, fileName);
    const auto start = static_cast<std::size_t>(path.data() - name.data());
    before = name.substr(0, start);
    file = path;
    after = name.substr(start + path.size());
  }
  String WithFile(const String& path) const { return before + path + after; }

  String before, file, after;
};

// Several files that form one raster have a common name, with ";" between their paths.
std::vector<String> NamesIn(const String& name) {
  // A file that exists under the whole text wins, because ";" is allowed in file names.
  if (name.find(u';') == String::npos || FileExists(name)) return {name};
  std::vector<String> files = Split(name, u";");
  // Splits only if each piece is a full path: "/a/1.tif;/a/2.tif" gives two names, while
  // "/a/x;y.tif" stays one, as "y.tif" is not a full path.
  return std::ranges::all_of(files, [](const String& file) { return IsFullPath(file); }) ? files : std::vector{name};
}

class DatasetNameList final : public Object<IEnumDatasetName> {
 public:
  explicit DatasetNameList(std::vector<String> paths) : m_paths(std::move(paths)) {}

  HRESULT Next(IDatasetName** out) override {
    if (m_next == m_paths.size()) return SetOut(nullptr, out, S_FALSE);
    // The position moves on before the name is made, so a call that fails here does not return the
    // same path again next time.
    return Guard([&] { return CopyToOut(MakeRasterDatasetName(m_paths[m_next++]).Query<IDatasetName>(), out); });
  }
  HRESULT Reset() override { return SetMember(m_next, 0); }

 private:
  const std::vector<String> m_paths;
  std::size_t m_next = 0;
};

// Shared by the Open methods of all names. The result goes into a local pointer first, and `out`
// receives it only after the opener has succeeded.
HRESULT OpenBy(const Opener& open, const String& path, IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(open(path, opened));
    return CopyToOut(opened, out);
  });
}

}  // namespace

Opener openRasterAt, openTableAt, openWorkspaceAt;

// Objects must be destroyed in the reverse order of their creation and on the same thread, because
// the destructor simply restores the one that was current before.
DataPlaces::DataPlaces() : m_outer(innermost) { innermost = this; }
DataPlaces::~DataPlaces() { innermost = m_outer; }
DataPlaces* DataPlaces::Current() { return innermost; }

DocumentFolder::DocumentFolder(TextView folder) : m_folder(FullPath(folder)) {}
String DocumentFolder::Note(const String& path) { return RelativePath(path, m_folder); }
String DocumentFolder::Find(const String& path, const String& relativePath) {
  if (relativePath.empty()) return path;
  // The place relative to the document wins if data exists there. With the folder "/new" and the
  // relative path "d/a.tif", the result is "/new/d/a.tif", even if "/old/d/a.tif" still exists.
  // The stored path is used only if it is a full path, its file exists and the moved one does not.
  // If neither exists, the moved path is returned.
  String moved = NormalizePath(JoinPath(m_folder, relativePath));
  // Relative paths never refer to the working directory.
  return MatchesFiles(moved) || !IsFullPath(path) || !MatchesFiles(path) ? moved : path;
}

// ---- common parts of all names

HRESULT BasicDatasetName::get_NameString(BSTR* out) {
  // A name string that was stored as text takes precedence over the one composed from workspace
  // and name.
  return Guard([&] { return CopyToOut(m_nameString.empty() ? CompleteName() : m_nameString, out); });
}

HRESULT BasicDatasetName::get_SubsetNames(IEnumDatasetName** out) {
  return Guard([&] {
    const String file = FileWithSubsets();
    // Each subset is named by its file, a backslash and its item. An empty list is answered with
    // null and S_FALSE.
    auto paths = ListOf(QuerySubdatasets(file), [&](const Subdataset& subset) { return file + u"\\" + subset.item; });
    return paths.empty() ? SetOut(nullptr, out, S_FALSE) : CopyToOut(Make<DatasetNameList>(std::move(paths)), out);
  });
}

String BasicDatasetName::CompleteName() const {
  // In these cases the name is already complete, and joining it to the folder would spoil it.
  if (!m_workspace || m_name.empty() || IsFullPath(m_name) || m_name.find(u"://") != String::npos) return m_name;
  return JoinPath(CallGetter(m_workspace, &IWorkspaceName::get_PathName), m_name);
}

void BasicDatasetName::PutCompleteName(TextView signedPath) {
  // Done first, so that no signature gets into m_name, which is later saved.
  const String text = StripAndStoreSignature(signedPath);
  const NameWithFile parts(text, /*fileName=*/{});
  // An existing file given by a relative path gets its full path, so that the name does not depend
  // on a later working directory.
  const String path = FileExists(parts.file) ? FullPath(parts.file) : parts.file;
  // Only a plain path of one file is split. A prefix before the path, a "/vsi" path, a path that
  // ends with a slash and a list of files have no single folder to serve as workspace, so they
  // stay whole in m_name.
  const bool isFile = parts.before.empty() && IsFullPath(path) && !path.starts_with(u"/vsi") && !FileOf(path).empty() &&
                      NamesIn(text).size() == 1;
  m_workspace = isFile ? MakeWorkspaceName(FolderOf(path)) : nullptr;
  // "/data/a.tif" gives the workspace "/data" and the name "a.tif". Text after the path, which
  // selects an item, stays with the name.
  m_name = isFile ? String(FileOf(path)) + parts.after : parts.WithFile(path);
}

// Returns the relative paths that documents store in addition to the name; "" if they store none. For an item of a
// file, this is the path of that file.
String BasicDatasetName::RelativePathsOfFiles() const {
  DataPlaces* const places = DataPlaces::Current();
  if (!places) return {};
  String relativePaths;
  for (const String& name : NamesIn(CompleteName())) {
    const String file(FilePathIn(name));
    // With a workspace, the name is known to be a file and is noted even if that file is missing
    // now. Without one, only an existing file counts, and other names are reported as remote data.
    if (m_workspace || FileExists(file)) relativePaths += (relativePaths.empty() ? u"" : u";") + places->Note(file);
    else if (!name.empty()) places->NoteRemoteData(name);
  }
  return relativePaths;
}
// The counterpart of RelativePathsOfFiles, for use after loading. It looks for each file again and
// then splits the result anew with PutCompleteName.
void BasicDatasetName::FindFiles(const String& relativePaths) {
  DataPlaces* const places = DataPlaces::Current();
  const std::vector<String> names = NamesIn(CompleteName());
  // For a single name, the relative path is not split, because it may contain ";" itself.
  const std::vector<String> pathList = names.size() == 1 ? std::vector{relativePaths} : Split(relativePaths, u";");
  String found;
  bool hasFile = false;
  // Without a current DataPlaces the loop does not run, hasFile stays false and the loaded name is
  // kept.
  for (std::size_t i = 0; places && i < names.size(); ++i) {
    const String relativePath = i < pathList.size() ? pathList[i] : String();
    // The file may be missing on this computer, so the relative path tells which part of the name
    // is the file.
    const NameWithFile parts(names[i], FileOf(relativePath));
    const bool isFile = m_workspace || !relativePath.empty() || FileExists(parts.file);
    found += (i == 0 ? u"" : u";") + (isFile ? parts.WithFile(places->Find(parts.file, relativePath)) : names[i]);
    hasFile = hasFile || isFile;
  }
  // A name without any file, such as that of remote data, stays exactly as it was stored.
  if (hasFile) PutCompleteName(found);
}

HRESULT BasicDatasetName::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    // The order of these four values is the stream format: Load must read them in the same order.
    // The signature is removed here too, because m_name can also be set without PutCompleteName.
    RETURN_IF_FAILED(Write(stream, TextView(StripAndStoreSignature(m_name))));
    RETURN_IF_FAILED(Write(stream, TextView(RelativePathsOfFiles())));
    RETURN_IF_FAILED(Write(stream, TextView(m_category)));
    return SaveObject(m_workspace, stream, clearDirty);
  });
}

HRESULT BasicDatasetName::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    String relativePaths;
    RETURN_IF_FAILED(Read(stream, m_name));
    RETURN_IF_FAILED(Read(stream, relativePaths));
    RETURN_IF_FAILED(Read(stream, m_category));
    RETURN_IF_FAILED(LoadObject(m_workspace, stream));
    // Must come last, since CompleteName needs both the name and the workspace.
    FindFiles(relativePaths);
    return S_OK;
  });
}

void BasicDatasetName::PersistCommonFields(Archive& archive) {
  // Computed only for writing, before anything is archived. When reading, the text is filled from
  // the archive below.
  String relativePaths = archive.reads ? String() : RelativePathsOfFiles();
  String name = StripAndStoreSignature(m_name);  // the host may have put a path with a secret signature
  archive(u"Name", name);
  if (archive.reads) m_name = name;
  archive(u"Category", m_category);
  archive(u"WorkspaceName", m_workspace, u"WorkspaceName");
  // An empty path is left out when writing, but reading always asks for it.
  if (archive.reads || !relativePaths.empty()) archive(u"RelativePath", relativePaths);
  // As in Load, this has to wait until name and workspace are read.
  if (archive.reads) FindFiles(relativePaths);
}

// ---- the classes

namespace {

// Has no JSON interface, because the JSON converter handles workspace names itself.
class WorkspaceName final : public Object<IWorkspaceName, IName, IPersistStream, IXMLSerialize, IClone>,
                            public PersistedFields {
 public:
  static constexpr GUID clsid = "5A350011-E371-11D1-AA82-00C04FA33A15"_guid;

  HRESULT get_PathName(BSTR* out) override { return CopyToOut(m_path, out); }
  HRESULT put_PathName(const char16_t* path) override { return SetMember(m_path, View(path)); }
  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviFolderWorkspace, out); }
  HRESULT get_FactoryProgID(BSTR* out) override { return CopyToOut(m_factory, out); }
  HRESULT put_FactoryProgID(const char16_t* text) override { return SetMember(m_factory, View(text)); }
  HRESULT get_BrowseName(BSTR* out) override {
    // Without a browse name of its own, the workspace shows the last element of its path.
    return CopyToOut(m_browseName.empty() ? FileOf(m_path) : TextView(m_browseName), out);
  }
  // A name that equals the last element of the path is not stored, so that it changes with the path.
  HRESULT put_BrowseName(const char16_t* text) override {
    return SetMember(m_browseName, View(text) == FileOf(m_path) ? TextView() : View(text));
  }
  HRESULT get_ConnectionProperties(IPropertySet** out) override { return CopyToOut(m_connection, out); }
  HRESULT put_ConnectionProperties(IPropertySet* properties) override { return SetMember(m_connection, properties); }
  HRESULT put_NameString(const char16_t* text) override { return put_PathName(text); }
  HRESULT get_NameString(BSTR* out) override { return get_PathName(out); }
  HRESULT Open(IUnknown** out) override { return OpenBy(openWorkspaceAt, m_path, out); }

  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  void Persist(Archive& archive) override {
    archive(u"PathName", m_path);
    if (archive.form == Archive::Stream) return;  // streams contain only the path
    archive(u"FactoryProgID", m_factory);
    archive(u"BrowseName", m_browseName);
    archive(u"ConnectionProperties", m_connection, u"PropertySet");
  }
  HRESULT Load(IStream* stream) override { return ReadFields(stream); }
  HRESULT Save(IStream* stream, bool) override { return WriteFields(stream); }
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, u"WorkspaceName"); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }
  HRESULT Clone(IClone** out) override { return CloneByAssign(*this, out); }
  HRESULT Assign(IClone* source) override {
    // Streams contain only the path, so the other three fields are copied one by one. The path has
    // to come first, because put_BrowseName compares its text with the last element of m_path.
    RETURN_IF_FAILED(AssignByStream(*this, source));
    const auto other = Query<IWorkspaceName>(source);
    put_FactoryProgID(CallGetter(other, &IWorkspaceName::get_FactoryProgID).Get());
    put_BrowseName(CallGetter(other, &IWorkspaceName::get_BrowseName).Get());
    return put_ConnectionProperties(CallGetter(other, &IWorkspaceName::get_ConnectionProperties));
  }
  // The comparison uses the stream form and thus only the path: two names with different browse
  // names or connections can be equal.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }

 private:
  String m_path, m_factory = u"toviDataSources.Folder", m_browseName;
  ComPtr<IPropertySet> m_connection;
};

class RasterDatasetName final : public StoredName<IRasterDatasetName> {
 public:
  static constexpr GUID clsid = "75BCE6E2-8AF5-478E-8892-FA45CA50AF4D"_guid;
  RasterDatasetName() : StoredName(u"RasterDatasetName") {}

  HRESULT Open(IUnknown** out) override { return OpenBy(openRasterAt, CompleteName(), out); }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
};

class FeatureClassName final : public StoredName<ITableName> {
 public:
  static constexpr GUID clsid = "198846D0-CA42-11D1-AA7C-00C04FA33A15"_guid;
  // The category is preset for new names; Load replaces it with the stored one.
  FeatureClassName() : StoredName(u"FeatureClassName") { m_category = u"Feature Class"; }

  HRESULT get_Type(std::int32_t* out) override { return SetOut(toviFeatureClass, out); }
  HRESULT Open(IUnknown** out) override { return OpenBy(openTableAt, CompleteName(), out); }
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
};

constexpr std::int16_t holderVersions[] = {1};
constexpr PersistedClass aboutHolder{"C0D4AD6B-ADB3-4B98-8927-1F0EC039BB5E"_guid, u"ObjectHolder", holderVersions};

// Wraps an arbitrary object, so that it can be persisted as the single field of a persistent
// object. It holds a reference to it.
class ObjectHolder final : public Persisted<IObjectHolder> {
 public:
  ObjectHolder() : Persisted(aboutHolder) {}

  HRESULT get_Object(IUnknown** out) override { return CopyToOut(m_object, out); }
  HRESULT put_Object(IUnknown* object) override { return SetMember(m_object, object); }
  void Persist(Archive& archive) override { archive(u"Object", m_object); }

 private:
  ComPtr<IUnknown> m_object;
};

}  // namespace

ComPtr<IName> MakeRasterDatasetName(TextView path) {
  auto name = Make<RasterDatasetName>();
  name->PutCompleteName(path);
  return name;
}
ComPtr<IName> MakeFeatureClassName(TextView path) {
  auto name = Make<FeatureClassName>();
  name->PutCompleteName(path);
  return name;
}
ComPtr<IWorkspaceName> MakeWorkspaceName(TextView folder) {
  auto name = Make<WorkspaceName>();
  // Copied into a String, because a TextView need not end with the null character that c_str()
  // guarantees.
  name->put_PathName(String(folder).c_str());
  return name;
}
ComPtr<IObjectHolder> MakeObjectHolder(IUnknown* object) {
  auto holder = Make<ObjectHolder>();
  holder->put_Object(object);
  return holder;
}

const ClassRegistration RasterDatasetNameClass{RasterDatasetName::clsid, u"RasterDatasetName",
                                               CreateObject<RasterDatasetName>};
const ClassRegistration FeatureClassNameClass{FeatureClassName::clsid, u"FeatureClassName",
                                              CreateObject<FeatureClassName>};
const ClassRegistration WorkspaceNameClass{WorkspaceName::clsid, u"WorkspaceName", CreateObject<WorkspaceName>};
const ClassRegistration ObjectHolderClass{aboutHolder.clsid, u"ObjectHolder", CreateObject<ObjectHolder>};

}  // namespace tovi
