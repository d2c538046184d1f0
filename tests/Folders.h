// Rasters and function chains in a folder that is deleted after the test.
#pragma once

#include <filesystem>

#include "platform/host/rasters/RasterBand.h"
#include "platform/host/rasters/Workspace.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/writing/Saving.h"
#include "tests/Support.h"

namespace tovi::test {

// GoogleTest creates a new fixture object for each test, so tests don't share files. Names passed
// to the methods are relative to the fixture's folder.
class FolderTest : public ::testing::Test {
 protected:
  FolderTest() : m_folder(GenerateFileName(TempFolder(), u"datasets-", {})) { MakeFolder(m_folder); }
  ~FolderTest() override { std::filesystem::remove_all(ToNative(m_folder)); }

  String PathOf(TextView name) const { return JoinPath(m_folder, name); }
  ComPtr<IWorkspace> Workspace(TextView name = {}) const {
    ComPtr<IWorkspace> workspace;
    // The folder is made first, so the name of a new subfolder works too.
    MakeFolder(PathOf(name));
    EXPECT_EQ(OpenFolderWorkspace(PathOf(name), workspace), S_OK);
    return workspace;
  }
  // Writes a raster and returns its path. The statistics are deleted, since most files have none.
  String Store(TextView name, const Picture& picture) const {
    // A name such as a/b.tif needs its folder before the file can be written.
    MakeFolder(FolderOf(PathOf(name)));
    EXPECT_EQ(SaveRaster(*MakeRaster(picture), PathOf(name)), S_OK) << ToUtf8(ErrorText());
    if (const auto edit = Open(name).Query<IRasterDatasetEdit3>()) edit->DeleteStatsHistograms();
    return PathOf(name);
  }
  ComPtr<BasicRasterDataset> Open(TextView name) const {
    ComPtr<BasicRasterDataset> dataset;
    // This records a failure without ending the test, so the caller goes on and may get a null
    // pointer.
    EXPECT_EQ(OpenRasterDataset(PathOf(name), dataset), S_OK) << ToUtf8(ErrorText());
    return dataset;
  }
  // Saves a function chain to a file, and opens that file.
  ComPtr<BasicRasterDataset> SaveChain(const ComPtr<BasicRasterDataset>& chain, TextView name) const {
    ComPtr<IDataset> saved;
    // The name is split: its folder becomes the workspace, made if necessary, and the rest becomes
    // the name of the dataset.
    EXPECT_EQ(chain.Query<ITemporaryDataset>()->MakePermanentAs(String(FileOf(name)).c_str(), Workspace(FolderOf(name)),
                                                                /*format=*/nullptr, &saved),
              S_OK)
        << ToUtf8(ErrorText());
    return saved.Query<BasicRasterDataset>();
  }
  std::string BytesOf(TextView name) const {
    std::vector<char> bytes;
    EXPECT_EQ(ReadFile(PathOf(name), bytes), S_OK) << ToUtf8(name);
    // A string can hold zero bytes and is compared with ==, so tests can check two files for
    // equality.
    return {bytes.begin(), bytes.end()};
  }

 private:
  const String m_folder;
};

// Must stay inline, because several test sources may include this header.
inline ComPtr<BasicRasterDataset> Chain(const char* function, const Named& values) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind(function, values, dataset), S_OK) << ToUtf8(ErrorText());
  return dataset;
}

}  // namespace tovi::test
