// Templates as streams.
#include "framework/RasterFunctionTemplate.h"
#include "platform/pelmora/Arguments.h"

namespace tovi {
namespace {

constexpr std::int16_t newest = 5;
constexpr std::int16_t versions[] = {-1, -1, -1, -1, 2, 3, 4, 4, newest};

// Properties travel inside the arguments.
constexpr const char16_t* propertiesName = u"__Properties";

class PropertiesInside {
 public:
  PropertiesInside(IUnknown* arguments, IPropertySet* properties) {
    if (properties) m_arguments = Query<IRasterFunctionArguments>(arguments);
    if (m_arguments) m_arguments->PutValue(propertiesName, Variant(properties));
  }
  ~PropertiesInside() {
    if (m_arguments) m_arguments->Remove(propertiesName);
  }
  PropertiesInside(const PropertiesInside&) = delete;
  PropertiesInside& operator=(const PropertiesInside&) = delete;

 private:
  ComPtr<IRasterFunctionArguments> m_arguments;
};

}  // namespace

HRESULT RasterFunctionTemplate::Save(IStream* stream, bool clearDirty) {
  if (!stream) return E_POINTER;
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  if (version < 1) return E_FAIL;
  return Guard([&]() -> HRESULT {
    BString name, description;
    get_Name(&name);
    get_Description(&description);
    RETURN_IF_FAILED(BasicFunction::Save(stream, clearDirty));
    RETURN_IF_FAILED(Write(stream, version));
    RETURN_IF_FAILED(Write(stream, name.Text()));
    RETURN_IF_FAILED(SaveObject(m_function, stream, clearDirty));
    const auto list = m_arguments.Query<IArray>();
    const auto elements = ElementsOf(list);
    RETURN_IF_FAILED(Write(stream, static_cast<std::int32_t>(elements.size())));
    if (elements.empty()) {
      const PropertiesInside inside(m_arguments, m_properties);
      RETURN_IF_FAILED(SaveObject(m_arguments, stream, clearDirty));
    }
    for (const auto& element : elements) RETURN_IF_FAILED(SaveObject(element, stream, clearDirty));
    if (version >= 2) {
      RETURN_IF_FAILED(Write(stream, description.Text()));
      RETURN_IF_FAILED(SaveObject(m_aliases, stream, clearDirty));
    }
    if (version >= 3) RETURN_IF_FAILED(Write(stream, TextView(m_help)));
    if (version >= 4) {
      RETURN_IF_FAILED(Write(stream, m_functionType));
      RETURN_IF_FAILED(WriteVariant(stream, m_thumbnail));
      RETURN_IF_FAILED(Write(stream, TextView(m_definition)));
      RETURN_IF_FAILED(Write(stream, TextView(m_group)));
      RETURN_IF_FAILED(Write(stream, TextView(m_tag)));
    }
    return version >= 5 ? Write(stream, TextView(m_thumbnailEx)) : S_OK;
  });
}

HRESULT RasterFunctionTemplate::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  return Guard([&]() -> HRESULT {
    std::int16_t version = 0;
    std::int32_t count = 0;
    String name, description;
    ComPtr<IUnknown> function, arguments;
    RETURN_IF_FAILED(BasicFunction::Load(stream));
    RETURN_IF_FAILED(tovi::Read(stream, version));
    if (version > newest) return E_FAIL;
    RETURN_IF_FAILED(tovi::Read(stream, name));
    put_Name(name.c_str());
    RETURN_IF_FAILED(LoadObject(function, stream));
    RETURN_IF_FAILED(tovi::Read(stream, count));
    if (count < 1) {
      RETURN_IF_FAILED(LoadObject(arguments, stream));
    } else {
      const ComPtr<IArray> list = MakeObjectArray();
      for (std::int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        RETURN_IF_FAILED(LoadObject(element, stream));
        list->Add(element);
      }
      arguments = list;
    }
    put_Function(function.Query<IRasterFunction>());
    put_Arguments(arguments);
    if (const auto values = arguments.Query<IRasterFunctionArguments>()) {
      Variant properties;
      values->GetValue(propertiesName, &properties);
      if (properties.vt == VT_UNKNOWN) {
        put_Properties(ObjectOf<IPropertySet>(properties));
        values->Remove(propertiesName);
      }
    }
    if (version >= 2) {
      ComPtr<IUnknown> aliases;
      RETURN_IF_FAILED(tovi::Read(stream, description));
      put_Description(description.c_str());
      RETURN_IF_FAILED(LoadObject(aliases, stream));
      m_aliases = aliases.Query<IStringArray>();
    }
    if (version >= 3) RETURN_IF_FAILED(tovi::Read(stream, m_help));
    if (version >= 4) {
      RETURN_IF_FAILED(tovi::Read(stream, m_functionType));
      RETURN_IF_FAILED(ReadVariant(stream, m_thumbnail));
      RETURN_IF_FAILED(tovi::Read(stream, m_definition));
      RETURN_IF_FAILED(tovi::Read(stream, m_group));
      RETURN_IF_FAILED(tovi::Read(stream, m_tag));
    }
    return version >= 5 ? tovi::Read(stream, m_thumbnailEx) : S_OK;
  });
}

}  // namespace tovi
