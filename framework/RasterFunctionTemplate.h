// A function whose inputs are named variables, with texts that describe it to users.
#pragma once

#include "framework/ForwardingFunction.h"
#include "platform/runtime/ObjectStreams.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/ListedChains.h"
#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {

class RasterFunctionTemplate final
    : public Extended<ForwardingFunction, IVectorizationFunction, IRasterFunctionTemplate5, IRasterFunctionVariable,
                      IRelativePathSupport, IClone, IWrittenOncePerDocument, IListedChains> {
 public:
  static constexpr GUID iid = "5B1E0E7D-3C52-4D0F-9C1B-8C9E4B1F7A60"_guid;

  RasterFunctionTemplate();

  HRESULT get_Function(IRasterFunction** out) override { return CopyToOut(m_function, out); }
  std::vector<ComPtr<BasicRasterDataset>> ListedChains() const override {
    const auto list = m_function.Query<IListedChains>();
    return list ? list->ListedChains() : std::vector<ComPtr<BasicRasterDataset>>();
  }
  HRESULT put_Function(IRasterFunction* function) override;
  HRESULT put_Arguments(IUnknown* arguments) override;
  HRESULT get_Arguments(IUnknown** out) override { return CopyToOut(m_arguments, out); }
  HRESULT get_Variables(IArray** out) override;
  HRESULT get_Help(BSTR* out) override { return CopyToOut(m_help, out); }
  HRESULT put_Help(const char16_t* text) override { return SetMember(m_help, View(text)); }
  HRESULT get_Properties(IPropertySet** out) override { return CopyToOut(m_properties, out); }
  HRESULT put_Properties(IPropertySet* properties) override;
  HRESULT FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) override;
  HRESULT FindMemberFunctionsByName(const char16_t* name, IArray** out) override;
  HRESULT FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) override;
  HRESULT ToJSON(IJSONObject** out) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
  HRESULT get_FunctionType(std::int32_t* out) override;
  HRESULT put_FunctionType(std::int32_t type) override { return SetMember(m_functionType, type); }
  HRESULT get_Thumbnail(VARIANT* out) override { return out ? VariantCopy(out, m_thumbnail) : E_POINTER; }
  HRESULT put_Thumbnail(const VARIANT& value) override { return VariantCopy(&m_thumbnail, value); }
  HRESULT get_Definition(BSTR* out) override { return CopyToOut(m_definition, out); }
  HRESULT put_Definition(const char16_t* text) override { return SetMember(m_definition, View(text)); }
  HRESULT get_Group(BSTR* out) override { return CopyToOut(m_group, out); }
  HRESULT put_Group(const char16_t* text) override { return SetMember(m_group, Trim(View(text))); }
  HRESULT get_Tag(BSTR* out) override { return CopyToOut(m_tag, out); }
  HRESULT put_Tag(const char16_t* text) override { return SetMember(m_tag, Trim(View(text))); }
  HRESULT SaveToFile(const char16_t* path) override;
  HRESULT LoadFromFile(const char16_t* path) override;
  HRESULT SaveToString(BSTR* out) override;
  HRESULT LoadFromString(const char16_t* text) override;
  HRESULT get_ThumbnailEx(BSTR* out) override { return CopyToOut(m_thumbnailEx, out); }
  HRESULT put_ThumbnailEx(const char16_t* text) override { return SetMember(m_thumbnailEx, View(text)); }

  // As a function, the template is its inner function, bound with the template's own arguments.
  HRESULT get_PixelType(rstPixelType* out) override;
  HRESULT put_PixelType(rstPixelType type) override;
  HRESULT Bind(IUnknown* source) override;
  bool ReserveFor(const std::shared_ptr<const void>& reader) override;
  HRESULT Copy(ComPtr<BasicFunction>& out) override;
  HRESULT GetFields(IFields** out) override { return Vectorizer() ? Vectorizer()->GetFields(out) : E_NOTIMPL; }
  HRESULT GetVectorizationProperties(IPropertySet** out) override {
    return Vectorizer() ? Vectorizer()->GetVectorizationProperties(out) : E_NOTIMPL;
  }
  HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) override {
    return Vectorizer() ? Vectorizer()->Vectorize(window, raster, out) : E_NOTIMPL;
  }

  // As a variable, the template stands for its own result.
  HRESULT get_Name(BSTR* out) override { return out ? CopyToOut(m_name, out) : E_PENDING; }
  HRESULT put_Name(const char16_t* text) override { return SetMember(m_name, View(text)); }
  HRESULT get_Value(VARIANT* out) override;
  HRESULT put_Value(const VARIANT&) override { return E_FAIL; }
  HRESULT UpdateValue(IUnknown* source) override;
  HRESULT put_Description(const char16_t* text) override { return SetMember(m_description, View(text)); }
  HRESULT get_Description(BSTR* out) override { return CopyToOut(m_description, out); }
  HRESULT put_Aliases(IStringArray* aliases) override;
  HRESULT get_Aliases(IStringArray** out) override { return CopyToOut(m_aliases, out); }
  HRESULT put_IsDataset(VARIANT_BOOL) override { return E_FAIL; }
  HRESULT get_IsDataset(VARIANT_BOOL* out) override { return SetOut(VARIANT_FALSE, out); }

  // For hosts that store the path of a template here.
  HRESULT get_BasePath(BSTR* out) override { return CopyToOut(m_basePath, out); }
  HRESULT put_BasePath(const char16_t* text) override { return SetMember(m_basePath, View(text)); }

  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsIdentical(other, out); }

  void Persist(Archive& archive) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Extended::Find(wanted); }
  HRESULT BindOnce() override;

 private:
  class Copier;
  // With a copier, function and arguments are copied; otherwise both templates share them.
  HRESULT CopyTemplate(IUnknown* source, Copier* copier = nullptr);
  HRESULT UseRegisteredTemplate();  // copies the template that is registered under this one's name
  void PassOnPixelType();
  // Returns the inner function if it finds features, and null otherwise.
  ComPtr<IVectorizationFunction> Vectorizer() const { return m_function.Query<IVectorizationFunction>(); }
  void PersistChain(Archive& archive);
  // Reads the form that users write: {"rasterFunction": "Slope", "rasterFunctionArguments": {…}}.
  HRESULT ReadShortForm(IJSONObject* json, IRasterFunctionTemplateMapper* mapper);
  HRESULT PutFunctionAndArguments(IRasterFunction* function, IUnknown* arguments);

  ComPtr<IUnknown> m_arguments;
  ComPtr<IPropertySet> m_properties;
  ComPtr<IStringArray> m_aliases;  // may contain the list of public variables instead (see PublicVariableList)
  String m_help, m_definition, m_group, m_tag, m_thumbnailEx, m_basePath;
  std::int32_t m_functionType = 0;                       // a toviFunctionType; 0 if it was not set
  std::optional<rstPixelType> m_replacedTypeOfFunction;  // the function's own type, while it has that of the template
  Variant m_thumbnail;
  ComPtr<IUnknown> m_nameOfResult;  // the value as a variable, kept until the template changes
  bool m_isUpdating = false;        // stops templates that contain each other
};

}  // namespace tovi
