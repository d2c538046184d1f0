/*
 * Writes and reads the fields of an object as a stream, XML or JSON, with one archive class for
 * each form. WriteFields and ReadFields create the archive on the stack, and Run passes it to the
 * object's Persist method. Each field that Persist names arrives as a variant in Put or Get of
 * that archive. Failures collect in the archive, whose Result becomes the result of the whole
 * call. Streams rely on the order of the fields, while XML and JSON find them by name.
 */
#include "platform/host/documents/Persist.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/host/documents/PropertySet.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Writes values in the order of the calls, each in the size of its type.
class StreamArchive final : public Archive {
 public:
  StreamArchive(IStream* stream, bool isReading) : Archive(Stream, isReading), m_stream(stream) {}

 protected:
  // The name is ignored, so Persist must name the same fields in the same order for writing and
  // reading.
  HRESULT Put(const char16_t*, const VARIANT& value, bool hasFixedType) override {
    if (!hasFixedType) return WriteVariant(m_stream, value);
    if (value.vt == VT_BSTR) return Write(m_stream, View(value.bstrVal));
    if (value.vt == VT_UNKNOWN) return SaveObject(value.punkVal, m_stream);
    // The numbers of a VARIANT share one address in a union, so the address of llVal serves for
    // all of them and the size selects the bytes.
    return WriteRaw(m_stream, &value.llVal, ElementSize(value.vt));
  }
  // On entry, `value` holds the field's present value, and its vt tells what to read. A stream
  // cannot show that a field is absent; Persist has to decide that from the archive's version.
  HRESULT Get(const char16_t*, const char16_t*, bool hasFixedType, Variant& value) override {
    if (!hasFixedType) return ReadVariant(m_stream, value);
    if (value.vt == VT_UNKNOWN) {
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(LoadObject(object, m_stream));
      value = object;
    } else if (value.vt == VT_BSTR) {
      String text;
      RETURN_IF_FAILED(Read(m_stream, text));
      value = text;
    } else {
      // Overwrites only the number; vt keeps the type of the field.
      RETURN_IF_FAILED(ReadRaw(m_stream, &value.llVal, ElementSize(value.vt)));
    }
    return S_OK;
  }

 private:
  // Not counted as a reference: the archive exists only during one call, in which the caller holds
  // the stream.
  IStream* m_stream;
};

class XmlArchive final : public Archive {
 public:
  XmlArchive(IXMLSerializeData* data, bool isReading) : Archive(Xml, isReading), m_data(data) {}

 protected:
  HRESULT Put(const char16_t* name, const VARIANT& value, bool hasFixedType) override {
    if (!hasFixedType) return m_data->AddVariant(name, value);
    switch (value.vt) {
      // A null object leaves no element, so reading finds nothing and the field keeps its value.
      case VT_UNKNOWN: return value.punkVal ? m_data->AddObject(name, value.punkVal) : S_OK;
      case VT_BSTR: return m_data->AddString(name, value.bstrVal);
      case VT_BOOL: return m_data->AddBoolean(name, value.boolVal);
      case VT_R8: return m_data->AddDouble(name, value.dblVal);
      // AddInteger takes the 32-bit number of the default case, so 64-bit numbers are stored as
      // text. GetOfFixedType converts them back.
      case VT_I8: return m_data->AddString(name, To<String>(value).c_str());
      default: return m_data->AddInteger(name, To<std::int32_t>(value));
    }
  }
  HRESULT Get(const char16_t* name, const char16_t* type, bool hasFixedType, Variant& value) override {
    std::int32_t index = 0;
    // Any result except S_OK counts as an absent field, including a failure of Find itself.
    if (m_data->Find(name, &index) != S_OK) return S_FALSE;
    if (!hasFixedType) return m_data->GetVariant(index, &value);
    const bool isObject = value.vt == VT_UNKNOWN;  // the fields of an object report errors themselves
    const HRESULT result = GetOfFixedType(index, type, value);
    return Failed(result) && !isObject ? ChainError(result, {}, name) : result;
  }

 private:
  HRESULT GetOfFixedType(std::int32_t index, const char16_t* type, Variant& value) {
    // The type is saved in `kind` because assigning the number in the default case changes
    // value.vt, and the last conversion needs the field's own type.
    switch (const VARTYPE kind = value.vt) {
      case VT_UNKNOWN: {
        ComPtr<IUnknown> object;
        RETURN_IF_FAILED(m_data->GetObject(index, type, &object));
        value = object;
        return S_OK;
      }
      case VT_BSTR: {
        BString text;
        RETURN_IF_FAILED(m_data->GetString(index, &text));
        value = text.Text();
        return S_OK;
      }
      case VT_BOOL: return m_data->GetBoolean(index, &value.boolVal);
      case VT_R8: {
        double number = 0;
        RETURN_IF_FAILED(m_data->GetDouble(index, &number));
        value = number;
        return S_OK;
      }
      case VT_I8: {
        BString text;
        RETURN_IF_FAILED(m_data->GetString(index, &text));
        value = text.Text();
        // A text that is not a 64-bit number is reported as E_FAIL, whatever the conversion
        // returned.
        return Failed(value.ChangeType(VT_I8)) ? E_FAIL : S_OK;
      }
      default: {
        std::int32_t number = 0;
        RETURN_IF_FAILED(m_data->GetInteger(index, &number));
        value = number;
        return value.ChangeType(kind);
      }
    }
  }

  IXMLSerializeData* m_data;
};

// An existing member that cannot be read is a failure, except "", which some programs write for missing values.
class JsonArchive final : public Archive {
 public:
  JsonArchive(IJSONObject* object, IPropertySet* settings, bool isReading) : Archive(Json, isReading) {
    json = object;
    options = settings;
  }

 protected:
  HRESULT Put(const char16_t* name, const VARIANT& value, bool hasFixedType) override {
    Variant member;
    RETURN_IF_FAILED(ValueToJSON(value, member));
    // A missing value is left out only for objects and untyped variants. Other fields have a fixed
    // type and are written in any case.
    const bool isMissing = IsEmpty(member) || (member.vt == VT_UNKNOWN && !member.punkVal);
    return isMissing && (value.vt == VT_UNKNOWN || !hasFixedType) ? S_OK
                                                                  : json->AddValue(AsJSONName(name).c_str(), member);
  }
  HRESULT Get(const char16_t* name, const char16_t* type, bool hasFixedType, Variant& value) override {
    Variant member;
    // The JSON spelling of the name is tried first, then the name as Persist gives it, so
    // documents with either one can be read.
    if (!TryGet(json, AsJSONName(name).c_str(), member) && !TryGet(json, name, member)) return S_FALSE;
    if (!hasFixedType) {
      value = ValueFromJSON(member);
      return S_OK;
    }
    switch (value.vt) {
      case VT_UNKNOWN: {
        if (member.vt != VT_UNKNOWN) return Refuse(name, member);
        ComPtr<IUnknown> object;
        String ownType;  // the object's own type takes precedence
        const bool saysItsType = TryGet(ObjectOf<IJSONObject>(member).Get(), u"type", ownType);
        // `type` is only a fallback for objects that do not name their type.
        RETURN_IF_FAILED(ObjectFromJSON(member.punkVal, saysItsType ? nullptr : type, object));
        value = object;
        return S_OK;
      }
      case VT_BSTR: return ConvertMember<String>(name, member, value);
      case VT_BOOL: return ConvertMember<bool>(name, member, value);
      case VT_R8: return ConvertMember<double>(name, member, value);
      case VT_I8:
        // Whole numbers are taken as they are, because a double holds them exactly only up to
        // 2^53. Other values go through double, and Archive's operator() converts the result to
        // the type of the field.
        if (!IsInteger(member)) return ConvertMember<double>(name, member, value);
        value = member;
        return S_OK;
      default: return ConvertMember<std::int32_t>(name, member, value);
    }
  }

 private:
  // S_FALSE makes the caller treat the member as absent, so the field keeps its value. Anything
  // but an empty text is an error that carries the member's name.
  static HRESULT Refuse(const char16_t* name, const VARIANT& member) {
    const bool isGiven = member.vt != VT_BSTR || !View(member.bstrVal).empty();
    return isGiven ? ChainError(E_INVALIDARG, {}, AsJSONName(name)) : S_FALSE;
  }
  template <class T>
  static HRESULT ConvertMember(const char16_t* name, const VARIANT& member, Variant& out) {
    T value{};
    if (!JSONTo(member, value)) return Refuse(name, member);
    out = value;
    return S_OK;
  }
};

// Persist returns nothing, so its outcome must be taken from the archive afterwards.
HRESULT Run(PersistedFields& fields, Archive& archive) {
  return Guard([&] {
    fields.Persist(archive);
    return archive.Result();
  });
}

}  // namespace

// Goes through a bool, so that XML and JSON get true or false instead of a number. If the field is
// absent, `yes` still holds the old value.
void Archive::Flag(const char16_t* name, VARIANT_BOOL& value) {
  bool yes = value != 0;
  (*this)(name, yes);
  if (reads) value = ToVariantBool(yes);
}

// Each form marks the end of a list differently: a stream by a count in front, XML by the first
// missing number, and JSON by the end of its array.
void Archive::PersistObjects(const char16_t* name, const char16_t* type, std::vector<ComPtr<IUnknown>>& list) {
  if (form == Stream) {
    auto count = static_cast<std::int32_t>(list.size());
    (*this)(name, count);
    if (count < 0) return Note(E_FAIL);
    // Stops at the first failure, so a count greater than the number of objects in the stream does
    // not keep extending the list.
    for (std::int32_t i = 0; i < count && Succeeded(m_result); ++i)
      (*this)(name, reads ? list.emplace_back() : list[static_cast<std::size_t>(i)]);
  } else if (form == Xml) {
    for (std::size_t i = 0; reads || i < list.size(); ++i) {
      const String element = FormatString(u"%s_%lu", type, i);
      if (!reads) {
        // As a Variant, a null object reaches AddVariant, whereas Put would skip one of fixed
        // type. The gap in the numbers would end the list early when it is read.
        Variant object(list[i]);
        (*this)(element.c_str(), object);
        continue;
      }
      Variant object(static_cast<IUnknown*>(nullptr));
      // Calls Get directly because the loop needs to see S_FALSE, which operator() does not pass
      // on.
      const HRESULT result = Get(element.c_str(), type, /*hasFixedType=*/true, object);
      if (result != S_OK) return Note(result);  // S_FALSE after the last one
      // Objects replace those at the same positions. If the list has three and the document two,
      // the third one stays.
      list.resize(std::max(list.size(), i + 1));
      list[i] = ObjectOf<IUnknown>(object);
    }
  } else if (reads) {
    ComPtr<IArray> array;
    (*this)(name, array, (u"ArrayOf" + String(type)).c_str());
    const auto read = ElementsOf(array);
    // The copy below needs room for all elements that were read. As in XML, a longer list keeps
    // its remaining objects.
    list.resize(std::max(list.size(), read.size()));
    std::copy(read.begin(), read.end(), list.begin());
  } else if (!list.empty()) {
    ComPtr<IJSONArrayEx> array = MakeJSONArray();
    for (const auto& object : list) {
      Variant member;
      // After a failure noted here, operator() returns at once, so no incomplete array is added to
      // the JSON object.
      Note(ValueToJSON(Variant(object), member));
      Note(array->AddValue(member));
    }
    (*this)(name, array);
  }
}

HRESULT PersistedFields::WriteFields(IStream* stream, std::int16_t version) {
  StreamArchive archive(stream, /*isReading=*/false);
  // Must be set before Run, because Persist may choose the fields by it. Persisted::Save has
  // already written the same number in front of the fields.
  archive.version = version;
  return Run(*this, archive);
}
HRESULT PersistedFields::ReadFields(IStream* stream, std::int16_t version) {
  StreamArchive archive(stream, /*isReading=*/true);
  archive.version = version;
  return Run(*this, archive);
}

HRESULT PersistedFields::WriteFields(IXMLSerializeData* data, const String& typeName, std::int16_t version) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->put_TypeName(typeName.c_str()));
  XmlArchive archive(data, /*isReading=*/false);
  archive.version = version;
  return Run(*this, archive);
}
HRESULT PersistedFields::ReadFields(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  // The version stays 0 here, as it does for JSON. Persist must therefore check the form before it
  // leaves out fields by version.
  XmlArchive archive(data, /*isReading=*/true);
  return Run(*this, archive);
}

HRESULT PersistedFields::WriteFields(IPropertySet* options, IJSONObject* json) {
  if (!json) return E_INVALIDARG;
  JsonArchive archive(json, options, /*isReading=*/false);
  return Run(*this, archive);
}
HRESULT PersistedFields::ReadFields(IPropertySet* options, IJSONObject* json) {
  if (!json) return E_INVALIDARG;
  JsonArchive archive(json, options, /*isReading=*/true);
  return Run(*this, archive);
}

}  // namespace tovi
