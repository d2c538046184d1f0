/*
 * Loads libquarnel.so as a host would and checks its exported entry points, then the registry
 * entries that registration leaves behind. The tests call the entry points through Entry and
 * inspect the result with the registry functions of this process, so both sides must see the same
 * registry. That registry is shared state: tests that need the classes register them first, and
 * those that damage or remove entries put them back before they end. Two further libraries are
 * loaded to check a duplicate class and a class without a given identifier.
 */
#include <dlfcn.h>

#include "platform/runtime/Registry.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

// F is the function type of the entry point, and the caller must give it correctly, because dlsym
// returns an untyped address.
template <class F>
F* Entry(const char* name) {
  // Each function type F has its own static handle, but dlopen returns the same library for the
  // same file. The handle is never closed, so the returned pointers stay valid.
  static void* const library = dlopen(BuiltFile("libquarnel.so").c_str(), RTLD_NOW);
  return reinterpret_cast<F*>(dlsym(library, name));
}

constexpr TextView defaultValue;  // the default value of a registry key has no name
constexpr GUID arithmetic = "04E0F604-76F5-4A7A-A1C4-57F54B9CC4AF"_guid;

TEST(ModuleTest, ReturnsClassFactories) {
  const auto getClassObject = Entry<HRESULT(const GUID&, const GUID&, void**)>("DllGetClassObject");
  // The address of the variable itself serves as a recognizable value that is not null. It shows
  // below that a request for an unknown class leaves the output untouched, while a failed
  // CreateInstance sets it to null.
  void* out = &out;
  EXPECT_EQ(getClassObject("00000000-1111-2222-3333-444444444444"_guid, IClassFactory::iid, &out),
            CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(out, &out);
  // The class is known here, so the error is about the interface and not about the class.
  EXPECT_EQ(getClassObject(arithmetic, ISingleton::iid, &out), E_NOINTERFACE);
  ASSERT_EQ(getClassObject(arithmetic, IClassFactory::iid, &out), S_OK);
  const auto factory = ComPtr<IClassFactory>::Attach(static_cast<IClassFactory*>(out));
  // Counted while the factory is alive, so that the later comparison concerns just the object that
  // CreateInstance made and had to release when the interface was refused.
  const std::int32_t before = Unknown::LiveCount();
  EXPECT_EQ(factory->CreateInstance(nullptr, IArray::iid, &out), E_NOINTERFACE);
  EXPECT_EQ(out, nullptr);
  EXPECT_EQ(Unknown::LiveCount(), before);
  // S_FALSE tells the host to keep the library loaded; the factory is still held at this point.
  EXPECT_EQ(Entry<HRESULT()>("DllCanUnloadNow")(), S_FALSE);
}

TEST(ModuleTest, RegistersItsOwnFile) {
  // The numbers are the reasons that Windows passes: process detach, process attach, thread attach
  // and thread detach.
  for (const std::uint32_t reason : {0, 1, 2, 3})
    EXPECT_EQ(Entry<std::int32_t(void*, std::uint32_t, void*)>("DllMain")(nullptr, reason, nullptr), 1);
  ASSERT_EQ(Entry<HRESULT()>("toviDllRegisterServer")(), S_OK);
  EXPECT_EQ(registry::GetText(u"CLSID\\" + StringFromGUID(arithmetic) + u"\\InprocServer32"),
            FromUtf8(BuiltFile("libquarnel.so")));
}

TEST(ModuleTest, RegistersEachClassOnce) {
  const String key = u"CLSID\\" + StringFromGUID(arithmetic);
  const auto registerServer = Entry<HRESULT()>("toviDllRegisterServer");
  EXPECT_EQ(registerServer(), S_OK);
  // The subkeys of the empty path are compared around a second registration, which must add none.
  const auto before = registry::Subkeys({});
  EXPECT_EQ(registerServer(), S_OK);
  EXPECT_EQ(registry::Subkeys({}), before);
  EXPECT_EQ(registry::GetText(key), u"toviDataSourcesRaster.ArithmeticFunction");
  EXPECT_EQ(registry::GetText(key + u"\\ProgID"), u"toviDataSourcesRaster.ArithmeticFunction.1");
  EXPECT_EQ(registry::GetText(key + u"\\InprocServer32", u"ThreadingModel"), u"Apartment");
  EXPECT_EQ(registry::GetText(u"toviDataSourcesRaster.ArithmeticFunction.1\\CLSID"), StringFromGUID(arithmetic));
  const auto offered = ClassesOfCategory(CATID_RasterFunction);
  EXPECT_NE(std::find(offered.begin(), offered.end(), arithmetic), offered.end());
}

// A key that is described only partly would make its class look unknown.
TEST(ModuleTest, DescribesAClassAgainAfterMemoryRanOut) {
  static int calls = 0;
  // The function that describes the key throws on its first call. The key must stay pending after
  // that, so that the second read calls the function again and gets the text.
  registry::PutLater(
      u"late",
      [](const void*) {
        return ++calls == 1 ? throw std::bad_alloc() : std::vector{registry::KeyText{{}, {}, u"text"}};
      },
      /*subject=*/nullptr);
  EXPECT_THROW(registry::GetText(u"late"), std::bad_alloc);
  EXPECT_EQ(registry::GetText(u"late"), u"text");
  registry::DeleteTree(u"late");
}

TEST(ModuleTest, EveryClassIsCreatedByIdentifierAndByName) {
  // The round trip goes from the identifier to an object that reports its own identifier, and from
  // both registered names back to the identifier.
  for (const GUID& clsid : ClassesOfCategory(CATID_Programmable)) {
    const String key = u"CLSID\\" + StringFromGUID(clsid);
    SCOPED_TRACE(ToUtf8(registry::GetText(key).value_or(u"no name")));
    GUID own, named;
    const auto identity = Create<IUnknown>(clsid).Query<IClassID>();
    ASSERT_TRUE(identity);
    EXPECT_EQ(identity->get_CLSID(&own), S_OK);
    EXPECT_EQ(own, clsid);
    for (const TextView name : {u"\\ProgID", u"\\VersionIndependentProgID"}) {
      EXPECT_EQ(CLSIDFromProgID(registry::GetText(key + String(name)).value_or(u""), &named), S_OK);
      EXPECT_EQ(named, clsid);
    }
  }
}

// As if a file had been copied without changing the class identifier or name.
TEST(ModuleTest, RefusesASecondClassWithOneIdentifierOrName) {
  const auto registerServer = Entry<HRESULT()>("toviDllRegisterServer");
  ASSERT_EQ(registerServer(), S_OK);
  const String clsid = StringFromGUID(arithmetic), other = u"{00000000-1111-2222-3333-444444444444}";
  // Each case changes one value so that the registry looks as if another class or file had been
  // registered: another name under the same identifier, another identifier under the same name,
  // and the same class in another file.
  const struct {
    String place, text, message;
  } cases[] = {{u"CLSID\\" + clsid + u"\\VersionIndependentProgID", u"toviDataSourcesRaster.CopiedFunction",
                u"The classes ArithmeticFunction and CopiedFunction have the same identifier, " + clsid},
               {u"toviDataSourcesRaster.ArithmeticFunction\\CLSID", other,
                u"Two classes have the name ArithmeticFunction: " + clsid + u" and " + other},
               {u"CLSID\\" + clsid + u"\\InprocServer32", u"/elsewhere/libcopy.so",
                u"Two classes have the name ArithmeticFunction: " + clsid + u" and " + clsid}};
  for (const auto& [place, text, message] : cases) {
    // The old text is put back after each case. Otherwise the next case could fail because of the
    // previous conflict, and the last registration would not succeed.
    const String before = registry::GetText(place).value_or(u"");
    registry::PutText(place, defaultValue, text);
    ClearErrors();
    EXPECT_EQ(registerServer(), E_FAIL);
    EXPECT_NE(ErrorText().find(message), String::npos) << ToUtf8(ErrorText());
    registry::PutText(place, defaultValue, before);
  }
  EXPECT_EQ(registerServer(), S_OK);
  // Here the conflict lies within one library, whose two entries are the same class, so loading it
  // already fails.
  EXPECT_EQ(LoadClassLibrary(BuiltFile("libquarnel_test_twins.so")), E_FAIL);
  EXPECT_NE(ErrorText().find(u"Two classes have the name TwinFunction"), String::npos) << ToUtf8(ErrorText());
}

// The identifier is a 128-bit FNV-1a hash of the name in UTF-16, marked as version 8 (custom).
TEST(ModuleTest, DerivesAnIdentifierThatIsNotGiven) {
  ASSERT_EQ(LoadClassLibrary(BuiltFile("libquarnel_test_functions.so")), S_OK);
  GUID clsid;
  ASSERT_EQ(CLSIDFromProgID(u"toviDataSourcesRaster.TestTileFunction", &clsid), S_OK);
  // The 8 that starts the third group is the version, and the A that starts the fourth group holds
  // the variant bits 10.
  EXPECT_EQ(StringFromGUID(clsid), u"{8437BDFD-E12A-8349-ABEF-4DE4C6B700CD}");
  EXPECT_TRUE(Create<IRasterFunction>(clsid));
}

TEST(ModuleTest, ReplacesARegistrationUnderAnotherPrefix) {
  const String key = u"CLSID\\" + StringFromGUID(arithmetic);
  const auto unregisterServer = Entry<HRESULT()>("toviDllUnregisterServer");
  EXPECT_EQ(unregisterServer(), S_OK);
  EXPECT_FALSE(registry::Exists(key));
  // A class without a name is still removed from the list of functions.
  registry::PutText(key + u"\\Implemented Categories\\" + StringFromGUID(CATID_RasterFunction), defaultValue,
                    /*text=*/{});
  EXPECT_EQ(unregisterServer(), S_OK);
  EXPECT_TRUE(ClassesOfCategory(CATID_RasterFunction).empty());
  EXPECT_FALSE(Create<IRasterFunction>(arithmetic));
  // Only the prefix differs from the current name, so this counts as an earlier registration of
  // the same class and is replaced. A different name after the dot, like CopiedFunction above, is
  // refused instead.
  registry::PutText(key + u"\\VersionIndependentProgID", defaultValue, u"older.ArithmeticFunction");
  registry::PutText(u"older.ArithmeticFunction", defaultValue, u"x");
  registry::PutText(u"older.ArithmeticFunction.1", defaultValue, u"x");
  EXPECT_EQ(Entry<HRESULT()>("toviDllRegisterServer")(), S_OK);
  EXPECT_FALSE(registry::Exists(u"older.ArithmeticFunction") || registry::Exists(u"older.ArithmeticFunction.1"));
  // This also leaves the class registered again after the removals above.
  EXPECT_TRUE(Create<IRasterFunction>(arithmetic));
}

}  // namespace
}  // namespace tovi::test
