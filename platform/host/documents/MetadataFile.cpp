/*
 * Reads, writes and copies the XML file that accompanies a dataset, using IMetadataDocument to
 * parse and produce the text.
 */
#include "platform/host/documents/MetadataFile.h"

#include "platform/runtime/Files.h"

namespace tovi {

HRESULT ReadMetadataOf(const String& dataset, IMetadataDocument** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const String path = MetadataFileOf(dataset);
    std::vector<char> text;
    // A missing file is not an error: the caller gets S_OK and must check for a null document.
    if (dataset.empty() || !FileExists(path)) return S_OK;
    RETURN_IF_FAILED(ReadFile(path, text));
    const ComPtr<IMetadataDocument> document = MakeMetadataDocument();
    // Invalid XML ends the call here, before the document is handed out.
    RETURN_IF_FAILED(document->SetXml(FromUtf8({text.data(), text.size()}).c_str()));
    return CopyToOut(document, out);
  });
}

HRESULT WriteMetadataOf(const String& dataset, IMetadataDocument* document) {
  if (!document) return E_INVALIDARG;
  if (!FileExists(dataset)) return E_FAIL;
  return Guard([&]() -> HRESULT {
    BString xml;
    RETURN_IF_FAILED(document->GetXml(&xml));
    return WriteFile(MetadataFileOf(dataset), ToUtf8(xml));
  });
}

void CopyMetadataFile(const String& dataset, const String& copy) {
  // Source and target would be the same file if the names were equal.
  if (!dataset.empty() && dataset != copy && FileExists(MetadataFileOf(dataset)))
    CopyFile(MetadataFileOf(dataset), MetadataFileOf(copy));
}

}  // namespace tovi
