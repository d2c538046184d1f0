// Each argument is declared once, by a line in the interface of its class. The line defines the row in the class's
// table, the typed getter and setter at their position in the interface, and a constant with which Bind reads the
// argument:
//
//   struct IBlurFunctionArguments : ArgumentsInterface {
//     static constexpr GUID iid = GuidOfName(u"IBlurFunctionArguments");
//     ARGUMENT(IUnknown*, Raster)
//     ARGUMENT(toviBlurType, Type, .fallback = toviBlurBox, .choices = blurTypes)
//     ARGUMENT(double, Radius, .fallback = 1, .low = 0, .help = u"How far colours run, in pixels.")
//   };
//   using Args = FunctionArguments<IBlurFunctionArguments>;
//
//   RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
//   m_radius = Args::Radius(binding);
//
//   const FunctionEntry<about, Args, BlurFunction> entry;
//
// The options are the members of ArgumentRow, in the same order. To change a getter or setter, override it in a class
// derived from FunctionArguments<…>. A later version of an interface is derived from Interface<IEarlier>.
//
//   declared as                    typed operations take    Bind reads
//   double, int32_t, int16_t       the same                 the same
//   an enumeration                 the same                 the same; it may be a number that is not a choice
//   bool                           VARIANT_BOOL             bool
//   String                         const char16_t*, BSTR*   String
//   Variant                        VARIANT                  Variant
//   IUnknown* (a raster)           the same                 Variant: an object, a path or a number
//   IDoubleArray*, ILongArray*,    the same                 std::vector, also of a text like "1 2 3"
//     IStringArray*
//   IPropertySet*                  the same                 ComPtr, also of an object in JSON
//   IRasterInfo*                   the same                 ComPtr, also of an object in JSON or of a raster's cells
//   IGeometry*, ITable*            the same                 ComPtr, also of what a file holds
//   IQueryFilter*                  the same                 ComPtr, also of a where clause
//   another interface pointer      the same                 ComPtr, empty if the value has another type
#pragma once

#include "platform/host/rasters/Colormap.h"
#include "platform/host/tables/QueryFilter.h"
#include "platform/host/tables/Table.h"
#include "platform/runtime/ClassIdentity.h"
#include "platform/toolkit/arguments/FunctionClass.h"
#include "platform/toolkit/arguments/FunctionInterfaces.h"

// Declares get_Name, then put_Name.
#define ARGUMENT(Type, Name, ...)                     \
  ARGUMENT_WITHOUT_ACCESSORS(Type, Name, __VA_ARGS__) \
  ARGUMENT_GET(Type, get_##Name, Name)                \
  ARGUMENT_PUT(Type, put_##Name, Name)

// Declares put_Name, then get_Name.
#define ARGUMENT_SETTER_FIRST(Type, Name, ...)        \
  ARGUMENT_WITHOUT_ACCESSORS(Type, Name, __VA_ARGS__) \
  ARGUMENT_PUT(Type, put_##Name, Name)                \
  ARGUMENT_GET(Type, get_##Name, Name)

// Declares an argument without getter and setter. Each line adds an overload of DeclaredRows with a higher rank than
// the previous ones. Its return type lists their rows and the new one, so the last overload has all rows.
#define ARGUMENT_WITHOUT_ACCESSORS(Type, Name, ...)                                               \
  static constexpr Argument<Type> Name{u"" #Name, {__VA_ARGS__}, onlyRastersAcceptCatalogFields}; \
  using RowsTo##Name = decltype(DeclaredRows(detail::TopRank()))::With<Name>;                     \
  [[maybe_unused]] static constexpr RowsTo##Name DeclaredRows(detail::Rank<RowsTo##Name::count>) { return {}; }

// Declare a single getter or setter of an argument. Use them if the other one is missing, is at another position, or
// has another name (putref_) or type.
#define ARGUMENT_GET(Type, Operation, Name) \
  virtual HRESULT Operation(detail::Typed<Type>::Out* out) { return detail::Typed<Type>::Get(this, Name, out); }
#define ARGUMENT_PUT(Type, Operation, Name) \
  virtual HRESULT Operation(detail::Typed<Type>::In value) { return detail::Typed<Type>::Put(this, Name, value); }

namespace tovi {

// Returns the raster info in an argument. If it refers to a raster, returns only a description of its cells, because
// the output does not depend on its pixel type and bands. Null for anything else.
ComPtr<IRasterInfo> RasterInfoOf(const VARIANT& value);
// Reads the shapes of a value: one, a list of them, those in a file, or their JSON. Null elements are kept.
HRESULT ReadShapesOf(const VARIANT& value, std::vector<ComPtr<IGeometry>>& out);
// Returns all shapes as a single one; null if there is none.
HRESULT ReadGeometryOf(const VARIANT& value, ComPtr<IGeometry>& out);
ComPtr<IGeometry> GeometryOf(const VARIANT& value);  // the same, but also null for an error
ComPtr<ITable> TableOf(const VARIANT& value);
// Also accepts the text of a where clause.
ComPtr<IQueryFilter> FilterOf(const VARIANT& value);

namespace detail {

// The typed getters and setters of the object `self`. They return E_NOTIMPL if its class does not have the argument.
template <class T>
HRESULT GetNumber(IUnknown* self, const ArgumentRow& row, T* out);  // int16, int32, double
HRESULT GetBoolean(IUnknown* self, const ArgumentRow& row, VARIANT_BOOL* out);
HRESULT GetText(IUnknown* self, const ArgumentRow& row, BSTR* out);
HRESULT GetVariant(IUnknown* self, const ArgumentRow& row, VARIANT* out);
HRESULT GetUnknown(IUnknown* self, const ArgumentRow& row, IUnknown** out);
HRESULT GetInterface(IUnknown* self, const ArgumentRow& row, const GUID& iid, void** out);
// E_NOINTERFACE if the value is not a filter
HRESULT GetFilter(IUnknown* self, const ArgumentRow& row, IQueryFilter** out);
HRESULT PutVariant(IUnknown* self, const ArgumentRow& row, const VARIANT& value);
HRESULT PutBoolean(IUnknown* self, const ArgumentRow& row, VARIANT_BOOL value);
HRESULT PutText(IUnknown* self, const ArgumentRow& row, const char16_t* value);

// What the declared type of an argument determines: its kind, its getter and setter, and the type that Bind reads.
template <class T>
struct Typed {  // numbers and enumerations
  using In = T;
  using Out = T;
  using Number = typename std::conditional_t<std::is_enum_v<T>, std::underlying_type<T>, std::type_identity<T>>::type;
  static_assert(std::is_same_v<Number, double> || std::is_same_v<Number, std::int32_t> ||
                std::is_same_v<Number, std::int16_t>);
  static constexpr ArgumentKind kind = std::is_same_v<T, double>              ? ArgumentKind::Double
                                       : std::is_same_v<Number, std::int16_t> ? ArgumentKind::Short
                                                                              : ArgumentKind::Long;
  static T Read(const ArgumentRow& row, const Variant& value) {
    auto number = static_cast<Number>(row.fallback);
    if (!IsEmpty(value)) To(value, number);
    return static_cast<T>(number);
  }
  static HRESULT Get(IUnknown* self, const ArgumentRow& row, T* out) {
    if (!out) return E_POINTER;
    Number number{};
    const HRESULT result = GetNumber(self, row, &number);
    if (Succeeded(result)) *out = static_cast<T>(number);
    return result;
  }
  static HRESULT Put(IUnknown* self, const ArgumentRow& row, T value) {
    return PutVariant(self, row, Variant(static_cast<Number>(value)));
  }
};

template <>
struct Typed<bool> {
  using In = VARIANT_BOOL;
  using Out = VARIANT_BOOL;
  static constexpr ArgumentKind kind = ArgumentKind::Boolean;
  static bool Read(const ArgumentRow& row, const Variant& value);
  static constexpr auto Get = GetBoolean;
  static constexpr auto Put = PutBoolean;
};

template <>
struct Typed<String> {
  using In = const char16_t*;
  using Out = BSTR;
  static constexpr ArgumentKind kind = ArgumentKind::Text;
  static String Read(const ArgumentRow& row, const Variant& value);
  static constexpr auto Get = GetText;
  static constexpr auto Put = PutText;
};

template <>
struct Typed<Variant> {
  using In = const VARIANT&;
  using Out = VARIANT;
  static constexpr ArgumentKind kind = ArgumentKind::Object;
  static Variant Read(const ArgumentRow&, const Variant& value) { return value; }
  static constexpr auto Get = GetVariant;
  static constexpr auto Put = PutVariant;
};

template <class I>
struct Typed<I*> {
  using In = I*;
  using Out = I*;
  template <class Other>
  static constexpr bool is = std::is_same_v<I, Other>;
  static constexpr ArgumentKind kind = is<IUnknown>            ? ArgumentKind::Raster
                                       : is<IDoubleArray>      ? ArgumentKind::DoubleArray
                                       : is<ILongArray>        ? ArgumentKind::LongArray
                                       : is<IStringArray>      ? ArgumentKind::StringArray
                                       : is<IGeometry>         ? ArgumentKind::Geometry
                                       : is<IEnvelope>         ? ArgumentKind::Envelope
                                       : is<IMapPoint>         ? ArgumentKind::Point
                                       : is<ISpatialReference> ? ArgumentKind::SpatialReference
                                       : is<ITable>            ? ArgumentKind::Table
                                       : is<IQueryFilter>      ? ArgumentKind::Filter
                                       : is<IRasterColormap>   ? ArgumentKind::Colormap
                                       : is<IRasterInfo>       ? ArgumentKind::RasterInfo
                                       : is<IRasterFunction>   ? ArgumentKind::Function
                                       : is<IName>             ? ArgumentKind::OutputPath
                                                               : ArgumentKind::Object;
  static constexpr const char16_t* objectClass = is<IPropertySet> ? u"PropertySet" : nullptr;
  static auto Read(const ArgumentRow&, const Variant& value) {
    if constexpr (is<IUnknown>) return value;
    else if constexpr (is<IDoubleArray>) return NumbersOf(value);
    else if constexpr (is<ILongArray>) return WholeNumbersOf(value);
    else if constexpr (is<IStringArray>) return TextsOf(value);
    else if constexpr (is<IPropertySet>) return PropertiesOf(value);
    else if constexpr (is<IRasterInfo>) return RasterInfoOf(value);
    else if constexpr (is<IGeometry>) return GeometryOf(value);
    else if constexpr (is<ITable>) return TableOf(value);
    else if constexpr (is<IQueryFilter>) return FilterOf(value);
    else return ObjectOf<I>(value);
  }
  static HRESULT Get(IUnknown* self, const ArgumentRow& row, I** out) {
    if constexpr (is<IUnknown>) {
      return GetUnknown(self, row, out);
    } else if constexpr (is<IQueryFilter>) {
      return GetFilter(self, row, out);
    } else {
      if (!out) return E_POINTER;
      void* object = nullptr;
      const HRESULT result = GetInterface(self, row, I::iid, &object);
      *out = static_cast<I*>(object);
      return result;
    }
  }
  static HRESULT Put(IUnknown* self, const ArgumentRow& row, I* value) { return PutVariant(self, row, Variant(value)); }
};

// A higher rank can be converted to each lower one, and overload resolution prefers the nearest.
template <int n>
struct Rank : Rank<n - 1> {};
template <>
struct Rank<0> {};
using TopRank = Rank<64>;

template <const auto&... arguments>
struct RowList {
  static constexpr int count = sizeof...(arguments);
  static_assert(std::is_base_of_v<Rank<count>, TopRank>, "too many arguments in one interface");
  template <const auto& next>
  using With = RowList<arguments..., next>;
  static constexpr std::array<ArgumentRow, count> table{arguments...};
  static void AppendTo([[maybe_unused]] std::vector<ArgumentRow>& rows) { (rows.push_back(arguments), ...); }
};

// Stores the name and the rows of a class's description.
struct CompletedClass {
  CompletedClass(const ArgumentsClass& given, TextView functionName, const std::vector<ArgumentRow>& declared,
                 std::initializer_list<const char16_t*> without);
  CompletedClass(const CompletedClass&) = delete;

  String name;
  std::vector<ArgumentRow> rows;
  ArgumentsClass about;
};

}  // namespace detail

// A declared argument. It converts to its name.
template <class T>
struct Argument : ArgumentRow {
  constexpr Argument(const char16_t* declaredName, const ArgumentRow& options, bool onlyRastersAcceptCatalogFields)
      : ArgumentRow(options) {
    if (!name) name = declaredName;
    if (kind == kindOfType) kind = detail::Typed<T>::kind;
    if (onlyRastersAcceptCatalogFields && kind != ArgumentKind::Raster && kind != ArgumentKind::Rasters)
      acceptsCatalogFields = false;
    if constexpr (requires { detail::Typed<T>::objectClass; })
      if (!objectClass) objectClass = detail::Typed<T>::objectClass;
    if (std::is_enum_v<T> && choices.empty()) throw "an enumeration needs .choices";  // causes a compile error
  }
  constexpr operator const char16_t*() const { return name; }
  constexpr operator TextView() const { return name; }

  // Returns the value, or the row's default if it is absent or cannot be converted.
  auto operator()(const BasicFunctionArguments& arguments) const {
    return detail::Typed<T>::Read(*this, Value(arguments));
  }
  bool IsGiven(const BasicFunctionArguments& arguments) const { return !IsEmpty(Value(arguments)); }
  // For defaults that differ from the row's: Args::Columns.IfGiven(arguments).value_or(3).
  auto IfGiven(const BasicFunctionArguments& arguments) const {
    return IsGiven(arguments) ? std::optional((*this)(arguments)) : std::nullopt;
  }
  // Returns the value in its original form, behind any variable; empty if there is none.
  Variant Value(const BasicFunctionArguments& arguments) const { return arguments.ValueOf(*this); }
};

// The base of interfaces with ARGUMENT lines. It has no methods.
struct ArgumentsInterface : Interface<> {
  // The default of `.acceptsCatalogFields` for arguments that are not rasters. Interfaces can replace it.
  static constexpr bool onlyRastersAcceptCatalogFields = false;
  static constexpr detail::RowList<> DeclaredRows(detail::Rank<0>) { return {}; }

 protected:
  ~ArgumentsInterface() = default;
};

// For FunctionClass::rows: the rows of a struct that is derived from ArgumentsInterface and has
// ARGUMENT_WITHOUT_ACCESSORS lines.
template <class Declared>
inline constexpr std::span<const ArgumentRow> rowsOf = decltype(Declared::DeclaredRows(detail::TopRank()))::table;

// Additional arguments of all functions of several rasters.
struct SliceRules : ArgumentsInterface {
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, MatchVariable, .fallback = true,
      .help =
          u"Whether variables of several rasters, like netCDF files, pair by their names, instead of by their order.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, UnionDimension,
      .help = u"Whether the output also has the times and depths that only some of the rasters have.")
};
inline constexpr std::span<const ArgumentRow> sliceRules = rowsOf<SliceRules>;

// The class of arguments that implements these interfaces. Its table consists of their rows, in this order. In a
// derived class, arguments hide types with the same name: write tovi::Raster.
template <class... Interfaces>
class FunctionArguments : public Extended<BasicFunctionArguments, Interfaces...> {
 public:
  explicit FunctionArguments(const ArgumentsClass& described)
      : Extended<BasicFunctionArguments, Interfaces...>(described) {}

  static constexpr GUID mainInterface = std::array{Interfaces::iid...}[0];
  static constexpr bool HasInterface(const GUID& interface) {
    return (detail::HasInterface<Interfaces>(interface) || ...);
  }
  static std::vector<ArgumentRow> AllRows() {
    std::vector<ArgumentRow> all;
    (decltype(Interfaces::DeclaredRows(detail::TopRank()))::AppendTo(all), ...);
    return all;
  }
};

// Registers the class T as the arguments of a function. By default, the rows are those of T, and the name is that of
// the function with "Arguments". `without` lists arguments of a shared interface that this function does not have;
// their getters and setters return E_NOTIMPL.
template <const auto& function, class T>
Class ArgumentsOf(ArgumentsClass about, std::initializer_list<const char16_t*> without = {}) {
  about.function = function.clsid;
  if (about.firstDocumentVersion == 0) about.firstDocumentVersion = function.firstDocumentVersion;
  static const detail::CompletedClass completed(about, function.name, T::AllRows(), without);
  return {completed.about.clsid, completed.about.name, [] { return static_cast<Unknown*>(new T(completed.about)); }};
}

}  // namespace tovi
