// Simplifies the chain of a function dataset, and finds and edits the datasets that it reads.
#include "platform/toolkit/chains/Members.h"

#include "dataset/FunctionRasterDataset.h"
#include "dataset/FunctionRasterDatasetName.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {

// Returns the value if it is the name of a dataset that a function of that class computes, without a requested pixel
// type, properties, or a file of its own. Null for any other value.
static ComPtr<FunctionRasterDatasetName> PlainResultOf(const GUID& wanted, const VARIANT& value) {
  const auto name = ObjectOf<FunctionRasterDatasetName>(value);
  const auto function = name ? name->Chain().function.Query<IPersistStream>() : nullptr;
  rstPixelType type = rstUnknown;
  if (CallGetter(function, &IPersistStream::GetClassID) != wanted) return nullptr;
  name->Chain().function->get_PixelType(&type);
  // rstUnknown, for no requested type, is negative.
  if (type >= 0 || ValuesOf(name->Chain().properties).Count() > 0 || FileExists(name->CompleteName())) return nullptr;
  return name;
}

// If the value is the result of an Identity function, gets that function's input. False for any other value.
static bool IsIdentityResult(const VARIANT& value, Variant& input) {
  const auto name = PlainResultOf(CLSID_IdentityFunction, value);
  if (!name) return false;
  const auto arguments = name->Chain().arguments.Query<IRasterFunctionArguments>();
  if (!arguments) {
    input = name->Chain().arguments;  // the raster itself
    return true;
  }
  const ComPtr<IStringArray> names = CallGetter(arguments, &IRasterFunctionArguments::get_Names);
  return ElementsOf(names) == std::vector<String>{u"Raster"} && arguments->GetValue(u"Raster", &input) == S_OK;
}

// Replaces results of Identity functions among the arguments by the inputs of these functions.
static bool RemoveIdentityFunctions(IRasterFunctionArguments& arguments) {
  bool hasChanged = false;
  for (const String& name : ElementsOf(CallGetter(&arguments, &IRasterFunctionArguments::get_Names))) {
    Variant value, input;
    arguments.GetValue(name.c_str(), &value);
    if (!IsIdentityResult(value, input)) continue;
    arguments.PutValue(name.c_str(), input);
    hasChanged = true;
  }
  return hasChanged;
}

constexpr GUID CLSID_ExtractBandFunction = "F9FE7BB2-8910-4B5A-BCB5-FE990BD3E517"_guid;

// Returns the bands that an ExtractBand selects; empty unless its only arguments are a raster and a fixed list of
// indices.
static std::vector<std::int32_t> ExtractedBands(BasicFunctionArguments* arguments) {
  if (!arguments || arguments->About().function != CLSID_ExtractBandFunction) return {};
  if (arguments->Has(u"BandNames") || arguments->Has(u"BandWavelengths")) return {};
  ComPtr<IUnknown> list;
  arguments->GetObject(u"BandIDs", &list);
  return ElementsOf(list.Query<ILongArray>());
}

// Returns the arguments of the ExtractBand in a dataset's name or a template; null for any other value.
static ComPtr<BasicFunctionArguments> ExtractBandArgumentsOf(const VARIANT& value) {
  if (const auto name = PlainResultOf(CLSID_ExtractBandFunction, value))
    return name->Chain().arguments.Query<BasicFunctionArguments>();
  FunctionParts parts;
  rstPixelType type = rstUnknown;
  if (!GetFunctionParts(ObjectOf<IRasterFunctionTemplate>(value), parts) || !parts.function) return nullptr;
  parts.function->get_PixelType(&type);
  return type < 0 ? parts.arguments.Query<BasicFunctionArguments>() : nullptr;
}

// If an ExtractBand reads another one, lets it read that one's input directly. An index outside the inner list stands
// for the nearest one in it, as without merging, so that the pixels stay the same.
static bool MergeExtractions(BasicFunctionArguments& outer) {
  Variant input;
  outer.GetValue(u"Raster", &input);
  const std::vector<std::int32_t> outerBands = ExtractedBands(&outer);
  const ComPtr<BasicFunctionArguments> inner = outerBands.empty() ? nullptr : ExtractBandArgumentsOf(input);
  const std::vector<std::int32_t> innerBands = ExtractedBands(inner);
  if (innerBands.empty() || inner->GetValue(u"Raster", &input) != S_OK) return false;
  const auto last = static_cast<std::int32_t>(innerBands.size()) - 1;
  std::vector<std::int32_t> merged;
  for (const std::int32_t band : outerBands)
    merged.push_back(innerBands[static_cast<std::size_t>(std::clamp(band, 0, last))]);
  outer.PutValue(u"Raster", input);
  outer.PutValue(u"BandIDs", Variant(MakeLongArray(merged)));
  // The indices now refer to the inner function's input, so its action for missing bands applies.
  outer.PutValue(u"MissingBandAction", Variant(inner->Get<std::int32_t>(u"MissingBandAction")));
  return true;
}

// Changes a copy of the arguments, because other datasets may read the functions below.
HRESULT FunctionRasterDataset::Simplify() {
  return Guard([&]() -> HRESULT {
    ComPtr<IUnknown> arguments;
    RETURN_IF_FAILED(CloneWithSharedPixels(Chain().arguments, arguments));
    bool hasChanged = false;
    const ForeachOperator simplify{.operate = [&](IUnknown* object) {
      if (const auto holder = Query<IRasterFunctionArguments>(object))
        hasChanged = RemoveIdentityFunctions(*holder) || hasChanged;
      if (const auto holder = Query<BasicFunctionArguments>(object))
        hasChanged = MergeExtractions(*holder) || hasChanged;
      return S_OK;
    }};
    RETURN_IF_FAILED(ForeachDatasetName(arguments, simplify));
    if (!hasChanged) return S_FALSE;
    StoredChain simplified = Chain();
    simplified.arguments = arguments;
    PutChain(simplified);
    return Refresh();
  });
}

// ---- searches

HRESULT FunctionRasterDataset::get_MemberDatasets(IArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    const ComPtr<IArray> members = MakeObjectArray();
    RETURN_IF_FAILED(ForeachDataset(Identity(), Members::All, [&](BasicRasterDataset& member) {
      return Query<IFunctionRasterDataset>(member.Identity()) ? S_OK : members->Add(member.Identity());
    }));
    return CopyToOut(members, out);
  });
}

HRESULT FunctionRasterDataset::get_MemberDatasetNames(IArray** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IArray> members;
    RETURN_IF_FAILED(get_MemberDatasets(&members));
    const ComPtr<IArray> names = MakeObjectArray();
    for (const ComPtr<IUnknown>& member : ElementsOf(members))
      if (ComPtr<IName> name; Succeeded(member.Query<IDataset>()->get_FullName(&name))) names->Add(name);
    return CopyToOut(names, out);
  });
}

HRESULT FunctionRasterDataset::FindMemberFunctionsByCLSID(const GUID& clsid, IArray** out) {
  return tovi::FindMemberFunctionsByCLSID(Identity(), clsid, out);
}
HRESULT FunctionRasterDataset::FindMemberFunctionsByName(const char16_t* name, IArray** out) {
  return tovi::FindMemberFunctionsByName(Identity(), name, out);
}
HRESULT FunctionRasterDataset::FindMemberFunctionsArgumentsByCLSID(const GUID& clsid, IArray** out) {
  return tovi::FindMemberFunctionsArgumentsByCLSID(Identity(), clsid, out);
}

// ---- resolutions

HRESULT FunctionRasterDataset::get_MaximumPyramidLevel(std::int32_t* out) {
  const ReadLock hold;
  return m_info ? m_info->get_MaximumPyramidLevel(out) : BasicRasterDataset::get_MaximumPyramidLevel(out);
}
HRESULT FunctionRasterDataset::get_FirstPyramidLevel(std::int32_t* out) {
  const ReadLock hold;
  return m_info ? m_info->get_FirstPyramidLevel(out) : BasicRasterDataset::get_FirstPyramidLevel(out);
}

ComPtr<IMultiresolutionRasterDataset> FunctionRasterDataset::FirstMultiresolutionInput() {
  const ReadLock hold;
  if (const auto function = m_function.Query<BasicFunction>()) {
    for (const ComPtr<Raster>& input : function->Inputs())
      if (auto found = Query<IMultiresolutionRasterDataset>(input->view.Dataset())) return found;
    return nullptr;
  }
  ComPtr<IMultiresolutionRasterDataset> first;
  ForeachDataset(Identity(), Members::Direct, [&](BasicRasterDataset& input) {
    first = Query<IMultiresolutionRasterDataset>(input.Identity());
    return first ? E_ABORT : S_OK;
  });
  return first;
}

HRESULT FunctionRasterDataset::GetCellSizeRange(double* smallest, double* largest) {
  if (!smallest || !largest) return E_POINTER;
  const ReadLock hold;
  if (!m_info) return E_PENDING;  // not bound
  std::int32_t firstLevel = 0, lastLevel = 0;
  get_FirstPyramidLevel(&firstLevel);
  get_MaximumPyramidLevel(&lastLevel);
  if (lastLevel < firstLevel) {
    const Grid grid{m_about.extent, m_about.native.columns, m_about.native.rows, nullptr};
    *smallest = *largest = (grid.CellWidth() + grid.CellHeight()) / 2;
    return S_OK;
  }
  *smallest = *largest = 0;
  const auto input = FirstMultiresolutionInput();
  return input ? input->GetCellSizeRange(smallest, largest) : S_OK;
}

HRESULT FunctionRasterDataset::ShowAllItems(bool all) {
  const EditScope edit;
  // A new serial number prevents the use of cached blocks, which may lack some items.
  if (m_readsAllMosaicItems.exchange(all) != all) m_about.serial = Description().serial;
  return S_OK;
}

}  // namespace tovi
