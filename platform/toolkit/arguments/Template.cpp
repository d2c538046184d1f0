/*
 * Turns a text into a template by trying it as XML or JSON, then as the path of a file, then as a
 * registered name. S_FALSE from LoadText moves LoadRasterFunction on to the next attempt, while a
 * text that starts like XML or JSON but does not load ends the search with its error. Explained
 * compares error texts, so the earlier text must be taken before a load starts.
 */
#include "platform/toolkit/arguments/Template.h"

#include "platform/host/datasets/Names.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {

// Adds the explanation if a failure has not yet described its reason.
static HRESULT Explained(HRESULT result, const String& earlierErrors, const char16_t* explanation) {
  return Failed(result) && ErrorText() == earlierErrors ? ChainError(result, {}, {}, explanation) : result;
}

// S_FALSE if the text is neither XML nor JSON.
static HRESULT LoadText(TextView text, ComPtr<IRasterFunctionTemplate>& out) {
  const TextView content = Trim(text);
  const String earlier = ErrorText();
  if (content.starts_with(u'<')) {
    out = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    if (!out) return REGDB_E_CLASSNOTREG;
    return Explained(out->LoadFromString(String(content).c_str()), earlier, u"The XML is no template.");
  }
  // A JSON array like "[1]" also ends here and is then tried as a path and a name.
  if (!content.starts_with(u'{')) return S_FALSE;
  const ComPtr<IJSONObjectEx> json = ParseJSONObject(content);
  if (!json) return ChainError(E_FAIL, {}, {}, FaultInJSON(content));
  ComPtr<IUnknown> read;
  RETURN_IF_FAILED(
      Explained(ObjectFromJSON(json, u"RasterFunctionTemplate", read), earlier, u"The JSON is no template."));
  out = read.Query<IRasterFunctionTemplate>();
  return S_OK;
}

HRESULT LoadRasterFunction(TextView text, ComPtr<IRasterFunctionTemplate>& out) {
  return Guard([&]() -> HRESULT {
    out = nullptr;
    if (const HRESULT result = LoadText(text, out); result != S_FALSE) return result;
    // An existing file wins over a registered template of the same name.
    if (String content; FileExists(text)) {
      const String path = FullPath(text);
      const DocumentFolder folder(FolderOf(path));
      RETURN_IF_FAILED(ReadFile(path, content));
      if (Trim(content).starts_with(u'<')) {  // XML declares its encoding
        // The loader gets the path, not the text already read, which only served to recognize the
        // format.
        out = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
        if (!out) return REGDB_E_CLASSNOTREG;
        const String earlier = ErrorText();
        return Explained(out->LoadFromFile(path.c_str()), earlier, u"The XML is no template.");
      }
      const HRESULT result = LoadText(content, out);
      // S_FALSE is a success code, so passing it on would report success with a null template.
      return result == S_FALSE ? ChainError(E_FAIL, text, {}, u"The file holds no template.") : result;
    }
    const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
    return mapper ? mapper->CreateFunctionTemplate(String(text).c_str(), &out) : REGDB_E_CLASSNOTREG;
  });
}

}  // namespace tovi
