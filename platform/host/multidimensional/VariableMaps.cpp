#include "platform/host/multidimensional/VariableMaps.h"

#include "platform/host/documents/Array.h"

namespace tovi {

static Variant ArrayOf(std::initializer_list<Variant> values) {
  const ComPtr<IVariantArray> array = MakeVariantArray();
  for (const Variant& value : values) array->Add(value);
  return Variant(array);
}

template <class Map, class Encode>
static HRESULT ToVariant(const Map& map, Variant& out, const Encode& encode) {
  const ComPtr<IVariantArray> all = MakeVariantArray();
  for (const auto& [name, value] : map) RETURN_IF_FAILED(all->Add(encode(name, value)));
  out = Variant(all);
  return S_OK;
}

// `kinds` are the types of the fields after the name.
template <class Map, class Decode>
static HRESULT FromVariant(Map& map, const VARIANT& value, std::initializer_list<VARTYPE> kinds, const Decode& decode) {
  map.clear();
  const std::vector<Variant> all = ElementsOf(ObjectOf<IVariantArray>(value).Get());
  if (all.empty()) return S_FALSE;
  for (const Variant& entry : all) {
    const std::vector<Variant> fields = ElementsOf(ObjectOf<IVariantArray>(entry).Get());
    const auto hasKind = [](const Variant& field, VARTYPE kind) { return field.vt == kind; };
    if (fields.size() != kinds.size() + 1 || fields[0].vt != VT_BSTR ||
        !std::equal(fields.begin() + 1, fields.end(), kinds.begin(), hasKind))
      return E_FAIL;
    map.try_emplace(String(View(fields[0].bstrVal)), decode(fields));
  }
  return S_OK;
}

HRESULT RescaleMapToVariant(const RescaleMap& map, Variant& out) {
  return ToVariant(map, out, [](const String& name, const VariablePacking& packing) {
    return ArrayOf({Variant(name), Variant(packing.scale), Variant(packing.offset), Variant(packing.fill)});
  });
}

HRESULT IrregularMapToVariant(const IrregularMap& map, Variant& out) {
  return ToVariant(map, out, [](const String& name, bool hasIrregularGrid) {
    return ArrayOf({Variant(name), Variant(hasIrregularGrid)});
  });
}

HRESULT VariantToRescaleMap(RescaleMap& map, const VARIANT& value) {
  return FromVariant(map, value, {VT_R8, VT_R8, VT_R8}, [](const std::vector<Variant>& fields) {
    return VariablePacking{{fields[1].dblVal, fields[2].dblVal}, fields[3].dblVal};  // after the name
  });
}

HRESULT VariantToIrregularMap(IrregularMap& map, const VARIANT& value) {
  return FromVariant(map, value, {VT_BOOL},
                     [](const std::vector<Variant>& fields) { return fields[1].boolVal != VARIANT_FALSE; });
}

}  // namespace tovi
