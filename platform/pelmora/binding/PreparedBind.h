// A Bind of what others read keeps all of them waiting. Where it only makes something new, that can be done before.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

// Lives around a Bind on the same thread, which then has only to put in place what was made here. Where the Bind
// changes more than the function itself, or fails, only what its arguments load, like a Python class, comes before it.
class PreparedBind {
 public:
  // Whether datasets of functions among the arguments will be bound anew before this function is.
  enum class Inputs { Stay, Change };

  PreparedBind(IRasterFunction* function, IUnknown* arguments, Inputs inputs = Inputs::Stay);
  ~PreparedBind();
  PreparedBind(const PreparedBind&) = delete;
  PreparedBind& operator=(const PreparedBind&) = delete;

  // For the function's Bind. False when nothing was made for it, or when another thread has bound it since.
  static bool PutInPlace(BasicFunction& function, IUnknown* arguments) noexcept;

 private:
  ComPtr<BasicFunction> m_function;  // null: nothing was made
  ComPtr<IUnknown> m_arguments;
  std::shared_ptr<const RasterFunction> m_bound;  // before
  BasicFunction::Made m_made;                     // later what it has replaced, whose files are closed at the end
};

}  // namespace tovi
