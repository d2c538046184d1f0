/*
 * Names that say where a folder or a raster dataset is and can open it, and a holder that lets an
 * object be stored in a stream. BasicDatasetName splits a path into a workspace and a file name,
 * and CompleteName joins them again. While a DocumentFolder is open on the thread, Save also
 * writes the way from that folder to the data, and Load uses it to find data that moved along with
 * its document.
 */
#include "platform/host/Names.h"

#include "platform/host/Dataset.h"
#include "platform/host/RasterDataset.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Each thread has its own chain of open folders; null means that none is open.
thread_local DocumentFolder* innermost = nullptr;

}  // namespace

// Links itself in front of the folder that was open before, and the destructor puts that one back.
// Folders must therefore close in the reverse order of their opening, on the same thread, as local
// variables do.
DocumentFolder::DocumentFolder(TextView folder) : m_folder(FullPath(folder)), m_outer(innermost) { innermost = this; }
DocumentFolder::~DocumentFolder() { innermost = m_outer; }

bool DocumentFolder::IsOpen() { return innermost != nullptr; }

String DocumentFolder::WayTo(TextView path) { return innermost ? RelativePath(path, innermost->m_folder) : String(); }

// Finds data again after the document has moved. With the way "data/x.tif" and a document now in
// D:/b, D:/b/data/x.tif is tried, whatever the stored path says.
String DocumentFolder::Find(TextView path, TextView way) {
  if (!innermost || way.empty()) return String(path);
  String moved = NormalizePath(JoinPath(innermost->m_folder, way));
  // The place beside the document wins when a file is there, and also when neither file exists.
  // The stored path is kept only if it alone leads to a file.
  return FileExists(moved) || !FileExists(path) ? moved : String(path);
}

// ---- what all names share

HRESULT BasicDatasetName::get_NameString(BSTR* out) {
  // A name string that was set counts before the one put together from workspace and name.
  return Guard([&] { return HandOut(m_nameString.empty() ? CompleteName() : m_nameString, out); });
}

String BasicDatasetName::CompleteName() const {
  // Full paths and names with "://" stand for themselves, so joining them to the folder would
  // spoil them.
  if (!m_workspace || m_name.empty() || IsFullPath(m_name) || m_name.find(u"://") != String::npos) return m_name;
  BString folder;
  m_workspace->get_PathName(&folder);
  return JoinPath(folder, m_name);
}

void BasicDatasetName::PutCompleteName(TextView text) {
  // An existing file is stored by its full path, so the name does not depend on the current folder
  // later.
  const String path = FileExists(text) ? FullPath(text) : String(text);
  // Only a full path with a file part is split: "C:/maps/a.tif" gives the workspace "C:/maps" and
  // the name "a.tif". GDAL's virtual paths under /vsi and any other text stay whole in m_name,
  // without a workspace.
  const bool isFile = IsFullPath(path) && !path.starts_with(u"/vsi") && !FileOf(path).empty();
  m_workspace = isFile ? MakeWorkspaceName(FolderOf(path)) : nullptr;
  m_name = isFile ? FileOf(path) : TextView(path);
}

HRESULT BasicDatasetName::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(Write(stream, TextView(m_name)));
    // Without a workspace an empty text is written in this place, because Load expects the field
    // in every stream.
    RETURN_IF_FAILED(Write(stream, TextView(m_workspace ? DocumentFolder::WayTo(CompleteName()) : String())));
    RETURN_IF_FAILED(Write(stream, TextView(m_category)));
    return SaveObject(m_workspace, stream, clearDirty);
  });
}

HRESULT BasicDatasetName::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    String way;
    RETURN_IF_FAILED(Read(stream, m_name));
    RETURN_IF_FAILED(Read(stream, way));
    RETURN_IF_FAILED(Read(stream, m_category));
    RETURN_IF_FAILED(LoadObject(m_workspace, stream));
    // This must come after the workspace is read, since CompleteName needs it. PutCompleteName
    // then replaces both workspace and name to fit the place that was found; without a way they
    // stay as stored.
    if (m_workspace && !way.empty()) PutCompleteName(DocumentFolder::Find(CompleteName(), way));
    return S_OK;
  });
}

// ---- the classes

namespace {

// The path is the whole state and also the name string. Cloning, assigning and comparing therefore
// go through the stream form, so a new field must be added to Load and Save to be seen by them.
class WorkspaceName final : public Object<IWorkspaceName, IName, IPersistStream, IClone> {
 public:
  static constexpr GUID clsid = "5A350011-E371-11D1-AA82-00C04FA33A15"_guid;

  HRESULT get_PathName(BSTR* out) override { return HandOut(m_path, out); }
  HRESULT put_PathName(const char16_t* path) override { return m_path = View(path), S_OK; }
  HRESULT get_Type(std::int32_t* out) override { return *out = toviFolderWorkspace, S_OK; }
  HRESULT put_NameString(const char16_t* text) override { return put_PathName(text); }
  HRESULT get_NameString(BSTR* out) override { return get_PathName(out); }
  HRESULT Open(IUnknown** out) override {
    return Guard([&]() -> HRESULT {
      *out = nullptr;
      ComPtr<IWorkspace> workspace;
      RETURN_IF_FAILED(OpenFolderWorkspace(m_path, workspace));
      return HandOut(workspace, out);
    });
  }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override { return Read(stream, m_path); }
  HRESULT Save(IStream* stream, bool) override { return Write(stream, TextView(m_path)); }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
  HRESULT Clone(IClone** out) override { return CloneByStream(*this, out); }
  HRESULT Assign(IClone* source) override { return AssignByStream(*this, source); }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsEqualByStream(*this, other, out); }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* out) override { return AnswerIsIdentical(Identity(), other, out); }

 private:
  String m_path;
};

// Takes its naming and storage from BasicDatasetName and adds only its identifier and the opening
// of the raster at CompleteName.
class RasterDatasetName final : public Extended<BasicDatasetName, IRasterDatasetName> {
 public:
  static constexpr GUID clsid = "75BCE6E2-8AF5-478E-8892-FA45CA50AF4D"_guid;

  HRESULT Open(IUnknown** out) override {
    return Guard([&]() -> HRESULT {
      *out = nullptr;
      ComPtr<BasicRasterDataset> dataset;
      RETURN_IF_FAILED(OpenRasterDataset(CompleteName(), dataset));
      return HandOut(dataset->Identity(), out);
    });
  }
  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
};

// Keeps a reference to one object of whatever class, and stores and restores it as that object's
// own stream form.
class ObjectHolder final : public Object<IObjectHolder, IPersistStream> {
 public:
  static constexpr GUID clsid = "C0D4AD6B-ADB3-4B98-8927-1F0EC039BB5E"_guid;

  HRESULT get_Object(IUnknown** out) override { return HandOut(m_object, out); }
  HRESULT put_Object(IUnknown* object) override { return m_object = object, S_OK; }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override { return LoadObject(m_object, stream); }
  HRESULT Save(IStream* stream, bool clearDirty) override { return SaveObject(m_object, stream, clearDirty); }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }

 private:
  ComPtr<IUnknown> m_object;
};

}  // namespace

ComPtr<IName> MakeRasterDatasetName(TextView path) {
  auto name = Make<RasterDatasetName>();
  // Going through PutCompleteName gives the name its workspace, and a relative path to an existing
  // file becomes a full one.
  name->PutCompleteName(path);
  return name;
}
ComPtr<IWorkspaceName> MakeWorkspaceName(TextView folder) {
  auto name = Make<WorkspaceName>();
  // The copy supplies the closing zero that put_PathName needs and a view need not have.
  name->put_PathName(String(folder).c_str());
  return name;
}
ComPtr<IObjectHolder> MakeObjectHolder(IUnknown* object) {
  auto holder = Make<ObjectHolder>();
  holder->put_Object(object);
  return holder;
}

const Class RasterDatasetNameClass{RasterDatasetName::clsid, u"RasterDatasetName", CreateObject<RasterDatasetName>};
const Class WorkspaceNameClass{WorkspaceName::clsid, u"WorkspaceName", CreateObject<WorkspaceName>};
const Class ObjectHolderClass{ObjectHolder::clsid, u"ObjectHolder", CreateObject<ObjectHolder>};

}  // namespace tovi
