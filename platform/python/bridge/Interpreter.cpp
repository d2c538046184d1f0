#include "platform/python/bridge/Interpreter.h"

#include <cstdlib>
#include <mutex>

#include "platform/python/PythonModules.h"
#include "platform/runtime/ErrorInfo.h"

#ifndef __has_feature  // gcc
#define __has_feature(name) 0
#endif

namespace tovi::python {

extern const char* const guidance;  // the text of guidance.py

constexpr bool checksLeaks = __has_feature(address_sanitizer);

static void Check(const PyStatus& status) {
  if (PyStatus_Exception(status)) throw std::runtime_error(status.err_msg ? status.err_msg : "Python does not start.");
}

// The settings of the process's environment are for other programs, and its signals belong to the host.
static void Initialize() {
  PyPreConfig before;
  PyPreConfig_InitIsolatedConfig(&before);
  before.utf8_mode = 1;
  if (checksLeaks) before.allocator = PYMEM_ALLOCATOR_MALLOC;  // Python's own pools would hide what leads to an object
  Check(Py_PreInitialize(&before));

  PyConfig config;
  PyConfig_InitIsolatedConfig(&config);
  config.write_bytecode = 0;                                                      // a user's folder stays as it is
  Check(PyConfig_SetBytesString(&config, &config.program_name, PYTHON_PROGRAM));  // its packages are found by this
  const PyStatus status = Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
  Check(status);
}

// pybind11 keeps numpy's functions in a static variable of a function. Threads that made it at the same time would wait
// for each other: one for the variable with Python's lock, the other, which imports numpy, for that lock.
static void FindNumpy() {
  try {
    py::dtype::of<double>();
    Guidance("METHODS");
  } catch (const py::error_already_set&) {
    // The first use of pixels tries again, and tells why.
  }
}

static py::cpp_function IsOwnFile() {
  return {[](const std::string& path) { return !TrustedModule(FromUtf8(path)).empty(); }};
}

static void EndWork() {
  const py::gil_scoped_acquire lock;
  try {
    Guidance("end")(py::cpp_function(DropClasses), IsOwnFile());
  } catch (py::error_already_set& error) {
    error.discard_as_unraisable("the end of Python");
  }
}

py::object Guidance(const char* name) {
  const auto module = py::module_::import("quarnel");
  if (!py::hasattr(module, name)) py::exec(guidance, module.attr("__dict__"));
  return module.attr(name);
}

void StartInterpreter() {
  static std::once_flag once;
  std::call_once(once, [] {
    const bool isOurs = !Py_IsInitialized();  // else the host is a Python program itself
    if (isOurs) Initialize();
    // pybind11 sets itself up with its first module, and must not do so on a thread that Python does not know yet.
    const PyGILState_STATE state = PyGILState_Ensure();
    py::module_::import("quarnel");
    FindNumpy();
    PyGILState_Release(state);
    if (!isOurs) return;
    PyEval_SaveThread();
    std::atexit(EndWork);
  });
}

HRESULT ChainException(const py::error_already_set& error) {
  try {
    const py::object trace = error.trace() ? error.trace() : py::object(py::none());
    const py::object place = Guidance("place_of")(error.value(), trace, IsOwnFile());
    const py::str where = place.is_none() ? py::str("") : py::str("{}, line {}").format(*place);
    return ChainError(E_PYTHON, {}, FromUtf8(where.cast<std::string>()),
                      FromUtf8(Guidance("text_of")(error.value()).cast<std::string>()));
  } catch (const py::error_already_set&) {  // as without numpy
    return ChainError(E_PYTHON, {}, {}, FromUtf8(error.what()));
  }
}

}  // namespace tovi::python
