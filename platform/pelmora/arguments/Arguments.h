// The named arguments of a function. A class has one table of them, made of the lines of its interfaces
// (TypedArguments.h); reading with defaults, checks, persistence and all else follows from it.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum class ArgumentKind {
  Raster,   // anything that opens as a raster
  Rasters,  // a list of them
  Long,
  Short,
  Double,
  Boolean,
  Text,
  Object,      // any other object
  RasterInfo,  // the description of a raster, or a raster that is like it
  Function,    // a template, also by its name
  File,        // the path of one that is there
  Place,       // the path of a folder or a file
  DoubleArray,
  LongArray,
  StringArray,
  Geometry,
  Envelope,
  Point,
  SpatialReference,
  Table,
  Filter,  // of the rows of a table
  Colormap,
  Statistics,  // a list, one for each band
  Transforms,  // one geodata transform, made of a list
};

// In a declaration: the kind follows from the declared type.
inline constexpr auto kindOfType = static_cast<ArgumentKind>(-1);

// A number that stands for a choice, and what people call it.
struct Choice {
  const char16_t* name;  // "PercentRise"
  std::int32_t value;
  const char16_t* help = nullptr;  // what it means, where the name does not tell
};

// Whether a Bind needs the argument.
enum class Need {
  OfKind,    // rasters are needed, others are not
  Always,    // without it the function refuses to work
  Depends,   // on other arguments; its sentence says on which
  OnceUsed,  // wherever it has an effect, as its `onlyWith` says
  Never,
};

// Another argument that must have one of these values for an argument to have an effect: numbers or a text; without
// values it must be there.
struct OtherArgument {
  constexpr OtherArgument() = default;
  constexpr OtherArgument(const char16_t* argument, std::initializer_list<std::int32_t> accepted = {})
      : name(argument), count(accepted.size()) {
    std::copy(accepted.begin(), accepted.end(), values.begin());
  }
  constexpr OtherArgument(const char16_t* argument, const char16_t* accepted) : name(argument), text(accepted) {}

  const char16_t* name = nullptr;  // none: it depends on no other
  const char16_t* text = nullptr;
  std::array<std::int32_t, 8> values{};
  std::size_t count = 0;
};

// What the first raster of a function must be for an argument to have an effect.
struct KindOfInput {
  const char16_t* name;  // "images of several bands"
  bool (*includes)(const Raster& input);
};

// Bounds that a number does not reach itself.
inline constexpr double above0 = std::numeric_limits<double>::denorm_min(), below1 = 1 - 0x1p-53;

// "Polygon" in any letters, or the whole constant: "toviGeometryPolygon". Null when none is called so.
const Choice* FindChoice(std::span<const Choice> choices, TextView name);

struct ArgumentRow {
  const char16_t* name = nullptr;  // under which it is stored; in a declaration only when that is not the declared name
  ArgumentKind kind = kindOfType;
  double fallback =
      0;  // what an absent number or boolean reads as, and each of an absent list of numbers unless it is 0
  const char16_t* text = nullptr;                         // what an absent text reads as
  const char16_t* alias = nullptr;                        // read in place of `name` when that is absent
  double low = -std::numeric_limits<double>::infinity();  // the numbers that a typed put takes
  double high = std::numeric_limits<double>::infinity();
  std::span<const Choice> choices = {};           // of a number that stands for one of them
  std::span<const char16_t* const> texts = {};    // of a text that is one of them
  const char16_t* objectClass = nullptr;          // that an object's JSON is read as; none: whatever the JSON says
  std::span<const char16_t* const> columns = {};  // that a table must have
  bool putsAny = false;                           // the range is for what people write; typed puts take any number
  bool takesOthers = false;                       // people may write numbers beside the choices, or out of range
  bool raises = false;                            // a number below `low` counts as `low`, instead of being refused
  bool acceptsNumbers = false;                    // a raster that may be a plain number
  rstPixelType widest = rstUnknown;               // a raster has to hold whole numbers, of this type at most
  bool acceptsNames = false;                      // a number for which the class knows texts
  bool resolves = true;                           // against the row of a catalog
  const char16_t* jsonName = nullptr;             // what JSON calls it, when that is another name; both are read
  ArgumentKind resolvesAs = kindOfType;           // when what a catalog's row holds is converted as for another kind
  HRESULT whenAbsent = S_FALSE;                   // what the typed get answers with the default
  bool getsBehindVariable = false;  // the typed get of an IUnknown gives what a variable holds, not the variable
  bool putsShort = false;           // the typed put of a boolean stores its 16 bits as a number
  bool isUnset = false;             // the default is no value, but stands for an absent one
  Need need = Need::OfKind;
  // Where the argument has no effect, users who give it are told (IdleArguments.h), and its help says so.
  bool isIdle = false;  // nowhere: programs keep it here
  OtherArgument onlyWith = {};
  const char16_t* onlyWithout = nullptr;  // another argument that counts before it
  const KindOfInput* onlyFor = nullptr;
  // So many numbers of a list belong to each band. Those for one band count for all, and any other count than the
  // bands' is refused (BandNumbers.h).
  std::int32_t forEachBand = 0;
  // Between the items where a text holds a list: people may write [4, 3] for "4 3". Null: the text keeps the JSON.
  const char16_t* separator = u" ";
  const char16_t* form = nullptr;  // JSON that it takes, as people write it; objects of a class have that of the class
  const char16_t* help = nullptr;  // what it does, in a sentence for people, with its unit
};

inline bool TakesRasters(const ArgumentRow& row) {
  return row.kind == ArgumentKind::Raster || row.kind == ArgumentKind::Rasters;
}

inline bool TakesNumber(const ArgumentRow& row) {
  return row.kind == ArgumentKind::Long || row.kind == ArgumentKind::Short || row.kind == ArgumentKind::Double;
}

// A list whose missing numbers have a default.
inline bool HasDefaultNumbers(const ArgumentRow& row) {
  return (row.kind == ArgumentKind::DoubleArray || row.kind == ArgumentKind::LongArray) && row.fallback != 0;
}

struct ArgumentsClass {
  GUID clsid = {};
  const char16_t* name = nullptr;  // "SlopeFunctionArguments"
  GUID function = {};              // the class it belongs to
  std::span<const ArgumentRow> rows = {};
  bool namesErrorSource = true;  // answers ISupportErrorInfo
  // The first that the class says it supports; streams of any version hold it. 0 stands for the function's.
  std::int32_t documentVersion = 0;
};

struct IRasterFunctionArguments : Interface<> {
  static constexpr GUID iid = "04AA081E-28B0-47E4-B375-F367046DA924"_guid;
  virtual HRESULT GetValue(const char16_t* name, VARIANT* out) = 0;  // absent: empty, S_FALSE
  virtual HRESULT PutValue(const char16_t* name, const VARIANT& value) = 0;
  virtual HRESULT Remove(const char16_t* name) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT get_Names(IStringArray** out) = 0;  // parallel to the values, in order
  virtual HRESULT get_Values(IVariantArray** out) = 0;
};

// Numbers from an array, a text with commas or blanks between, or one number; texts likewise. Empty for anything else.
std::vector<double> NumbersOf(const VARIANT& value);
std::vector<std::int32_t> WholeNumbersOf(const VARIANT& value);
std::vector<String> TextsOf(const VARIANT& value);
// A set of properties, also from an object in JSON; null for anything else.
ComPtr<IPropertySet> PropertiesOf(const VARIANT& value);

struct IRow;
struct IRasterFunctionTemplateMapper;

struct IRasterFunctionArguments2 : Interface<IRasterFunctionArguments> {
  static constexpr GUID iid = "FD4F0D2D-1F81-4B2D-8AE5-90CEF59C3CFE"_guid;
  virtual HRESULT get_FileList(IStringArray** out) = 0;  // files that the arguments name besides rasters
  // Puts the values that arguments refer to in their places: those of a catalog's row and of a set of properties.
  virtual HRESULT Resolve(IRow* row, IPropertySet* properties) = 0;
  // Takes over what a template's arguments hold for the same function, and resolves it. S_FALSE when they hold nothing.
  virtual HRESULT Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templates) = 0;
  virtual HRESULT ToJSON(IJSONObject** out) = 0;
  // Reads the members that people and web clients write: {"Raster": "$$", "Operation": 3}. Absent ones change nothing,
  // but without any raster the first one is left open, for the raster that the function is applied to. A value that its
  // argument does not take is a failure that names the argument. The mapper, or null, knows templates by name.
  virtual HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) = 0;
};

class BasicFunctionArguments : public DocumentObject<IRasterFunctionArguments2, IPropertySet2> {
 public:
  static constexpr GUID iid = "7D0F3A7E-3F43-4C5B-8D67-1B3E25A0C9F4"_guid;

  explicit BasicFunctionArguments(const ArgumentsClass& about);
  const ArgumentsClass& About() const { return m_about; }

  // The value that counts: variables and scalars followed, the number for the name of a choice, an absent argument
  // looked for under its alias. Empty when there is none.
  Variant Value(TextView name) const;
  Variant ValueOf(const ArgumentRow& row) const;  // also for a row that the class's table lacks
  bool Has(TextView name) const { return !IsEmpty(Value(name)); }
  // The value as T (bool, int16, int32, double, String). When it is absent or does not convert, the class's default and
  // S_FALSE.
  template <class T>
  HRESULT Get(TextView name, T* out) const;
  template <class T>
  T Get(TextView name) const {
    T value{};
    Get(name, &value);
    return value;
  }
  // The object that is stored, with a new reference; null and S_FALSE when there is none.
  HRESULT GetObject(TextView name, IUnknown** out) const;
  std::vector<double> Numbers(TextView name) const { return NumbersOf(Value(name)); }
  std::vector<String> Texts(TextView name) const { return TextsOf(Value(name)); }
  // The first argument of these that holds a text where numbers belong, or no filter where one does; null when all can
  // be read.
  const char16_t* FindUnreadable(std::span<const ArgumentRow> rows) const;

  // Adds rows that only other arguments make known, like the parameters of a class written in Python. Their names live
  // as long as this object.
  virtual HRESULT AddDeclaredRows(std::vector<ArgumentRow>&) { return S_OK; }
  // Null for a name that the class's table lacks.
  const ArgumentRow* FindRow(TextView name) const;
  // PutValue, but E_INVALIDARG for a number outside the row's range; the former value stays then.
  HRESULT PutInRange(const char16_t* name, Variant value);

  // A new object of the class with the same values.
  ComPtr<BasicFunctionArguments> Copy() const;

  HRESULT GetValue(const char16_t* name, VARIANT* out) override;
  HRESULT PutValue(const char16_t* name, const VARIANT& value) override;
  HRESULT Remove(const char16_t* name) override { return m_values.Remove(View(name)) ? S_OK : S_FALSE; }
  HRESULT RemoveAll() override {
    m_values.Replace({});
    return S_OK;
  }
  HRESULT get_Names(IStringArray** out) override;
  HRESULT get_Values(IVariantArray** out) override;
  HRESULT get_FileList(IStringArray** out) override { return Answer(nullptr, out, S_FALSE); }
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templates) override;

  HRESULT ToJSON(IJSONObject** out) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

  // The arguments seen as a property set.
  HRESULT get_Count(std::int32_t* out) override { return Answer(static_cast<std::int32_t>(m_values.Count()), out); }
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override { return GetValue(name, out); }
  HRESULT GetProperties(const VARIANT& names, VARIANT* values) override { return GetEach(*this, names, values); }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override { return m_values.Now().HandOut(names, values); }
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override { return PutValue(name, value); }
  HRESULT SetProperties(const VARIANT& names, const VARIANT& values) override { return SetEach(*this, names, values); }
  HRESULT RemoveProperty(const char16_t* name) override { return Remove(name); }
  HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(m_values.Now().IsEqual(other)), out);
  }
  HRESULT IsEqualNoCase(IPropertySet* other, VARIANT_BOOL* out) override {
    return Answer(ToVariantBool(m_values.Now().IsEqual(other, true)), out);
  }

  // All values persist, those of the table and any other.
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, bool clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
  const char16_t* ErrorSource() const noexcept override {
    return m_errorSource.empty() ? nullptr : m_errorSource.c_str();
  }
  const char16_t* ErrorHelpFile() const noexcept override {
    return m_about.namesErrorSource ? u"\"raster.hlp\"" : nullptr;
  }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }
  // One argument of the table from a function's JSON, for classes with rules of their own.
  HRESULT UpdateFromJSON(TextView name, IJSONObject* json, IRasterFunctionTemplateMapper* mapper);
  // The values as a document holds them: names in place of open datasets.
  virtual HRESULT ConvertValues(bool inDocument, NamedValues& out) const;

 private:
  std::optional<Variant> Stored(TextView name) const;  // under the name or its alias
  bool IsFirstRaster(const ArgumentRow& row) const;

  const ArgumentsClass& m_about;
  SharedValues m_values;
  String m_errorSource;
};

// What a member of a function's JSON gives an argument: a variable for "$Name", else the value in the form in which the
// argument keeps it. For what the argument does not take a failure that names it and `owner`.
HRESULT ReadMember(TextView owner, const ArgumentRow& row, const VARIANT& json, IRasterFunctionTemplateMapper* mapper,
                   Variant& out);
// What a raster argument is in a function's JSON: {"rasterFunction": …} is a template, an object with a "type" itself,
// "$$" the raster that the function is applied to, "$Name" a variable, another text the place of a dataset, an array a
// list of these. Numbers are constants, where the argument takes them; E_INVALIDARG for anything else.
HRESULT GetRasterValue(const VARIANT& json, IRasterFunctionTemplateMapper* mapper, bool acceptsNumbers, Variant& out);
// The same for a value whose argument only its reader knows. What does not fit stays as it is.
Variant GetPlainValue(ArgumentKind kind, const VARIANT& json);

// A class of arguments that belongs to no single function, for its ObjectMapEntry. Others use ArgumentsOf.
template <class T, const ArgumentsClass& about>
inline constexpr Class ArgumentsRow{about.clsid, about.name, [] { return static_cast<Unknown*>(new T); }};

// Follows variables, scalars and holders to the value behind them. A template is a value: it stands for its result.
Variant Dereference(const VARIANT& value);

struct IScalar : Interface<> {
  static constexpr GUID iid = "3F1DF485-3892-4EE3-BC03-403C63460005"_guid;
  virtual HRESULT get_Value(VARIANT* out) = 0;
  virtual HRESULT put_Value(const VARIANT& value) = 0;
};
inline constexpr GUID CLSID_Scalar = "A5B2BF59-7876-4BAC-AB34-7C2F3684B95F"_guid;
// The value for places that take objects only: an object itself, anything else in a scalar.
ComPtr<IUnknown> AsObject(const VARIANT& value);

}  // namespace tovi
