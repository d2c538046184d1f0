/*
 * Keeps an XML document in memory with pugixml and lets callers read and change it by element
 * paths. Methods that take a path turn it into a node through Find, which walks down from the root
 * "metadata" and, for SetValue and AddChild, appends what is missing. Names pass through XmlName
 * both when elements are created and when they are looked up, so the same text leads to the same
 * element.
 */
#include "platform/host/documents/Metadata.h"

#include <pugixml.hpp>

#include <sstream>

namespace tovi {
namespace {

bool IsNameCharacter(char16_t c) {
  if (c < 0x80) return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || (c >= u'0' && c <= u'9') || c == u'_';
  // Letters of all scripts, except the multiplication and division signs and the blocks of punctuation.
  return c >= 0xC0 && c != 0xD7 && c != 0xF7 && !(c >= 0x2000 && c < 0x2C00) && !(c >= 0x3000 && c < 0x3040) &&
         c != 0xFFFD && c != 0xFFFE && c != 0xFFFF;
}

// Control characters, which the tags of rasters sometimes contain, make a document unreadable for most programs.
bool IsForbidden(char16_t c) { return (c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c >= 0xFFFE; }

class MetadataDocument final : public Object<IMetadataDocument> {
 public:
  // Find starts at this element, so it must exist from the beginning. SetXml keeps this rule by
  // refusing documents without it.
  MetadataDocument() { m_document.append_child("metadata"); }

  HRESULT SetValue(const char16_t* path, const VARIANT& value) override {
    return Guard([&]() -> HRESULT {
      String text;
      // Checked before Find, so a value that has no text form leaves no new elements behind. An
      // empty value sets an empty text.
      if (!IsEmpty(value) && !To(value, text)) return DISP_E_TYPEMISMATCH;
      pugi::xml_node node = Find(path, /*createsMissing=*/true);
      if (!node) return E_INVALIDARG;
      std::erase_if(text, IsForbidden);
      return node.text().set(ToUtf8(text).c_str()) ? S_OK : E_OUTOFMEMORY;
    });
  }
  HRESULT GetValue(const char16_t* path, VARIANT* out) override {
    if (!out) return E_POINTER;
    // The old content is released first, so the caller must pass an initialized VARIANT. It stays
    // empty if the element is absent.
    VariantClear(out);
    return Guard([&]() -> HRESULT {
      const pugi::xml_node node = Find(path, /*createsMissing=*/false);
      if (!node) return S_FALSE;
      *out = Variant(FromUtf8(node.text().get())).Detach();
      return S_OK;
    });
  }
  HRESULT Delete(const char16_t* path) override {
    return Guard([&]() -> HRESULT {
      const pugi::xml_node node = Find(path, /*createsMissing=*/false);
      return node && node != Root() && node.parent().remove_child(node) ? S_OK : S_FALSE;
    });
  }
  HRESULT AddChild(const char16_t* parent, const char16_t* name, BSTR* path) override {
    return Guard([&]() -> HRESULT {
      pugi::xml_node node = Find(parent, /*createsMissing=*/true);
      if (!node || View(name).empty()) return E_INVALIDARG;
      const String element = XmlName(name);
      const std::string child = ToUtf8(element);
      node.append_child(child.c_str());
      // The new element is the last of its name, so their number is its position: with one
      // "Function" below "Tovi" already, the result is "Tovi/Function[2]".
      const auto same = node.children(child.c_str());
      return CopyToOut(FormatString(u"%s/%s[%ld]", parent, element, std::distance(same.begin(), same.end())), path);
    });
  }
  HRESULT SetXml(const char16_t* text) override {
    return Guard([&]() -> HRESULT {
      pugi::xml_document read;
      const std::string xml = ToUtf8(View(text));
      // Parsed into a separate document, so that a failure leaves m_document as it was.
      if (!read.load_buffer(xml.data(), xml.size()) || !read.child("metadata")) return E_FAIL;
      m_document.reset(read);
      return S_OK;
    });
  }
  HRESULT GetXml(BSTR* out) override {
    return Guard([&] {
      std::ostringstream text;
      m_document.save(text, "  ", pugi::format_indent, pugi::encoding_utf8);
      return CopyToOut(FromUtf8(text.str()), out);
    });
  }

 private:
  // Looked up on each call, because SetXml replaces the whole tree and a stored node would then
  // point into the old one.
  pugi::xml_node Root() const { return m_document.child("metadata"); }

  pugi::xml_node Find(const char16_t* path, bool createsMissing) {
    TextView elements = View(path);
    if (elements.starts_with(u"/metadata")) elements.remove_prefix(9);
    pugi::xml_node node = Root();
    for (const String& element : Split(elements, u"/")) {
      const std::size_t bracket = element.find(u'[');
      // Positions count from 1, which is also the default. For "Function[2]", the loop below takes
      // one step to the next sibling of that name and stops when position reaches 0.
      std::int32_t position = bracket == String::npos ? 1 : ToLong(TextView(element).substr(bracket + 1));
      const std::string name = ToUtf8(XmlName(TextView(element).substr(0, bracket)));
      pugi::xml_node child = node.child(name.c_str());
      while (child && --position > 0) child = child.next_sibling(name.c_str());
      node = child || !createsMissing ? child : node.append_child(name.c_str());
    }
    return node;
  }

  pugi::xml_document m_document;
};

}  // namespace

ComPtr<IMetadataDocument> MakeMetadataDocument() { return Make<MetadataDocument>(); }

// Replaces each invalid character by one "_" and puts another in front of a leading digit: "2nd
// value" becomes "_2nd_value". An empty text becomes "_".
String XmlName(TextView text) {
  String name(text);
  std::replace_if(
      name.begin(), name.end(), [](char16_t c) { return !IsNameCharacter(c); }, u'_');
  return name.empty() || (name[0] >= u'0' && name[0] <= u'9') ? u"_" + name : name;
}

}  // namespace tovi
