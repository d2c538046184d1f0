#include "platform/host/gdal/CloudAccess.h"

#include <cpl_vsi.h>

#include <map>
#include <mutex>

#include "platform/host/documents/Json.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// The position of a URL in a path, which may also contain a GDAL prefix and an item.
struct Address {
  std::size_t begin, query, end;  // `query` equals `end` if there is none
};

std::optional<Address> FindAddress(TextView path) {
  const std::size_t begin = std::min(path.find(u"https://"), path.find(u"http://"));
  if (begin == TextView::npos) return std::nullopt;
  const std::size_t end = std::min(path.find_first_of(u"\\\"", begin), path.size());
  return Address{begin, std::min(path.find(u'?', begin), end), end};
}

// The signatures of URLs. They are stored here, because GDAL has no option for the query of a URL.
class AddressSignatures {
 public:
  static AddressSignatures& OfProcess() {
    static AddressSignatures all;
    return all;
  }

  void Put(TextView address, const String& signature) {
    if (address.ends_with(u'/')) address.remove_suffix(1);
    const std::lock_guard lock(m_mutex);
    m_signatures[String(address)] = signature;
  }

  // Returns the signature of the URL, or else of the nearest one above it; empty if there is none.
  String Find(TextView address) {
    const std::lock_guard lock(m_mutex);
    for (std::size_t end = address.size(); end != TextView::npos; end = address.rfind(u'/')) {
      address = address.substr(0, end);
      if (const auto found = m_signatures.find(String(address)); found != m_signatures.end()) return found->second;
    }
    return {};
  }

 private:
  std::mutex m_mutex;
  std::map<String, String> m_signatures;
};

// Stores the signature of a URL, and returns the path without it. A signature is a query with a version, "sv", and the
// secret, "sig". Other queries belong to the path.
String StoreSignatureOfUrl(TextView path, const Address& address) {
  if (address.query == address.end) return String(path);
  const std::vector<String> parameters = Split(path.substr(address.query + 1, address.end - address.query - 1), u"&");
  const auto has = [&](TextView name) {
    return std::ranges::any_of(parameters, [&](const String& parameter) { return parameter.starts_with(name); });
  };
  if (!has(u"sv=") || !has(u"sig=")) return String(path);
  String signature, objectQuery;
  for (const String& parameter : parameters) {
    const bool choosesObject = parameter.starts_with(u"snapshot=") || parameter.starts_with(u"versionid=");
    if (choosesObject) objectQuery += (objectQuery.empty() ? u"?" : u"&") + parameter;
    else signature += (signature.empty() ? u"" : u"&") + parameter;
  }
  AddressSignatures::OfProcess().Put(path.substr(address.begin, address.query - address.begin), signature);
  return String(path.substr(0, address.query)).append(objectQuery).append(path.substr(address.end));
}

// Remembers the signatures of all paths in a JSON value, and returns the number of signed paths.
int StoreSignatures(const Variant& value) {
  if (value.vt == VT_BSTR) return StripAndStoreSignature(View(value.bstrVal)) != View(value.bstrVal);
  int stored = 0;
  if (const auto array = ObjectOf<IJSONArray>(value))
    for (const Variant& element : ElementsOf(array.Get())) stored += StoreSignatures(element);
  for (const JSONMember& member : MembersOf(ObjectOf<IJSONObject>(value).Get()))
    stored += StoreSignatures(member.value);
  return stored;
}

}  // namespace

String StripAndStoreSignature(TextView path) {
  if (const std::optional<Address> address = FindAddress(path)) return StoreSignatureOfUrl(path, *address);
  const bool isSigned = path.starts_with(u"/vsiaz/") || path.starts_with(u"/vsiadls/");
  const std::size_t query = isSigned ? path.find(u'?') : TextView::npos;
  if (query == TextView::npos) return String(path);
  const std::size_t end = std::min(path.find(u'\\', query), path.size());  // before an item of the file
  const std::size_t begin = path.find(u'/', 1) + 1;                        // after the prefix
  const std::string storage = ToUtf8(path.substr(begin, std::min(path.find(u'/', begin), query) - begin));
  const std::string signature = ToUtf8(path.substr(query + 1, end - query - 1));
  // GDAL looks up the options of "/vsiadls/" under either prefix.
  for (const char* system : {"/vsiaz/", "/vsiadls/"})
    VSISetPathSpecificOption((system + storage).c_str(), "AZURE_STORAGE_SAS_TOKEN", signature.c_str());
  return String(path.substr(0, query)).append(path.substr(end));
}

String WithSignature(TextView path) {
  String text(path);
  const std::optional<Address> address = FindAddress(path);
  if (!address) return text;
  const String signature =
      AddressSignatures::OfProcess().Find(path.substr(address->begin, address->query - address->begin));
  if (signature.empty()) return text;
  return text.insert(address->end, (address->query == address->end ? u"?" : u"&") + signature);
}

HRESULT RegisterConnectionsInZSTAC(TextView catalog) {
  std::vector<char> text;
  RETURN_IF_FAILED(ReadFile(catalog, text));
  return StoreSignatures(ParseJSONObject(FromUtf8({text.data(), text.size()}))) > 0 ? S_OK : S_FALSE;
}

bool IsCloudStorage(TextView path) {
  constexpr TextView prefixes[] = {u"/vsis3/", u"/vsigs/", u"/vsiaz/", u"/vsiadls/", u"/vsioss/", u"/vsiswift/"};
  if (path.starts_with(u"/vsicurl/") || path.starts_with(u"https://") || path.starts_with(u"http://")) return true;
  return std::ranges::any_of(prefixes, [&](TextView prefix) { return path.starts_with(prefix); });
}

}  // namespace tovi
