#include "platform/host/products/ProductDocument.h"

#include <cpl_error.h>

#include "platform/host/documents/Json.h"
#include "platform/host/gdal/FileBytes.h"

namespace tovi {

constexpr std::uint64_t mostBytes = 256 << 20;

static bool HasChildren(const pugi::xml_node& element) { return element.first_child().type() == pugi::node_element; }

pugi::xml_node ProductDocument::Root() const {
  std::call_once(m_once, [&] {
    const CPLErrorHandlerPusher silence(CPLQuietErrorHandler);  // many products lack some documents
    const std::string text = FileBytes(m_path).First(mostBytes);
    // The start of a truncated document would pass for a document with fewer values.
    if (!m_document.load_buffer(text.data(), text.size())) m_document.reset();
  });
  return m_document.document_element();
}

Variant AsJSONValue(const pugi::xml_node& element) {
  const std::string_view name = element.name();
  if (name.ends_with("List")) return AsJSONList(element);
  if (HasChildren(element)) {
    const ComPtr<IJSONObjectEx> object = MakeJSONObject();
    for (const pugi::xml_node child : element.children())
      if (child.type() == pugi::node_element) object->AddValue(FromUtf8(child.name()).c_str(), AsJSONValue(child));
    return Variant(object);
  }
  const String text(Trim(FromUtf8(element.child_value())));
  if (text == u"true" || text == u"false") return Variant(text == u"true");
  double number = 0;
  if (element.attribute("count") || !ParseNumber(text, number)) return Variant(text);  // a row of numbers has a count
  const bool isWhole = text.find_first_of(u".eE") == String::npos && std::abs(number) <= INT32_MAX;
  return isWhole ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
}

Variant AsJSONList(const pugi::xml_node& parent) {
  if (!parent) return {};
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  for (const pugi::xml_node child : parent.children())
    if (child.type() == pugi::node_element) list->AddValue(AsJSONValue(child));
  return Variant(list);
}

}  // namespace tovi
