/*
 * Converts values both ways between the library's variants, arrays, property sets and raster
 * descriptions and plain Python objects. ToPython and FromPython choose by type and call
 * themselves again for nested sets and lists. Callers hold the interpreter's lock. Containers of
 * the library are first copied into C++ values with the lock released, and only then turned into
 * Python objects. Refused values are thrown as pybind11's built-in exceptions, which ForMethod can
 * link to the class's method and WithPython turns into E_PYTHON.
 */
#include "platform/python/bridge/Values.h"

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi::python {
namespace {

template <class T>
py::list ListOf(const std::vector<T>& values) {
  py::list list;
  for (const T& value : values) {
    // Texts and variants need ToPython. Object pointers are wrapped in a Variant to take the same
    // route, so an array inside an array becomes a nested list. Plain numbers are left to
    // pybind11.
    if constexpr (std::is_same_v<T, String> || std::is_same_v<T, Variant>) list.append(ToPython(value));
    else if constexpr (std::is_same_v<T, ComPtr<IUnknown>>) list.append(ToPython(Variant(value)));
    else list.append(value);
  }
  return list;
}

// Returns a null object, not None, if the value lacks this interface. An empty array gives an
// empty list, which is still an object.
template <class Array>
py::object ListIn(const VARIANT& value) {
  const auto array = ObjectOf<Array>(value);
  if (!array) return {};
  return ListOf(WithoutLock([&] { return ElementsOf(array.Get()); }));
}

py::object ObjectToPython(const VARIANT& value) {
  // All five conversions are done before the loop starts, and the first that is not null wins. The
  // test looks at the pointer and not at Python's idea of truth, so an empty list is returned,
  // too.
  for (py::object list : {ListIn<ILongArray>(value), ListIn<IDoubleArray>(value), ListIn<IStringArray>(value),
                          ListIn<IVariantArray>(value), ListIn<IArray>(value)})
    if (list) return list;
  // Python gets no pixels here, only the path of the dataset behind the raster, or None if the
  // raster has no dataset.
  if (const auto raster = ObjectOf<Raster>(value)) {
    const BasicRasterDataset* dataset = raster->view.Dataset();
    return dataset ? py::object(ToPython(dataset->About().path)) : py::none();
  }
  if (const auto set = ObjectOf<IPropertySet>(value)) return ToPython(set.Get());
  // A scalar is replaced by its value, which may again be a list, a set or another object.
  if (const auto scalar = ObjectOf<IScalar>(value)) return ToPython(CallGetter(scalar, &IScalar::get_Value));
  return py::none();
}

py::object DateToPython(double date) {
  DateFields fields{};
  if (!DateToFields(date, fields)) return py::none();
  return py::module_::import("datetime")
      .attr("datetime")(fields.year, fields.month, fields.day, fields.hour, fields.minute, fields.second);
}

// Python's datetime.date is the base class of datetime and not an instance of it, so a date
// without a time is not accepted here.
bool IsDate(py::handle value) { return py::isinstance(value, py::module_::import("datetime").attr("datetime")); }

// Reads whole seconds only: microseconds and the time zone of the datetime are dropped.
Variant DateFromPython(py::handle value) {
  const auto part = [&](const char* name) { return value.attr(name).cast<int>(); };
  return Variant::Date(FieldsToDate(
      {part("year"), part("month"), /*dayOfWeek=*/0, part("day"), part("hour"), part("minute"), part("second")}));
}

// Prefers 32 bits, because ListFromPython makes integer arrays only from VT_I4. For example,
// 2147483647 stays VT_I4, while 2147483648 becomes a 64-bit variant. The cast throws for numbers
// beyond 64 bits.
Variant IntegerFromPython(py::handle value) {
  const auto number = value.cast<std::int64_t>();
  constexpr std::int64_t low = std::numeric_limits<std::int32_t>::min(),
                         high = std::numeric_limits<std::int32_t>::max();
  return number >= low && number <= high ? Variant(static_cast<std::int32_t>(number)) : Variant(number);
}

// Lists with one type of numbers or texts become arrays of this type.
Variant ListFromPython(const py::sequence& list) {
  std::vector<Variant> values;
  for (const py::handle element : list) values.push_back(FromPython(element));
  // all_of is true for an empty list, which would then pass as a list of integers. The extra test
  // sends it to the variant array at the end.
  const auto areAll = [&](auto is) { return !values.empty() && std::ranges::all_of(values, is); };
  if (areAll([](const Variant& value) { return value.vt == VT_I4; }))
    return MakeLongArray(ListOf(values, [](const Variant& value) { return value.lVal; }));
  // Reached when not all are 32-bit integers, so [1, 2.5] becomes an array of doubles. Booleans
  // count as numeric and are excluded, so that [True, False] keeps its type in a variant array.
  if (areAll([](const Variant& value) { return IsNumeric(value) && value.vt != VT_BOOL; }))
    return MakeDoubleArray(ListOf(values, [](const Variant& value) { return To<double>(value); }));
  if (areAll([](const Variant& value) { return value.vt == VT_BSTR; }))
    return MakeStringArray(ListOf(values, [](const Variant& value) { return To<String>(value); }));
  // Takes what is left: mixed lists, lists with None, and nested lists, whose inner arrays are
  // already converted.
  const ComPtr<IVariantArray> array = MakeVariantArray();
  for (const Variant& value : values) array->Add(value);
  return array;
}

py::object ReferenceToPython(ISpatialReference* reference) {
  BString text;
  if (IsValidSpatialReference(reference)) reference->get_WellKnownText(&text);
  return text.IsEmpty() ? py::object(py::none()) : ToPython(text.Text());
}

// The order xmin, ymin, xmax, ymax is also the one in which PutChanges reads an extent.
py::object BoxToPython(IEnvelope* extent) {
  const WKSEnvelope box = CoordsOf(extent);
  if (!extent || box.IsEmpty()) return py::none();
  return py::make_tuple(box.xmin, box.ymin, box.xmax, box.ymax);
}

py::object PairToPython(IPnt* pair) {
  if (!pair) return py::none();
  const NumberPair values = CoordsOf(pair);
  return py::make_tuple(values.x, values.y);
}

// Accepts a number, a name that the library knows, or whatever numpy takes as a dtype. The number
// is used as it is, which matches DtypeName, where types without a dtype appear as numbers.
rstPixelType PixelTypeFromPython(const py::object& value) {
  if (py::isinstance<py::int_>(value)) return static_cast<rstPixelType>(value.cast<std::int32_t>());
  if (py::isinstance<py::str>(value))
    if (const rstPixelType named = PixelTypeFromName(FromUtf8(value.cast<std::string>())); named != rstUnknown)
      return named;
  // A text that the library does not know also gets here, and numpy raises its own error if it
  // does not know it either.
  const py::object name = py::dtype::from_args(value).attr("name");
  // Starts at rstU8, so "uint8" gives rstU8 and not one of the smaller types that share this name
  // in DtypeName.
  for (std::int32_t code = rstU8; code <= rstComplexF64; ++code)
    if (name.equal(DtypeName(static_cast<rstPixelType>(code)))) return static_cast<rstPixelType>(code);
  throw py::type_error("A raster cannot hold pixels of the type " + py::str(name).cast<std::string>() + ".");
}

// Turns a failure into a ValueError that names the entry, so that the author of the class sees
// which value was refused.
void Require(HRESULT result, const char* entry) {
  if (Failed(result)) throw py::value_error("The output cannot have this " + std::string(entry) + ".");
}

}  // namespace

// Returns an object and not a string, because types without a dtype are given as their number.
py::object DtypeName(rstPixelType type) {
  switch (type) {
    case rstU1:
    case rstU2:
    case rstU4:
    case rstU8: return py::str("uint8");
    case rstS8: return py::str("int8");
    case rstU16: return py::str("uint16");
    case rstS16: return py::str("int16");
    case rstU32: return py::str("uint32");
    case rstS32: return py::str("int32");
    case rstF32: return py::str("float32");
    case rstF64: return py::str("float64");
    case rstComplexF32: return py::str("complex64");
    case rstComplexF64: return py::str("complex128");
    default: return py::int_(static_cast<std::int32_t>(type));
  }
}

py::object ToPython(const VARIANT& value) {
  // Must come before the numeric tests, because VT_BOOL counts as numeric and True would arrive in
  // Python as a number.
  if (value.vt == VT_BOOL) return py::bool_(value.boolVal != VARIANT_FALSE);
  if (IsInteger(value)) return py::int_(To<std::int64_t>(value));
  if (IsNumeric(value)) return py::float_(To<double>(value));
  if (value.vt == VT_BSTR) return ToPython(View(value.bstrVal));
  if (value.vt == VT_DATE) return DateToPython(value.date);
  if (value.vt & VT_ARRAY) return ListOf(PlainNumbers(value));
  // Variants of the remaining types, such as empty ones, become None.
  return value.vt == VT_UNKNOWN ? ObjectToPython(value) : py::none();
}

py::dict ToPython(IPropertySet* set) {
  py::dict values;
  const NamedValues all = WithoutLock([&] { return ValuesOf(set); });
  for (const auto& [name, value] : all) values[ToPython(name)] = ToPython(value);
  return values;
}

// Differs from the conversion of other sets in two ways: names that begin with an underscore are
// hidden from the class, and each value is dereferenced first. Both happen without the
// interpreter's lock, so that part must not touch Python objects.
py::dict ArgumentsToPython(IPropertySet* arguments) {
  py::dict values;
  const NamedValues all = WithoutLock([&] {
    NamedValues shown;
    for (const auto& [name, value] : ValuesOf(arguments))
      if (!name.starts_with(u'_')) shown.Put(name, Dereference(value));
    return shown;
  });
  for (const auto& [name, value] : all) values[ToPython(name)] = ToPython(value);
  return values;
}

Variant FromPython(py::handle value) {
  if (value.is_none()) return {};
  // Must precede the test for int, because Python's bool is a subclass of int.
  if (py::isinstance<py::bool_>(value)) return value.cast<bool>();
  if (py::isinstance<py::int_>(value)) return IntegerFromPython(value);
  if (py::isinstance<py::float_>(value)) return value.cast<double>();
  if (py::isinstance<py::str>(value)) return FromUtf8(value.cast<std::string>());
  if (py::isinstance<py::dict>(value)) return SetFromPython(value);
  // Arrays and scalars of numpy turn into plain lists and numbers, which are then converted again:
  // an array of 1 and 2 becomes [1, 2] and ends as an integer array.
  if (py::hasattr(value, "tolist")) return FromPython(value.attr("tolist")());  // values of numpy
  if (py::isinstance<py::list>(value) || py::isinstance<py::tuple>(value))
    return ListFromPython(py::reinterpret_borrow<py::sequence>(value));
  if (IsDate(value)) return DateFromPython(value);
  throw py::type_error("A raster function cannot take " + py::repr(value).cast<std::string>() + ".");
}

// None gives a null set, which is different from the empty set that an empty dict gives.
ComPtr<IPropertySet> SetFromPython(py::handle dict) {
  if (dict.is_none()) return nullptr;
  if (!py::isinstance<py::dict>(dict))
    throw py::type_error("Expected a dict, not " + py::repr(dict).cast<std::string>() + ".");
  const ComPtr<IPropertySet> set = MakePropertySet();
  PutInto(set, py::reinterpret_borrow<py::dict>(dict));
  return set;
}

// Properties that the dict does not name stay as they are. Keys that are not texts are converted,
// so the key 1 sets the property "1".
void PutInto(IPropertySet* set, const py::dict& values) {
  for (const auto& [name, value] : values)
    set->SetProperty(FromUtf8(py::str(name).cast<std::string>()).c_str(), FromPython(value));
}

// The keys must match those in PutChanges, because UpdateRasterInfo compares this dict with the
// one the method has edited and writes back the differences.
py::dict InfoToPython(IRasterInfo3* info) {
  py::dict values;
  if (!info) return values;
  std::int32_t width = 0, height = 0;
  const rstPixelType type = CallGetter(info, &IRasterInfo::get_PixelType);
  // Width and height are known together or not at all: if either getter fails, both entries are
  // None.
  const bool hasSize = Succeeded(info->get_Width(&width)) && Succeeded(info->get_Height(&height));
  values["band_count"] = CallGetter(info, &IRasterInfo::get_BandCount);
  values["pixel_type"] = type == rstUnknown ? py::object(py::none()) : DtypeName(type);
  values["width"] = hasSize ? py::object(py::int_(width)) : py::none();
  values["height"] = hasSize ? py::object(py::int_(height)) : py::none();
  values["extent"] = BoxToPython(CallGetter(info, &IRasterInfo::get_Extent));
  values["cell_size"] = PairToPython(CallGetter(info, &IRasterInfo::get_CellSize));
  values["spatial_reference"] = ReferenceToPython(CallGetter(info, &IRasterInfo::get_SpatialReference));
  values["nodata"] = ToPython(CallGetter(info, &IRasterInfo::get_NoData));
  values["maximum_pyramid_level"] = CallGetter(info, &IRasterInfo::get_MaximumPyramidLevel);
  return values;
}

// Expects only the entries that differ. The order matters: the spatial reference comes before the
// extent that is built with it, and the extent before the cell size that may be derived from it.
void PutChanges(const py::dict& changes, IRasterInfo3* info) {
  // A null object means that the entry has not changed. None is an object, and thus a new value.
  const auto changed = [&](const char* name) {
    return changes.contains(name) ? py::object(changes[name]) : py::object();
  };
  if (const py::object bands = changed("band_count"))
    Require(info->put_BandCount(bands.cast<std::int32_t>()), "band_count");
  if (const py::object type = changed("pixel_type"))
    Require(info->put_PixelType(PixelTypeFromPython(type)), "pixel_type");
  if (const py::object level = changed("maximum_pyramid_level"))
    info->put_MaximumPyramidLevel(level.cast<std::int32_t>());
  if (const py::object noData = changed("nodata")) {
    const Variant value = FromPython(noData);
    const std::vector<double> each = NumbersOf(value);
    // FromPython makes an array object of a list, with a type that depends on its elements. It is
    // rebuilt from doubles, so that one value per band always arrives in the same form.
    info->put_NoData(value.vt == VT_UNKNOWN ? MakeArray(each) : value);
  }
  // If only the extent changes, it is created in the reference that the output already has.
  ComPtr<ISpatialReference> reference = CallGetter(info, &IRasterInfo::get_SpatialReference);
  if (const py::object definition = changed("spatial_reference")) {
    reference = definition.is_none() ? nullptr : MakeSpatialReference(definition.cast<std::string>());
    // None removes the reference, but a text from which no reference can be made is refused.
    if (!reference && !definition.is_none()) Require(E_INVALIDARG, "spatial_reference");
    info->put_NativeSpatialReference(reference);
    info->put_GeodataXform(MakeIdentityTransform(reference));
  }
  if (const py::object box = changed("extent")) {
    const auto [xmin, ymin, xmax, ymax] = box.cast<std::tuple<double, double, double, double>>();
    // Written as a negation so that NaN is refused, too, since each comparison with NaN is false.
    if (!(xmin < xmax && ymin < ymax)) Require(E_INVALIDARG, "extent");
    const ComPtr<IEnvelope> extent = MakeEnvelope({xmin, ymin, xmax, ymax}, reference);
    // Both extents get the same box and the old origin is cleared, so that nothing from the
    // earlier extent remains.
    info->put_Extent(extent);
    info->put_NativeExtent(extent);
    info->put_Origin(nullptr);
  }
  // Read again here, because the extent may just have been replaced.
  const ComPtr<IEnvelope> extent = CallGetter(info, &IRasterInfo::get_Extent);
  const ComPtr<IPnt> cellSize = CallGetter(info, &IRasterInfo::get_CellSize);
  // Starts from the present cell size, so that a change of one direction keeps the other. Width
  // and height take precedence over a new cell size: with an extent 1000 wide, a cell_size of (10,
  // 10) and a width of 500 give cells of 2 by 10.
  NumberPair cell = CoordsOf(cellSize);
  if (const py::object size = changed("cell_size")) std::tie(cell.x, cell.y) = size.cast<std::tuple<double, double>>();
  // A new width or height changes the cell size, because the extent stays the same.
  if (const py::object width = changed("width")) cell.x = CoordsOf(extent).Width() / width.cast<double>();
  if (const py::object height = changed("height")) cell.y = CoordsOf(extent).Height() / height.cast<double>();
  if (changed("cell_size") || changed("width") || changed("height")) {
    if (!(cell.x > 0 && cell.y > 0)) Require(E_INVALIDARG, "cell_size");
    info->put_CellSize(Make<Pnt>(cell.x, cell.y));
  }
}

// Describes the requested pixels for SelectRasters and UpdatePixels, and nothing is written back
// from this dict. An unknown pixel type appears as its number here, while InfoToPython gives None.
py::dict PropertiesToPython(IRasterProps* properties) {
  py::dict values;
  if (!properties) return values;
  values["width"] = CallGetter(properties, &IRasterProps::get_Width);
  values["height"] = CallGetter(properties, &IRasterProps::get_Height);
  values["pixel_type"] = DtypeName(CallGetter(properties, &IRasterProps::get_PixelType));
  values["extent"] = BoxToPython(CallGetter(properties, &IRasterProps::get_Extent));
  values["cell_size"] = PairToPython(CallGetter(properties, &IRasterProps::get_MeanCellSize));
  values["spatial_reference"] = ReferenceToPython(CallGetter(properties, &IRasterProps::get_SpatialReference));
  return values;
}

}  // namespace tovi::python
