// Definitions: what a function has learnt or looks for, such as a trained classifier or a set of spectra, as a document
// in JSON. Arguments name its file or hold the document itself. They keep the document's text too, so that a saved
// chain works where the file is not at hand.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// Under this name arguments keep the text.
inline constexpr const char16_t* cachedDefinitionName = u"JcdFileCachedAsString";

// The document in the file at the path.
HRESULT CreateSerializerObject(const char16_t* path, IJSONObject** out);
// The document whose text the arguments keep; S_FALSE and null without one.
HRESULT GetCachedDefinitionFile(IRasterFunctionArguments* arguments, IJSONObject** out);
// A definition that was given as an object, or as a text: its JSON or the path of its file. S_FALSE and null when it is
// neither; the failure of reading the file.
HRESULT GetDefinition(const VARIANT& value, IJSONObject** out);
// What counts for a Bind: the file that the first argument names, else the text, else the second argument. Null when
// none of them can be read; `fault` then says what is wrong with the file, unless there is none.
ComPtr<IJSONObject> FindDefinition(const BasicFunctionArguments& arguments, const ArgumentRow& file,
                                   const ArgumentRow& definition, String& fault);
// Before arguments are saved: the text becomes that of the definition as it is now. It stays when there is none, and
// while somebody only asks for paths.
void RefreshCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& file, const ArgumentRow& definition);

// Lives while arguments are saved for the paths that they hold, and not to be kept. Definitions can be large.
class DefinitionsStayOut : NotCopied {
 public:
  DefinitionsStayOut() : m_outer(std::exchange(isThere, true)) {}
  ~DefinitionsStayOut() { isThere = m_outer; }

  static bool IsThere() { return isThere; }

 private:
  static thread_local bool isThere;
  const bool m_outer;
};

// After arguments are loaded: the text that they kept becomes their definition. E_FAIL for one that is no definition.
HRESULT TakeCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& definition);

// Arguments with a definition: `file` is the argument that names its file, `definition` the one that holds it.
//   class ClassifyFunctionArguments final
//       : public DefinitionArguments<I::ClassifierDefinitionFile, I::ClassifierDefinition, I> { … };
template <const auto& file, const auto& definition, class... Interfaces>
class DefinitionArguments : public FunctionArguments<Interfaces...> {
  using Base = FunctionArguments<Interfaces...>;

 public:
  using Base::Base;

  // The argument that the definition comes from, for messages.
  static const char16_t* Holder(const BasicFunctionArguments& arguments) {
    return definition.IsGiven(arguments) && !file.IsGiven(arguments) ? definition.name : file.name;
  }
  static String HolderAndFile(const BasicFunctionArguments& arguments) {
    const String path = file(arguments);
    return path.empty() ? Holder(arguments) : Holder(arguments) + (u": " + path);
  }

  // Another definition makes the text untrue.
  HRESULT PutValue(const char16_t* name, const VARIANT& value) override {
    if (IsDefinition(name)) Base::Remove(cachedDefinitionName);
    return Base::PutValue(name, value);
  }
  HRESULT Remove(const char16_t* name) override {
    if (IsDefinition(name)) Base::Remove(cachedDefinitionName);
    return Base::Remove(name);
  }
  HRESULT Save(IStream* stream, bool clearDirty) override {
    RefreshCachedDefinition(*this, file, definition);
    return Base::Save(stream, clearDirty);
  }
  HRESULT Serialize(IXMLSerializeData* data) override {
    RefreshCachedDefinition(*this, file, definition);
    return Base::Serialize(data);
  }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    if (!json) return E_INVALIDARG;
    RefreshCachedDefinition(*this, file, definition);
    return Base::SerializeJSONObject(options, json);
  }
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    RETURN_IF_FAILED(Base::FromJSON(json, mapper));
    return ReadCachedDefinition(json);
  }

 protected:
  // The text comes after the definition's arguments, which would remove it.
  HRESULT ReadCachedDefinition(IJSONObject* json) {
    String text;
    return TryGet(json, cachedDefinitionName, text) ? Base::PutValue(cachedDefinitionName, Variant(text)) : S_OK;
  }
  // For classes whose streams give the definition back as an object.
  HRESULT LoadWithDefinition(IStream* stream) {
    RETURN_IF_FAILED(Base::Load(stream));
    return TakeCachedDefinition(*this, definition);
  }

 private:
  static bool IsDefinition(const char16_t* name) {
    return EqualNoCase(View(name), file.name) || EqualNoCase(View(name), definition.name);
  }
};

}  // namespace tovi
