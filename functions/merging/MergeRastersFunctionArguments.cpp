#include "functions/merging/MergeRastersFunctionArguments.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/gdal/Compression.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Naming.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {

constexpr std::int16_t newestVersion = 2;
constexpr std::int16_t versions[] = {-1, -1, -1, -1, -1, newestVersion};  // by document version; -1: cannot be stored

// A pattern like "tiles/*.tif" is replaced by all rasters that match.
static ComPtr<IArray> NamesOf(std::span<const String> paths) {
  const ComPtr<IArray> names = MakeObjectArray();
  for (const String& path : paths)
    for (const String& found : FindRasters(path)) names->Add(MakeRasterDatasetName(found).Query<IUnknown>());
  return names;
}

// Whether the value is only the placeholder variable that UncompressList creates for an empty list.
static bool IsPlaceholder(IUnknown* list, const ArgumentRow& row) {
  const auto variable = Query<IRasterFunctionVariable>(list);
  BString name;
  Variant value;
  return variable && Succeeded(variable->get_Name(&name)) && name.Text() == row.name &&
         Succeeded(variable->get_Value(&value)) && IsEmpty(value);
}

static HRESULT CompressList(IUnknown* given, const ArgumentRow& row, bool clearDirty, Variant& out) {
  const Variant list(IsPlaceholder(given, row) ? nullptr : given);
  Variant stored;
  RETURN_IF_FAILED(ConvertFunctionArgument(ToMovablePath(list, KindOfPaths(&row, row.name), /*asText=*/false),
                                           /*asText=*/false, stored));
  const ComPtr<IStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(ObjectOf<IUnknown>(stored), stream, clearDirty));
  return CompressBuffer(stream, out);
}

// An empty list becomes a placeholder variable.
static HRESULT UncompressList(const Variant& compressed, const ArgumentRow& row, Variant& out) {
  ComPtr<IStream> stream;
  ComPtr<IUnknown> list;
  RETURN_IF_FAILED(UncompressBuffer(compressed, stream));
  RETURN_IF_FAILED(LoadObject(list, stream));
  out = list ? Variant(list) : Variant(MakeVariable(row.name, row.kind == ArgumentKind::Rasters));
  return S_OK;
}

HRESULT MergeRastersFunctionArguments::get_Rasters(IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IUnknown> stored;
    const Variant value = Rasters.Value(*this);
    ComPtr<IArray> converted;
    if (GetObject(Rasters, &stored) != S_OK) {
      if (value.vt != VT_BSTR) return S_FALSE;
      converted = NamesOf({{String(View(value.bstrVal))}});
    } else if (const auto paths = ObjectOf<IStringArray>(value)) {
      converted = NamesOf(ElementsOf(paths.Get()));
    } else if (ObjectOf<IJSONArray>(value)) {
      Variant read;
      RETURN_IF_FAILED(GetRasterValue(value, /*mapper=*/nullptr, /*acceptsNumbers=*/false, read));
      converted = ObjectOf<IArray>(read);
    }
    if (!converted) return CopyToOut(stored, out);
    RETURN_IF_FAILED(put_Rasters(converted.Query<IUnknown>()));
    return CopyToOut(converted.Query<IUnknown>(), out);
  });
}

HRESULT MergeRastersFunctionArguments::get_Footprints(IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IUnknown> stored;
    RETURN_IF_FAILED(GetObject(Footprints, &stored));
    const Variant value = Footprints.Value(*this);
    if (value.vt == VT_BSTR || ObjectOf<IJSONArray>(value)) {
      std::vector<ComPtr<IGeometry>> shapes;
      RETURN_IF_FAILED(ReadShapesOf(value, shapes));
      const ComPtr<IArray> converted = MakeObjectArray();
      for (const ComPtr<IGeometry>& shape : shapes) converted->Add(shape.Query<IUnknown>());
      stored = converted.Query<IUnknown>();
      RETURN_IF_FAILED(put_Footprints(stored));
    }
    return CopyToOut(stored, out);
  });
}

HRESULT MergeRastersFunctionArguments::ConvertLists() {
  ComPtr<IUnknown> rasters, footprints;
  RETURN_IF_FAILED(get_Rasters(&rasters));
  return get_Footprints(&footprints);
}

HRESULT MergeRastersFunctionArguments::GetValue(const char16_t* name, VARIANT* out) {
  ComPtr<IUnknown> converted;
  if (EqualNoCase(View(name), Rasters)) RETURN_IF_FAILED(get_Rasters(&converted));
  if (EqualNoCase(View(name), Footprints)) RETURN_IF_FAILED(get_Footprints(&converted));
  return FunctionArguments::GetValue(name, out);
}
HRESULT MergeRastersFunctionArguments::get_Values(IVariantArray** out) {
  RETURN_IF_FAILED(ConvertLists());
  return FunctionArguments::get_Values(out);
}
HRESULT MergeRastersFunctionArguments::GetAllProperties(VARIANT* names, VARIANT* values) {
  RETURN_IF_FAILED(ConvertLists());
  return FunctionArguments::GetAllProperties(names, values);
}

HRESULT MergeRastersFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
  bool isSet = false;  // hosts read it as a 16-bit integer
  return TryGet(json, WithoutDimensions, isSet) ? PutValue(WithoutDimensions, Variant(ToVariantBool(isSet))) : S_OK;
}

HRESULT MergeRastersFunctionArguments::SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) {
  if (!json) return E_POINTER;
  RETURN_IF_FAILED(ConvertLists());
  return Guard([&]() -> HRESULT {
    for (const char16_t* name : {Rasters.name, Footprints.name})
      if (!Has(name)) RETURN_IF_FAILED(json->AddValue(name, Variant()));
    return FunctionArguments::SerializeJSONObject(options, json);
  });
}

HRESULT MergeRastersFunctionArguments::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_INVALIDARG;
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  if (version < 1) return E_FAIL;
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> rasters, footprints;
    Variant compressedRasters, compressedFootprints;
    RETURN_IF_FAILED(get_Rasters(&rasters));
    RETURN_IF_FAILED(get_Footprints(&footprints));
    RETURN_IF_FAILED(CompressList(rasters, Rasters, clearDirty, compressedRasters));
    RETURN_IF_FAILED(CompressList(footprints, Footprints, clearDirty, compressedFootprints));
    const ComPtr<BasicFunctionArguments> remaining = Copy();
    remaining->Remove(Rasters);
    remaining->Remove(Footprints);
    RETURN_IF_FAILED(Write(stream, version));
    RETURN_IF_FAILED(remaining->BasicFunctionArguments::Save(stream, clearDirty));
    RETURN_IF_FAILED(WriteVariant(stream, compressedRasters));
    return WriteVariant(stream, compressedFootprints);
  });
}

HRESULT MergeRastersFunctionArguments::Load(IStream* stream) {
  if (!stream) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    RETURN_IF_FAILED(Read(stream, version));
    if (version > newestVersion) return E_FAIL;
    RETURN_IF_FAILED(FunctionArguments::Load(stream));
    Variant compressedRasters, compressedFootprints, rasters, footprints;
    RETURN_IF_FAILED(ReadVariant(stream, compressedRasters));
    RETURN_IF_FAILED(ReadVariant(stream, compressedFootprints));
    RETURN_IF_FAILED(UncompressList(compressedRasters, Rasters, rasters));
    RETURN_IF_FAILED(UncompressList(compressedFootprints, Footprints, footprints));
    RETURN_IF_FAILED(PutValue(Rasters, rasters));
    return PutValue(Footprints, footprints);
  });
}

}  // namespace tovi
