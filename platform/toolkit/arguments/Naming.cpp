/*
 * Converts argument values between the form that functions use and the form that documents store.
 * ConvertFunctionArgument replaces open datasets by names and descends into arrays and property
 * sets by calling itself through ConvertArray and ConvertSet. DocumentNames is a scope for each
 * thread whose map lets repeated raster datasets share one name object. ToMovablePath handles
 * texts instead: while a DataPlaces is current, paths become raster names or FilePlace objects,
 * and FromMovablePath turns a FilePlace back into text after reading.
 */
#include "platform/toolkit/arguments/Naming.h"

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Nesting.h"
#include "platform/toolkit/arguments/ArgumentArray.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/RasterPaths.h"

namespace tovi {
namespace {

// Only raster datasets go through the shared names of DocumentNames; any other dataset is asked
// for its full name directly.
HRESULT NameOf(IDataset& dataset, ComPtr<IName>& out) {
  const auto raster = Query<BasicRasterDataset>(&dataset);
  if (!raster) return dataset.get_FullName(&out);
  return DocumentNames::Get(*raster, out);
}

// Fills a new list, so the caller's list keeps its open datasets. The first element that fails
// ends the conversion, and `out` is then left as it was.
HRESULT ConvertArray(IArray* list, bool asText, Variant& out) {
  const ComPtr<IArray> copy = MakeListLike(list);
  if (!copy) return REGDB_E_CLASSNOTREG;
  for (const auto& element : ElementsOf(list)) {
    Variant converted;
    RETURN_IF_FAILED(ConvertFunctionArgument(Variant(element), asText, converted));
    copy->Add(converted.punkVal);
  }
  out = copy;
  return S_OK;
}

HRESULT ConvertSet(IPropertySet* set, bool asText, Variant& out) {
  const ComPtr<IPropertySet> copy = MakePropertySet();
  for (const auto& [name, value] : ValuesOf(set)) {
    Variant converted;
    RETURN_IF_FAILED(ConvertFunctionArgument(value, asText, converted));
    copy->SetProperty(name.c_str(), converted);
  }
  out = copy;
  return S_OK;
}

// Marks a FilePlace, which stores the path of a file together with its relative path.
struct IFilePlace : Interface<> {
  static constexpr GUID iid = "6E0C6A7B-2D53-4C1F-9B0A-51F7C3D8E924"_guid;
};
constexpr std::int16_t placeVersions[] = {1};
constexpr PersistedClass aboutPlace{"D3B5F1C8-7A46-4E0D-8C92-0F6B2A9E7D15"_guid, u"FilePlace", placeVersions};

class FilePlace final : public Persisted<IScalar, IFilePlace> {
 public:
  FilePlace() : Persisted(aboutPlace) {}

  // The two parts are joined without a separator, so the item must keep its own:
  // "/data/places.gpkg" and "/points".
  HRESULT get_Value(VARIANT* out) override { return out ? VariantCopy(out, Variant(m_path + m_item)) : E_POINTER; }
  HRESULT put_Value(const VARIANT& value) override {
    // Expects a text that begins with the path of a file, which LeadingFile has checked for
    // MovablePathOfFile. The item is cut off by the length of that path, so a path found further
    // inside the text would split it at the wrong place.
    const TextView text = View(value.bstrVal), file = FilePathIn(text);
    m_path = FullPath(file);
    m_item = text.substr(file.size());
    return S_OK;
  }
  // Serves both directions, so the order of the three fields is the stream format and must stay
  // the same. When writing, the relative path is noted before the fields are stored; when reading,
  // Find can only choose the path after both paths were read.
  void Persist(Archive& archive) override {
    DataPlaces* const places = DataPlaces::Current();
    String relativePath = places && !archive.reads ? places->Note(m_path) : String();
    archive(u"Path", m_path);
    archive(u"Item", m_item);
    archive(u"RelativePath", relativePath);
    if (places && archive.reads) m_path = places->Find(m_path, relativePath);
  }

 private:
  String m_path, m_item;  // "points" of a table's "/data/places.gpkg/points"
};
const ClassRegistration placeClass(aboutPlace.clsid, aboutPlace.name, CreateObject<FilePlace>);

// Returns the path of an existing file at the beginning of the text; empty if there is none.
TextView LeadingFile(TextView text) {
  // FilePathIn returns a view into the text, so equal data pointers mean that the file stands at
  // its very beginning. Callers rely on this when they take the rest with substr(file.size()).
  const TextView file = FilePathIn(text);
  return file.data() == text.data() && FileExists(file) ? file : TextView();
}

Variant MovablePathOfFile(TextView text, bool asText) {
  const TextView file = LeadingFile(text);
  if (file.empty()) return String(text);
  if (asText) return FullPath(file).append(text.substr(file.size()));
  const auto place = Make<FilePlace>();
  place->put_Value(Variant(text));
  return Variant(place.Query<IUnknown>());
}

// Tries the most specific form first: a list of files becomes one name with full paths joined by
// semicolons, then an existing file or full path is named as it stands. Only what remains is
// searched as a pattern or catalog, and a text that FindRasters gives back as its first result is
// kept as text.
Variant MovablePathOfRaster(TextView text) {
  String list;
  for (const String& file : FilesOfList(String(text))) list += (list.empty() ? u"" : u";") + FullPath(file);
  if (!list.empty()) return MakeRasterDatasetName(list);
  if (FileExists(FilePathIn(text)) || IsFullPath(text)) return MakeRasterDatasetName(text);
  const bool isPatternOrCatalog = FindRasters(text).front() != text;
  return isPatternOrCatalog ? Variant(MakeRasterDatasetName(FullPath(text))) : Variant(text);
}

Variant MovablePathsOfRasters(const VARIANT& value) {
  const auto objects = ObjectOf<IArray>(value);
  if (!objects && !ObjectOf<IStringArray>(value) && !ObjectOf<IVariantArray>(value)) return value;
  // Only a list of objects keeps its type. Lists of strings and variants become an argument array,
  // because their texts may turn into name objects.
  const ComPtr<IArray> list = objects ? MakeListLike(objects) : Create<IArray>(CLSID_ArgumentArray);
  if (!list) throw ResultError(REGDB_E_CLASSNOTREG);
  for (const Variant& element : ListedRasters(value)) {
    Variant text = element;
    if (const auto scalar = ObjectOf<IScalar>(element)) scalar->get_Value(&text);
    // The list holds objects only, hence AsObject. If a scalar holds something other than a text,
    // the scalar itself is added, not its value.
    list->Add(text.vt == VT_BSTR ? AsObject(MovablePathOfRaster(View(text.bstrVal))) : AsObject(element));
  }
  return list;
}

}  // namespace

// Only the outermost scope on a thread becomes current, and nested ones use its map. Scopes must
// end in reverse order on the same thread, since each destructor restores what was current before.
DocumentNames::DocumentNames() : m_outer(current) {
  if (!current) current = this;
}
DocumentNames::~DocumentNames() { current = m_outer; }

HRESULT DocumentNames::Get(BasicRasterDataset& dataset, ComPtr<IName>& out) {
  if (!current) return dataset.NameInDocuments(out);
  // The key holds a reference to the dataset, so its address cannot be reused by another one while
  // the map exists. If no name can be made, the entry stays null and the next call tries again.
  ComPtr<IName>& known = current->m_names[ComPtr<BasicRasterDataset>(&dataset)];
  if (!known) RETURN_IF_FAILED(dataset.NameInDocuments(known));
  out = known;
  return S_OK;
}

HRESULT ConvertFunctionArgument(const VARIANT& value, bool asText, Variant& out) {
  static thread_local int depth = 0;  // a list or a set may contain itself
  constexpr int deepest = 200;
  return Guard([&]() -> HRESULT {
    const DepthCounter nesting(depth);
    if (depth > deepest) return E_FAIL;
    // From here on `out` is a valid result, so each early S_OK below means that the value is saved
    // directly.
    out = Variant(value);
    if (value.vt == VT_BSTR && IsCloudStorage(View(value.bstrVal))) out = StripAndStoreSignature(View(value.bstrVal));
    // Function arguments leave here, before the tests for arrays and sets, so they are not copied
    // element by element.
    if (value.vt != VT_UNKNOWN || Query<IRasterFunctionArguments>(value.punkVal)) return S_OK;
    if (const auto array = Query<IArray>(value.punkVal)) return ConvertArray(array, asText, out);
    if (const auto set = Query<IPropertySet>(value.punkVal)) return ConvertSet(set, asText, out);

    ComPtr<IDataset> dataset = Query<IDataset>(value.punkVal);
    const ComPtr<Raster> raster = Query<Raster>(value.punkVal);
    if (raster && raster->ShowsWholeDataset()) dataset = raster->view.Dataset();
    ComPtr<IName> name;
    if (dataset && Failed(NameOf(*dataset, name))) {  // it is in memory
      if (const auto table = dataset.Query<BasicTable>()) out = MakeRecordSet(table);
      return S_OK;
    }
    if (!name) name = asText ? Query<IName>(value.punkVal) : nullptr;
    if (!name) return S_OK;
    if (asText) out = MakeObjectHolder(name);
    else out = name;
    return S_OK;
  });
}

PathsOf KindOfPaths(const ArgumentRow* row, TextView name) {
  // Without a row only the name can tell, so "Raster", "Rasters" and "RasterInfo" all count as
  // raster paths here, although a row of kind RasterInfo gives Files.
  if (!row) return StartsNoCase(name, u"Raster") ? PathsOf::Rasters : PathsOf::Anything;
  switch (row->kind) {
    case ArgumentKind::Raster:
    case ArgumentKind::Rasters: return PathsOf::Rasters;
    case ArgumentKind::RasterInfo:
    case ArgumentKind::Function:
    case ArgumentKind::File:
    case ArgumentKind::Table:
    case ArgumentKind::Geometry:
    case ArgumentKind::Object: return PathsOf::Files;
    default: return PathsOf::Nothing;
  }
}

Variant ToMovablePath(const VARIANT& value, PathsOf kind, bool asText) {
  if (!DataPlaces::Current() || kind == PathsOf::Nothing) return value;
  if (value.vt != VT_BSTR) return kind == PathsOf::Rasters ? MovablePathsOfRasters(value) : Variant(value);
  const TextView text = View(value.bstrVal);
  if (kind == PathsOf::Rasters) return MovablePathOfRaster(text);
  if (kind == PathsOf::Files) return MovablePathOfFile(text, asText);
  // The kind of the file is unknown, so it is opened to find out.
  if (ExtensionOf(LeadingFile(text)).empty()) return value;
  ComPtr<BasicRasterDataset> dataset;
  return Succeeded(OpenRasterDataset(String(text), dataset)) ? Variant(MakeRasterDatasetName(text))
                                                             : MovablePathOfFile(text, asText);
}

// Persist has already adjusted the path of a FilePlace while reading it, so its value is the place
// where the file is now.
Variant FromMovablePath(const VARIANT& value) {
  return ObjectOf<IFilePlace>(value) ? CallGetter(ObjectOf<IScalar>(value), &IScalar::get_Value) : Variant(value);
}

ComPtr<IArray> MakeListLike(IArray* list) {
  ComPtr<IArray> made = Query<IArgumentArray>(list) ? Create<IArray>(CLSID_ArgumentArray) : MakeObjectArray();
  const auto names = Query<IArrayNames>(list), madeNames = made.Query<IArrayNames>();
  if (names && madeNames) {
    madeNames->put_ElementName(CallGetter(names, &IArrayNames::get_ElementName).Get());
    madeNames->put_ElementNamespace(CallGetter(names, &IArrayNames::get_ElementNamespace).Get());
  }
  return made;
}

ComPtr<IUnknown> ObjectInHolder(IUnknown* object) {
  const auto holder = Query<IObjectHolder>(object);
  return holder ? CallGetter(holder, &IObjectHolder::get_Object) : ComPtr<IUnknown>(object);
}

}  // namespace tovi
