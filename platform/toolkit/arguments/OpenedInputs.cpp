#include "platform/toolkit/arguments/OpenedInputs.h"

#include <pthread.h>

#include "platform/host/rasters/RasterBand.h"
#include "platform/host/tables/Table.h"
#include "platform/runtime/Digest.h"
#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

// The identity of an object, or a path.
using InputKey = std::pair<ComPtr<IUnknown>, String>;

// The contents of a chain when it was opened, to notice later changes. Inputs inside the chain that were already open
// have their own states, so that a deep chain is not stored again for each of its levels.
struct ChainState {
  std::vector<Variant> values;
  std::map<ComPtr<IUnknown>, std::int64_t> members;  // the open inputs, with the serial number of their opening
};
struct OpenedInput {
  ComPtr<Raster> raster;
  ChainState state;
  std::int64_t serial;
};

thread_local int depth = 0;
thread_local std::map<InputKey, OpenedInput> opened;
thread_local std::map<String, ComPtr<Raster>> chains;  // by a digest of their contents
thread_local std::int64_t openings = 0;                // the serial number of the last opening
thread_local std::map<InputKey, ComPtr<ITable>> tables;

// A document contains a separate name object for each use of a file, so files are compared by their paths.
InputKey KeyOf(const Variant& input) {
  if (input.vt == VT_BSTR) return {nullptr, String(View(input.bstrVal))};
  if (String path = PathOfName(input); !path.empty()) return {nullptr, std::move(path)};
  return {ObjectOf<IUnknown>(input), {}};
}

// The name of a raster refers to the table of its classes, but its path does not refer to a table.
InputKey TableKeyOf(const Variant& input) {
  return {ObjectOf<IUnknown>(input), input.vt == VT_BSTR ? String(View(input.bstrVal)) : String()};
}

// Returns the objects of a chain and their values, down to the inputs that are already open. A function may change the
// values in a template and open it again, for instance for each item of a collection.
template <class IsOpenInput>
std::vector<Variant> ValuesDownTo(IUnknown* chain, const IsOpenInput& isOpenInput) {
  std::vector<Variant> values;
  const auto addValuesOf = [&](IUnknown* object) {
    values.emplace_back(object);
    if (!IsSameObject(object, chain) && isOpenInput(Query<IUnknown>(object))) return S_FALSE;
    if (const auto arguments = Query<IRasterFunctionArguments>(object)) {
      const ComPtr<IVariantArray> held = CallGetter(arguments, &IRasterFunctionArguments::get_Values);
      for (const Variant& value : ElementsOf(held)) values.push_back(value);
    } else if (const auto variable = Query<IRasterFunctionVariable>(object);
               variable && !variable.Query<IRasterFunctionTemplate>()) {
      variable->get_Value(&values.emplace_back());
    }
    return S_OK;
  };
  ForeachDatasetName(chain, {.beforeOperate = addValuesOf});
  return values;
}

ChainState CurrentState(IUnknown* chain) {
  ChainState state;
  state.values = ValuesDownTo(chain, [&](const ComPtr<IUnknown>& object) {
    const auto known = opened.find({object, {}});
    if (known == opened.end()) return false;
    state.members.emplace(object, known->second.serial);
    return true;
  });
  return state;
}

// A digest of a function and its arguments, including the datasets of inputs that are already open. It finds equal
// chains, because a document contains separate objects for each use of a chain.
class ChainDigest {
 public:
  // Empty if the chain cannot be compared with others.
  static String Of(IUnknown* chain) {
    ChainDigest contents;
    return contents.AddChain(chain) ? GetDigest(contents.m_stream) : String();
  }

 private:
  bool AddChain(IUnknown* chain) {
    FunctionParts parts;
    if (!GetFunctionParts(chain, parts)) return false;
    const auto function = parts.function.Query<ILibraryFunction>();
    const auto arguments = parts.arguments.Query<IRasterFunctionArguments>();
    if (!arguments || !function || !function->WriteIdentity(m_stream)) return false;
    const ComPtr<IStringArray> names = CallGetter(arguments, &IRasterFunctionArguments::get_Names);
    const ComPtr<IVariantArray> values = CallGetter(arguments, &IRasterFunctionArguments::get_Values);
    return AddValues(ValuesOf(names, values)) && AddValues(ValuesOf(parts.properties));
  }
  bool AddValues(const NamedValues& values) {
    return std::ranges::all_of(values, [&](const auto& named) {
      const auto& [name, value] = named;
      Write(m_stream, name);
      return AddValue(value);
    });
  }
  bool AddValue(const Variant& given) {
    const Variant value = Dereference(given);
    const auto object = ObjectOf<IUnknown>(value);
    if (!object) return Succeeded(WriteVariant(m_stream, value));
    if (const auto known = opened.find({object, {}}); known != opened.end()) {
      for (const BandOf& band : known->second.raster->view.bands) Write(m_stream, band.dataset->About().serial);
      return true;
    }
    if (const String path = PathOfName(value); !path.empty()) return Succeeded(Write(m_stream, path));
    if (object.Query<Raster>() || object.Query<BasicRasterDataset>()) return Succeeded(Write(m_stream, object.Get()));
    const auto elements = object.Query<IVariantArray>();
    if (!elements) return AddChain(object);
    const std::vector<Variant> all = ElementsOf(elements.Get());
    Write(m_stream, all.size());
    return std::ranges::all_of(all, [&](const Variant& element) { return AddValue(element); });
  }

  const ComPtr<IStream> m_stream = CreateMemoryStream();
};

bool IsSameValue(const Variant& a, const Variant& b) {
  if (a.vt != b.vt) return false;
  if (a.vt == VT_UNKNOWN) return ObjectOf<IUnknown>(a) == ObjectOf<IUnknown>(b);
  return (a.vt == VT_R8 && std::isnan(a.dblVal) && std::isnan(b.dblVal)) || IsEqual(a, b);
}

// Whether an input and everything that it reads are unchanged since it was opened.
bool IsCurrent(const InputKey& key, const OpenedInput& input, std::set<ComPtr<IUnknown>>& checked) {
  if (key.first && !checked.insert(key.first).second) return true;
  const ChainState& state = input.state;
  const auto isOpenInput = [&](const ComPtr<IUnknown>& object) { return state.members.contains(object); };
  return std::ranges::equal(state.values, ValuesDownTo(key.first, isOpenInput), IsSameValue) &&
         std::ranges::all_of(state.members, [&](const auto& member) {
           const InputKey memberKey{member.first, {}};
           const auto known = opened.find(memberKey);
           return known != opened.end() && known->second.serial == member.second &&
                  IsCurrent(memberKey, known->second, checked);
         });
}

ComPtr<Raster> CopyForAnotherReader(const Raster& raster) {
  for (const BandOf& band : raster.view.bands) band.dataset->hasSeveralReaders = true;
  return raster.Copy();
}

}  // namespace

String PathOfName(const VARIANT& value) {
  const auto name = ObjectOf<IRasterDatasetName>(value);
  BString path;
  const bool isFile = name && !name.Query<IRasterBandName>() && !name.Query<IFunctionRasterDatasetName>() &&
                      name.Query<IName>()->get_NameString(&path) == S_OK;
  return isFile ? String(path.Text()) : String();
}

// Whether at most a quarter of the thread's stack is left. Its size depends on the host.
static bool IsStackShort() noexcept {
  struct Stack {
    void* end = nullptr;
    std::size_t size = 0;
    Stack() noexcept {
      pthread_attr_t attributes;
      if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
      pthread_attr_getstack(&attributes, &end, &size);
      pthread_attr_destroy(&attributes);
    }
  };
  thread_local const Stack stack;
  const auto* stackPosition = static_cast<const char*>(__builtin_frame_address(0));
  return static_cast<std::size_t>(stackPosition - static_cast<const char*>(stack.end)) <= stack.size / 4;
}

OpeningScope::OpeningScope() noexcept { ++depth; }
OpeningScope::~OpeningScope() {
  if (--depth > 0) return;
  opened.clear();
  chains.clear();
  tables.clear();
}

bool OpeningScope::IsTooDeep() noexcept {
  constexpr int deepest = 300;  // the limit of XML documents
  return depth > deepest || IsStackShort();
}
int OpeningScope::Depth() noexcept { return depth; }

bool IsOpened(const Variant& input) { return opened.contains(KeyOf(input)); }

HRESULT OpenOnce(const Variant& input, const std::function<HRESULT(ComPtr<Raster>&)>& open, ComPtr<Raster>& out,
                 rstPixelType requestedType) {
  if (depth == 0) return open(out);
  InputKey key = KeyOf(input);
  if (requestedType != rstUnknown) key.second += PixelTypeName(requestedType);
  std::set<ComPtr<IUnknown>> checked;
  if (const auto known = opened.find(key); known != opened.end() && IsCurrent(key, known->second, checked)) {
    out = CopyForAnotherReader(*known->second.raster);
    return S_OK;
  }
  RETURN_IF_FAILED(open(out));
  if (const String digest = key.first && key.second.empty() ? ChainDigest::Of(key.first) : String(); !digest.empty()) {
    const auto [known, isNew] = chains.emplace(digest, out);
    if (isNew) known->second = out->Copy();  // its first reader may change the view
    else out = CopyForAnotherReader(*known->second);
  }
  // This comes after opening, because Bind may change its own arguments.
  opened.insert_or_assign(key, OpenedInput{out->Copy(), CurrentState(key.first), ++openings});
  return S_OK;
}

HRESULT OpenTableOnce(const Variant& input, const std::function<HRESULT(ComPtr<ITable>&)>& open, ComPtr<ITable>& out) {
  if (depth == 0) return open(out);
  const InputKey key = TableKeyOf(input);
  if (const auto known = tables.find(key); known != tables.end()) {
    out = known->second;
    return S_OK;
  }
  RETURN_IF_FAILED(open(out));
  tables.emplace(key, out);
  return S_OK;
}

bool IsOpenedTable(const Variant& input) { return tables.contains(TableKeyOf(input)); }

}  // namespace tovi
