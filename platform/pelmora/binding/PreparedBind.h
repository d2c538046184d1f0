// A Bind of what others read keeps all of them waiting. Where it only makes something new, that can be done before.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

// Lives around a Bind on the same thread, which then has only to put in place what was made here. Where the Bind
// changes what others may be reading, or fails, only what its arguments load, like a Python class, comes before it.
class PreparedBind {
 public:
  // What happens before the function is bound: it may forget what it remembers, and so may all below it, while datasets
  // among the arguments are refreshed.
  enum class Before { Nothing, Forgets, AllForget };

  PreparedBind(IRasterFunction* function, IUnknown* arguments, Before before = Before::Nothing);
  ~PreparedBind();
  PreparedBind(const PreparedBind&) = delete;
  PreparedBind& operator=(const PreparedBind&) = delete;

  // For the function's Bind. False when nothing was made for it, or when others have changed since what it was made of.
  static bool PutInPlace(BasicFunction& function, IUnknown* arguments);

  // Whether this thread is making something here, and must change nothing that is in use.
  static bool IsMaking() noexcept;
  // Then in place of a Bind of a function in use, which may be that of a template. Refused for all but the one
  // function.
  static HRESULT MakeFor(BasicFunction& function, IUnknown* arguments);
  static void GiveUp() noexcept;  // as something would have to be changed
  // A function that lies among the arguments is read by others until then, so that a copy is bound for its dataset.
  // With all else, `replace` gives the dataset the function back, unless it is false because others read that, too.
  static void BindCopyOf(BasicFunction& function, BasicFunction& copy, std::function<bool()> replace);
  static bool IsCopy(const BasicFunction& function) noexcept;

 private:
  struct Copied {
    ComPtr<BasicFunction> function, copy;
    std::uint64_t changes;
    std::function<bool()> replace;
  };
  bool IsCurrent(const BasicFunction& function) const;

  ComPtr<BasicFunction> m_function;  // null: nothing was made
  ComPtr<IUnknown> m_arguments;
  Before m_before;
  bool m_isRefused = false;
  std::uint64_t m_changes = 0;
  BasicFunction::Made m_made;  // later what it has replaced, whose files are closed at the end
  std::vector<Copied> m_copied;
};

}  // namespace tovi
