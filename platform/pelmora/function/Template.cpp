/*
 * Turns a text into a raster function template, whether the text is the template itself, the path
 * of a file that holds one, or something that the mapper resolves. The three are tried in this
 * order. LoadText answers S_FALSE to pass the text on to the next way; its other results, failures
 * included, end the search.
 */
#include "platform/pelmora/function/Template.h"

#include "platform/host/datasets/Names.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// S_FALSE for what is neither XML nor JSON.
HRESULT LoadText(TextView text, ComPtr<IRasterFunctionTemplate>& out) {
  const TextView content = Trim(text);
  if (content.starts_with(u'<')) {
    out = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    return out ? out->LoadFromString(String(content).c_str()) : REGDB_E_CLASSNOTREG;
  }
  if (!content.starts_with(u'{')) return S_FALSE;
  const ComPtr<IJSONObjectEx> json = ParseJSONObject(content);
  if (!json) return ChainError(E_FAIL, {}, {}, u"The text is no valid JSON. " + FaultInJSON(content));
  ComPtr<IUnknown> read;
  // An older message may still stand here. If the text is the same after a failure, ObjectFromJSON
  // has said nothing of its own and a general message is added; otherwise its own is kept.
  const String earlier = ErrorText();
  if (const HRESULT result = ObjectFromJSON(json, u"RasterFunctionTemplate", read); Failed(result))
    return ErrorText() == earlier ? ChainError(result, {}, {}, u"The JSON is no template.") : result;
  out = read.Query<IRasterFunctionTemplate>();
  return S_OK;
}

}  // namespace

HRESULT LoadRasterFunction(TextView text, ComPtr<IRasterFunctionTemplate>& out) {
  return Guard([&]() -> HRESULT {
    out = nullptr;
    // Broken JSON ends here with its message and is not tried as a path.
    if (const HRESULT result = LoadText(text, out); result != S_FALSE) return result;
    if (String content; FileExists(text)) {
      const String path = FullPath(text);
      // Declared before the file is read and kept until the block is left, so it is in place for
      // XML and JSON alike.
      const DocumentFolder folder(FolderOf(path));
      RETURN_IF_FAILED(ReadFile(path, content));
      if (Trim(content).starts_with(u'<')) {  // XML says itself how its letters are written
        out = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
        return out ? out->LoadFromFile(path.c_str()) : REGDB_E_CLASSNOTREG;
      }
      const HRESULT result = LoadText(content, out);
      return result == S_FALSE ? ChainError(E_FAIL, text, {}, u"The file holds no template.") : result;
    }
    const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
    return mapper ? mapper->CreateFunctionTemplate(String(text).c_str(), &out) : REGDB_E_CLASSNOTREG;
  });
}

}  // namespace tovi
