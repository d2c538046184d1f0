/*
 * Turns the values of function arguments into what can be stored, and stored forms back into
 * objects. ConvertFunctionArgument works on one value and calls itself through ConvertArray and
 * ConvertSet for nested ones, so containers are rebuilt and the caller's own are not changed.
 * PlaceInDocument decides for paths, and TakeOut undoes the holder that documents need around
 * names.
 */
#include "platform/pelmora/function/Naming.h"

#include <algorithm>

#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/pelmora/function/ArgumentArray.h"
#include "platform/pelmora/function/Arguments.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

HRESULT NameOf(IDataset& dataset, ComPtr<IName>& out) {
  const auto raster = Query<BasicRasterDataset>(&dataset);
  return raster ? raster->NameInDocuments(out) : dataset.get_FullName(&out);
}

HRESULT ConvertArray(IArray* list, bool inDocument, Variant& out) {
  const ComPtr<IArray> copy = MakeListLike(list);
  if (!copy) return REGDB_E_CLASSNOTREG;
  for (const auto& element : ElementsOf(list)) {
    Variant converted;
    RETURN_IF_FAILED(ConvertFunctionArgument(Variant(element), inDocument, converted));
    // An object converts to another object or stays itself, never to a plain value, so punkVal can
    // be read here.
    copy->Add(converted.punkVal);
  }
  out = copy;
  return S_OK;
}

HRESULT ConvertSet(IPropertySet* set, bool inDocument, Variant& out) {
  const ComPtr<IPropertySet> copy = MakePropertySet();
  for (const auto& [name, value] : ValuesOf(set)) {
    Variant converted;
    RETURN_IF_FAILED(ConvertFunctionArgument(value, inDocument, converted));
    copy->SetProperty(name.c_str(), converted);
  }
  out = copy;
  return S_OK;
}

}  // namespace

HRESULT ConvertFunctionArgument(const VARIANT& value, bool inDocument, Variant& out) {
  return Guard([&]() -> HRESULT {
    // The result starts as the value itself, so each early S_OK below leaves it unconverted.
    out = Variant(value);
    if (value.vt == VT_BSTR && IsCloudStorage(View(value.bstrVal))) out = GrantCloudAccess(View(value.bstrVal));
    if (value.vt != VT_UNKNOWN || Query<IRasterFunctionArguments>(value.punkVal)) return S_OK;
    if (const auto array = Query<IArray>(value.punkVal)) return ConvertArray(array, inDocument, out);
    if (const auto set = Query<IPropertySet>(value.punkVal)) return ConvertSet(set, inDocument, out);

    ComPtr<IDataset> dataset = Query<IDataset>(value.punkVal);
    const ComPtr<Raster> raster = Query<Raster>(value.punkVal);
    // A raster with its own bands, grid or other changes must not be reduced to its dataset's
    // name, which would lose them.
    if (raster && raster->ShowsWholeDataset()) dataset = raster->view.Dataset();
    ComPtr<IName> name;
    // Without a name, a table is stored by its rows, and any other dataset stays the object that
    // it is.
    if (dataset && Failed(NameOf(*dataset, name))) {  // in memory
      if (const auto table = dataset.Query<BasicTable>()) out = MakeRecordSet(table);
      return S_OK;
    }
    // The value may be a name already. It still needs a holder in a document, but can stay as it
    // is elsewhere.
    if (!name) name = inDocument ? Query<IName>(value.punkVal) : nullptr;
    if (!name) return S_OK;
    if (inDocument) out = MakeObjectHolder(name);
    else out = name;
    return S_OK;
  });
}

Variant PlaceInDocument(const String& text, bool isRaster, bool isKnown) {
  const bool exists = FileExists(ContainerOf(text));
  if (isRaster) return exists || IsFullPath(text) ? Variant(MakeRasterDatasetName(text)) : Variant(text);
  // Opening a file is the costly test, so it is left for existing files with an extension whose
  // kind is not known.
  if (isKnown || !exists || ExtensionOf(text).empty()) return text;
  ComPtr<BasicRasterDataset> dataset;
  return Succeeded(OpenRasterDataset(text, dataset)) ? Variant(MakeRasterDatasetName(text)) : Variant(FullPath(text));
}

ComPtr<IArray> MakeListLike(IArray* list) {
  const bool ofArguments = Query<IArgumentArray>(list) != nullptr;
  ComPtr<IArray> made = ofArguments ? Create<IArray>(CLSID_ArgumentArray) : MakeObjectArray();
  const auto names = Query<IArrayNames>(list), madeNames = made.Query<IArrayNames>();
  if (names && madeNames) {
    BString name, space;
    names->get_ElementName(&name);
    names->get_ElementNamespace(&space);
    madeNames->put_ElementName(name.Get());
    madeNames->put_ElementNamespace(space.Get());
  }
  return made;
}

ComPtr<IUnknown> TakeOut(IUnknown* object) {
  const auto holder = Query<IObjectHolder>(object);
  ComPtr<IUnknown> held;
  if (holder) holder->get_Object(&held);
  // An empty holder gives null, not the holder itself.
  return holder ? held : ComPtr<IUnknown>(object);
}

}  // namespace tovi
