// The one Python interpreter of the process. It starts with the first module. At the end of the process it runs what
// Python runs then, but stays, since the library may still hold objects of it.
#pragma once

#include <pybind11/embed.h>
#include <pybind11/numpy.h>

#include "platform/runtime/Text.h"

namespace tovi::python {

namespace py = pybind11;

void StartInterpreter();
void DropClasses();  // of all functions, as the process ends

// Something of guidance.py, which tells authors of classes what they have got wrong.
py::object Guidance(const char* name);

// Records the exception in the thread's error information: where in the class's files it was raised, and its last line.
HRESULT ChainException(const py::error_already_set& error);

// Runs `body` with the interpreter's lock. A Python exception becomes E_PYTHON.
template <class Body>
HRESULT WithPython(Body&& body) noexcept {
  return Guard([&]() -> HRESULT {
    StartInterpreter();
    const py::gil_scoped_acquire lock;
    try {
      return body();
    } catch (const py::error_already_set& error) {
      return ChainException(error);
    } catch (const py::builtin_exception& error) {  // raised by the bridge itself
      error.set_error();
      return ChainException(py::error_already_set());
    }
  });
}

// Asks an object of the library something without the interpreter's lock: the object may wait for another thread, and
// that one for the lock.
template <class Ask>
auto WithoutLock(Ask&& ask) {
  const py::gil_scoped_release release;
  return ask();
}

inline py::str ToPython(TextView text) { return py::str(ToUtf8(text)); }

}  // namespace tovi::python
