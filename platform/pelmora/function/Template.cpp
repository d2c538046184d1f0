#include "platform/pelmora/function/Template.h"

#include "platform/host/datasets/Names.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// S_FALSE for what is neither XML nor JSON.
HRESULT LoadText(TextView text, ComPtr<IRasterFunctionTemplate>& out) {
  TextView content = Trim(text);
  if (content.starts_with(u'\xFEFF')) content.remove_prefix(1);  // editors mark UTF-8 with it
  if (content.starts_with(u'<')) {
    out = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    return out ? out->LoadFromString(String(content).c_str()) : REGDB_E_CLASSNOTREG;
  }
  if (!content.starts_with(u'{')) return S_FALSE;
  const ComPtr<IJSONObjectEx> json = ParseJSONObject(content);
  if (!json) return ChainError(E_FAIL, {}, {}, u"The text is no valid JSON.");
  ComPtr<IUnknown> read;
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
    if (const HRESULT result = LoadText(text, out); result != S_FALSE) return result;
    if (std::vector<char> bytes; FileExists(text)) {
      const String path = FullPath(text);
      const DocumentFolder folder(FolderOf(path));
      RETURN_IF_FAILED(ReadFile(path, bytes));
      const HRESULT result = LoadText(FromUtf8({bytes.data(), bytes.size()}), out);
      return result == S_FALSE ? ChainError(E_FAIL, text, {}, u"The file holds no template.") : result;
    }
    const auto mapper = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
    return mapper ? mapper->CreateFunctionTemplate(String(text).c_str(), &out) : REGDB_E_CLASSNOTREG;
  });
}

}  // namespace tovi
