/*
 * Fetches web addresses with GDAL's HTTP client and hands each piece of the response to a sink,
 * which either collects it in memory or writes it to a file. Both ways go through FetchInto, which
 * checks the address and chains the errors. The registered class wraps them without a header.
 */
#include "platform/host/gdal/HttpRequest.h"

#include <cpl_http.h>
#include <cpl_string.h>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// 64 MiB, or 67,108,864 bytes. Fetch keeps the whole response in memory and gives up beyond this.
constexpr std::size_t largestDocument = 64 << 20;

// Receives the response piece by piece; false ends the transfer.
using Sink = std::function<bool(std::span<const char> bytes)>;

// libcurl ends the transfer with an error if the callback returns another number than the bytes it
// was given, hence 0 to stop.
std::size_t PassToSink(void* bytes, std::size_t size, std::size_t count, void* sink) {
  const bool continues = (*static_cast<Sink*>(sink))({static_cast<const char*>(bytes), size * count});
  return continues ? size * count : 0;
}

bool IsWeb(TextView address) { return StartsNoCase(address, u"http://") || StartsNoCase(address, u"https://"); }

HRESULT FetchInto(TextView address, TextView header, Sink sink) {
  // A line break in the header would start another header line.
  const auto isPlain = [](TextView text) { return std::ranges::all_of(text, [](char16_t c) { return c >= 0x20; }); };
  if (!IsWeb(address) || !isPlain(address) || !isPlain(header))
    return ChainError(E_INVALIDARG, {}, GetSecurePath(address), u"This is not a URL.");
  const GdalUse gdal;
  const std::string headers = "HEADERS=" + ToUtf8(header);
  // Large files take long, but a server that stops sending must not block the caller forever.
  const char* const options[] = {"CONNECTTIMEOUT=30", "LOW_SPEED_TIME=60", "LOW_SPEED_LIMIT=1",
                                 header.empty() ? nullptr : headers.c_str(), nullptr};
  const std::unique_ptr<CPLHTTPResult, decltype(&CPLHTTPDestroyResult)> result(
      CPLHTTPFetchEx(ToUtf8(address).c_str(), options, nullptr, nullptr, PassToSink, &sink), CPLHTTPDestroyResult);
  // The reason is taken from the result below, and a kept error would hide later ones.
  ForgetGdalError();
  // A server may redirect GDAL to a URL of another protocol. The response from there is ignored.
  const String moved = FromUtf8(result ? CSLFetchNameValueDef(result->papszHeaders, "Location", "") : "");
  // A relative target like "/new" has no "://" and passes. The sink already has the bytes, so on
  // failure the callers must discard them.
  if (moved.find(u"://") != String::npos && !IsWeb(moved))
    return ChainError(E_FAIL, {}, GetSecurePath(moved), u"This is not a URL.");
  // nStatus is libcurl's code, not the HTTP status. A 404 can leave it 0 and shows only in
  // pszErrBuf.
  if (result && result->nStatus == 0 && !result->pszErrBuf) return S_OK;
  const char* const reason = result && result->pszErrBuf ? result->pszErrBuf : "The server does not answer.";
  return ChainError(E_FAIL, {}, GetSecurePath(address), FromUtf8(reason));
}

class HttpRequest final : public Object<IHttpStreamRequest, IHttpFileDownload> {
 public:
  HRESULT Get(const char16_t* address, IStream** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      std::vector<char> bytes;
      RETURN_IF_FAILED(Fetch(View(address), /*header=*/{}, bytes));
      const ComPtr<IStream> stream = CreateMemoryStream();
      RETURN_IF_FAILED(WriteRaw(stream, bytes.data(), bytes.size()));
      // Writing leaves the position at the end, where the caller would read nothing.
      RETURN_IF_FAILED(Rewind(stream));
      return CopyToOut(stream, out);
    });
  }
  HRESULT Download(const char16_t* address, const char16_t* path) override {
    return Guard([&] { return FetchToFile(View(address), /*header=*/{}, View(path)); });
  }
};

const ClassRegistration request(CLSID_HttpRequest, u"HttpRequest", CreateObject<HttpRequest>);

}  // namespace

HRESULT Fetch(TextView address, TextView header, std::vector<char>& out) {
  std::vector<char> bytes;
  RETURN_IF_FAILED(FetchInto(address, header, [&](std::span<const char> piece) {
    bytes.insert(bytes.end(), piece.begin(), piece.end());
    return bytes.size() <= largestDocument;
  }));
  out = std::move(bytes);
  return S_OK;
}

HRESULT FetchToFile(TextView address, TextView header, TextView path) {
  NewFile file(path);
  // Not returned at once: after a failed write, this holds only the error of the stopped transfer,
  // not its cause.
  const HRESULT result =
      FetchInto(address, header, [&](std::span<const char> piece) { return Succeeded(file.Write(piece)); });
  RETURN_IF_FAILED(file.Write({}));  // reports write errors, like a full disk, which also end the transfer
  return Failed(result) ? result : file.Deliver();
}

}  // namespace tovi
