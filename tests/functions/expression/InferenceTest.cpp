/*
 * References to deep learning models are turned into paths of model definitions, and the
 * definitions into Python modules that run them. The Models fixture redirects the home and
 * temporary folders, writes packages and keeps the last resolved path, which the checks then read.
 * Its tests follow one reference through each kind of source: a definition, a local package, a
 * raster store and a portal, including changed and damaged packages. The Inference fixture adds
 * the helper, which must be given a model before it can name a module or describe the model.
 */
#include <cstdlib>
#include <future>
#include <latch>

#include "functions/expression/DeepLearningModelManager.h"
#include "functions/expression/InferenceFunctionHelper.h"
#include "platform/host/gdal/DataStores.h"
#include "platform/portals/PortalHelper.h"
#include "platform/python/PythonModules.h"
#include "tests/Folders.h"
#include "tests/Web.h"

namespace tovi::test {
namespace {

// Tests with their own home folder and temporary folder, where models are unpacked.
class Models : public FolderTest {
 protected:
  // The manager is declared before these two members and so exists before the variables change.
  // The tests therefore rely on it looking up the folders when it is called and not when it is
  // created.
  Models() : m_home(Replace("HOME", u"home")), m_temp(Replace("TMPDIR", u"temp")) {}
  // This runs before the base class is destroyed, so the variables stop pointing into the test's
  // folder first.
  ~Models() override {
    setenv("HOME", m_home.c_str(), 1);
    // An empty text means that the variable had no value. It is removed then, because an empty
    // TMPDIR would still count as set.
    if (m_temp.empty()) unsetenv("TMPDIR");
    else setenv("TMPDIR", m_temp.c_str(), 1);
  }

  // Parent folders are made as needed, so tests can name nested files directly. The full path is
  // returned for use as a reference.
  String Write(TextView name, const std::string& bytes) const {
    MakeFolder(FolderOf(PathOf(name)));
    EXPECT_EQ(WriteFile(PathOf(name), bytes), S_OK);
    return PathOf(name);
  }
  // The definition is not the first entry, so it has to be found by more than its place in the
  // package.
  static std::string Package(const std::string& definition) {
    return MakeZip({{"weights.bin", "w"}, {"model.jmd", definition}});
  }

  // The path and the errors of the call before are cleared, so that later checks cannot pass
  // because of them. The path is stored even if the call fails.
  HRESULT Resolve(const String& reference) {
    resolved.clear();
    ClearErrors();
    BString path;
    const HRESULT result = manager->ResolveModel(reference.c_str(), &path);
    resolved = path.Text();
    return result;
  }
  // This reads the file of the last call of Resolve, which must have succeeded.
  std::string Definition() const {
    std::vector<char> bytes;
    EXPECT_EQ(ReadFile(resolved, bytes), S_OK) << ToUtf8(resolved);
    return {bytes.begin(), bytes.end()};
  }
  String CacheFolder() const {
    BString folder;
    EXPECT_EQ(manager->get_ModelCacheFolder(&folder), S_OK);
    return String(folder.Text());
  }
  // Returns the portal's information about each unpacked model.
  std::string Items() const {
    ComPtr<IJSONArray> items;
    BString text;
    EXPECT_EQ(manager->GetModelItemInfos(&items), S_OK);
    EXPECT_EQ(items->ToText(/*reserved=*/0, &text), S_OK);
    return ToUtf8(text);
  }

  const ComPtr<IDeepLearningModelManager> manager = Create<IDeepLearningModelManager>(CLSID_DeepLearningModelManager);
  String resolved;

 private:
  // The earlier value is copied before setenv is called, since that call may invalidate the
  // pointer from getenv. A variable that was not set is returned as an empty text.
  std::string Replace(const char* variable, TextView folder) const {
    const char* earlier = std::getenv(variable);
    std::string text = earlier ? earlier : "";
    MakeFolder(PathOf(folder));
    setenv(variable, ToNative(PathOf(folder)).c_str(), 1);
    return text;
  }

  const std::string m_home, m_temp;
};

// A definition, whether a file or JSON text, can be used as it stands. S_FALSE tells that nothing
// was unpacked, and the reference comes back unchanged.
TEST_F(Models, DefinitionsAreNotUnpacked) {
  const String file = Write(u"m.jmd", "{}");
  for (const String& reference : {file, String(u"{\"ModelType\": \"x\"}")}) {
    EXPECT_EQ(Resolve(reference), S_FALSE);
    EXPECT_EQ(resolved, reference);
    // There is no unpacked copy to remove, and the user's own file must not be deleted in its
    // place, which the check after the loop confirms.
    EXPECT_EQ(manager->RemoveModel(reference.c_str()), S_FALSE);
  }
  EXPECT_TRUE(FileExists(file));
  // Resolving a definition must not create the cache folder as a side effect.
  EXPECT_FALSE(FileExists(PathOf(u"home/Documents")));
  for (const char16_t* missing : {u"/none/m.jmd", u"/none/m.jlpk", u"m.zip", u"", u"..", u"..\\x", u"a/..", u"noitem"})
    EXPECT_EQ(Resolve(missing), E_INVALIDARG) << ToUtf8(missing);
  // References with parent folders are refused before anything is removed, as they could lead out
  // of the cache. An unknown item is no error, only nothing to do.
  EXPECT_EQ(manager->RemoveModel(u"a/.."), E_INVALIDARG);
  EXPECT_EQ(manager->RemoveModel(u"noitem"), S_FALSE);
  EXPECT_EQ(CacheFolder(), PathOf(u"home/Documents/Merovan/Packages/resources/models/raster"));
  EXPECT_EQ(Items(), "[]");
}

TEST_F(Models, PackagesAreUnpackedAgainAfterChanges) {
  // Both packages have the same file name, so copies named after it alone would overwrite each
  // other.
  const String one = Write(u"a/model.jlpk", Package("first")), other = Write(u"b/model.jlpk", Package("other"));
  ASSERT_EQ(Resolve(one), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(Definition(), "first");
  const String first = resolved;
  EXPECT_TRUE(FileExists(JoinPath(FolderOf(first), u"weights.bin")));
  ASSERT_EQ(Resolve(other), S_OK);
  EXPECT_EQ(Definition(), "other");
  ASSERT_EQ(Resolve(one), S_OK);
  // The unchanged package is still unpacked, and resolving the other one in between has not
  // displaced it.
  EXPECT_EQ(resolved, first);

  Write(u"a/model.jlpk", Package("second"));
  SetTimeStamp(one, 40000);  // in 2009: a changed package counts as new, even if its date is older
  ASSERT_EQ(Resolve(one), S_OK);
  EXPECT_EQ(Definition(), "second");
  EXPECT_EQ(manager->RemoveModel(one.c_str()), S_OK);
  EXPECT_FALSE(FileExists(resolved));

  // The packages are one without a definition, one with an entry that would be written outside its
  // folder, and one that is no archive.
  for (const std::string& bad : {MakeZip({{"weights.bin", "w"}}), MakeZip({{"../m.jmd", "{}"}}), std::string("x")}) {
    Write(u"a/model.jlpk", bad);
    EXPECT_LT(Resolve(one), 0);
  }
  // Counting the entries shows that the failed attempts left nothing behind.
  const std::filesystem::directory_iterator unpacked(ToNative(PathOf(u"temp")));
  EXPECT_EQ(std::distance(unpacked, {}), 2);  // the first model and the other one
}

// A model that another thread has just unpacked must not be replaced.
TEST_F(Models, ManyMayUnpackOnePackageAtOnce) {
  const String package = Write(u"model.jlpk", Package("shared"));
  constexpr int count = 8;
  // All threads wait here for the last one, so that they unpack at the same time. This needs a
  // real thread for each task: a deferred one would wait forever for the others.
  std::latch start(count);
  // The futures are declared after the latch and the package and so are destroyed first. Their
  // destructors wait for the threads, which use both by reference.
  std::vector<std::future<std::string>> definitions;
  for (int i = 0; i < count; ++i)
    definitions.push_back(std::async(std::launch::async, [&] {
      // Each thread has a manager of its own, so protection inside one object would not be enough.
      const auto own = Create<IDeepLearningModelManager>(CLSID_DeepLearningModelManager);
      BString path;
      start.arrive_and_wait();
      if (Failed(own->ResolveModel(package.c_str(), &path))) return ToUtf8(ErrorText());
      // Looking repeatedly gives slower threads time to finish, and would reveal one that replaces
      // the files already in use.
      for (int again = 0; again < 200; ++again)
        if (!FileExists(path)) return std::string("It is gone.");
      std::vector<char> bytes;
      ReadFile(path, bytes);
      return std::string(bytes.begin(), bytes.end());
    }));
  // An error text or the note that the file is gone is returned in place of the definition, so it
  // appears in the failure message.
  for (auto& definition : definitions) EXPECT_EQ(definition.get(), "shared");
}

TEST_F(Models, RasterStoresHoldPackages) {
  // The store is registered under a name that stands for a folder, and references use the name. It
  // is removed again at the end, so that later tests do not find it.
  SetDataStore(u"/rasterStores/models", PathOf(u"store"));
  Write(u"store/a/model.jlpk", Package("stored"));
  Write(u"store/model.zip", "x");
  EXPECT_EQ(Resolve(u"/rasterStores/models/a/model.jlpk"), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(Definition(), "stored");
  // Packages from a store are unpacked below the cache folder, whereas those from local files go
  // to the temporary folder.
  EXPECT_EQ(resolved.find(CacheFolder()), 0u);
  EXPECT_EQ(Resolve(u"/rasterStores/models/none.zip"), E_INVALIDARG);
  // Both refusals have the same code, so only the message tells a wrong kind of file from an
  // unknown store.
  EXPECT_NE(ErrorText().find(u"Must be a JLPK in rasterStores"), String::npos);
  EXPECT_EQ(Resolve(u"/rasterStores/none/a/model.jlpk"), E_INVALIDARG);
  EXPECT_NE(ErrorText().find(u"Invalid data store path"), String::npos);
  EXPECT_EQ(manager->RemoveModel(u"/rasterStores/models/a/model.jlpk"), S_OK);
  SetDataStore(u"/rasterStores/models", /*folder=*/{});
}

TEST_F(Models, PortalsHoldPackages) {
  WebServer server;
  const std::string item = "/sharing/rest/content/items/abc", query = "?version=2";
  // The item is published with and without its version, because the first reference names a
  // version and the later ones only the identifier. The modification time decides whether a copy
  // is out of date.
  const auto publish = [&](const std::string& definition, const std::string& modified) {
    for (const std::string& description : {item + "?f=json", item + query + "&f=json"})
      server.Put(description, {"{\"id\":\"abc\",\"modified\":" + modified + "}", 200, /*header=*/{}});
    for (const std::string& data : {item + "/data", item + "/data" + query})
      server.Put(data, {Package(definition), 200, /*header=*/{}});
  };
  publish("first", "1700000000123");
  const String address = FromUtf8(server.Address() + item + query);
  ASSERT_EQ(Resolve(address), S_OK) << ToUtf8(ErrorText());  // without a connection to the portal
  EXPECT_EQ(Definition(), "first");
  // The folder is named after the item, which lets a plain identifier find the copy later.
  EXPECT_EQ(BaseNameOf(FolderOf(resolved)), u"abc");
  EXPECT_EQ(Items(), R"([{"id":"abc","modified":1700000000123}])");

  PortalHelper::Connect(FromUtf8(server.Address()), /*token=*/{});
  // The number is taken after connecting, so that requests made for the connection itself do not
  // count.
  const std::size_t requests = server.Requests().size();
  ASSERT_EQ(Resolve(u"abc"), S_OK);
  EXPECT_EQ(server.Requests().size(), requests + 1);  // only for the description
  // The later modification time makes the copy obsolete, so the package is downloaded again.
  publish("second", "1700000001000");
  ASSERT_EQ(Resolve(u"abc"), S_OK);
  EXPECT_EQ(Definition(), "second");
  publish("third", "1700000002000");
  // The description announces a newer version, but its data cannot be unpacked. Resolving must
  // then fail and not hand out the older copy as if it were current.
  server.Put(item + "/data", {"damaged", 200, /*header=*/{}});
  EXPECT_LT(Resolve(u"abc"), 0);
  PortalHelper::Connect({}, {});  // disconnects
}

// ---- functions that run a model

class Inference : public Models {
 protected:
  const ComPtr<IInferenceFunctionHelper> helper = Create<IInferenceFunctionHelper>(CLSID_InferenceFunctionHelper);

  // Setting a model succeeds even if the model is unusable; the error appears when the module is
  // asked for. The texts are changed only on success.
  HRESULT GetModule(const String& model, String& module, String& className) {
    BString texts[2];
    EXPECT_EQ(helper->put_Model(model.c_str()), S_OK);
    RETURN_IF_FAILED(helper->get_PythonModule(&texts[0]));
    EXPECT_EQ(helper->get_ClassName(&texts[1]), S_OK);
    module = texts[0].Text();
    className = texts[1].Text();
    return S_OK;
  }
};

TEST_F(Inference, ChoosesTheModuleOfTheModel) {
  const String home = ModulesHome() + u"/System/DeepLearning/";
  // The script is named relative to the definition and must be found in its folder, not in the
  // current one.
  Write(u"models/here.jmd", R"({"InferenceFunction": "infer.py", "PythonClass": "Detector"})");
  const struct {
    String model, module, className;
  } cases[] = {
      {u"{\"ModelType\": \"imageCLASSIFICATION\"}", home + u"ImageClassifier.py", u"ImageClassifier"},
      {u"{\"ModelType\": \"ObjectDetection\"}", home + u"ObjectDetector.py", u"ObjectDetector"},
      {u"{\"InferenceFunction\": \"$modules/own/x.py\"}", ModulesHome() + u"/own/x.py", u"x"},
      {PathOf(u"models/here.jmd"), PathOf(u"models/infer.py"), u"Detector"},
  };
  // Model types are compared without regard to case. Without a PythonClass the class is named
  // after the script, so x.py gives x.
  for (const auto& [model, expectedModule, expectedClass] : cases) {
    String module, className;
    EXPECT_EQ(GetModule(model, module, className), S_OK) << ToUtf8(ErrorText());
    EXPECT_EQ(module, expectedModule);
    EXPECT_EQ(className, expectedClass);
  }
  // The codes tell the causes apart: no model yet, a definition that names no way to run it, an
  // unsupported type, a script from the web and text that is not JSON.
  const std::pair<const char16_t*, HRESULT> refused[] = {
      {u"", E_PENDING},
      {u"{}", E_INVALIDARG},
      {u"{\"ModelType\": \"Segmentation\"}", E_NOTIMPL},
      {u"{\"InferenceFunction\": \"https://example.org/x.py\"}", E_ACCESSDENIED},
      {u"{no json", E_FAIL},
  };
  for (const auto& [model, code] : refused) {
    String module, className;
    ComPtr<IJSONObject> definition;
    EXPECT_EQ(GetModule(model, module, className), code) << ToUtf8(model);
    // After a failure no definition is available, not even one that could be parsed.
    EXPECT_EQ(helper->get_ModelDefinition(&definition), E_PENDING);
  }
}

// The class returns only descriptions, so the test needs no model framework.
constexpr char detector[] = R"(
class Detector:
    def parameter_info(self):
        return [{"name": "raster", "dataType": "raster", "required": True}, {"name": "limit", "dataType": "numeric"}]
    def function_info(self):
        return {"name": "Detector"}
)";

TEST_F(Inference, DescribesAModelThatTheHostTrusts) {
  Write(u"package/Detector.py", detector);
  const String model = Write(u"package/m.jmd", R"({"InferenceFunction": "Detector.py", "Framework": "Own"})");
  BString text;
  ComPtr<IArray> parameters;
  EXPECT_EQ(helper->put_Model(model.c_str()), S_OK);
  EXPECT_LT(helper->GetModelInfo(&text), 0);  // a model cannot grant permission to itself
  ASSERT_EQ(TrustPythonFolder(PathOf(u"package")), S_OK);
  // The same helper succeeds without being given the model again, so the earlier refusal was not
  // kept.
  ASSERT_EQ(helper->GetModelInfo(&text), S_OK) << ToUtf8(ErrorText());
  const auto summary = ParseJSONObject(text);
  String framework;
  ComPtr<IJSONArray> described;
  EXPECT_TRUE(TryGet(summary.Get(), u"Framework", framework));
  ASSERT_TRUE(TryGet(summary.Get(), u"ParameterInfo", described));
  const std::vector<Variant> elements = ElementsOf(described.Get());
  ASSERT_EQ(elements.size(), 2u);
  String name, type;
  EXPECT_TRUE(TryGet(ObjectOf<IJSONObject>(elements[1]).Get(), u"name", name)) << ToUtf8(text);
  EXPECT_EQ(name, u"limit");
  EXPECT_FALSE(TryGet(ObjectOf<IJSONObject>(elements[1]).Get(), u"type", type)) << "the class name of the object";

  // Each call returns new arguments, so that a caller can change its own without affecting others.
  ComPtr<IRasterFunctionArguments> first, second;
  ASSERT_EQ(helper->GetFunctionArguments(&first), S_OK);
  ASSERT_EQ(helper->GetFunctionArguments(&second), S_OK);
  EXPECT_FALSE(IsSameObject(first.Get(), second.Get()));
  Variant value;
  EXPECT_EQ(first->GetValue(u"model", &value), S_OK);
  EXPECT_EQ(View(value.bstrVal), model);
  ComPtr<IUnknown> info;
  EXPECT_EQ(helper->get_AdapterInfo(&info), S_OK);
  EXPECT_TRUE(info);
}

}  // namespace
}  // namespace tovi::test
