// The parts of a Python function that hosts use besides its pixels: description, key properties and features.
#include "functions/expression/PythonAdapterFunction.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/host/geometry/Shape.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/ArgumentArray.h"

namespace tovi {

// Drops the fields of the previous class, binds through the base class, and then saves what hosts
// may ask for later without a bound function. The mutex is held only for the reset, not while the
// base class binds. Without a Python module there is nothing to save, and the call still succeeds.
HRESULT PythonAdapterObject::Bind(IUnknown* arguments) {
  {
    const std::lock_guard lock(m_mutex);
    m_fields = nullptr;
  }
  RETURN_IF_FAILED(FunctionObject::Bind(arguments));
  if (!Module()) return S_OK;
  ComPtr<IRasterInfo3> info;
  RETURN_IF_FAILED(FunctionObject::get_RasterInfo(&info));
  // Clones the info, so that get_RasterInfo can still answer when no function is bound.
  // KeepKeyProperties reads the band count from this clone and therefore has to run after it.
  RETURN_IF_FAILED(CloneAs<IRasterInfo3>(info.Get(), &m_storedInfo));
  return Guard([&] { KeepKeyProperties(arguments); });
}

// Stores the current key properties in the arguments, because these are saved.
void PythonAdapterObject::KeepKeyProperties(IUnknown* arguments) {
  const auto collect = [](const NamedValues& all) {
    const ComPtr<IPropertySet> set = MakePropertySet();
    for (const auto& [name, value] : all) {
      // Plain numbers and texts give a null object here and are kept.
      const auto object = ObjectOf<IUnknown>(value);
      // Leaves out objects that cannot be saved.
      if (!object || object.Query<IPersistStream>()) set->SetProperty(name.c_str(), value);
    }
    return set;
  };
  const ComPtr<IPropertySet> properties =
      collect(CollectNamedValues([&](auto n, auto v) { return BasicFunction::GetAllProperties(n, v); }));
  const auto ofBands = Create<IArray>(CLSID_ArgumentArray);
  // Stays 0 if the count cannot be read, which leaves the array empty.
  std::int32_t count = 0;
  m_storedInfo->get_BandCount(&count);
  // Each band adds one set, even an empty one, so that the index in the array is the band number.
  // The qualified call goes to the base version and does not enter the override below, which asks
  // the Python class.
  for (std::int32_t band = 0; band < count && ofBands; ++band)
    ofBands->Add(
        collect(CollectNamedValues([&](auto n, auto v) { return BasicFunction::GetAllBandProperties(band, n, v); })));
  properties->SetProperty(c_name_BandProperties, Variant(ofBands));
  // Arguments without IRasterFunctionArguments are left as they are. The result of PutValue is not
  // checked, so a value that cannot be stored does not make Bind fail.
  if (const auto own = Query<IRasterFunctionArguments>(arguments)) own->PutValue(cachedProperties, Variant(properties));
}

// Answers from the bound function if there is one, otherwise from the clone that Bind made. If
// there is no clone either, the caller gets null and E_PENDING.
HRESULT PythonAdapterObject::get_RasterInfo(IRasterInfo3** out) {
  if (Bound()) return FunctionObject::get_RasterInfo(out);
  return m_storedInfo ? CopyToOut(m_storedInfo, out) : SetOut(nullptr, out, E_PENDING);
}

// ---- key properties, which the class may change

// For the Python class, band -1 is the whole raster.
HRESULT PythonAdapterObject::UpdateKeys(IStringArray* names, std::int32_t band, IPropertySet* set) const {
  const HRESULT result = Module()->UpdateKeyMetadata(names, band == wholeRaster ? -1 : band, set);
  // E_PYTHON is passed on as it is; other failures are reported as E_PYTHON_KEY_METADATA. Success
  // codes reach the caller unchanged.
  return Failed(result) ? ChainError(result == E_PYTHON ? result : E_PYTHON_KEY_METADATA, m_name, {}) : result;
}

// Gets the value from the base class first, then lets the Python class change it in a set that
// holds just this key. If the base class fails, the Python class is not asked.
HRESULT PythonAdapterObject::GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) {
  if (!name || !out) return E_POINTER;
  const HRESULT found = FunctionObject::GetBandProperty(name, band, out);
  // For the whole raster, this key is returned as the base class gives it.
  const bool isFixed = band == wholeRaster && EqualNoCase(name, u"InputRasterInfo");
  if (Failed(found) || !Module() || isFixed) return found;
  return Guard([&]() -> HRESULT {
    const ComPtr<IPropertySet> set = MakePropertySet();
    const String names[] = {String(View(name))};
    // An empty value is left out, so that the class sees the key as absent and not as present
    // without a value.
    if (!IsEmpty(*out)) set->SetProperty(name, *out);
    RETURN_IF_FAILED(UpdateKeys(MakeStringArray(names), band, set));
    // The set has the value by now. Without clearing, GetProperty would overwrite the base class's
    // text or object and leak it.
    VariantClear(out);
    return set->GetProperty(name, out);
  });
}

HRESULT PythonAdapterObject::GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) {
  if (!names || !values) return E_POINTER;
  const HRESULT found = FunctionObject::GetAllBandProperties(band, names, values);
  if (Failed(found) || !Module()) return found;
  return Guard([&]() -> HRESULT {
    const ComPtr<IPropertySet> set = MakePropertySet();
    for (const auto& [name, value] : ValuesOf(*names, *values)) set->SetProperty(name.c_str(), value);
    // Unlike GetBandProperty, which passes one name, this asks for no particular key.
    RETURN_IF_FAILED(UpdateKeys(/*names=*/nullptr, band, set));
    // Attach takes over the references that the base class returned, and exchange empties the
    // caller's pointers. Both old arrays are thus released when the lambda ends, after CopyToOut
    // has written the new ones.
    const ComPtr<IStringArray> releasedNames = ComPtr<IStringArray>::Attach(std::exchange(*names, nullptr));
    const ComPtr<IVariantArray> releasedValues = ComPtr<IVariantArray>::Attach(std::exchange(*values, nullptr));
    return CopyToOut(ValuesOf(set), names, values);
  });
}

// ---- features

// Fields are given as {"fields": […]}, like those of record sets in JSON.
static HRESULT ParseFields(const Variant& given, ComPtr<Fields>& out) {
  // Anything but a text counts as blank. Blank text, like an empty list of fields, succeeds and
  // leaves out null, which MakeFields turns into E_NOTIMPL.
  const String text(given.vt == VT_BSTR ? Trim(View(given.bstrVal)) : TextView());
  if (text.empty()) return S_OK;
  ComPtr<BasicTable> table;
  const ComPtr<IJSONObject> json = ParseJSONObject(text);
  if (!json) return ChainError(E_INVALIDARG, {}, {}, u"The method fields must return {\"fields\": [\u2026]}.");
  RETURN_IF_FAILED(ReadTable(json, table));
  if (table->TableFields()->Count() > 0) out = table->TableFields();
  return S_OK;
}

// Asks the class for its fields once and keeps them until the next Bind. A failure keeps nothing,
// so the next call asks again.
HRESULT PythonAdapterObject::MakeFields(ComPtr<Fields>& out) {
  const ReadLock hold;
  const auto bound = Bound();
  const std::lock_guard lock(m_mutex);
  if (!m_fields) {
    if (!Module()) return E_PENDING;
    Variant given;
    ComPtr<Fields> fields;
    // Applies if the class succeeds without setting a type.
    std::int32_t geometryType = toviGeometryPolygon;
    HRESULT result = Module()->GetFields(&given);
    if (Succeeded(result)) result = ParseFields(given, fields);
    if (Failed(result)) return ChainError(result == E_PYTHON ? result : E_PYTHON_FIELDS, m_name, {});
    if (Failed(Module()->GetGeometryType(&geometryType))) return ChainError(E_PYTHON_GEOMETRY_TYPE, m_name, {});
    if (!fields) return E_NOTIMPL;
    ComPtr<ISpatialReference> reference;
    // Shapes on the map use the reference of the raster info that Bind stored. Shapes in pixel
    // coordinates, or without a stored info, get an unknown reference.
    if (!bound->IsInImageSpace() && m_storedInfo) m_storedInfo->get_SpatialReference(&reference);
    else reference = MakeUnknownReference();
    fields->DefineShape(static_cast<toviGeometryType>(geometryType), reference);
    // Assigned only after the shape field is defined, so that no later call finds incomplete
    // fields.
    m_fields = fields;
  }
  out = m_fields;
  return S_OK;
}

HRESULT PythonAdapterObject::GetFields(IFields** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<Fields> fields;
    RETURN_IF_FAILED(MakeFields(fields));
    return CopyToOut(fields, out);
  });
}

HRESULT PythonAdapterObject::GetVectorizationProperties(IPropertySet** out) {
  const auto bound = Bound();
  if (!out || !bound || !bound->Module()) return E_INVALIDARG;
  return Guard([&] { return bound->GetVectorizationProperties(out); });
}

// Returns S_FALSE with a null record set if there is nothing to report: no whole pixel in the
// window, no data in the inputs, or an empty answer from the class.
HRESULT PythonAdapterObject::Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) {
  const ComPtr<Raster> reader = Query<Raster>(raster);
  if (!reader || !out) return E_INVALIDARG;
  *out = nullptr;
  const auto bound = Bound();
  if (!bound || !bound->Module()) return E_FAIL;
  return Guard([&]() -> HRESULT {
    ComPtr<Fields> fields;
    RETURN_IF_FAILED(MakeFields(fields));
    return bound->Vectorize(window, *reader, fields, out);
  });
}

HRESULT PythonAdapterFunction::GetVectorizationProperties(IPropertySet** out) const {
  // tx and ty are the columns and rows of a tile, px and py its padding.
  const auto number = [&](const char16_t* name) { return m_configuration.Get(name, std::int32_t{-1}); };
  const ComPtr<IPropertySet> settings = MakePropertySet();
  // -1 marks a missing setting. The tile size is reported only if both sides are set: with tx =
  // 256 and no ty, neither appears.
  if (number(u"tx") != -1 && number(u"ty") != -1)
    for (const char16_t* name : {u"tx", u"ty"}) settings->SetProperty(name, Variant(number(name)));
  if (m_padding != 0)
    for (const char16_t* name : {u"px", u"py"}) settings->SetProperty(name, Variant(m_padding));
  for (const char16_t* name : {u"CropSizeFixed", u"BlackenAroundFeature", u"batch_size"})
    if (number(name) != -1) settings->SetProperty(name, Variant(number(name)));
  return CopyToOut(settings, out);
}

// Reads the inputs under the window, passes them to the class, and turns the JSON that it returns
// into a record set with the declared fields.
HRESULT PythonAdapterFunction::Vectorize(const PixelRectangle& window, const Raster& reader, IFields* fields,
                                         IRecordSet** out) const {
  const Grid& grid = reader.view.grid;
  const NumberPair cell{grid.CellWidth(), grid.CellHeight()};
  // Written as a negation so that NaN is rejected too.
  if (!(cell.x > 0 && cell.y > 0)) return S_FALSE;
  constexpr double limit = std::numeric_limits<std::int32_t>::max();
  double width = std::trunc(window.endColumn - window.firstColumn);
  double height = std::trunc(window.endRow - window.firstRow);
  const auto number = [&](const char16_t* name, std::int32_t fallback) { return m_configuration.Get(name, fallback); };
  // A window smaller than the tile size of the model is enlarged to it, unless either setting is
  // 0; missing settings count as 1. With tx = 256, a width of 100 becomes 256, while a missing tx
  // gives max(100, -1) = 100.
  if (number(u"fixedTileSize", 1) != 0 && number(u"CropSizeFixed", 1) != 0) {
    width = std::max<double>(width, number(u"tx", -1));
    height = std::max<double>(height, number(u"ty", -1));
  }
  // Has to precede the casts below, because converting a double outside the integer's range is
  // undefined. NaN fails the comparison as well.
  for (const double side : {width, height, window.firstColumn, window.firstRow})
    if (!(std::fabs(side) <= limit)) return E_INVALIDARG;
  if (width < 1 || height < 1) return S_FALSE;

  const Request request{static_cast<std::int64_t>(window.firstColumn), static_cast<std::int64_t>(window.firstRow),
                        &reader, grid};
  InputBlocks inputs;
  RETURN_IF_FAILED(ReadInputBlocks(request, static_cast<std::int32_t>(width), static_cast<std::int32_t>(height),
                                   /*selection=*/nullptr, inputs));
  // One input with data is enough. If none has any, the class is not called at all.
  const bool hasData = std::ranges::any_of(inputs.blocksOfAllInputs, [](const ComPtr<PixelBlock>& block) {
    return CallGetter(block, &PixelBlock::get_HasData) != VARIANT_FALSE;
  });
  if (!hasData) return S_FALSE;
  BString text;
  // The class gets a copy of the settings, so additions to it do not reach m_configuration, which
  // other calls read.
  const HRESULT result = m_module->Vectorize(inputs.names, inputs.blocks, m_configuration.Copy(), &text);
  if (Failed(result)) return ChainErrorOfClass(result, E_PYTHON_VECTORIZE);
  if (text.IsEmpty()) return S_FALSE;
  ComPtr<BasicTable> found;
  const ComPtr<IJSONObject> json = ParseJSONObject(text.Text());
  if (!json || Failed(ReadTable(json, found)))
    return ChainError(E_PYTHON_VECTORIZE, m_name, {}, u"The features are not a feature set in JSON.");

  // Copies the features into rows with the function's own fields, and moves their shapes to the map.
  const NumberPair origin{request.X(0), request.Y(0)};
  const ComPtr<ISpatialReference> reference = m_isInImageSpace ? MakeUnknownReference() : grid.reference;
  const ComPtr<Fields> own = MakeFields(Query<Fields>(fields)->List());
  // Shapes and identifiers are exempt because they are set separately below. Any other field must
  // be declared: if the class returns Score but declared only Class, the whole call fails.
  for (const Field& field : found->TableFields()->List())
    if (field.type != toviFieldGeometry && field.type != toviFieldOID && own->IndexOf(field.name) < 0)
      return ChainError(E_PYTHON_VECTORIZE, m_name, field.name, u"The method fields names no such field.");
  ComPtr<ICursor> rows;
  // Without recycling, each row is an object of its own, so a shape taken from one row is not
  // overwritten by the next.
  RETURN_IF_FAILED(found->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_FALSE, &rows));
  const std::int32_t shapeField = found->TableFields()->IndexOf(toviFieldGeometry);
  const std::int32_t ownShapeField = own->IndexOf(toviFieldGeometry);
  // Each tile reserves as many identifiers as it has pixels, so that identifiers are unique across tiles.
  auto identifier = static_cast<std::int64_t>(window.firstRow * grid.columns +
                                              window.firstColumn * std::trunc(window.endRow - window.firstRow));
  RowMap features;
  for (ComPtr<IRow> row; rows->Next(&row) == S_OK && row;) {
    const auto copy = Make<Row>(own);
    RETURN_IF_FAILED(copy->CopyValuesOf(*row.Query<Row>()));
    if (shapeField >= 0 && ownShapeField >= 0) {
      Variant shape;
      row->get_Value(shapeField, &shape);
      ComPtr<IGeometry> moved = ShapeFromPixels(ObjectOf<IGeometry>(shape), origin, cell, reference);
      const toviGeometryType type = CallGetter(moved, &IGeometry::get_GeometryType);
      // Only polygons on the map are united; other shapes, and all shapes in pixel coordinates,
      // skip this step.
      if (!m_isInImageSpace && type == toviGeometryPolygon) moved = UniteAreas(moved);
      copy->put_Value(ownShapeField, moved ? Variant(moved) : Variant());  // a feature without a shape is kept
    }
    // Incremented before use, so the window at row 0 and column 0 starts with identifier 1.
    // Identifiers only rise, which makes the end the right hint for inserting.
    features.emplace_hint(features.end(), ++identifier, copy->ShareValues());
  }
  return CopyToOut(MakeRecordSet(MakeMemoryTable(own, /*name=*/{}, std::move(features))), out);
}

}  // namespace tovi
