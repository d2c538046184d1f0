#include "platform/python/PyModule.h"

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>

#include "platform/python/PythonModules.h"
#include "platform/python/bridge/Blocks.h"
#include "platform/python/bridge/Interpreter.h"
#include "platform/python/bridge/Values.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"

namespace tovi::python {
namespace {

// ---- imports from the folder of a module

constexpr const char* loadedFilePrefix = "_quarnel_module_";  // of the names that loaded files get in Python

// While this object exists, imports in this thread search the folder first. If a file there is a link to another
// folder, that folder must be trusted, too. Only one thread at a time can have such a folder, and the others wait.
class ImportFolder : NotCopied {
 public:
  explicit ImportFolder(const std::string& folder);
  ~ImportFolder();

 private:
  void DropModulesIfOneChanged() const;

  std::unique_lock<std::recursive_mutex> m_lock;
  const std::string* const m_outerFolder;  // folder of the import that caused this one
  const std::string m_folder;
  py::dict m_modulesOfOtherFolders;  // modules from other folders, which are put back at the end
};

std::recursive_mutex importing;
thread_local const std::string* folderOfThread = nullptr;

// A module that another one has imported from its folder.
struct ImportedModule {
  std::string folder, file;
  std::filesystem::file_time_type written;  // modification time of the file when it was imported
};
// The imported modules by name. Guarded by the interpreter's lock. Like all variables that EndPython may use, it exists
// since the library was loaded, so that it is destroyed after EndPython.
std::map<std::string, ImportedModule> importedModules;

std::filesystem::file_time_type TimeOf(const std::string& file) {
  std::error_code none;
  return std::filesystem::last_write_time(file, none);
}

py::dict Modules() { return py::module_::import("sys").attr("modules"); }

bool IsBelow(const std::string& path, const std::string& folder) {
  return path.size() > folder.size() && path.starts_with(folder) && path[folder.size()] == '/';
}
bool IsBelowModuleFolder(const std::string& path) {
  if (folderOfThread && IsBelow(path, *folderOfThread)) return true;
  return std::ranges::any_of(importedModules,
                             [&](const auto& imported) { return IsBelow(path, imported.second.folder); });
}

// Python calls this before its own search for files. `path` is that of the package that contains the module, or None.
py::object FindModule(const py::str& name, py::object path, const py::object& target) {
  if (path.is_none()) {
    if (!folderOfThread) return py::none();
    path = py::make_tuple(*folderOfThread);
  }
  const py::object found =
      py::module_::import("importlib.machinery").attr("PathFinder").attr("find_spec")(name, path, target);
  if (found.is_none() || !py::isinstance<py::str>(found.attr("origin"))) return found;
  const auto file = found.attr("origin").cast<std::string>();
  if (IsBelowModuleFolder(file) && TrustedModule(FromUtf8(file)).empty())
    throw py::import_error(file + " leads to a folder that is not trusted to run code.");
  return found;
}

void InstallFinder() {
  static bool isInstalled = false;  // guarded by the interpreter's lock
  if (std::exchange(isInstalled, true)) return;
  const py::object finder = py::module_::import("types").attr("SimpleNamespace")();
  finder.attr("find_spec") =
      py::cpp_function(FindModule, py::arg("name"), py::arg("path") = py::none(), py::arg("target") = py::none());
  // Searches after Python's built-in modules, and before the last finder, which is Python's search for files.
  py::list finders = py::module_::import("sys").attr("meta_path");
  finders.insert(py::len(finders) > 0 ? py::len(finders) - 1 : 0, finder);
}

std::string FileOf(py::handle module) {
  const py::object file = py::getattr(module, "__file__", py::none());
  return py::isinstance<py::str>(file) ? file.cast<std::string>() : std::string();
}

ImportFolder::ImportFolder(const std::string& folder)
    : m_lock(importing, std::defer_lock), m_outerFolder(folderOfThread), m_folder(folder) {
  {
    const py::gil_scoped_release release;  // the thread that holds the lock needs the interpreter for its import
    m_lock.lock();
  }
  InstallFinder();
  py::module_::import("importlib").attr("invalidate_caches")();  // there may be new files
  // Removes the modules of other folders, because this folder may have modules with the same names.
  const py::dict modules = Modules();
  for (const auto& [name, imported] : importedModules)
    if (imported.folder != m_folder && modules.contains(name))
      m_modulesOfOtherFolders[py::str(name)] = modules.attr("pop")(name);
  DropModulesIfOneChanged();
  folderOfThread = &m_folder;
}

// Modules of one folder may have copied values from each other, so all are imported again if one has changed.
void ImportFolder::DropModulesIfOneChanged() const {
  const auto isOurs = [&](const auto& imported) { return imported.second.folder == m_folder; };
  const auto hasChanged = [&](const auto& imported) {
    return isOurs(imported) && TimeOf(imported.second.file) != imported.second.written;
  };
  if (std::ranges::none_of(importedModules, hasChanged)) return;
  std::erase_if(importedModules, [&](const auto& imported) {
    if (isOurs(imported)) Modules().attr("pop")(imported.first, py::none());
    return isOurs(imported);
  });
}

ImportFolder::~ImportFolder() {
  folderOfThread = m_outerFolder;
  try {
    const py::dict modules = Modules();
    for (const auto& [key, module] : modules.attr("copy")().cast<py::dict>()) {
      const auto name = key.cast<std::string>();
      const std::string file = FileOf(module);
      if (name.starts_with(loadedFilePrefix) || !IsBelow(file, m_folder)) continue;
      if (ImportedModule& imported = importedModules[name]; imported.file != file)
        imported = {m_folder, file, TimeOf(file)};
    }
    for (const auto& [name, module] : m_modulesOfOtherFolders)
      if (!modules.contains(name)) modules[name] = module;
  } catch (py::error_already_set&) {  // the module has replaced entries of sys.modules
  }
}

// ---- modules

py::bytes SourceOf(const String& file) {
  std::vector<char> bytes;
  if (const HRESULT result = ReadFile(file, bytes); Failed(result)) throw ResultError(result);
  return {bytes.data(), bytes.size()};
}

// Loads the file as a new module with its own name. The source is always read again, without Python's cache.
py::object RunFile(const String& file) {
  static std::atomic<std::int32_t> count{0};
  const py::module_ util = py::module_::import("importlib.util");
  const py::str name(loadedFilePrefix + std::to_string(++count)), path(ToFileName(file));
  const py::object modules = py::module_::import("sys").attr("modules");
  const bool isSource = HasExtension(file, u"py");
  py::object spec = util.attr("spec_from_file_location")(name, path);
  if (spec.is_none()) throw py::import_error("Python has no way to load this kind of file.");
  const py::object module = util.attr("module_from_spec")(spec);
  modules[name] = module;  // classes search here for their module
  // Clears the module's names when it becomes garbage, so that its files are closed properly.
  module.attr("__dict__")["__ending__"] = Guidance("Ending")(module.attr("__dict__"));
  const ImportFolder folder(ToFileName(FolderOf(file)));
  try {
    if (isSource)
      py::module_::import("builtins")
          .attr("exec")(py::module_::import("builtins").attr("compile")(SourceOf(file), path, "exec"),
                        module.attr("__dict__"));
    else spec.attr("loader").attr("exec_module")(module);
  } catch (...) {
    modules.attr("pop")(name, py::none());
    throw;
  }
  return module;
}

std::vector<py::object> ElementsToPython(IArray* array, py::object (*convert)(const ComPtr<IUnknown>&)) {
  std::vector<py::object> objects;
  for (const ComPtr<IUnknown>& element : ElementsOf(array)) {
    const auto list = element.Query<IArray>();
    if (!list) {
      objects.push_back(convert(element));
      continue;
    }
    py::list inner;
    for (const py::object& object : ElementsToPython(list, convert)) inner.append(object);
    objects.push_back(inner);
  }
  return objects;
}

py::object BlockToPython(const ComPtr<IUnknown>& element) {
  const auto block = element.Query<PixelBlock>();
  return block ? py::cast(Block(block, /*isOutput=*/false)) : py::none();
}
// A dict that lists its names if a class looks up a missing one.
py::object Named(const char* what, const py::dict& values) { return Guidance("Named")(what, values); }

py::object InfoOfElement(const ComPtr<IUnknown>& element) {
  const auto info = element.Query<IRasterInfo3>();
  return info ? Named("entry", InfoToPython(info)) : py::none();
}
py::object SetOfElement(const ComPtr<IUnknown>& element) {
  const auto set = element.Query<IPropertySet>();
  return set ? py::object(ToPython(set.Get())) : py::none();
}

py::object ElementOrNone(const std::vector<py::object>& list, std::size_t index) {
  return index < list.size() ? list[index] : py::none();
}

// Returns a dict from the name of each input to its block, list of blocks, or reference.
py::object InputsToPython(IStringArray* names, IArray* blocks, IVariantArray* references) {
  const std::vector<py::object> pixels = ElementsToPython(blocks, BlockToPython);
  const std::vector<Variant> texts = ElementsOf(references);
  py::dict inputs;
  std::size_t index = 0;
  for (const String& name : ElementsOf(names)) {
    inputs[ToPython(name)] = index < texts.size() ? ToPython(texts[index]) : ElementOrNone(pixels, index);
    ++index;
  }
  return Named("input", inputs);
}

// Adds the key properties and pixels that the function has requested to the description of an input.
py::object DescribeInput(py::object info, const py::object& metadata, const py::object& block) {
  if (!py::isinstance<py::dict>(info)) return info;
  info["key_metadata"] = metadata;
  info["block"] = block;
  return info;
}

py::tuple PointToPython(IPnt* point) {
  const NumberPair at = CoordsOf(point);
  return py::make_tuple(static_cast<std::int64_t>(at.x), static_cast<std::int64_t>(at.y));
}

class PyModule final : public Object<IPyModule> {
 public:
  ~PyModule() override {
    if (!m_module) return;
    if (!Py_IsInitialized()) {  // the host has ended its interpreter
      m_object.release();
      m_module.release();
      return;
    }
    const py::gil_scoped_acquire lock;
    Drop();
  }
  static void DropAll() {
    while (!loaded.empty()) (*loaded.begin())->Drop();
  }

  HRESULT Load(const VARIANT& path, const char16_t* className, std::int32_t) override {
    const String requestedPath = To<String>(path), file = TrustedModule(requestedPath);
    if (file.empty())
      return ChainError(E_ACCESSDENIED, {}, requestedPath,
                        u"This Python module is not in a folder that is trusted to run code. Add --trust FOLDER, or "
                        u"call TrustPythonFolder in a program.");
    return WithPython([&]() -> HRESULT {
      Drop();
      const py::object module = m_module = RunFile(file);
      loaded.insert(this);
      const String name = View(className).empty() ? String(BaseNameOf(requestedPath)) : String(View(className));
      const py::object type = Guidance("class_named")(module, ToPython(name));
      m_object = type();
      Guidance("check_class")(m_object);
      return S_OK;
    });
  }

  HRESULT GetFunctionInfo(IPropertySet** out) override {
    return CallForSet(out, "function_info", [](const py::object& method) { return CheckedSet(method, method()); });
  }

  HRESULT GetParameterInfo(IArray** out) override {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return WithObject([&]() -> HRESULT {
      const ComPtr<IArray> records = MakeObjectArray();
      for (const py::handle record : Parameters()) records->Add(SetFromPython(record));
      return CopyToOut(records, out);
    });
  }

  HRESULT GetConfiguration(IPropertySet* arguments, IPropertySet** out) override {
    return CallForSet(out, "configuration", [&](const py::object& method) {
      const py::object configuration = method(WithDefaults(arguments));
      Guidance("check_configuration")(method, configuration);
      return SetFromPython(configuration);
    });
  }

  HRESULT UpdateRasterInfo(IPropertySet* arguments, IStringArray* names, IArray* infos, IArray* keyMetadata,
                           IArray* blocks, IRasterInfo3* output) override {
    return WithObject([&]() -> HRESULT {
      const py::object method = Method("update_raster_info");
      if (!method || !output) return S_OK;
      const auto described = ElementsToPython(infos, InfoOfElement);
      const auto metadata = ElementsToPython(keyMetadata, SetOfElement);
      const auto pixels = ElementsToPython(blocks, BlockToPython);
      py::dict inputs;
      std::size_t index = 0;
      for (const String& name : ElementsOf(names)) {
        py::object info = ElementOrNone(described, index);
        if (py::isinstance<py::list>(info)) {
          const py::list each = ElementOrNone(metadata, index);
          for (std::size_t i = 0; i < py::len(info); ++i)
            DescribeInput(info[py::int_(i)], i < each.size() ? py::object(each[i]) : py::none(), py::none());
        }
        inputs[ToPython(name)] = DescribeInput(info, ElementOrNone(metadata, index), ElementOrNone(pixels, index));
        ++index;
      }
      const py::dict before = InfoToPython(output), after = Named("entry", before);
      CheckAnswer("update_raster_info", method, method(WithDefaults(arguments), Named("input", inputs), after));
      const py::dict changes = Guidance("changes")(before, after);
      Guidance("check_raster_info")(method, changes);
      ForMethod(method, [&] { PutChanges(changes, output); });
      return S_OK;
    });
  }

  HRESULT SelectRasters(IPnt* topLeft, IRasterProps* properties, IPixelBlock* output, IPropertySet** out) override {
    const auto block = Query<PixelBlock>(output);
    if (!block) return E_INVALIDARG;
    return CallForSet(out, "select_rasters", [&](const py::object& method) {
      return CheckedSet(method, method(PointToPython(topLeft), PropertiesToPython(properties),
                                       py::make_tuple(block->Bands(), block->Height(), block->Width())));
    });
  }

  HRESULT UpdatePixels(IStringArray* names, IArray* blocks, IVariantArray* references, IPnt* topLeft,
                       IRasterProps* properties, IPropertySet* configuration, IPixelBlock* output) override {
    const auto block = Query<PixelBlock>(output);
    if (!block || !configuration) return E_INVALIDARG;
    return WithObject([&]() -> HRESULT {
      const py::object method = Method("update_pixels");
      if (!method) {
        Guidance("check_purpose")(m_object);
        return S_FALSE;
      }
      const py::object filled = py::cast(Block(block, /*isOutput=*/true));
      const py::object answer = method(InputsToPython(names, blocks, references), PointToPython(topLeft),
                                       Named("property", PropertiesToPython(properties)),
                                       Named("entry of the configuration", ToPython(configuration)), filled);
      CheckAnswer("update_pixels", method, answer);
      if (!answer.is_none() && !py::bool_(answer)) return S_FALSE;
      Block& written = filled.cast<Block&>();
      Guidance("check_written")(method, filled, written.HasPythonAccessed());
      written.CopyMasksBack();
      return S_OK;
    });
  }

  HRESULT UpdateKeyMetadata(IStringArray* names, std::int32_t band, IPropertySet* values) override {
    if (!values) return E_INVALIDARG;
    return WithObject([&]() -> HRESULT {
      const py::object method = Method("update_key_metadata");
      if (!method) return S_OK;
      const py::dict before = ToPython(values), after = before.attr("copy")();
      CheckAnswer("update_key_metadata", method, method(names ? ToPython(Variant(names)) : py::none(), band, after));
      PutInto(values, Guidance("changes")(before, after));  // unchanged values keep their type
      return S_OK;
    });
  }

  HRESULT GetFields(VARIANT* out) override {
    if (!out) return E_POINTER;
    return WithObject([&]() -> HRESULT {
      Variant fields = FromPython(Guidance("fields_of")(m_object));
      *out = fields.Detach();
      return S_OK;
    });
  }

  HRESULT GetGeometryType(std::int32_t* out) override {
    if (!out) return E_POINTER;
    return WithObject([&]() -> HRESULT {
      if (const py::object method = Method("geometry_type"))
        *out = Guidance("geometry_type_of")(method).cast<std::int32_t>();
      return S_OK;
    });
  }

  HRESULT Vectorize(IStringArray* names, IArray* blocks, IPropertySet* configuration, BSTR* out) override {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return WithObject([&]() -> HRESULT {
      const py::object method = Method("vectorize");
      if (!method) return S_OK;
      const py::object features =
          Guidance("features_of")(method, method(InputsToPython(names, blocks, /*references=*/nullptr),
                                                 Named("entry of the configuration", ToPython(configuration))));
      return features.is_none() ? S_OK : CopyToOut(FromUtf8(features.cast<std::string>()), out);
    });
  }

  HRESULT Initialize(IPropertySet* arguments) override {
    return WithObject([&]() -> HRESULT {
      // Without the declared default values, because these may depend on what the class does here.
      if (const py::object method = Method("initialize"))
        CheckAnswer("initialize", method, method(Named("argument", ArgumentsToPython(arguments))));
      return S_OK;
    });
  }

 private:
  template <class Body>
  HRESULT WithObject(Body&& body) const {
    return WithPython([&]() -> HRESULT { return m_object ? body() : E_PENDING; });
  }
  // Returns the result of a method as a property set. Null if the class lacks the method.
  template <class Call>
  HRESULT CallForSet(IPropertySet** out, const char* name, Call&& call) const {
    RETURN_IF_FAILED(SetOut(nullptr, out));
    return WithObject([&]() -> HRESULT {
      const py::object method = Method(name);
      return method ? CopyToOut(ForMethod(method, [&] { return call(method); }), out) : S_OK;
    });
  }
  // If the library cannot convert the result of a method, the error refers to that method.
  template <class Body>
  static std::invoke_result_t<Body&> ForMethod(const py::object& method, Body&& body) {
    try {
      return body();
    } catch (const py::builtin_exception& refusal) {
      refusal.set_error();
      const py::error_already_set error;
      Guidance("place_answer")(error.value(), method);
      throw error;
    }
  }
  py::object Method(const char* name) const {
    return py::getattr(m_object, name, py::none()).is_none() ? py::object() : m_object.attr(name);
  }

  static ComPtr<IPropertySet> CheckedSet(const py::object& method, const py::object& answer) {
    Guidance("check_dict")(method, answer);
    return SetFromPython(answer);
  }
  static void CheckAnswer(const char* name, const py::object& method, const py::object& answer) {
    Guidance("check_answer")(name, method, answer);
  }
  py::list Parameters() const {
    const py::object method = Method("parameter_info");
    if (!method) return py::list();
    const py::object records = method();
    Guidance("check_parameters")(method, records);
    return records;
  }
  py::object WithDefaults(IPropertySet* arguments) const {
    return Guidance("with_defaults")(ArgumentsToPython(arguments), Parameters());
  }

  void Drop() {
    loaded.erase(this);
    if (!m_module) return;
    try {
      py::module_::import("sys").attr("modules").attr("pop")(m_module.attr("__name__"), py::none());
    } catch (py::error_already_set&) {  // the module has renamed itself
    }
    m_object = m_module = py::object();
  }

  static inline std::set<PyModule*> loaded;  // guarded by the interpreter's lock

  py::object m_module, m_object;
};

}  // namespace

void AddLibraryModule() {
  static py::module_::module_def definition;
  const py::module_ module = py::module_::create_extension_module("quarnel", /*doc=*/nullptr, &definition);
  const auto refuse = [](Block&, const py::object&) {
    throw py::type_error("Write into the arrays, as in output.pixels[0][:] = values.");
  };
  py::class_<Block>(module, "PixelBlock")
      .def_property("pixels", &Block::Pixels, refuse)
      .def_property("masks", &Block::Masks, refuse);
  Modules()["quarnel"] = module;
}

void DropClasses() { PyModule::DropAll(); }

}  // namespace tovi::python

extern "C" __attribute__((visibility("default"))) tovi::Unknown* CreatePyModule() { return new tovi::python::PyModule; }
