// The file of a function dataset has the same contents as the stream that Save writes.
#include "dataset/DatasetFile.h"

#include <filesystem>

#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/host/documents/MetadataFile.h"
#include "platform/host/gdal/RasterFiles.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileStream.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Nesting.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/RasterFieldValue.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/writing/Saving.h"

namespace tovi {
namespace {

// Save writes 944 or fails, because the table below offers no other supported version.
// LoadFromStream still accepts 940 to 943, whose streams have another layout after the chain.
constexpr std::int16_t oldestVersion = 940, newestVersion = 944;  // versions of the stream
// One for each document version; -1: not supported.
constexpr std::int16_t versions[] = {-1, -1, -1, -1, newestVersion};

// Whether the chain reads the file, directly or through files of other chains.
bool ChainReadsFile(const String& path, const StoredChain& chain) {
  // The paths in the chain are expanded with the files of the chains that they name, so an input
  // that is several chains deep is found too.
  std::vector<String> inputs;
  QueryDatasetPaths(chain.ToArray(), inputs);
  return std::ranges::any_of(FilesOfPaths(std::move(inputs), path), [&](const String& input) {
    // The text comparison also works for a file that does not exist yet. The comparison by the
    // file system finds the same file under another spelling or through a link. It yields false on
    // an error, which therefore counts as "not the same file".
    std::error_code ignored;
    return FullPath(input) == path || std::filesystem::equivalent(ToNative(input), ToNative(path), ignored);
  });
}

// Sets the output only on success. A workspace without a folder gives E_FAIL, and a name that is
// not plain gives E_INVALIDARG, so a caller can tell the two cases apart.
HRESULT PathInWorkspace(const char16_t* name, IWorkspace* workspace, String& out) {
  const String folder = FolderOf(workspace);
  if (folder.empty()) return E_FAIL;
  if (!IsPlainName(View(name))) return E_INVALIDARG;
  out = FullPath(JoinPath(folder, View(name)));
  return S_OK;
}

// Opens the file anew as a separate dataset, which also proves that what was just written can be
// read.
HRESULT OpenSaved(const String& path, IDataset** out) {
  ComPtr<BasicRasterDataset> saved;
  RETURN_IF_FAILED(OpenRasterDataset(path, saved));
  return CopyToOut(saved, out);
}

// Finds the data of a product that was moved together with its sidecar file. "CatalogPath" is the old path of the
// product, which was beside the sidecar file. So data that are missing at their old paths may be at the same relative
// paths from the sidecar file.
void FindMovedData(const StoredChain& chain, TextView sideFile) {
  // An example: the old path is D:\in\p1\scene.xml, the data were in D:\in\p1\img, and the sidecar
  // file is now in E:\new\p1. The relative path is "img", so the data are looked for in
  // E:\new\p1\img.
  String oldPath = To<String>(PropertyOf(chain.properties, itemPathProperty));
  if (oldPath.empty()) return;
  // Without this step, FolderOf would return the product itself instead of its folder, and all
  // relative paths would start one level too deep.
  if (EqualNoCase(To<String>(PropertyOf(chain.properties, c_name_ParentTemplate)), FileOf(oldPath)))
    oldPath = String(FolderOf(oldPath));  // the path ended with the name of a template
  // Runs for each dataset name in the chain. Names without a workspace have no folder to correct,
  // and are skipped with S_OK so that they do not count as errors.
  const auto updateFolder = [&](IUnknown* object) {
    const auto name = Query<IDatasetName>(object);
    const ComPtr<IWorkspaceName> workspace = CallGetter(name, &IDatasetName::get_WorkspaceName);
    if (!workspace) return S_OK;
    BString folder, item;
    workspace->get_PathName(&folder);
    name->get_Name(&item);
    const auto hasData = [&](TextView parent) { return FileExists(ContainerOf(JoinPath(parent, item))); };
    const String moved = NormalizePath(JoinPath(FolderOf(sideFile), RelativePath(folder, FolderOf(oldPath))));
    // Data that still exist at the old path take precedence. Data that are found in neither place
    // keep their stored path, so that messages and later repairs refer to the original location.
    return !hasData(folder) && hasData(moved) ? workspace->put_PathName(moved.c_str()) : S_OK;
  };
  // This changes the name objects in the chain itself. It must therefore run before the function
  // is initialized with them.
  ForeachDatasetName(chain.ToArray(), {.operate = updateFolder});
}

}  // namespace

// The path counts as the dataset's own file although the dataset is temporary. SaveAsSideFile
// relies on this to replace a side file that was opened from the same path.
void DatasetFile::SetTemporaryPath(const String& path) {
  m_dataset.PutPath(path);
  m_ownFile = path;
  m_isTemporary = true;
  m_deleteOnRelease = false;
}
// put_IsPermanent requests the deletion. Writing, renaming, deleting, or loading under a name
// withdraws the request, so that a file which is wanted again is not removed.
void DatasetFile::DeleteFileIfRequested() {
  if (m_deleteOnRelease) DeleteFile(m_dataset.About().path);
}
void DatasetFile::CancelDeletion() { m_deleteOnRelease = false; }

// Writes the version, then the chain, then the shown name. LoadFromStream must read them in this
// order. An unsupported document version fails before anything is written.
HRESULT DatasetFile::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  if (version < 1) return E_FAIL;
  // Held for the whole of the writing, so that the chain and the name in the stream belong to the
  // same state.
  const ReadLock hold;
  return Guard([&]() -> HRESULT {
    // The namespace is needed here, because the member Write, which takes a path, hides the
    // function for streams.
    RETURN_IF_FAILED(tovi::Write(stream, version));
    RETURN_IF_FAILED(m_dataset.Chain().Save(stream, clearDirty));
    return tovi::Write(stream, TextView(m_dataset.ShownName()));
  });
}

// Reads a stream of version 940 to 944 and initializes the dataset from it. The name, if there is
// one, gives the dataset its new path. Without a name, the dataset keeps its path.
HRESULT DatasetFile::LoadFromStream(IStream* stream, IUnknown* name, VARIANT_BOOL isPermanent) {
  if (!stream) return E_POINTER;
  const EditScope edit(m_dataset.MayBeRead());  // waits for readers only if there may be some
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    RETURN_IF_FAILED(Read(stream, version));
    if (version < oldestVersion || version > newestVersion) return E_FAIL;
    const auto datasetName = Query<FunctionRasterDatasetName>(name);
    const String path = datasetName ? datasetName->CompleteName() : String();
    // Must live until the end of the lambda, because both loading the chain and initializing the
    // function may look for data. A stream without a path has no folder to resolve against.
    std::optional<DocumentFolder> document;  // finds data by their paths relative to the file
    if (!path.empty()) document.emplace(FolderOf(path));
    StoredChain read;
    // Loads into a separate object, so that a damaged stream leaves the dataset's current chain
    // and path as they are.
    RETURN_IF_FAILED(read.Load(stream));
    if (HasExtension(path, u"zfrx")) FindMovedData(read, path);
    if (name) {
      // The registration belongs to the earlier path, so it has to end before the path changes.
      m_dataset.NameAndWorkspace().UnregisterFromWorkspace();
      m_dataset.PutPath(path);
      m_deleteOnRelease = false;
      if (isPermanent) m_ownFile = path;
    }
    m_isTemporary = true;  // until everything is read, so that nothing writes the file
    // Only the properties are replaced here. Init then sets the function and its arguments, and
    // finds the new properties already in place.
    StoredChain chain = m_dataset.Chain();
    chain.properties = read.properties;
    m_dataset.PutChain(chain);
    if (read.function) RETURN_IF_FAILED(m_dataset.Init(read.function, read.arguments));
    // Versions 940 to 943 have statistics at this point, and from 943 the name follows. So 942 has
    // statistics only, 943 has both, and 944 has the name only. This must come after Init, because
    // the statistics are stored in the info of the initialized dataset.
    if (version < 944) RETURN_IF_FAILED(LoadBandStatistics(stream));
    if (String browseName; version >= 943) {
      RETURN_IF_FAILED(Read(stream, browseName));
      m_dataset.put_BrowseName(browseName.c_str());
    }
    m_dataset.NameAndWorkspace().UpdateNameObject();
    // Reached only if everything was read. After any earlier failure the dataset stays temporary,
    // so Commit does not overwrite the file with an incomplete chain.
    m_isTemporary = !isPermanent;
    return S_OK;
  });
}

// Earlier versions stored statistics after the properties.
HRESULT DatasetFile::LoadBandStatistics(IStream* stream) {
  std::uint16_t marker = 0;
  std::int32_t count = 0;
  RETURN_IF_FAILED(Read(stream, marker));
  if (marker != 0xFFFF) return S_OK;  // there are no statistics
  RETURN_IF_FAILED(Read(stream, count));
  // An example: with a count of 4 and a dataset of 3 bands, bands 0 to 2 get their statistics.
  // Band 3 is read and dropped, so that the stream stands at the name that follows in version 943.
  for (std::int32_t band = 0; band < count; ++band) {
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    RETURN_IF_FAILED(LoadObject(statistics, stream));
    RETURN_IF_FAILED(LoadObject(histogram, stream));
    const ComPtr<IRasterInfo3> info = m_dataset.Info();
    if (!info || band >= m_dataset.About().bandCount) continue;  // reads the rest, because other data follow it
    info->put_Statistics(band, statistics);
    info->put_Histogram(band, histogram);
  }
  return S_OK;
}

// Serves both directions. When writing, the archive takes the values from a copy of the chain.
// When reading, it fills the copy, which is then put into the dataset. The function is not
// initialized here; Deserialize does that afterwards.
void DatasetFile::Persist(Archive& archive) {
  StoredChain chain = m_dataset.Chain();
  chain.Persist(archive);
  if (archive.reads) m_dataset.PutChain(chain);
  String name = m_dataset.ShownName();
  archive(u"BrowseName", name);
  if (archive.reads) m_dataset.put_BrowseName(name.c_str());
}
// Keeps the earlier chain until the fields are read, and puts it back if reading fails.
HRESULT DatasetFile::Deserialize(IXMLSerializeData* data) {
  const StoredChain earlier = m_dataset.Chain();
  m_dataset.PutChain({});  // fields that the document lacks become null
  if (const HRESULT result = ReadFields(data); Failed(result)) {
    m_dataset.PutChain(earlier);
    return result;
  }
  const StoredChain read = m_dataset.Chain();
  return m_dataset.Init(read.function, read.arguments);
}

// The detector stays alive until the method returns, so it covers the opening of the inputs. If
// a.zfr reads b.zfr and b.zfr reads a.zfr, the second opening of a.zfr stops with an error instead
// of recursing without end.
HRESULT DatasetFile::Open(const String& path) {
  const CycleDetector opening(path);
  if (opening.isCycle) return ChainError(E_FAIL, path, {}, u"The function dataset reads itself.");
  ComPtr<IStream> file;
  if (const HRESULT result = OpenFileStream(path, file); Failed(result)) return ChainError(result, path, {});
  const auto name = Make<FunctionRasterDatasetName>();
  name->PutCompleteName(path);
  // Temporary until everything is read, so that a file that fails to open is not changed. A host can then give missing
  // data other paths. Sidecar files of products (zfrx) stay temporary, because the product saves them.
  m_dataset.ReleaseChain();
  // LoadFromStream sets the own file only for permanent datasets. Setting it here makes the path
  // known as the own file for sidecar files too.
  SetTemporaryPath(path);
  const HRESULT result =
      LoadFromStream(CreateObjectStream(file), name->Identity(), ToVariantBool(!HasExtension(path, u"zfrx")));
  return Failed(result) ? ChainError(result, path, {}, u"The function dataset cannot be opened.") : S_OK;
}

// Replacing an input would destroy data that the chain still needs, and would leave a file that
// refers to itself.
HRESULT DatasetFile::CheckIsNoInput(const String& path) const {
  if (!ChainReadsFile(path, m_dataset.Chain())) return S_OK;
  return ChainError(E_FAIL, path, {}, u"The function dataset reads this file and cannot replace it.");
}

// A name that is already that of a function dataset file is kept, whatever the format. Otherwise
// "scene" becomes "scene.zmd" for the format ZMD in any case of letters, and "scene.zfr" for
// others.
HRESULT DatasetFile::PathForSaving(const char16_t* name, IWorkspace* workspace, const char16_t* format, String& out) {
  RETURN_IF_FAILED(PathInWorkspace(name, workspace, out));
  if (!IsFunctionDatasetFile(out)) out += EqualNoCase(View(format), u"ZMD") ? u".zmd" : u".zfr";
  return S_OK;
}

// All checks come before the file is created, so that a refused request does not touch an existing
// file.
HRESULT DatasetFile::Write(const String& path) {
  if (!IsFolder(FolderOf(path))) return ChainError(E_FAIL, FolderOf(path), {}, u"Invalid file system workspace");
  if (!m_dataset.Chain().function) return ChainError(E_FAIL, path, {}, u"The function dataset is closed.");
  RETURN_IF_FAILED(CheckIsNoInput(path));
  // Must exist before Save runs, and get_Changed needs the same folder to produce comparable
  // contents.
  const DocumentFolder document(FolderOf(path));  // adds relative paths to the data
  const ComPtr<IStream> file = CreateFileStream(path);
  RETURN_IF_FAILED(Save(CreateObjectStream(file), /*clearDirty=*/true));
  // The state below changes only after the commit, so a failed write does not make a temporary
  // dataset permanent.
  if (const HRESULT result = file->Commit(/*flags=*/0); Failed(result)) return ChainError(result, path, {});
  m_isTemporary = m_deleteOnRelease = false;
  // Writing to another path is a copy, and must not change which file Rename and Delete may act
  // on.
  if (path == m_dataset.About().path) m_ownFile = path;
  return S_OK;
}

// Saves to memory and compares the digest with that of the file. A missing or unreadable file
// counts as changed. So does a file of version 943, because the new stream starts with 944.
HRESULT DatasetFile::get_Changed(VARIANT_BOOL* out) {
  return Guard([&]() -> HRESULT {
    ComPtr<IStream> file;
    if (!FileExists(m_dataset.About().path) || Failed(OpenFileStream(m_dataset.About().path, file)))
      return SetOut(VARIANT_TRUE, out);
    const DocumentFolder document(FolderOf(m_dataset.About().path));
    const ComPtr<IStream> now = CreateMemoryStream();
    // The dirty state is kept, because a query must not make the chain look saved.
    RETURN_IF_FAILED(Save(CreateObjectStream(now), /*clearDirty=*/false));
    return SetOut(ToVariantBool(GetDigest(now) != GetDigest(file)), out);
  });
}

HRESULT DatasetFile::MakePermanent() {
  if (!m_isTemporary) return S_OK;
  return Guard([&] {
    // The path is set first, because Write compares its argument with the dataset's path to decide
    // whether the file is its own.
    m_dataset.PutPath(m_dataset.NameAndWorkspace().Path());
    return Write(m_dataset.About().path);
  });
}

// A format other than that of function datasets saves pixels. Otherwise the chain is saved and
// opened again as a test, and the file and the state of this dataset are rolled back if that
// fails.
HRESULT DatasetFile::MakePermanentAs(const char16_t* name, IWorkspace* workspace, const char16_t* format,
                                     IDataset** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!IsFunctionDatasetFormat(View(format)))
      return SavePixels(name, workspace, {.format = String(View(format))}, out);
    String path;
    RETURN_IF_FAILED(PathForSaving(name, workspace, format, path));
    // If the saved chain does not open again, the file that it has replaced is restored.
    std::vector<char> earlier;
    const bool replacesFile = Succeeded(ReadFile(path, earlier));
    // Copies the state now, because SaveToWorkspace may change the path, the own file and both
    // flags.
    const String earlierPath = m_dataset.About().path, ownFile = m_ownFile;
    const bool wasTemporary = m_isTemporary, deletedOnRelease = m_deleteOnRelease;
    RETURN_IF_FAILED(SaveToWorkspace(path.c_str(), workspace));
    const HRESULT opened = OpenSaved(path, out);
    if (Succeeded(opened)) return opened;
    // There was nothing to restore, so the file that does not open is removed. If an earlier file
    // cannot be restored, the dataset keeps its new state, which matches the contents on disk. The
    // caller gets the error of the opening in each case.
    if (!replacesFile) DeleteFile(path);
    else if (Failed(tovi::WriteFile(path, earlier))) return opened;  // the file still has the new chain
    m_dataset.PutPath(earlierPath);
    m_ownFile = ownFile;
    m_isTemporary = wasTemporary;
    m_deleteOnRelease = deletedOnRelease;
    return opened;
  });
}

// Computes the full raster and stores it. The path and the flags of this dataset do not change,
// because the result is a different dataset.
HRESULT DatasetFile::SavePixels(const char16_t* name, IWorkspace* workspace, const SaveOptions& options,
                                IDataset** out) {
  String path;
  RETURN_IF_FAILED(PathInWorkspace(name, workspace, path));
  if (IsFunctionDatasetFile(path)) return E_INVALIDARG;  // because users would not expect pixels in such a file
  const ComPtr<Raster> raster = m_dataset.FullRaster();
  RETURN_IF_FAILED(SaveRaster(*raster, path, options));
  return OpenSaved(path, out);
}

HRESULT DatasetFile::SaveToWorkspace(const char16_t* name, IWorkspace* workspace) {
  return Guard([&]() -> HRESULT {
    const String folder = FolderOf(workspace);
    if (folder.empty()) {  // any other workspace stores the dataset's stream itself
      m_isTemporary = m_deleteOnRelease = false;
      return S_OK;
    }
    // Only the last part of the name counts, so a full path such as the one from MakePermanentAs
    // is accepted, and the folder comes from the workspace.
    if (!IsPlainName(FileOf(View(name)))) return E_INVALIDARG;
    const String path = FullPath(JoinPath(folder, FileOf(View(name))));
    // A temporary dataset takes the new path, because its old path may be that of another dataset's file, which later
    // edits must not replace. Otherwise, the new file is only a copy.
    const bool takesPath = m_isTemporary || m_dataset.About().path.empty();
    // The decision above must precede this call, because Write clears the temporary flag.
    RETURN_IF_FAILED(Write(path));
    if (!takesPath) return S_OK;
    m_dataset.PutPath(path);
    // Write compared the file with the earlier path and so did not record it as the own file.
    m_ownFile = path;
    return S_OK;
  });
}

HRESULT DatasetFile::SaveAsWithMetadata(const char16_t* name, IWorkspace* workspace, IDataset** out) {
  return Guard([&]() -> HRESULT {
    // Read before saving, because the dataset may take the new path. The target is asked from the
    // saved dataset, because its name may have gained an extension.
    const String earlier = m_dataset.About().path;
    RETURN_IF_FAILED(MakePermanentAs(name, workspace, /*format=*/nullptr, out));
    CopyMetadataFile(earlier, Query<BasicRasterDataset>(*out)->About().path);
    return S_OK;
  });
}

HRESULT DatasetFile::put_LODInfoValue(double value) {
  if (value < 0) return E_INVALIDARG;
  const ComPtr<IRasterLODInfos> levels = CallGetter(m_dataset.Info(), &IRasterInfo2::get_LODInfos);
  // Levels of another kind have no source value to set. They are left alone, and the call still
  // succeeds.
  if (const auto simpleLevels = levels.Query<ISimpleRasterLODInfoImpl>()) simpleLevels->SetSourceValue(value);
  return S_OK;
}

// ---- renaming and deleting

HRESULT DatasetFile::put_IsPermanent(VARIANT_BOOL value) {
  // Works in one direction only. Passing true changes nothing, since a dataset becomes permanent
  // by being written. A dataset that was temporary already does not get its file deleted.
  if (!m_isTemporary && !value) m_isTemporary = m_deleteOnRelease = true;
  return S_OK;
}

// Rename and Delete release the chain only after they have succeeded, because its current state may be in no file.
HRESULT DatasetFile::Rename(const char16_t* name) {
  if (!IsPlainName(View(name))) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    m_dataset.Raise(u"RENAME_BEGIN", m_dataset.Identity());
    ComPtr<IName> fullName = CallGetter(&m_dataset, &FunctionRasterDataset::get_FullName);
    HRESULT result = S_OK;
    const String path = m_dataset.NameAndWorkspace().Path();
    String target = JoinPath(FolderOf(path), name);
    // Keeps the kind of file: "scene.zfr" renamed to "north" becomes "north.zfr".
    if (!IsFunctionDatasetFile(target)) target += u"." + String(ExtensionOf(path));
    // A file is moved only if it is the dataset's own. Otherwise just the path changes, but the
    // new path must still be free, so that a later save does not replace another file.
    const bool isSaved = path == m_ownFile && FileExists(path);
    const HRESULT moved = isSaved ? MoveFile(path, target) : FileExists(target) ? E_FILE_EXISTS : S_OK;
    if (Failed(moved)) {
      ChainError(moved, target, {});
      m_dataset.Raise(u"RENAME_FAILED", fullName);
      return E_FAIL;
    }
    m_dataset.PutPath(target);
    // Without a file of its own, the dataset must not claim the target, or Delete would accept a
    // file that it never wrote.
    m_ownFile = isSaved ? target : String();
    m_deleteOnRelease = false;
    if (isSaved) {
      // The result is not used, because a dataset need not have a metadata file.
      MoveFile(MetadataFileOf(path), MetadataFileOf(target));
      result = m_dataset.OpenFromPath(target.c_str());
    }
    m_dataset.put_BrowseName(name);
    // Fetches the name again, so that listeners get the one for the new path. The name from the
    // beginning serves the failure event.
    m_dataset.get_FullName(&fullName);
    m_dataset.Raise(u"RENAME_SUCCEEDED", fullName);
    return result;
  });
}

HRESULT DatasetFile::Delete() {
  if (m_dataset.About().path.empty()) return E_DELETE_DATASET;
  return Guard([&]() -> HRESULT {
    const String path = m_dataset.About().path;
    // A dataset can have the path of a file that it neither opened permanently nor wrote. That
    // file must survive.
    if (path != m_ownFile) return ChainError(E_DELETE_DATASET, path, {}, u"The dataset has no file of its own.");
    m_dataset.Raise(u"DELETE", m_dataset.Identity());
    if (const HRESULT deleted = DeleteFile(path); Failed(deleted))
      return ChainError(E_DELETE_DATASET, path, {}, View(RasterErrorMessage(deleted)));
    m_dataset.ReleaseChain();
    DeleteFile(MetadataFileOf(path));
    // A later Commit then goes to the table row, if there is one, and does not create the deleted
    // file again.
    m_isTemporary = true;
    m_deleteOnRelease = false;
    return S_OK;
  });
}

// ---- the row of a table

HRESULT DatasetFile::Commit() {
  // A temporary dataset has its lasting copy in a table row, and a permanent one in its file.
  // Without a path there is nothing to write, which is not an error.
  if (m_isTemporary) return WriteTableItem();
  return m_dataset.About().path.empty() ? S_OK : Write(m_dataset.About().path);
}

HRESULT DatasetFile::SaveAsSideFile(const String& sideFile) {
  // The path is set before Write, so that Write records the side file as the own file. The next
  // call may then replace it.
  m_dataset.PutPath(sideFile);
  if (m_ownFile != sideFile && FileExists(sideFile))
    return ChainError(E_ACCESSDENIED, sideFile, {}, u"This side file does not open, and stays as it is.");
  const HRESULT result = Write(sideFile);
  // Write made the dataset permanent. This undoes it, also after a failure, so that Commit keeps
  // using the table row and the product decides when the side file is written.
  m_isTemporary = true;
  return result;
}

// The row gets a copy of the name, which does not refer to the table that contains the row.
HRESULT DatasetFile::WriteTableItem() {
  const ComPtr<FunctionRasterDatasetName> name = m_dataset.NameAndWorkspace().ExistingNameObject();
  if (!name) return S_OK;
  std::int32_t identifier = -1;
  const ComPtr<IClass> tableObject = CallGetter(name, &FunctionRasterDatasetName::get_Table);
  const BString field = CallGetter(name, &FunctionRasterDatasetName::get_TagText);
  name->get_TagInteger(&identifier);
  const auto table = tableObject.Query<ITable>();
  // A dataset that does not come from a table row lacks one of these. There is nothing to update
  // then, and the call succeeds.
  if (!table || identifier < 0 || field.IsEmpty()) return S_OK;

  const auto identifiers = Make<IdentifierSet>();
  identifiers->values.insert(identifier);
  const auto refuse = [&](HRESULT code, const char16_t* message) {
    return ChainError(code, message, {}, FormatString(u"OBJECTID = %d", identifier));
  };
  ComPtr<ICursor> cursor;
  if (const HRESULT result =
          table->Update(MakeQueryFilter({.identifiers = identifiers}), /*recycling=*/VARIANT_FALSE, &cursor);
      Failed(result))
    return refuse(result, u"Mosaic Table Update Error");
  ComPtr<IRow> row;
  const HRESULT found = cursor->Next(&row);
  // Next returns S_FALSE if the row no longer exists. That is treated as success, while real
  // errors are passed on.
  if (found != S_OK) return Failed(found) ? found : S_OK;
  std::int32_t timeColumn = -1, rasterColumn = -1;
  cursor->FindField(u"ItemTS", &timeColumn);
  cursor->FindField(field.Get(), &rasterColumn);
  // The time column is optional. Its index stays -1 in tables without it, and the row is then
  // updated without a time.
  if (timeColumn >= 0) RETURN_IF_FAILED(row->put_Value(timeColumn, Variant(NowUtc())));
  ComPtr<IUnknown> copy;
  RETURN_IF_FAILED(CloneWithSharedPixels(name->Identity(), copy));
  HRESULT result = row->put_Value(rasterColumn, Variant(MakeRasterFieldValue(copy)));
  // Each step runs only if the one before it succeeded, so the first error is the one reported,
  // together with the OBJECTID of the row.
  if (Succeeded(result)) result = cursor->UpdateRow(row);
  if (Succeeded(result)) result = cursor->Flush();
  return Failed(result) ? refuse(result, u"Mosaic Table UpdateRow Error") : S_OK;
}

HRESULT DatasetFile::UpdateTableItem(VARIANT_BOOL value) {
  // S_FALSE tells the host that nothing was written, as opposed to S_OK after a commit.
  return value ? Guard([&] { return Commit(); }) : S_FALSE;
}

// ---- properties for hosts

// All other settings keep their defaults.
HRESULT DatasetFile::get_StorageDef(IRasterStorageDef** out) {
  return Guard([&] {
    const ComPtr<IRasterStorageDef2> storage = MakeStorageDef();
    // These values remain if the dataset has no info or a getter sets nothing.
    std::int32_t levels = 0, resampling = rstNearest;
    m_dataset.get_MaximumPyramidLevel(&levels);
    if (const ComPtr<IRasterInfo3> info = m_dataset.Info()) info->get_PyramidResamplingType(&resampling);
    storage->put_TileWidth(m_dataset.About().blockWidth);
    storage->put_TileHeight(m_dataset.About().blockHeight);
    storage->put_PyramidLevel(levels);
    storage->put_PyramidResampleType(resampling);
    return CopyToOut(storage, out);
  });
}

HRESULT DatasetFile::get_FileList(IStringArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const auto function = m_dataset.Chain().function.Query<IRasterFunctionImpl>();
    // The function may know its files better than the chain shows. Any result other than S_OK
    // leads to the general search below.
    if (function && function->get_FileList(out) == S_OK) return S_OK;
    std::vector<String> paths;
    const ComPtr<IStringArray> files = MakeStringArray();
    RETURN_IF_FAILED(QueryDatasetPaths(m_dataset.Identity(), paths));
    // Adds the paths that nested chains read, so that the list covers their data and not just the
    // files of the chains.
    RETURN_IF_FAILED(AddPathsOfChains(paths));
    for (const String& path : paths)
      for (const String& file : QueryFileList(path)) files->Add(file.c_str());
    return CopyToOut(files, out);
  });
}

HRESULT DatasetFile::get_MemberDatasets(IArray** out) { return m_dataset.get_MemberDatasets(out); }
// Applies changes of the chain in memory. The file keeps its contents until a save or Commit.
HRESULT DatasetFile::UpdateFunctionChain() { return m_dataset.UpdateFromChain(/*savesFile=*/false); }
HRESULT DatasetFile::InnerItem(std::int32_t index, IRasterBand** out) { return m_dataset.Item(index, out); }
HRESULT DatasetFile::Init() { return m_dataset.Rebind(); }
HRESULT DatasetFile::Inner(IUnknown** out) { return CopyToOut(m_dataset.Identity(), out); }
HRESULT DatasetFile::put_Workspace(IWorkspace* workspace) { return m_dataset.NameAndWorkspace().MoveTo(workspace); }
HRESULT DatasetFile::put_Shared(VARIANT_BOOL value) {
  // Compares with VARIANT_FALSE, so that any nonzero value counts as true, not just VARIANT_TRUE,
  // which is -1.
  return Guard([&] { m_dataset.NameAndWorkspace().SetShared(value != VARIANT_FALSE); });
}

}  // namespace tovi
