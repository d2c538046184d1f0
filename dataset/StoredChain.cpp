#include "dataset/StoredChain.h"

#include "platform/toolkit/arguments/Naming.h"

namespace tovi {

static HRESULT SaveConverted(IUnknown* object, IStream* stream, bool clearDirty) {
  Variant converted;
  RETURN_IF_FAILED(ConvertFunctionArgument(Variant(object), /*inDocument=*/false, converted));
  return SaveObject(converted.punkVal, stream, clearDirty);
}

// The stored raster info and the function save some data in the properties, like statistics, and load them from there.
// They can compute the data again, so failures are ignored.
static void SaveOrLoadProperties(const StoredChain& chain, HRESULT (IPersistProperties::*operation)(IPropertySet*)) {
  if (!chain.properties) return;
  for (const auto& keeper : {ObjectOf<IPersistProperties>(PropertyOf(chain.properties, rasterInfoProperty)),
                             chain.function.Query<IPersistProperties>()})
    if (keeper) (keeper.Get()->*operation)(chain.properties);
}

ComPtr<IArray> StoredChain::ToArray() const {
  const ComPtr<IArray> parts = MakeObjectArray();
  if (function) parts->Add(function);
  if (arguments) parts->Add(arguments);
  return parts;
}

HRESULT StoredChain::Save(IStream* stream, bool clearDirty) {
  const DocumentNames names;  // stores the name of a dataset only once, even if it is used several times
  RETURN_IF_FAILED(SaveObject(function, stream, clearDirty));
  const auto list = ElementsOf(arguments.Query<IArray>().Get());
  RETURN_IF_FAILED(Write(stream, static_cast<std::int32_t>(list.size())));
  for (const auto& element : list) RETURN_IF_FAILED(SaveConverted(element, stream, clearDirty));
  // If the arguments are a single object, or an empty list, the count is 0 and this object follows.
  if (list.empty()) RETURN_IF_FAILED(SaveConverted(arguments, stream, clearDirty));
  if (!properties && function.Query<IPersistProperties>()) properties = MakePropertySet();
  SaveOrLoadProperties(*this, &IPersistProperties::SaveProperties);
  return SaveConverted(properties, stream, clearDirty);
}

void StoredChain::Persist(Archive& archive) {
  const DocumentNames names;
  const auto persist = [&](const char16_t* name, ComPtr<IUnknown> object, const char16_t* type) {
    Variant converted(object);
    if (!archive.reads) archive.Note(ConvertFunctionArgument(Variant(object), /*inDocument=*/true, converted));
    object = ObjectOf<IUnknown>(converted);
    archive(name, object, type);
    if (const auto holder = archive.reads ? object.Query<IObjectHolder>() : nullptr) holder->get_Object(&object);
    return object;
  };
  archive(u"Function", function, u"RasterFunction");
  const ComPtr<IUnknown> readArguments = persist(u"Arguments", arguments, /*type=*/nullptr);
  const ComPtr<IUnknown> readProperties = persist(u"Properties", ComPtr<IUnknown>(properties), u"PropertySet");
  if (!archive.reads) return;
  arguments = readArguments;
  properties = readProperties.Query<IPropertySet>();
}

HRESULT StoredChain::Load(IStream* stream, bool countsArguments, bool hasProperties) {
  StoredChain read;
  std::int32_t count = 0;
  RETURN_IF_FAILED(LoadObject(read.function, stream));
  if (countsArguments) RETURN_IF_FAILED(Read(stream, count));
  if (count > 0) {
    const ComPtr<IArray> list = MakeObjectArray();
    for (; count > 0; --count) {
      ComPtr<IUnknown> element;
      RETURN_IF_FAILED(LoadObject(element, stream));
      list->Add(element);
    }
    read.arguments = list;
  } else {
    RETURN_IF_FAILED(LoadObject(read.arguments, stream));
  }
  if (hasProperties) RETURN_IF_FAILED(LoadObject(read.properties, stream));
  SaveOrLoadProperties(read, &IPersistProperties::LoadProperties);
  *this = std::move(read);
  return S_OK;
}

}  // namespace tovi
