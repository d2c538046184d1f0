// Templates as streams, XML and JSON.
#include "framework/RasterFunctionTemplate.h"
#include "framework/TemplateResolution.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Naming.h"

namespace tovi {

// The highest version that Persist can read from a stream. A new field needs a higher number here
// and its own version test in Persist.
constexpr std::int16_t newest = 5;
// One for each document version; -1 if the documents cannot contain templates.
constexpr std::int16_t versions[] = {-1, -1, -1, -1, 2, 3, 4, 4, newest};

// In a stream, the properties are stored among the arguments.
constexpr const char16_t* propertiesName = u"__Properties";

// Returns a copy of the arguments with the properties added under propertiesName, which Load takes
// out again. Without properties, or if the arguments are of another class, such as a list, they
// come back unchanged.
static ComPtr<IUnknown> WithProperties(const ComPtr<IUnknown>& arguments, IPropertySet* properties) {
  const auto values = arguments.Query<BasicFunctionArguments>();
  if (!values || !properties) return arguments;
  const auto copy = values->Copy();  // other threads may be reading the arguments
  copy->PutValue(propertiesName, Variant(properties));
  return copy->Identity();
}

// Returns the object in the form in which documents contain it.
static ComPtr<IUnknown> Converted(Archive& archive, IUnknown* object) {
  // Stays empty for a null object, so the result is null, too. A failed conversion is noted in the
  // archive.
  Variant converted;
  if (object)
    archive.Note(ConvertFunctionArgument(Variant(object), /*asText=*/archive.form != Archive::Stream, converted));
  return ObjectOf<IUnknown>(converted);
}

// Reads and writes with the same calls, so in a stream their order is the format and must not
// change. Each version only appends: a stream of version 1 ends after the chain, version 2 adds
// the description and the aliases, version 3 the help, and so on.
void RasterFunctionTemplate::Persist(Archive& archive) {
  const bool isStream = archive.form == Archive::Stream, isJson = archive.form == Archive::Json;
  if (isStream || (isJson && archive.reads)) BasicFunction::Persist(archive);
  if (isStream) {
    std::int16_t baseVersion = 1;
    archive(u"BaseVersion", baseVersion);
    // When reading, this replaces the version in the archive, and the tests below follow the
    // stored number.
    archive(u"Version", archive.version);
    // The layout of later versions is unknown, so reading stops before any field is taken.
    if (archive.version > newest) return archive.Note(E_FAIL);
  } else if (archive.reads || isJson) {
    // These forms store no version number. Written XML is not changed here and keeps the version
    // that Serialize chose.
    archive.version = newest;
  }
  archive(u"Name", m_name);
  if (!isStream) archive(u"Description", m_description);
  PersistChain(archive);
  if (archive.version < 2) return;
  if (isStream) archive(u"Description", m_description);
  archive(u"Aliases", m_aliases, u"ArrayOfString");
  if (archive.version >= 3) archive.Optional(u"Help", m_help);
  if (archive.version >= 4) {
    archive(isJson ? u"functionType" : u"Type", m_functionType);
    archive(u"Thumbnail", m_thumbnail);
    archive.Optional(u"Definition", m_definition);
    archive.Optional(u"Group", m_group);
    archive.Optional(u"Tag", m_tag);
  }
  if (archive.version >= 5) archive.Optional(u"ThumbnailEx", m_thumbnailEx);
  // In a stream, PersistChain has already stored the properties, and Load takes them out of the
  // arguments after reading.
  if (isStream) return;
  if (archive.reads) {
    m_group = Trim(m_group);
    m_tag = Trim(m_tag);
    if (isJson) m_definition = Trim(m_definition);
  }
  if (archive.version >= 5) {
    ComPtr<IUnknown> properties;
    if (!archive.reads) properties = Converted(archive, m_properties);
    else if (!isJson) properties = m_properties;
    archive(u"Properties", properties, u"Properties");
    if (archive.reads) put_Properties(properties.Query<IPropertySet>());
  }
}

// Stores the function and its arguments. In a stream, a list of three becomes the count 3 and
// three elements; anything else, even an empty list, becomes the count 0 and one object. XML and
// JSON hold the arguments as one object in any case.
void RasterFunctionTemplate::PersistChain(Archive& archive) {
  const bool isStream = archive.form == Archive::Stream;
  ComPtr<IRasterFunction> function = m_function;
  ComPtr<IUnknown> arguments;
  if (!archive.reads) arguments = Converted(archive, m_arguments);
  else if (archive.form == Archive::Xml) arguments = m_arguments;  // XML without arguments keeps the old ones
  archive(u"Function", function, u"RasterFunction");
  // When reading, this is a new list that the loop below fills. When writing, it is null unless
  // the arguments are a list, which gives the count 0.
  const ComPtr<IArray> list = archive.reads ? MakeObjectArray() : arguments.Query<IArray>();
  const auto elements = ElementsOf(list);
  auto count = static_cast<std::int32_t>(elements.size());
  if (isStream) archive(u"Count", count);
  // A count read from a damaged stream can be negative.
  if (count < 0) return archive.Note(E_FAIL);
  if (isStream && !archive.reads) arguments = WithProperties(arguments, m_properties);
  if (!isStream || count < 1)
    archive(u"Arguments", arguments, archive.form == Archive::Xml ? u"RasterFunctionArguments" : nullptr);
  // Stops at the first error, so that a count larger than the stored elements does not go on
  // adding empty ones.
  for (std::int32_t i = 0; isStream && i < count && Succeeded(archive.Result()); ++i) {
    ComPtr<IUnknown> element = archive.reads ? nullptr : elements[static_cast<std::size_t>(i)];
    archive(u"Argument", element);
    if (archive.reads) list->Add(element);
  }
  // After an error, the template keeps its previous function and arguments.
  if (!archive.reads || Failed(archive.Result())) return;
  if (isStream && count > 0) arguments = list;
  // In JSON, a variable instead of arguments only wraps its object.
  if (archive.form == Archive::Json && arguments.Query<IRasterFunctionVariable>())
    if (const auto wrappedObject = ObjectOf<IUnknown>(Dereference(Variant(arguments)))) arguments = wrappedObject;
  PutFunctionAndArguments(function, ObjectInHolder(arguments));
}

HRESULT RasterFunctionTemplate::Save(IStream* stream, bool) {
  if (!stream) return E_POINTER;
  // A document version marked -1 fails here, before anything is written.
  const std::int16_t version = GetClassVersion(GetDocumentVersion(stream), versions);
  return version < 1 ? E_FAIL : WriteFields(stream, version);
}

HRESULT RasterFunctionTemplate::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  RETURN_IF_FAILED(ReadFields(stream));
  const auto arguments = m_arguments.Query<IRasterFunctionArguments>();
  Variant properties;
  if (arguments) arguments->GetValue(propertiesName, &properties);
  // Without arguments or without the entry, the value is still empty, so this also returns before
  // `arguments` is used while null.
  if (properties.vt != VT_UNKNOWN) return S_OK;
  put_Properties(ObjectOf<IPropertySet>(properties));
  // The entry exists only for storage; left here, it would appear among the arguments of the
  // function.
  arguments->Remove(propertiesName);
  return S_OK;
}

// The oldest hosts know only the first fields.
HRESULT RasterFunctionTemplate::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  const BString space = tovi::CallGetter(data, &IXMLSerializeData::get_DocumentNamespace);
  // Version 2 makes Persist stop after the aliases, so help, thumbnails, group, tag and properties
  // are not written.
  return WriteFields(data, TypeName(), EqualNoCase(space, c_xml_ns_tovi_10) ? std::int16_t{2} : newest);
}

HRESULT RasterFunctionTemplate::Deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(ReadFields(data));
  // Must follow the reading, because it needs both the aliases and the arguments.
  return Guard([&] { return ApplyPublicVariableList(m_aliases, m_arguments); });
}

// ---- files and texts

namespace {
constexpr const char16_t* rootElement = u"RasterFunctionTemplate";
}

HRESULT RasterFunctionTemplate::SaveToFile(const char16_t* path) {
  return Guard([&] {
    const String target = FullPath(View(path));
    // Must exist until the document is written, so it is a named local and not a temporary.
    const DocumentFolder folder(FolderOf(target));  // adds relative paths from there to the names of datasets
    return SaveAsXmlFile(Identity(), rootElement, target);
  });
}

HRESULT RasterFunctionTemplate::LoadFromFile(const char16_t* path) {
  return Guard([&]() -> HRESULT {
    const String source = FullPath(View(path));
    const DocumentFolder folder(FolderOf(source));  // finds datasets that were moved together with the document
    ComPtr<IUnknown> loaded;
    RETURN_IF_FAILED(LoadFromXmlFile(source, loaded));
    // The document is read into a separate object first; if that fails, this template is
    // unchanged.
    return CopyTemplate(loaded);
  });
}

HRESULT RasterFunctionTemplate::SaveToString(BSTR* out) {
  return GuardOut(out, [&]() -> HRESULT {
    String text;
    RETURN_IF_FAILED(SaveAsXmlString(Identity(), rootElement, text));
    return CopyToOut(text, out);
  });
}

// Works like LoadFromFile, but sets no document folder, as a text has no location from which
// datasets could be found.
HRESULT RasterFunctionTemplate::LoadFromString(const char16_t* text) {
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> loaded;
    RETURN_IF_FAILED(LoadFromXmlString(View(text), loaded));
    return CopyTemplate(loaded);
  });
}

}  // namespace tovi
