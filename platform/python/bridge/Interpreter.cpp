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

// Ignores Python's environment variables, which are for other programs, and leaves signals to the host.
static void Initialize() {
  PyPreConfig preConfig;
  PyPreConfig_InitIsolatedConfig(&preConfig);
  preConfig.utf8_mode = 1;
  // Python's own allocator would hide references from the leak checker.
  if (checksLeaks) preConfig.allocator = PYMEM_ALLOCATOR_MALLOC;
  Check(Py_PreInitialize(&preConfig));

  PyConfig config;
  PyConfig_InitIsolatedConfig(&config);
  config.write_bytecode = 0;  // writes no files into the user's folders
  // Python finds its packages by this path.
  Check(PyConfig_SetBytesString(&config, &config.program_name, PYTHON_PROGRAM));
  const PyStatus status = Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
  Check(status);
}

// Loads numpy in advance. pybind11 keeps numpy's functions in a static variable, and two threads that create it at the
// same time would wait for each other: one for the variable, and the other for Python's lock.
static void LoadNumpy() {
  try {
    py::dtype::of<double>();
    Guidance("METHODS");  // runs guidance.py, which imports numpy
  } catch (const py::error_already_set&) {
    // The first use of pixels tries again, and reports the reason.
  }
}

// Returns a Python function that tests whether a file belongs to a raster function, and not to a package.
static py::cpp_function MakeOwnFileTest() {
  return {[](const std::string& path) { return !TrustedModule(FromUtf8(path)).empty(); }};
}

static void EndPython() {
  const py::gil_scoped_acquire lock;
  try {
    Guidance("end")(py::cpp_function(DropClasses), MakeOwnFileTest());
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
    const bool isOurInterpreter = !Py_IsInitialized();  // otherwise the host is a Python program
    if (isOurInterpreter) Initialize();
    // pybind11 initializes itself with its first module. This must not happen on a thread that Python does not know
    // yet.
    const PyGILState_STATE state = PyGILState_Ensure();
    AddLibraryModule();
    LoadNumpy();
    PyGILState_Release(state);
    if (!isOurInterpreter) return;
    PyEval_SaveThread();
    std::atexit(EndPython);
  });
}

HRESULT ChainException(const py::error_already_set& error) {
  try {
    const py::object trace = error.trace() ? error.trace() : py::object(py::none());
    const py::object place = Guidance("place_of")(error.value(), trace, MakeOwnFileTest());
    const py::str where = place.is_none() ? py::str("") : py::str("{}, line {}").format(*place);
    return ChainError(E_PYTHON, {}, FromUtf8(where.cast<std::string>()),
                      FromUtf8(Guidance("text_of")(error.value()).cast<std::string>()));
  } catch (const py::error_already_set&) {  // for example, because numpy is missing
    return ChainError(E_PYTHON, {}, {}, FromUtf8(error.what()));
  }
}

}  // namespace tovi::python
