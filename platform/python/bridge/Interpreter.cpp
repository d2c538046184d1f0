#include "platform/python/bridge/Interpreter.h"

#include <mutex>

#include "platform/runtime/ErrorInfo.h"

#ifndef __has_feature  // gcc
#define __has_feature(name) 0
#endif

namespace tovi::python {
namespace {

constexpr bool checksLeaks = __has_feature(address_sanitizer);

void Check(const PyStatus& status) {
  if (PyStatus_Exception(status)) throw std::runtime_error(status.err_msg ? status.err_msg : "Python does not start.");
}

// The settings of the process's environment are for other programs, and its signals belong to the host.
void Initialize() {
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
void FindNumpy() {
  try {
    py::dtype::of<double>();
  } catch (const py::error_already_set&) {
    // The first use of pixels tries again, and tells why.
  }
}

}  // namespace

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
    if (isOurs) PyEval_SaveThread();
  });
}

HRESULT ChainException(const py::error_already_set& error) {
  const auto traceback = py::module_::import("traceback");
  const py::list lines = traceback.attr("format_exception_only")(error.type(), error.value());
  const py::list places = traceback.attr("extract_tb")(error.trace() ? error.trace() : py::object(py::none()));
  String place;
  if (!places.empty()) {
    const py::object last = places[places.size() - 1];
    place = FromUtf8(py::str(last.attr("filename")).cast<std::string>() + ", line " +
                     py::str(last.attr("lineno")).cast<std::string>());
  }
  const String message(Trim(FromUtf8(py::str(lines[lines.size() - 1]).cast<std::string>())));
  return ChainError(E_PYTHON, {}, place, message);
}

}  // namespace tovi::python
