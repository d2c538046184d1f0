#include <sys/resource.h>

#include <csignal>

#include "platform/host/gdal/ArchiveExtractor.h"
#include "platform/host/gdal/DataStores.h"
#include "platform/host/gdal/HttpRequest.h"
#include "platform/portals/PortalHelper.h"
#include "platform/runtime/FileNames.h"
#include "tests/Folders.h"
#include "tests/Web.h"

namespace tovi::test {
namespace {

class Fetching : public FolderTest {
 protected:
  String Address(const char* target) const { return FromUtf8(server.Address() + target); }
  String Write(TextView name, const std::string& bytes) const {
    MakeFolder(FolderOf(PathOf(name)));
    EXPECT_EQ(WriteFile(PathOf(name), bytes), S_OK);
    return PathOf(name);
  }

  WebServer server;
};

TEST_F(Fetching, DownloadsFilesAndFollowsRedirections) {
  const std::string bytes(100000, 'x');
  server.Put("/model", {bytes, 200, {}});
  server.Put("/moved", {"", 302, "Location: /model"});
  server.Put("/round", {"", 302, "Location: /round"});
  server.Put("/elsewhere", {"", 302, "Location: ftp://127.0.0.1:1/model"});
  const auto request = Create<IHttpFileDownload>(CLSID_HttpRequest);
  const String target = PathOf(u"target");
  for (const char* good : {"/model", "/moved"}) {
    WriteFile(target, std::string("earlier"));
    EXPECT_EQ(request->Download(Address(good).c_str(), target.c_str()), S_OK) << good;
    EXPECT_EQ(BytesOf(u"target"), bytes);
  }
  for (const String& bad : {Address("/none"), Address("/round"), Address("/elsewhere"), u"file://" + target,
                            String(u"/vsimem/a"), target, String(u"http://127.0.0.1:1/refused")}) {
    WriteFile(target, std::string("earlier"));
    EXPECT_LT(request->Download(bad.c_str(), target.c_str()), 0) << ToUtf8(bad);
    EXPECT_EQ(BytesOf(u"target"), "earlier");
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(ToNative(PathOf(u""))), {}), 1);  // no partial downloads

  ComPtr<IStream> stream;
  ASSERT_EQ(request.Query<IHttpStreamRequest>()->Get(Address("/moved").c_str(), &stream), S_OK);
  EXPECT_EQ(BytesLeft(stream), bytes.size());
}

TEST_F(Fetching, AsksThePortalThatTheHostHasConnected) {
  ComPtr<IJSONObject> item;
  PortalHelper::Connect({}, {});  // no portal
  EXPECT_EQ(PortalHelper::GetItem(u"ab-1_2", item), E_FAIL);
  server.Put("/portal/sharing/rest/content/items/ab-1_2?f=json", {R"({"modified": 1700000000123})", 200, {}});
  server.Put("/portal/sharing/rest/content/items/ab-1_2/data", {"content", 200, {}});
  PortalHelper::Connect(Address("/portal/"), u"secret");
  ASSERT_EQ(PortalHelper::GetItem(u"ab-1_2", item), S_OK);
  double modified = 0;
  EXPECT_TRUE(TryGet(item.Get(), u"modified", modified));
  EXPECT_EQ(modified, 1700000000123);
  EXPECT_NE(server.Requests().back().find("Authorization: Bearer secret"), std::string::npos);
  EXPECT_EQ(PortalHelper::GetItemDataAsFile(u"ab-1_2", PathOf(u"data")), S_OK);
  EXPECT_EQ(BytesOf(u"data"), "content");
  for (const char16_t* id : {u"", u"../x", u"a?b", u"a b", u"ä"})
    EXPECT_EQ(PortalHelper::GetItem(id, item), E_INVALIDARG);
  PortalHelper::Connect({}, {});
}

TEST_F(Fetching, FindsFilesInStoresAndNowhereElse) {
  const String file = Write(u"store/models/a.zip", "package"), other = Write(u"secret", "secret");
  std::filesystem::create_symlink(ToNative(other), ToNative(PathOf(u"store/link")));
  SetDataStore(u"/rasterStores/test", PathOf(u"store"));
  const auto resolver = Create<IDataStoreResolver>(CLSID_DataStoreResolver);
  const auto resolve = [&](const char16_t* path) {
    BString found;
    EXPECT_EQ(resolver->ResolvePath(path, &found), S_OK);
    return String(found.Text());
  };
  EXPECT_EQ(resolve(u"/rasterStores/test/models/a.zip"), file);
  EXPECT_EQ(resolve(u"/RasterStores/TEST/new"), PathOf(u"store/new"));
  for (const char16_t* path : {u"/rasterStores/test/../secret", u"/rasterStores/test/link", u"/rasterStores/none/a",
                               u"/fileShares/test/a", u"rasterStores/test/a", u"/rasterStores", u""})
    EXPECT_EQ(resolve(path), u"") << ToUtf8(path);

  const auto copier = Create<IRasterStoreCopier>(CLSID_RasterStoreCopier);
  server.Put("/cloud/b.zip", {"from the cloud", 200, {}});
  SetDataStore(u"/rasterStores/cloud", u"/vsicurl/" + Address("/cloud"));
  const String files[] = {file, resolve(u"/rasterStores/cloud/b.zip")};
  EXPECT_EQ(copier->Copy(MakeStringArray(files), PathOf(u"new/folder").c_str(), /*reserved=*/0, /*reserved=*/0), S_OK)
      << ToUtf8(ErrorText());
  EXPECT_EQ(BytesOf(u"new/folder/a.zip"), "package");
  EXPECT_EQ(BytesOf(u"new/folder/b.zip"), "from the cloud");
  const String missing[] = {PathOf(u"none")};
  EXPECT_LT(copier->Copy(MakeStringArray(missing), PathOf(u"new").c_str(), /*reserved=*/0, /*reserved=*/0), 0);
  SetDataStore(u"/rasterStores/test", {});
  SetDataStore(u"/rasterStores/cloud", {});
  EXPECT_EQ(resolve(u"/rasterStores/test/models/a.zip"), u"");
}

TEST_F(Fetching, UnpacksArchivesIntoTheirFolderOnly) {
  const auto extract = [&](const std::string& archive) -> HRESULT {
    const auto extractor = Create<IArchiveExtractor>(CLSID_ArchiveExtractor);
    RETURN_IF_FAILED(extractor->Open(Write(u"archive", archive).c_str()));
    return extractor->ExtractAll(PathOf(u"out").c_str());
  };
  const ZipEntry good{"model/weights.bin", std::string(50000, 'w')};
  const ZipEntry large{.name = "large", .content = std::string(3000, 'l'), .isLarge = true};
  EXPECT_EQ(extract(MakeZip({good, {"empty/", ""}, large, {"back\\slash", "b"}})), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(BytesOf(u"out/large"), large.content);
  EXPECT_EQ(BytesOf(u"out/model/weights.bin"), good.content);
  EXPECT_EQ(BytesOf(u"out/back/slash"), "b");
  EXPECT_TRUE(IsFolder(PathOf(u"out/empty")));

  DeleteFolder(PathOf(u"out"));
  for (const ZipEntry& bad : std::vector<ZipEntry>{{"../a", "a"},
                                                   {"b/../../a", "a"},
                                                   {"..\\a", "a"},
                                                   {"/tmp/a", "a"},
                                                   {"C:\\a", "a"},
                                                   {"", "a"},
                                                   {"link", "/etc", /*symbolic link*/ 0120777},
                                                   {.name = "bomb", .content = "a", .statedSize = 4000000000}}) {
    EXPECT_EQ(extract(MakeZip({good, bad})), E_FAIL) << bad.name;
    EXPECT_FALSE(FileExists(PathOf(u"out"))) << bad.name;
  }
  std::string damaged = MakeZip({good});
  damaged[1000] = 'x';
  EXPECT_EQ(extract(damaged), E_FAIL);
  EXPECT_FALSE(FileExists(PathOf(u"out/model/weights.bin")));
  EXPECT_EQ(extract(MakeZip({{.name = "a", .content = "abc", .statedSize = 2}})), E_FAIL);
  EXPECT_EQ(extract(MakeZip({good}).substr(0, 1000)), E_FAIL);
  EXPECT_EQ(extract("no archive"), E_FAIL);
}

// 1000 lines, compressed by Python's zipfile, with the sizes in an extra field (ZIP64).
TEST_F(Fetching, UnpacksPackedEntriesWithLargeSizes) {
  const std::string digits =
      "504b0304140000000800000021003b9027aaffffffffffffffff0b001400642f6d6f64656c2e74787401001000e02e000000"
      "0000003800000000000000edc6b10900201004b0de291c4ee18b83071bd7770c9ba44aeda4e7ed9335cadddddddddddddddd"
      "ddddddddddddddddddddddddddddfdd31f504b01021403140000000800000021003b9027aaffffffffffffffff0b00140000"
      "00000000000000800100000000642f6d6f64656c2e74787401001000e02e0000000000003800000000000000504b05060000"
      "0000010001004d000000750000000000";
  std::string archive, lines;
  for (std::size_t i = 0; i < digits.size(); i += 2)
    archive += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
  for (int i = 0; i < 1000; ++i) lines += "hello world\n";
  const auto extractor = Create<IArchiveExtractor>(CLSID_ArchiveExtractor);
  ASSERT_EQ(extractor->Open(Write(u"archive", archive).c_str()), S_OK);
  EXPECT_EQ(extractor->ExtractAll(PathOf(u"out").c_str()), S_OK) << ToUtf8(ErrorText());
  EXPECT_EQ(BytesOf(u"out/d/model.txt"), lines);

  // An entry that claims to be smaller is not decompressed much further than that. This one has 12000
  // bytes and claims 100.
  for (std::size_t at = 0; (at = archive.find("\xE0\x2E", at)) != std::string::npos;)
    archive.replace(at, 2, "\x64\0", 2);
  ASSERT_EQ(extractor->Open(Write(u"archive", archive).c_str()), S_OK);
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const rlimit small{1000, before.rlim_max};
  const auto action = signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  const HRESULT result = extractor->ExtractAll(PathOf(u"out").c_str());
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, action);
  EXPECT_EQ(result, E_FAIL);  // a full disk has another code
}

TEST_F(Fetching, ScratchFilesAreDeletedWithTheirHelper) {
  const String folder = PathOf(u"scratch");
  {
    const ScratchFileHelper scratch(folder);
    Write(u"scratch/a/b", "b");
  }
  EXPECT_FALSE(FileExists(folder));
  // Files outside the temporary folder stay, even if that folder does not exist.
  const std::string before = ToFileName(TempFolder());
  for (const TextView temporary : {u"temporary", u"missing"}) {
    MakeFolder(PathOf(u"temporary"));
    setenv("TMPDIR", ToFileName(PathOf(temporary)).c_str(), 1);
    const String kept = Write(u"kept", "kept");
    { const ScratchFileHelper elsewhere(kept); }
    EXPECT_EQ(DeleteFile(kept), S_OK);
  }
  setenv("TMPDIR", before.c_str(), 1);
  EXPECT_EQ(DeleteFolder(TempFolder()), E_ACCESSDENIED);
  EXPECT_NE(GetUniqueName(), GetUniqueName());
}

}  // namespace
}  // namespace tovi::test
