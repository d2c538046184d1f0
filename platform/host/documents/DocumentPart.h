// Reads JSON documents that were written by users or other programs, with error messages that name the wrong member:
// "Definitions[0].Classes[2].ClassValue is missing."
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi {

// An object in the document, with its path.
class DocumentPart {
 public:
  // The whole document. `fault` receives the first error message from all parts.
  DocumentPart(IJSONObject* json, String& fault) : m_json(json), m_fault(&fault) {}

  IJSONObject* Json() const { return m_json; }

  bool Has(const char16_t* name) const;
  // Returns a required member: bool, std::int32_t, double, String or a pointer to an interface.
  template <class T>
  HRESULT Get(const char16_t* name, T& out) const {
    return TryGet(m_json, name, out) ? S_OK : RefuseType(name, TextOfWrongType(out));
  }
  // Returns a required list of numbers.
  template <class T>
  HRESULT GetNumbers(const char16_t* name, std::vector<T>& out) const;
  template <class T>
  HRESULT GetNumbers(const char16_t* name, std::int64_t count, std::vector<T>& out) const {
    RETURN_IF_FAILED(GetNumbers(name, out));
    return std::ssize(out) == count ? S_OK : RefuseCount(name, std::ssize(out), count);
  }
  // Returns a required list of objects.
  HRESULT GetParts(const char16_t* name, std::vector<DocumentPart>& out) const;
  HRESULT GetParts(const char16_t* name, std::int64_t count, std::vector<DocumentPart>& out) const;

  // Reports what is wrong with a member, e.g. "is missing", and returns the code.
  HRESULT Refuse(const char16_t* name, TextView why, HRESULT code = E_INVALIDARG) const;

 private:
  DocumentPart(ComPtr<IJSONObject> json, String path, String* fault)
      : m_json(std::move(json)), m_path(std::move(path)), m_fault(fault) {}

  // What a member of another type is, for messages.
  static TextView TextOfWrongType(bool) { return u"neither true nor false"; }
  static TextView TextOfWrongType(std::int32_t) { return u"no whole number"; }
  static TextView TextOfWrongType(double) { return u"no number"; }
  static TextView TextOfWrongType(const String&) { return u"no text"; }
  static TextView TextOfWrongType(const ComPtr<IJSONArray>&) { return u"no list"; }
  static TextView TextOfWrongType(const ComPtr<IJSONObject>&) { return u"no object"; }
  HRESULT RefuseType(const char16_t* name, TextView wrongType) const;
  HRESULT RefuseCount(const char16_t* name, std::int64_t count, std::int64_t wanted) const;

  ComPtr<IJSONObject> m_json;
  String m_path;
  String* m_fault;
};

// Returns a list that contains only numbers. False, with `out` empty, for anything else.
template <class T>
bool TryGetNumbers(IJSONObject* json, const char16_t* name, std::vector<T>& out);

}  // namespace tovi
