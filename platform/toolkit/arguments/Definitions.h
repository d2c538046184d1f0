// Definitions are JSON documents with what a function has learnt or searches for, like a trained classifier or a set of
// spectra. Arguments contain the path of the file, or the document itself. They also store the document's text, so that
// a saved chain works without the file.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

inline constexpr const char16_t* cachedDefinitionName = u"JcdFileCachedAsString";  // the argument with this text

HRESULT CreateSerializerObject(const char16_t* path, IJSONObject** out);  // reads the document from a file
// Returns the document whose text is stored in the arguments; S_FALSE and null if there is none.
HRESULT GetCachedDefinitionFile(IRasterFunctionArguments* arguments, IJSONObject** out);
// Reads a definition from an object, or from a text with its JSON or its path. S_FALSE and null if it is neither. If
// the file cannot be read, returns this error.
HRESULT GetDefinition(const VARIANT& value, IJSONObject** out);
// Returns the definition for Bind: the file in the first argument, else the stored text, else the second argument. Null
// if none can be read; `fault` then describes what is wrong with the file, if there is one.
ComPtr<IJSONObject> FindDefinition(const BasicFunctionArguments& arguments, const ArgumentRow& file,
                                   const ArgumentRow& definition, String& fault);
// Call it before arguments are saved: updates the stored text to the current definition. The text is not changed if
// there is no definition, or if the arguments are only saved to find paths.
void RefreshCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& file, const ArgumentRow& definition);

// Derive from this to find the paths in arguments by saving them. Definitions are left out, because they can be large.
class PathSearch : public DataPlaces {};

// Call it after arguments were loaded: converts the stored text to their definition. E_FAIL if it is not a valid one.
HRESULT LoadCachedDefinition(BasicFunctionArguments& arguments, const ArgumentRow& definition);

// Arguments with a definition: `file` is the argument with its path, and `definition` the one with the document.
//   class ClassifyFunctionArguments final
//       : public DefinitionArguments<I::ClassifierDefinitionFile, I::ClassifierDefinition, I> { … };
template <const auto& file, const auto& definition, class... Interfaces>
class DefinitionArguments : public FunctionArguments<Interfaces...> {
  using Base = FunctionArguments<Interfaces...>;

 public:
  using Base::Base;

  // Returns the argument that contains the definition, for messages.
  static const char16_t* Holder(const BasicFunctionArguments& arguments) {
    return definition.IsGiven(arguments) && !file.IsGiven(arguments) ? definition.name : file.name;
  }
  static String ArgumentAndPathOfDefinition(const BasicFunctionArguments& arguments) {
    const String path = file(arguments);
    return path.empty() ? Holder(arguments) : Holder(arguments) + (u": " + path);
  }

  // The stored text is removed if the definition changes.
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
  // Read the text after the definition's arguments, because setting these removes it.
  HRESULT ReadCachedDefinition(IJSONObject* json) {
    String text;
    return TryGet(json, cachedDefinitionName, text) ? Base::PutValue(cachedDefinitionName, Variant(text)) : S_OK;
  }
  // For classes whose streams restore the definition as an object.
  HRESULT LoadWithDefinition(IStream* stream) {
    RETURN_IF_FAILED(Base::Load(stream));
    return LoadCachedDefinition(*this, definition);
  }

 private:
  static bool IsDefinition(const char16_t* name) {
    return EqualNoCase(View(name), file.name) || EqualNoCase(View(name), definition.name);
  }
};

}  // namespace tovi
