// While a function is being bound, all threads that read it have to wait. This does most of the work in advance.
#pragma once

#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// Create this object before a Bind on the same thread. It computes the result of the Bind, which then only has to put
// it in place. If the Bind fails, or would modify what other threads may be reading, this object only loads in advance
// what is slow to load for an argument, like a Python class (ISlowArguments).
class PreparedBind {
 public:
  // Which functions discard their memory (RememberingObject.h) before the Bind. If datasets among the arguments are
  // refreshed, all functions of the chain may do so.
  enum class Forgetting { None, Function, Chain };

  PreparedBind(IRasterFunction* function, IUnknown* arguments, Forgetting forgetting = Forgetting::None);
  ~PreparedBind();
  PreparedBind(const PreparedBind&) = delete;
  PreparedBind& operator=(const PreparedBind&) = delete;

  // Called by the function's Bind. Returns false if nothing was prepared, or if functions have changed since.
  static bool PutInPlace(BasicFunction& function, IUnknown* arguments);

  // Whether this thread is preparing a Bind, and must not modify anything in use.
  static bool IsPreparing() noexcept;
  // Computes the result of this Bind and keeps it for PutInPlace, without changing the function. Called instead of the
  // Bind of a function in use, which may be inside a template. Fails for all functions except the one that is being
  // prepared.
  static HRESULT PrepareFor(BasicFunction& function, IUnknown* arguments);
  static void GiveUp() noexcept;  // call this if the Bind would have to modify something in use
  // Other threads may be reading a function among the arguments, so a copy of it is bound for its dataset. When the
  // Bind is put in place, `returnOriginal` makes the dataset use the original again, which takes over the result of the
  // copy. It returns false if another dataset is using the original: then this dataset keeps the copy.
  static void BindCopyOf(BasicFunction& function, BasicFunction& copy, std::function<bool()> returnOriginal);
  static bool IsCopy(const BasicFunction& function) noexcept;

 private:
  struct Copied {
    ComPtr<BasicFunction> function, copy;
    std::uint64_t changeCount;
    std::function<bool()> returnOriginal;
  };
  bool IsCurrent(const BasicFunction& function) const;

  ComPtr<BasicFunction> m_function;  // null if nothing was prepared
  ComPtr<IUnknown> m_arguments;
  Forgetting m_forgetting;
  bool m_hasGivenUp = false;
  std::uint64_t m_changeCount = 0;         // of m_function, when the Bind was prepared
  BasicFunction::BindResult m_bindResult;  // after PutInPlace, the replaced one, whose files are closed at the end
  std::vector<Copied> m_copied;            // functions among the arguments
};

}  // namespace tovi
