#include "platform/pelmora/binding/PreparedBind.h"

#include <algorithm>
#include <set>

#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/arguments/FunctionDataset.h"
#include "platform/pelmora/arguments/SlowArguments.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

thread_local std::vector<PreparedBind*> prepared;

// Loads what arguments have to load. True when the Bind changes other functions, too, as these lie among the arguments
// and others may be reading them. Names are opened with functions of their own.
bool LoadArguments(IUnknown* arguments, PreparedBind::Inputs inputs) {
  bool changesOthers = false;
  std::set<ComPtr<IUnknown>> named;
  const auto visit = [&](IUnknown* object) {
    if (Query<BasicRasterDataset>(object)) {
      changesOthers |= inputs == PreparedBind::Inputs::Change && Query<IFunctionRasterDataset>(object);
      return S_FALSE;
    }
    if (const auto slow = Query<ISlowArguments>(object)) {
      slow->Prepare();
      changesOthers = true;
    }
    if (const auto name = Query<IFunctionRasterDatasetName>(object)) {
      ComPtr<IRasterFunction> function;
      name->get_Function(&function);
      named.insert(function.Query<IUnknown>());
    }
    changesOthers |= Query<IRasterFunction>(object) && !named.contains(Query<IUnknown>(object));
    return S_OK;
  };
  ForeachDatasetName(arguments, {.beforeOperate = visit});
  return changesOthers;
}

}  // namespace

PreparedBind::PreparedBind(IRasterFunction* function, IUnknown* arguments, Inputs inputs) : m_arguments(arguments) {
  prepared.push_back(this);
  const ReadHold hold;
  const auto own = Query<BasicFunction>(function);
  const HRESULT result = Guard([&] {
    if (LoadArguments(arguments, inputs) || !own || !own->m_isInUse || !own->About().make) return E_ABORT;
    m_bound = own->m_made.function;
    if (inputs == Inputs::Change) m_made.memory = own->NewMemory();
    return own->BindAnew(arguments, true, m_made);
  });
  if (Succeeded(result)) m_function = own;
  else m_made = {};
  ClearErrors();
}

PreparedBind::~PreparedBind() { std::erase(prepared, this); }

bool PreparedBind::PutInPlace(BasicFunction& function, IUnknown* arguments) noexcept {
  const auto own = std::ranges::find_if(prepared, [&](const PreparedBind* each) {
    return each->m_function == &function && IsSameObject(each->m_arguments.Get(), arguments);
  });
  if (own == prepared.end()) return false;
  PreparedBind& made = **own;
  made.m_function = nullptr;
  if (made.m_bound != function.m_made.function) return false;
  std::swap(function.m_made, made.m_made);
  return true;
}

}  // namespace tovi
