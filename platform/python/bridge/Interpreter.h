// The only Python interpreter of the process. It starts when the first Python class is loaded. When the process ends,
// it does what Python does at its end, but it is not destroyed, because the library may still refer to its objects.
#pragma once

#include <pybind11/embed.h>
#include <pybind11/numpy.h>

#include "platform/runtime/Text.h"

namespace tovi::python {

namespace py = pybind11;

void StartInterpreter();
void AddLibraryModule();  // what Python imports as `quarnel`
void DropClasses();       // of all functions, when the process ends

// Returns an object of guidance.py, which explains mistakes to the authors of classes.
py::object Guidance(const char* name);

// Stores the exception in the thread's error information: its place in the files of the class, and its last line.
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

// Calls an object of the library without the interpreter's lock, because the object may wait for another thread that
// needs this lock.
template <class Body>
auto WithoutLock(Body&& body) {
  const py::gil_scoped_release release;
  return body();
}

inline py::str ToPython(TextView text) { return py::str(ToUtf8(text)); }

}  // namespace tovi::python
