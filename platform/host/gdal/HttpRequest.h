// Downloads from the web, only by http and https, and with at most 10 redirects. HTTP errors like "not found" are
// failures.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Stream.h"

namespace tovi {

struct IHttpStreamRequest : Interface<> {
  static constexpr GUID iid = "EB641B44-CC96-43D8-8591-0FBC8A709E75"_guid;
  virtual HRESULT Get(const char16_t* address, IStream** out) = 0;
};
struct IHttpFileDownload : Interface<> {
  static constexpr GUID iid = "30539C53-4C94-4498-A804-A46C2927D580"_guid;
  virtual HRESULT Download(const char16_t* address, const char16_t* path) = 0;
};
inline constexpr GUID CLSID_HttpRequest = "97439730-B15C-4E9A-A514-DE7DC3CF9251"_guid;

// Download with an additional header line, like "Authorization: Bearer …", which is not sent to other servers.
HRESULT Fetch(TextView address, TextView header, std::vector<char>& out);  // for documents, not data
HRESULT FetchToFile(TextView address, TextView header, TextView path);     // replaces a file only at the end

}  // namespace tovi
