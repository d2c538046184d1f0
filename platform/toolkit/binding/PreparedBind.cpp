#include "platform/toolkit/binding/PreparedBind.h"

#include "platform/parallel/HeldLock.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/SlowArguments.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/binding/RememberingObject.h"

namespace tovi {

static thread_local std::vector<PreparedBind*> preparedBinds;   // all objects of this thread
static thread_local PreparedBind* underConstruction = nullptr;  // the one whose constructor is running; or null

// Loads what the arguments have to load. Returns true if the Bind would also modify existing objects.
static bool LoadArguments(IUnknown* arguments, bool allForget) {
  bool modifiesObjects = false;
  const auto visit = [&](IUnknown* object) {
    if (Query<BasicRasterDataset>(object)) {
      modifiesObjects |= allForget;
      return S_FALSE;
    }
    if (const auto slow = Query<ISlowArguments>(object)) {
      slow->Prepare();
      modifiesObjects = true;  // an argument may have loaded a Python class, which gets its inputs during the Bind
    }
    modifiesObjects |= allForget && Query<IRememberingFunction>(object);
    return S_OK;
  };
  ForeachDatasetName(arguments, {.beforeOperate = visit});
  return modifiesObjects;
}

PreparedBind::PreparedBind(IRasterFunction* function, IUnknown* arguments, Forgetting forgetting)
    : m_forgetting(forgetting) {
  preparedBinds.push_back(this);
  // Two Binds may share objects that the first one completes, like the variables of a template.
  static std::mutex mutex;
  const HeldLock lock(mutex);
  ComPtr<IRasterFunction> innermost = function;
  while (const auto chain = innermost.Query<IRasterFunctionTemplate>()) chain->get_Function(&innermost);
  m_function = innermost.Query<BasicFunction>();
  const bool isTemplate = Query<IRasterFunctionTemplate>(function) != nullptr;
  PreparedBind* const outer = std::exchange(underConstruction, this);
  ComPtr<IErrorInfo> earlier;
  GetErrorInfo(&earlier);
  const HRESULT result = Guard([&] {
    const bool allForget = forgetting == Forgetting::Chain;
    if (LoadArguments(arguments, allForget) || (isTemplate && LoadArguments(Query<IUnknown>(function), allForget)) ||
        !m_function || !m_function->m_mayBeRead || !m_function->About().make)
      return E_ABORT;
    return isTemplate ? function->Bind(arguments) : PrepareFor(*m_function, arguments);
  });
  underConstruction = outer;
  if (Failed(result) || m_hasGivenUp || !m_arguments) {
    m_function = nullptr;
    m_bindResult = {};
    m_copied.clear();
  }
  SetErrorInfo(earlier);
}

PreparedBind::~PreparedBind() { std::erase(preparedBinds, this); }

bool PreparedBind::IsPreparing() noexcept { return underConstruction != nullptr; }
void PreparedBind::GiveUp() noexcept { underConstruction->m_hasGivenUp = true; }

HRESULT PreparedBind::PrepareFor(BasicFunction& function, IUnknown* arguments) {
  PreparedBind& current = *underConstruction;
  if (current.m_function != &function || current.m_arguments) return E_ABORT;
  current.m_arguments = arguments;
  current.m_changeCount = function.m_changeCount;
  if (current.m_forgetting != Forgetting::None) current.m_bindResult.memory = function.Memory(/*isNew=*/true);
  return function.BindAnew(arguments, /*isOnlyPreparing=*/true, current.m_bindResult);
}

void PreparedBind::BindCopyOf(BasicFunction& function, BasicFunction& copy, std::function<bool()> returnOriginal) {
  underConstruction->m_copied.push_back({&function, &copy, function.m_changeCount, std::move(returnOriginal)});
}

bool PreparedBind::IsCopy(const BasicFunction& function) noexcept {
  return underConstruction &&
         std::ranges::any_of(underConstruction->m_copied, [&](const Copied& each) { return each.copy == &function; });
}

bool PreparedBind::IsCurrent(const BasicFunction& function) const {
  return m_changeCount == function.m_changeCount && std::ranges::all_of(m_copied, [](const Copied& each) {
           return each.changeCount == each.function->m_changeCount;
         });
}

bool PreparedBind::PutInPlace(BasicFunction& function, IUnknown* arguments) {
  const auto found = std::ranges::find_if(preparedBinds, [&](const PreparedBind* each) {
    return each->m_function == &function && IsSameObject(each->m_arguments.Get(), arguments);
  });
  if (found == preparedBinds.end()) return false;
  PreparedBind& made = **found;
  made.m_function = nullptr;
  if (!made.IsCurrent(function)) return false;
  std::swap(function.m_bindResult, made.m_bindResult);
  if (!made.m_copied.empty()) made.m_bindResult = {};  // closes the datasets that were reading the functions
  for (const Copied& each : made.m_copied) {
    if (!each.returnOriginal()) continue;
    each.function->m_bindResult = std::move(each.copy->m_bindResult);
    each.function->m_arguments = each.copy->m_arguments;
    each.function->m_requestedOrChosenType = each.copy->m_requestedOrChosenType;
    each.function->SetMemory(each.copy->Memory(/*isNew=*/false));
    ++each.function->m_changeCount;
  }
  return true;
}

}  // namespace tovi
