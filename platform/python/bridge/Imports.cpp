#include "platform/python/bridge/Imports.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "platform/python/PythonModules.h"

namespace tovi::python {
namespace {

std::recursive_mutex importing;
thread_local const std::string* folderOfThread = nullptr;

// A module that was imported from beside another one.
struct Helper {
  std::string folder, file;
  std::filesystem::file_time_type written;  // the file, when it was imported
};
// By their names. The interpreter's lock guards them.
std::map<std::string, Helper>& Helpers() {
  static std::map<std::string, Helper> helpers;
  return helpers;
}

std::filesystem::file_time_type TimeOf(const std::string& file) {
  std::error_code none;
  return std::filesystem::last_write_time(file, none);
}

py::dict Modules() { return py::module_::import("sys").attr("modules"); }

bool IsBelow(const std::string& path, const std::string& folder) {
  return path.size() > folder.size() && path.starts_with(folder) && path[folder.size()] == '/';
}
bool IsBelowAny(const std::string& path) {
  if (folderOfThread && IsBelow(path, *folderOfThread)) return true;
  return std::ranges::any_of(Helpers(), [&](const auto& helper) { return IsBelow(path, helper.second.folder); });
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
  for (const auto& [name, helper] : Helpers())
    if (helper.folder != m_folder && modules.contains(name)) m_others[py::str(name)] = modules.attr("pop")(name);
  DropChanged();
  folderOfThread = &m_folder;
}

// Modules of one folder may have taken values from each other, so all are imported anew when one has changed.
void ImportsFrom::DropChanged() const {
  const auto isOurs = [&](const auto& helper) { return helper.second.folder == m_folder; };
  const auto hasChanged = [&](const auto& helper) {
    return isOurs(helper) && TimeOf(helper.second.file) != helper.second.written;
  };
  if (std::ranges::none_of(Helpers(), hasChanged)) return;
  std::erase_if(Helpers(), [&](const auto& helper) {
    if (isOurs(helper)) Modules().attr("pop")(helper.first, py::none());
    return isOurs(helper);
  });
}

ImportsFrom::~ImportsFrom() {
  folderOfThread = m_outer;
  try {
    const py::dict modules = Modules();
    for (const auto& [key, module] : modules.attr("copy")().cast<py::dict>()) {
      const auto name = key.cast<std::string>();
      const std::string file = FileOf(module);
      if (name.starts_with(ownModules) || !IsBelow(file, m_folder)) continue;
      if (Helper& helper = Helpers()[name]; helper.file != file) helper = {m_folder, file, TimeOf(file)};
    }
    for (const auto& [name, module] : m_others)
      if (!modules.contains(name)) modules[name] = module;
  } catch (py::error_already_set&) {  // the module has put something else in their place
  }
}

}  // namespace tovi::python
