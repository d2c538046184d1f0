#include "platform/pelmora/function/OpenedInputs.h"

#include <algorithm>
#include <map>

#include "platform/pelmora/chains/Chain.h"
#include "platform/pelmora/function/Template.h"

namespace tovi {
namespace {

// An object by its identity, or a path.
using InputKey = std::pair<ComPtr<IUnknown>, String>;

struct Opened {
  ComPtr<Raster> raster;
  std::vector<Variant> state;
};

thread_local int depth = 0;
thread_local std::map<InputKey, Opened> opened;

InputKey KeyOf(const Variant& input) {
  if (input.vt == VT_BSTR) return {nullptr, String(View(input.bstrVal))};
  return {ObjectOf<IUnknown>(input), {}};
}

// The objects of a chain and the values that they hold. A function may give a template new values and open it again,
// once for each item of a collection for example.
std::vector<Variant> StateOf(IUnknown* chain) {
  std::vector<Variant> state;
  const auto note = [&](IUnknown* object) {
    state.emplace_back(object);
    if (const auto arguments = Query<IRasterFunctionArguments>(object)) {
      ComPtr<IVariantArray> values;
      arguments->get_Values(&values);
      for (const Variant& value : ElementsOf(values)) state.push_back(value);
    } else if (const auto variable = Query<IRasterFunctionVariable>(object);
               variable && !variable.Query<IRasterFunctionTemplate>()) {
      variable->get_Value(&state.emplace_back());
    }
    return S_OK;
  };
  ForeachDatasetName(chain, {.beforeOperate = note});
  return state;
}

bool IsSameValue(const Variant& a, const Variant& b) {
  if (a.vt != b.vt) return false;
  if (a.vt == VT_UNKNOWN) return ObjectOf<IUnknown>(a) == ObjectOf<IUnknown>(b);
  return (a.vt == VT_R8 && std::isnan(a.dblVal) && std::isnan(b.dblVal)) || IsEqual(a, b);
}

}  // namespace

OpeningScope::OpeningScope() noexcept { ++depth; }
OpeningScope::~OpeningScope() {
  if (--depth == 0) opened.clear();
}

HRESULT OpenOnce(const Variant& input, const std::function<HRESULT(ComPtr<Raster>&)>& open, ComPtr<Raster>& out) {
  if (depth == 0) return open(out);
  const InputKey key = KeyOf(input);
  if (const auto known = opened.find(key);
      known != opened.end() && std::ranges::equal(known->second.state, StateOf(key.first), IsSameValue)) {
    out = known->second.raster->Copy();
    for (const BandOf& band : out->view.bands) band.dataset->hasSeveralReaders = true;
    return S_OK;
  }
  RETURN_IF_FAILED(open(out));
  opened[key] = {out->Copy(), StateOf(key.first)};  // after opening: a Bind may complete its own arguments
  return S_OK;
}

}  // namespace tovi
