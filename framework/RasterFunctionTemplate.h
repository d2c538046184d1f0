// A function whose inputs are named variables, with the texts that describe it to people.
#pragma once

#include "platform/pelmora/RasterFunction.h"
#include "platform/pelmora/Template.h"

namespace tovi {

class RasterFunctionTemplate final
    : public Extended<BasicFunction, IRasterFunctionTemplate5, IRasterFunctionVariable, IClone> {
 public:
  static constexpr GUID iid = "5B1E0E7D-3C52-4D0F-9C1B-8C9E4B1F7A60"_guid;

  RasterFunctionTemplate();

  HRESULT get_Function(IRasterFunction** out) override { return HandOut(m_function, out); }
  HRESULT put_Function(IRasterFunction* function) override { return m_function = function, S_OK; }
  HRESULT put_Arguments(IUnknown* arguments) override { return m_arguments = arguments, S_OK; }
  HRESULT get_Arguments(IUnknown** out) override { return HandOut(m_arguments, out); }
  HRESULT get_Variables(IArray** out) override;
  HRESULT get_Help(BSTR* out) override { return HandOut(m_help, out); }
  HRESULT put_Help(const char16_t* text) override { return m_help = View(text), S_OK; }
  HRESULT get_Properties(IPropertySet** out) override { return HandOut(m_properties, out); }
  HRESULT put_Properties(IPropertySet* properties) override { return m_properties = properties, S_OK; }
  HRESULT FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) override;
  HRESULT FindMemberFunctionsByName(const char16_t* name, IArray** out) override;
  HRESULT FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) override;
  HRESULT get_FunctionType(std::int32_t* out) override;
  HRESULT put_FunctionType(std::int32_t type) override { return m_functionType = type, S_OK; }
  HRESULT get_Thumbnail(VARIANT* out) override { return out ? VariantCopy(out, m_thumbnail) : E_POINTER; }
  HRESULT put_Thumbnail(const VARIANT& value) override { return VariantCopy(&m_thumbnail, value); }
  HRESULT get_Definition(BSTR* out) override { return HandOut(m_definition, out); }
  HRESULT put_Definition(const char16_t* text) override { return m_definition = View(text), S_OK; }
  HRESULT get_Group(BSTR* out) override { return HandOut(m_group, out); }
  HRESULT put_Group(const char16_t* text) override { return m_group = Trim(View(text)), S_OK; }
  HRESULT get_Tag(BSTR* out) override { return HandOut(m_tag, out); }
  HRESULT put_Tag(const char16_t* text) override { return m_tag = Trim(View(text)), S_OK; }
  HRESULT get_ThumbnailEx(BSTR* out) override { return HandOut(m_thumbnailEx, out); }
  HRESULT put_ThumbnailEx(const char16_t* text) override { return m_thumbnailEx = View(text), S_OK; }

  // As a function it is its inner function, bound with the template's own arguments.
  HRESULT get_PixelType(rstPixelType* out) override;
  HRESULT Bind(IUnknown* source) override;
  HRESULT get_Valid(VARIANT_BOOL* out) override { return m_function ? m_function->get_Valid(out) : E_PENDING; }
  HRESULT Update() override { return m_function ? m_function->Update() : E_PENDING; }
  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    return m_function ? m_function->get_RasterInfo(out) : E_PENDING;
  }
  HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) override {
    return m_function ? m_function->Read(topLeft, output, block) : E_PENDING;
  }
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override;

  // As a variable it stands for its own result.
  HRESULT get_Name(BSTR* out) override { return out ? BasicFunction::get_Name(out) : E_PENDING; }
  HRESULT put_Name(const char16_t* text) override { return BasicFunction::put_Name(text); }
  HRESULT get_Value(VARIANT* out) override;
  HRESULT put_Value(const VARIANT&) override { return E_FAIL; }
  HRESULT UpdateValue(IUnknown* source) override;
  HRESULT put_Description(const char16_t* text) override { return BasicFunction::put_Description(text); }
  HRESULT get_Description(BSTR* out) override { return BasicFunction::get_Description(out); }
  HRESULT put_Aliases(IStringArray* aliases) override;
  HRESULT get_Aliases(IStringArray** out) override { return HandOut(m_aliases, out); }
  HRESULT put_IsDataset(VARIANT_BOOL) override { return E_FAIL; }
  HRESULT get_IsDataset(VARIANT_BOOL* out) override { return out ? *out = VARIANT_FALSE, S_OK : E_POINTER; }

  HRESULT Clone(IClone** out) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* out) override { return IsIdentical(other, out); }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* out) override { return AnswerIsIdentical(Identity(), other, out); }

  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Extended::Find(wanted); }

 private:
  // A deep copy has a function and arguments of its own; a shallow one shares them.
  HRESULT CopyTemplate(IUnknown* source, bool deep);
  HRESULT TakeRegisteredTemplate();

  ComPtr<IRasterFunction> m_function;
  ComPtr<IUnknown> m_arguments;
  ComPtr<IPropertySet> m_properties;
  ComPtr<IStringArray> m_aliases;  // also carries the list of public variables
  String m_help, m_definition, m_group, m_tag, m_thumbnailEx;
  std::int32_t m_functionType = 0;
  Variant m_thumbnail;
  bool m_isUpdating = false;  // ends a cycle of templates
};

}  // namespace tovi
