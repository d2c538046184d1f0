// The named arguments of a function. Each class has one table of them, which consists of the rows of its interfaces
// (TypedArguments.h). Reading with defaults, checks, persistence and everything else follow from this table.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

enum class ArgumentKind {
  Raster,   // anything that can be opened as a raster
  Rasters,  // a list of rasters
  Long,
  Short,
  Double,
  Boolean,
  Text,
  Object,      // any other object
  RasterInfo,  // the description of a raster, or a raster as an example
  Function,    // a template, which may be given by name
  File,        // the path of an existing file
  OutputPath,  // the path of a folder or a file to which the function writes
  DoubleArray,
  LongArray,
  StringArray,
  Geometry,
  Envelope,
  Point,
  SpatialReference,
  Table,
  Filter,  // selects rows of a table
  Colormap,
  Statistics,  // a list, one for each band
  Transforms,  // one geodata transform, made of a list
};

// In a declaration: the kind follows from the declared type.
inline constexpr auto kindOfType = static_cast<ArgumentKind>(-1);

// A number that represents a choice, and its name for users.
struct Choice {
  const char16_t* name;  // "PercentRise"
  std::int32_t value;
  const char16_t* help = nullptr;  // its meaning, unless the name is sufficient
};

// Whether Bind requires the argument.
enum class Need {
  IfRaster,     // the default: arguments for rasters are required
  Always,       // the function does not work without it
  Depends,      // depends on other arguments; the help text tells which
  IfEffective,  // required if it has an effect, which depends on `onlyWith`
  Never,
};

// The argument only has an effect if another one has one of these values: numbers or a text. Without values, the other
// argument must be present.
struct OtherArgument {
  constexpr OtherArgument() = default;
  constexpr OtherArgument(const char16_t* argument, std::initializer_list<std::int32_t> accepted = {})
      : name(argument), count(accepted.size()) {
    std::copy(accepted.begin(), accepted.end(), values.begin());
  }
  constexpr OtherArgument(const char16_t* argument, const char16_t* accepted) : name(argument), text(accepted) {}

  const char16_t* name = nullptr;  // null if it depends on no other
  const char16_t* text = nullptr;  // the accepted text
  std::array<std::int32_t, 8> values{};
  std::size_t count = 0;
};

// The argument only has an effect if the first raster of the function is of this kind.
struct KindOfInput {
  const char16_t* name;  // "images of several bands"
  bool (*includes)(const Raster& input);
};

// Bounds that exclude the number itself.
inline constexpr double above0 = std::numeric_limits<double>::denorm_min(), below1 = 1 - 0x1p-53;

// Accepts "Polygon" in any case, or the whole constant: "toviGeometryPolygon". Null if there is no such choice.
const Choice* FindChoice(std::span<const Choice> choices, TextView name);

// Describes an argument: its type, its default, the values that it accepts, and its help text.
struct ArgumentRow {
  // The name under which the argument is stored. A declaration only sets it if it differs from the declared name.
  const char16_t* name = nullptr;
  ArgumentKind kind = kindOfType;
  double fallback = 0;  // the default of a number or boolean; also that of missing numbers in a list, unless it is 0
  const char16_t* text = nullptr;                         // the default of a text
  const char16_t* alias = nullptr;                        // used if `name` is absent
  double low = -std::numeric_limits<double>::infinity();  // the range of numbers that a typed setter accepts
  double high = std::numeric_limits<double>::infinity();
  std::span<const Choice> choices = {};         // if the number represents a choice
  std::span<const char16_t* const> texts = {};  // if the text is one of these
  const char16_t* objectClass = nullptr;  // the class as which an object's JSON is read; null if the JSON declares it
  std::span<const char16_t* const> columns = {};  // the columns that a table must have
  bool settersAcceptAnyNumber = false;            // the range only applies to users; typed setters accept any number
  // Users may also write numbers that are not choices or out of range, several rasters, and shapes without an area.
  bool skipsUserChecks = false;
  bool raisesToLowest = false;  // smaller numbers are replaced by `low` instead of being rejected
  bool acceptsNumbers = false;  // a number is accepted instead of a raster
  // If an earlier function has widened the integers of the raster, they are converted back, at most to this type. Other
  // wider pixels stay as they are.
  rstPixelType widestIntegerType = rstUnknown;
  // Names that are not among the choices are stored, too, and interpreted by the class.
  bool acceptsUnknownNames = false;
  bool acceptsCatalogFields = true;         // references to fields of a catalog's row are replaced by their values
  const char16_t* jsonName = nullptr;       // the name in JSON, if it differs; both are accepted
  ArgumentKind kindInCatalog = kindOfType;  // if values from a catalog's row are converted to another kind
  HRESULT codeIfAbsent = S_FALSE;           // returned by the typed getter with the default
  // The typed getter of an IUnknown returns the value of a variable, not the variable.
  bool getsValueOfVariable = false;
  bool storesBooleanAsShort = false;  // the typed setter of a boolean stores its 16 bits as a number
  bool helpOmitsDefault = false;      // the default only means that the argument is absent
  Need need = Need::IfRaster;
  // Conditions for the argument to have an effect. Users are warned if they set it in vain (IdleArguments.h), and the
  // help text contains the conditions.
  bool hasNoEffect = false;  // never has an effect: it is only stored for programs
  OtherArgument onlyWith = {};
  const char16_t* onlyWithout = nullptr;  // another argument that takes precedence
  const KindOfInput* onlyFor = nullptr;
  // The number of list elements for each band. A list for a single band is used for all bands, and any other length
  // than for the image's bands is rejected (BandNumbers.h).
  std::int32_t numbersPerBand = 0;
  // The separator of a text with a list: users may write [4, 3] for "4 3". If it is null, the text contains the JSON.
  const char16_t* separator = u" ";
  const char16_t* form = nullptr;  // an example of its JSON; objects of a class have a common one
  const char16_t* help = nullptr;  // a sentence for users about what it does, with its unit
};

inline bool TakesRasters(const ArgumentRow& row) {
  return row.kind == ArgumentKind::Raster || row.kind == ArgumentKind::Rasters;
}

inline bool TakesNumber(const ArgumentRow& row) {
  return row.kind == ArgumentKind::Long || row.kind == ArgumentKind::Short || row.kind == ArgumentKind::Double;
}

// Whether the argument is a list with a default for missing numbers.
inline bool HasDefaultNumbers(const ArgumentRow& row) {
  return (row.kind == ArgumentKind::DoubleArray || row.kind == ArgumentKind::LongArray) && row.fallback != 0;
}

struct ArgumentsClass {
  GUID clsid = {};
  const char16_t* name = nullptr;  // "SlopeFunctionArguments"
  GUID function = {};              // the class of the function that has these arguments
  std::span<const ArgumentRow> rows = {};
  bool supportsErrorInfo = true;  // whether it implements ISupportErrorInfo
  // The first document version that the class declares as supported; streams of any version can contain it. 0 means
  // that of the function.
  std::int32_t firstDocumentVersion = 0;
};

struct IRasterFunctionArguments : Interface<> {
  static constexpr GUID iid = "04AA081E-28B0-47E4-B375-F367046DA924"_guid;
  virtual HRESULT GetValue(const char16_t* name, VARIANT* out) = 0;  // if absent: empty and S_FALSE
  virtual HRESULT PutValue(const char16_t* name, const VARIANT& value) = 0;
  virtual HRESULT Remove(const char16_t* name) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT get_Names(IStringArray** out) = 0;  // in the same order as the values
  virtual HRESULT get_Values(IVariantArray** out) = 0;
};

// Returns the numbers in an array, in a text with commas or blanks, or a single number; empty for anything else.
// TextsOf does the same for texts, which are separated by commas or semicolons.
std::vector<double> NumbersOf(const VARIANT& value);
std::vector<std::int32_t> WholeNumbersOf(const VARIANT& value);
std::vector<String> TextsOf(const VARIANT& value);
// Accepts a set of properties, or a JSON object; null for anything else.
ComPtr<IPropertySet> PropertiesOf(const VARIANT& value);

struct IRow;
struct IRasterFunctionTemplateMapper;

struct IRasterFunctionArguments2 : Interface<IRasterFunctionArguments> {
  static constexpr GUID iid = "FD4F0D2D-1F81-4B2D-8AE5-90CEF59C3CFE"_guid;
  virtual HRESULT get_FileList(IStringArray** out) = 0;  // the files in the arguments, except rasters
  // Replaces references by the values in a catalog's row and in a set of properties.
  virtual HRESULT Resolve(IRow* row, IPropertySet* properties) = 0;
  // Copies the values of a template's arguments for the same function, and resolves them. S_FALSE if there are none.
  virtual HRESULT Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templateArguments) = 0;
  virtual HRESULT ToJSON(IJSONObject** out) = 0;
  // Reads the members that users and web clients write: {"Raster": "$$", "Operation": 3}. Missing members do not change
  // anything. But if there is no raster at all, the first one becomes a placeholder for the raster to which the
  // function is applied. Fails if an argument does not accept its value, which the error names. The mapper, which may
  // be null, finds templates by name.
  virtual HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) = 0;
};

class BasicFunctionArguments : public PropertySetObject<DocumentObject<IRasterFunctionArguments2, IPropertySet2>> {
 public:
  static constexpr GUID iid = "7D0F3A7E-3F43-4C5B-8D67-1B3E25A0C9F4"_guid;

  explicit BasicFunctionArguments(const ArgumentsClass& about);
  const ArgumentsClass& About() const { return m_about; }

  // Returns the value, also if it is in a variable, in a scalar, or under the alias. The name of a choice is converted
  // to its number. Empty if there is none.
  Variant Value(TextView name) const;
  Variant ValueOf(const ArgumentRow& row) const;  // also for a row that is not in the class's table
  bool Has(TextView name) const { return !IsEmpty(Value(name)); }
  // Returns the value as T (bool, int16, int32, double, String). If it is absent or cannot be converted, returns the
  // default and S_FALSE.
  template <class T>
  HRESULT Get(TextView name, T* out) const;
  template <class T>
  T Get(TextView name) const {
    T value{};
    Get(name, &value);
    return value;
  }
  // Returns the stored object with a new reference; null and S_FALSE if there is none.
  HRESULT GetObject(TextView name, IUnknown** out) const;
  std::vector<double> Numbers(TextView name) const { return NumbersOf(Value(name)); }
  // Returns the first argument that has a text instead of numbers, or an invalid filter. Null if all are valid.
  const char16_t* FindUnreadable(std::span<const ArgumentRow> rows) const;

  // Adds rows that depend on other arguments, like the parameters of a Python class. Their names are valid as long as
  // this object exists.
  virtual HRESULT AddDeclaredRows(std::vector<ArgumentRow>&) { return S_OK; }
  // Null if the class's table does not contain the name.
  const ArgumentRow* FindRow(TextView name) const;
  // Like PutValue, but returns E_INVALIDARG for a number outside the row's range, and then keeps the previous value.
  HRESULT PutInRange(const char16_t* name, Variant value);

  // Returns a new object of the class with the same values.
  ComPtr<BasicFunctionArguments> Copy() const;

  HRESULT GetValue(const char16_t* name, VARIANT* out) override { return PropertySetObject::GetProperty(name, out); }
  HRESULT PutValue(const char16_t* name, const VARIANT& value) override {
    return PropertySetObject::SetProperty(name, value);
  }
  HRESULT Remove(const char16_t* name) override { return PropertySetObject::RemoveProperty(name); }
  HRESULT RemoveAll() override {
    m_values.Replace({});
    return S_OK;
  }
  HRESULT get_Names(IStringArray** out) override;
  HRESULT get_Values(IVariantArray** out) override;
  HRESULT get_FileList(IStringArray** out) override { return SetOut(nullptr, out, S_FALSE); }
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT Update(IRow* row, IPropertySet* properties, IRasterFunctionArguments* templateArguments) override;

  HRESULT ToJSON(IJSONObject** out) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

  // As a property set, the arguments follow the rules of a class that overrides the operations above.
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override { return GetValue(name, out); }
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override { return PutValue(name, value); }
  HRESULT RemoveProperty(const char16_t* name) override { return Remove(name); }

  // All values are saved, including those that are not in the table.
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
    return m_about.supportsErrorInfo ? u"\"raster.hlp\"" : nullptr;
  }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }
  // Reads one argument of the table from a function's JSON, for classes with their own rules.
  HRESULT UpdateFromJSON(TextView name, IJSONObject* json, IRasterFunctionTemplateMapper* mapper);
  // Returns the values as documents contain them: with names instead of open datasets. `asText` is for XML and JSON.
  virtual HRESULT ConvertValues(bool asText, NamedValues& out) const;

 private:
  std::optional<Variant> Stored(TextView name) const;  // under the name or its alias
  bool IsFirstRaster(const ArgumentRow& row) const;

  const ArgumentsClass& m_about;
  String m_errorSource;
};

// Converts a member of a function's JSON to the value of an argument: a variable for "$Name", otherwise the value in
// the form in which the argument is stored. If the argument does not accept it, fails with an error that names the
// argument and `owner`.
HRESULT ReadMember(TextView owner, const ArgumentRow& row, const VARIANT& json, IRasterFunctionTemplateMapper* mapper,
                   Variant& out);
// Converts the JSON of a raster argument. {"rasterFunction": …} is a template; an object with a "type" is itself; "$$"
// is the raster to which the function is applied; "$Name" is a variable; any other text is the path of a dataset; and
// an array is a list of these. Numbers are constants, if the argument accepts them. E_INVALIDARG for anything else.
HRESULT GetRasterValue(const VARIANT& json, IRasterFunctionTemplateMapper* mapper, bool acceptsNumbers, Variant& out);
// Like ReadMember, for arguments without a row. Values of another kind are returned unchanged.
Variant GetPlainValue(ArgumentKind kind, const VARIANT& json);

// For ObjectMapEntry: a class of arguments that does not belong to a single function. Other classes use ArgumentsOf.
template <class T, const ArgumentsClass& about>
inline constexpr Class SharedArgumentsClass{about.clsid, about.name, [] { return static_cast<Unknown*>(new T); }};

// Returns the value that a variable, a scalar or an IObjectHolder contains. Templates are variables, too, but count as
// values.
Variant Dereference(const VARIANT& value);

struct IScalar : Interface<> {
  static constexpr GUID iid = "3F1DF485-3892-4EE3-BC03-403C63460005"_guid;
  virtual HRESULT get_Value(VARIANT* out) = 0;
  virtual HRESULT put_Value(const VARIANT& value) = 0;
};
inline constexpr GUID CLSID_Scalar = "A5B2BF59-7876-4BAC-AB34-7C2F3684B95F"_guid;
// Returns an object itself, and any other value in a scalar, for places that only accept objects.
ComPtr<IUnknown> AsObject(const VARIANT& value);

}  // namespace tovi
