/*
 * Reads required members from a JSON object and turns each failure into an error code plus a
 * readable message. Parts made from nested objects carry their path and a pointer to one shared
 * fault text, so a message names the full place of the member. The root stores only that pointer,
 * so the fault string must outlive all parts.
 */
#include "platform/host/documents/DocumentPart.h"

namespace tovi {

// Returns the index of the first element that is not a number; -1 if there is none.
template <class T>
static std::int64_t ReadNumberList(IJSONArray* list, std::vector<T>& out) {
  out.clear();
  // The slot is added before the conversion, so on failure the last slot belongs to the bad
  // element: for [1, 2, true] there are three slots and the result is 2.
  for (const Variant& element : ElementsOf(list))
    if (!JSONTo(element, out.emplace_back())) return std::ssize(out) - 1;
  return -1;
}

HRESULT DocumentPart::Refuse(const char16_t* name, TextView why, HRESULT code) const {
  // The first message stays, so a caller that refuses again after a nested failure does not hide
  // the precise cause. The path is empty or ends in a dot, so the name can follow directly.
  if (m_fault->empty()) *m_fault = m_path + name + u" " + String(why) + u".";
  return code;
}

bool DocumentPart::Has(const char16_t* name) const {
  Variant value;
  return TryGet(m_json, name, value);
}

HRESULT DocumentPart::RefuseType(const char16_t* name, TextView wrongType) const {
  return Refuse(name, Has(name) ? u"is " + String(wrongType) : u"is missing");
}

HRESULT DocumentPart::RefuseCount(const char16_t* name, std::int64_t count, std::int64_t wanted) const {
  const auto text = [](std::int64_t number) { return To<String>(Variant(number)); };
  return Refuse(name, u"is a list of " + text(count) + u", not of " + text(wanted), E_FAIL);
}

template <class T>
HRESULT DocumentPart::GetNumbers(const char16_t* name, std::vector<T>& out) const {
  ComPtr<IJSONArray> list;
  if (Failed(Get(name, list))) return E_FAIL;
  const std::int64_t invalid = ReadNumberList(list.Get(), out);
  if (invalid < 0) return S_OK;
  return Refuse((name + (u"[" + To<String>(Variant(invalid)) + u"]")).c_str(), u"is " + String(TextOfWrongType(T())),
                E_FAIL);
}
template HRESULT DocumentPart::GetNumbers(const char16_t*, std::vector<double>&) const;
template HRESULT DocumentPart::GetNumbers(const char16_t*, std::vector<std::int32_t>&) const;

HRESULT DocumentPart::GetParts(const char16_t* name, std::vector<DocumentPart>& out) const {
  ComPtr<IJSONArray> list;
  RETURN_IF_FAILED(Get(name, list));
  out.clear();
  for (const Variant& element : ElementsOf(list)) {
    const String place = name + (u"[" + To<String>(Variant(std::ssize(out))) + u"]");
    ComPtr<IJSONObject> object = ObjectOf<IJSONObject>(element);
    if (!object) return Refuse(place.c_str(), u"is " + String(TextOfWrongType(object)));
    // For the first element of Definitions the new path is "Definitions[0].", to which its own
    // members append their names.
    out.push_back(DocumentPart(std::move(object), m_path + place + u".", m_fault));
  }
  return S_OK;
}

HRESULT DocumentPart::GetParts(const char16_t* name, std::int64_t count, std::vector<DocumentPart>& out) const {
  RETURN_IF_FAILED(GetParts(name, out));
  return std::ssize(out) == count ? S_OK : RefuseCount(name, std::ssize(out), count);
}

template <class T>
bool TryGetNumbers(IJSONObject* json, const char16_t* name, std::vector<T>& out) {
  ComPtr<IJSONArray> list;
  // The list may be partly filled when an element fails, hence the clearing below.
  if (TryGet(json, name, list) && ReadNumberList(list.Get(), out) < 0) return true;
  out.clear();
  return false;
}
template bool TryGetNumbers(IJSONObject*, const char16_t*, std::vector<double>&);
template bool TryGetNumbers(IJSONObject*, const char16_t*, std::vector<std::int32_t>&);

}  // namespace tovi
