#include "platform/python/bridge/Imports.h"

#include <algorithm>
#include <map>

#include "platform/python/PythonModules.h"

namespace tovi::python {
namespace {

std::recursive_mutex importing;
thread_local const std::string* folderOfThread = nullptr;

// The folder of each module that was imported from beside another one. The interpreter's lock guards it.
std::map<std::string, std::string>& ImportedFrom() {
  static std::map<std::string, std::string> folders;
  return folders;
}

py::dict Modules() { return py::module_::import("sys").attr("modules"); }

bool IsBelow(const std::string& path, const std::string& folder) {
  return path.size() > folder.size() && path.starts_with(folder) && path[folder.size()] == '/';
}
bool IsBelowAny(const std::string& path) {
  if (folderOfThread && IsBelow(path, *folderOfThread)) return true;
  return std::ranges::any_of(ImportedFrom(), [&](const auto& module) { return IsBelow(path, module.second); });
}

// Python asks this before its own finder of files. `path` is that of the package around the module, or None.
py::object FindModule(const py::str& name, py::object path, const py::object& target) {
  if (path.is_none()) {
    if (!folderOfThread) return py::none();
    path = py::make_tuple(*folderOfThread);
  }
  const py::object found =
      py::module_::import("importlib.machinery").attr("PathFinder").attr("find_spec")(name, path, target);
  if (found.is_none() || !py::isinstance<py::str>(found.attr("origin"))) return found;
  const auto file = found.attr("origin").cast<std::string>();
  if (IsBelowAny(file) && TrustedModule(FromUtf8(file)).empty())
    throw py::import_error(file + " leads into a folder that is not trusted to run code.");
  return found;
}

void PutFinder() {
  static bool isThere = false;  // under the interpreter's lock
  if (std::exchange(isThere, true)) return;
  const py::object finder = py::module_::import("types").attr("SimpleNamespace")();
  finder.attr("find_spec") =
      py::cpp_function(FindModule, py::arg("name"), py::arg("path") = py::none(), py::arg("target") = py::none());
  // What is built into Python comes first, as always.
  py::list finders = py::module_::import("sys").attr("meta_path");
  finders.insert(py::len(finders) > 0 ? py::len(finders) - 1 : 0, finder);
}

std::string FileOf(py::handle module) {
  const py::object file = py::getattr(module, "__file__", py::none());
  return py::isinstance<py::str>(file) ? file.cast<std::string>() : std::string();
}

}  // namespace

ImportsFrom::ImportsFrom(const std::string& folder)
    : m_lock(importing, std::defer_lock), m_outer(folderOfThread), m_folder(folder) {
  {
    const py::gil_scoped_release release;  // the thread that imports needs the interpreter
    m_lock.lock();
  }
  PutFinder();
  py::module_::import("importlib").attr("invalidate_caches")();  // files may have come just now
  // Another folder may have a module of the same name.
  const py::dict modules = Modules();
  for (const auto& [name, from] : ImportedFrom())
    if (from != m_folder && modules.contains(name)) m_others[py::str(name)] = modules.attr("pop")(name);
  folderOfThread = &m_folder;
}

ImportsFrom::~ImportsFrom() {
  folderOfThread = m_outer;
  try {
    const py::dict modules = Modules();
    for (const auto& [key, module] : modules.attr("copy")().cast<py::dict>())
      if (const auto name = key.cast<std::string>(); !name.starts_with(ownModules) && IsBelow(FileOf(module), m_folder))
        ImportedFrom()[name] = m_folder;
    for (const auto& [name, module] : m_others)
      if (!modules.contains(name)) modules[name] = module;
  } catch (py::error_already_set&) {  // the module has put something else in their place
  }
}

}  // namespace tovi::python
