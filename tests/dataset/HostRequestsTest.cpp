// Queries of hosts for a function dataset besides pixels: its name and workspace, its members, its levels.
#include <thread>

#include "platform/host/rasters/RasterElement.h"
#include "platform/host/rasters/Workspace.h"
#include "platform/runtime/ConnectionPoint.h"
#include "platform/runtime/ErrorInfo.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Returns an empty text for a raster in memory, which the test of the members relies on.
String CompleteNameOf(IRasterDataset* dataset) {
  BString path;
  EXPECT_EQ(dataset->get_CompleteName(&path), S_OK);
  return String(path.Text());
}

class HostRequests : public FolderTest {
 protected:
  // Builds two layers: inner reads the file by its path, and chain adds 10 to the raster of inner,
  // which it holds as an object. With the left edge at 100 and two cells of 10, the extent ends at
  // 120.
  HostRequests() {
    Store(u"data/a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}, .left = 100, .cellSize = 10});
    inner = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
    chain = Chain("ArithmeticFunction", {{u"Raster", ValueOf(inner->FullRaster())}, {u"Raster2", 10}});
    // A second reference to the same object as chain. A test that wants the dataset to go away
    // must clear both.
    dataset = chain.Query<IFunctionRasterDataset2>();
  }
  ComPtr<BasicRasterDataset> inner, chain;
  ComPtr<IFunctionRasterDataset2> dataset;
};

TEST_F(HostRequests, ANewDatasetGetsAPathInItsWorkspace) {
  const String completeName = CompleteNameOf(chain);
  EXPECT_TRUE(HasExtension(completeName, u"zfr"));
  // The path is only reserved: a name exists before a file does.
  EXPECT_FALSE(FileExists(completeName));
  EXPECT_NE(completeName, CompleteNameOf(inner));
  BString name, browseName, format;
  chain->get_Name(&name);
  chain->get_BrowseName(&browseName);
  EXPECT_EQ(name.Text(), FileOf(completeName));
  EXPECT_EQ(browseName.Text(), FileOf(completeName));
  ComPtr<IRasterInfo3> info;
  ASSERT_EQ(chain.Query<IRawBlocks>()->get_RasterInfo(&info), S_OK);
  info->get_Format(&format);
  EXPECT_EQ(format.Text(), u"ZFR");

  ComPtr<IWorkspace> workspace;
  ComPtr<IRasterDataset> found;
  ASSERT_EQ(chain->get_Workspace(&workspace), S_OK);
  // The workspace finds the dataset by its reserved name although nothing is on disk, and returns
  // the living object and not a second one.
  ASSERT_EQ(workspace.Query<IRasterFolder>()->OpenRasterDataset(name.Get(), &found), S_OK);
  EXPECT_TRUE(IsSameObject(found.Get(), chain->Identity()));
  // found, dataset and chain refer to one object, so it is destroyed when the last of them is
  // cleared. The name, held in its own string, is then unknown to the workspace.
  found = nullptr;
  dataset = nullptr;
  chain = nullptr;
  EXPECT_LT(workspace.Query<IRasterFolder>()->OpenRasterDataset(name.Get(), &found), 0);
}

// Otherwise, a cache of this chain would become stale, and the chain would refer to a file that does not exist.
TEST_F(HostRequests, APathThatWasOnlyReservedStaysOutOfDocuments) {
  // Saved before inner is asked for its name, to compare with the text afterwards.
  const std::string before = Saved(chain->Identity());
  ComPtr<IName> name;
  // Asking for the name is harmless to look at, but inner has no file, so its name can hold no
  // more than a reserved path.
  ASSERT_EQ(inner->get_FullName(&name), S_OK);
  EXPECT_EQ(Saved(chain->Identity()), before);
  ComPtr<IStringArray> paths;
  ASSERT_EQ(chain.Query<IItemPaths>()->GetPaths(&paths), S_OK);
  // Lists the stored file that inner reads, and not the path of inner itself.
  EXPECT_EQ(ElementsOf(paths), std::vector{PathOf(u"data/a.tif")});
}

TEST_F(HostRequests, TheNameObjectIsUpdatedWithTheDataset) {
  ComPtr<IName> name, again;
  // Taken before the changes below, so the later checks show that this same object follows the
  // dataset.
  ASSERT_EQ(chain->get_FullName(&name), S_OK);
  dataset->putref_Function(CreateFunction("IdentityFunction"));
  // The new chain reads the file without adding 10, so its pixels are 1 and 2 and not 11 and 12.
  dataset->putref_Arguments(CreateArguments("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}}));
  dataset->putref_Properties(nullptr);
  chain->SetProperty(u"Sensor", Variant(u"eye"));
  chain->put_BrowseName(u"Plain");
  ASSERT_EQ(chain->get_FullName(&again), S_OK);
  EXPECT_EQ(name, again);

  ComPtr<IUnknown> opened;
  // Opening the name gives a dataset with the function, arguments, property and browse name that
  // were set after the name was handed out.
  ASSERT_EQ(name->Open(&opened), S_OK);
  const auto other = opened.Query<BasicRasterDataset>();
  ExpectValues(Read(other->FullRaster()), {1, 2});
  EXPECT_EQ(To<String>(other->FullRaster()->Property(u"Sensor")), u"eye");
  BString browseName;
  other->get_BrowseName(&browseName);
  EXPECT_EQ(browseName.Text(), u"Plain");
  // A name of a plain raster lacks the interface of a function dataset's name, so it is turned
  // down.
  EXPECT_EQ(dataset->putref_DatasetName(MakeRasterDatasetName(PathOf(u"data/a.tif"))), E_NOINTERFACE);
}

TEST_F(HostRequests, IsSavedInItsWorkspaceAndKnowsWhenItHasChanged) {
  const auto internals = chain.Query<IRasterDatasetPrivate>();
  // The flag is read through the interface each time, so the tests below see the state at that
  // moment.
  const auto hasChanged = [&] {
    VARIANT_BOOL changed = VARIANT_FALSE;
    EXPECT_EQ(internals->get_Changed(&changed), S_OK);
    return changed == VARIANT_TRUE;
  };
  // The folder is set before the first save, which is why the file ends up in out.
  ASSERT_EQ(internals->put_Workspace(Workspace(u"out")), S_OK);
  EXPECT_TRUE(hasChanged());
  ASSERT_EQ(chain.Query<ITemporaryDataset>()->MakePermanent(), S_OK);
  // The file name was chosen by the dataset, so it is asked for and joined to the folder.
  const String file = u"out/" + String(FileOf(CompleteNameOf(chain)));
  EXPECT_FALSE(hasChanged());
  chain->SetProperty(u"Sensor", Variant(u"eye"));
  EXPECT_EQ(internals->UpdateTableItem(VARIANT_FALSE), S_FALSE);  // only VARIANT_TRUE saves the dataset
  // The call with VARIANT_FALSE must not clear the mark of the unsaved property.
  EXPECT_TRUE(hasChanged());
  ASSERT_EQ(internals->UpdateTableItem(VARIANT_TRUE), S_OK);
  // Read through the file, which shows that the update wrote the property.
  EXPECT_EQ(To<String>(Open(file)->FullRaster()->Property(u"Sensor")), u"eye");
}

TEST_F(HostRequests, ClosesWithTheWorkspaceOfAMemberIfItsEventsAreEnabled) {
  // The case without events comes first, because the other one leaves the chain closed.
  for (const bool listens : {false, true}) {
    const auto control = chain.Query<IRasterWorkspaceEventControl>();
    // Enabled first in both cases, so that the false case covers a listener that is removed again
    // and not one that was never there.
    ASSERT_EQ(control->put_WorkspaceEventsEnabled(VARIANT_TRUE), S_OK);
    ASSERT_EQ(control->put_WorkspaceEventsEnabled(ToVariantBool(listens)), S_OK);
    // Closing a folder that holds none of the members has no effect, even with events enabled.
    ASSERT_EQ(CloseWorkspace(Workspace(u"elsewhere")), S_OK);
    EXPECT_EQ(chain->About().bandCount, 1);
    ASSERT_EQ(CloseWorkspace(Workspace(u"data")), S_OK);
    // A closed dataset has 0 bands. The member is reached through inner, so the workspace of a
    // nested input counts too.
    EXPECT_EQ(chain->About().bandCount, listens ? 0 : 1);
    VARIANT_BOOL enabled = VARIANT_TRUE;
    control->get_WorkspaceEventsEnabled(&enabled);
    // Off in both cases: it was disabled in the first, and closing ended it in the second.
    EXPECT_FALSE(enabled);
  }
  // The workspace does not keep its listeners alive.
  const auto workspace = Workspace(u"data");
  // Counted once the workspace object exists, so that it does not look like a leak.
  const std::int32_t alive = Unknown::LiveCount();
  // The chain is a temporary that is released at the end of this statement while it still listens.
  // The count must then be as before.
  Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}})
      .Query<IRasterWorkspaceEventControl>()
      ->put_WorkspaceEventsEnabled(VARIANT_TRUE);
  EXPECT_EQ(Unknown::LiveCount(), alive);
  // Closing must also cope with the listener that is gone.
  EXPECT_EQ(CloseWorkspace(workspace), S_OK);
}

// All threads share one workspace object for a folder.
TEST_F(HostRequests, ListenersComeAndGoOnSeveralThreads) {
  class Listener final : public Object<IWorkspaceEvents> {
    HRESULT OnCreateDataset(IDataset*) override { return S_OK; }
    HRESULT OnDeleteDataset(const char16_t*) override { return S_OK; }
    HRESULT OnCloseWorkspace() override { return S_OK; }
  };
  const auto workspace = Workspace(u"data");
  ComPtr<IConnectionPoint> point;
  ASSERT_EQ(workspace.Query<IConnectionPointContainer>()->FindConnectionPoint(IWorkspaceEvents::iid, &point), S_OK);
  // Taken after the workspace and its connection point exist, as both stay alive until the end of
  // the test.
  const std::int32_t alive = Unknown::LiveCount();
  const auto listen = [&] {
    for (int round = 0; round < 5000; ++round) {
      std::uint32_t cookie = 0;
      // A failed ASSERT_EQ leaves just this lambda, so one thread stops early and the others go
      // on.
      ASSERT_EQ(point->Advise(Make<Listener>()->Identity(), &cookie), S_OK);
      ComPtr<IEnumConnections> walk;
      // In every second round an enumerator is alive while its connection is removed, so it must
      // not depend on the list staying the same.
      if (round % 2) point->EnumConnections(&walk);
      ASSERT_EQ(point->Unadvise(cookie), S_OK);
    }
  };
  { const std::jthread threads[] = {std::jthread(listen), std::jthread(listen), std::jthread(listen)}; }
  // The inner braces end the threads' lifetime, and a jthread joins in its destructor. The count
  // is therefore taken when no thread is adding listeners.
  EXPECT_EQ(Unknown::LiveCount(), alive);
}

// The edit and the closing workspace both release the chain, and must not cause a deadlock.
TEST_F(HostRequests, IsEditedWhileTheWorkspaceOfAMemberCloses) {
  // The two threads meet at a different point each time, so the race is repeated many times.
  for (int round = 0; round < 500; ++round) {
    const auto edited = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
    const auto control = edited.Query<IRasterWorkspaceEventControl>();
    ASSERT_EQ(control->put_WorkspaceEventsEnabled(VARIANT_TRUE), S_OK);
    // Declared before the thread, and so destroyed after it: the thread has been joined by then
    // and cannot write to a dead flag.
    std::atomic<bool> isClosed{false};
    const std::jthread closer([&] {
      CloseWorkspace(Workspace(u"data"));
      isClosed = true;
    });
    // Edits go on until the other thread reports that the workspace is closed, so the two overlap.
    while (!isClosed) {
      // The result is not checked, because the chain may have just been closed.
      edited->RefreshFromFunction();
      // Listens again, as a close that reached the chain has switched the events off.
      control->put_WorkspaceEventsEnabled(VARIANT_TRUE);
    }
  }
}

// One thread releases a dataset while another closes the workspace that the dataset listens to.
TEST_F(HostRequests, AListenerThatIsBeingDestroyedIsNotCalled) {
  // Stands in for both threads on a single one: it closes the workspace from its own destructor,
  // while it is still connected.
  class Listener final : public Object<IWorkspaceEvents> {
   public:
    Listener(IWorkspace* workspace, bool& hasHeard) : m_workspace(workspace), m_hasHeard(hasHeard) {}
    // The body of a destructor runs before the members are destroyed, so the connection is still
    // in place and m_workspace can still be used.
    ~Listener() override { CloseWorkspace(m_workspace); }
    HRESULT OnCreateDataset(IDataset*) override { return S_OK; }
    HRESULT OnDeleteDataset(const char16_t*) override { return S_OK; }
    HRESULT OnCloseWorkspace() override {
      m_hasHeard = true;
      return S_OK;
    }
    const ComPtr<IConnectionHelper> connection = Create<IConnectionHelper>(CLSID_WorkspaceEventConnection);

   private:
    const ComPtr<IWorkspace> m_workspace;
    // A reference to a variable of the test, since the result is read after the listener is gone.
    bool& m_hasHeard;
  };
  bool hasHeard = false;
  const auto workspace = Workspace(u"data");
  auto listener = Make<Listener>(workspace, hasHeard);
  ASSERT_EQ(listener->connection->Connect(listener->Identity(), IWorkspaceEvents::iid, workspace), S_OK);
  // Drops the test's reference, which starts the destructor and with it the close.
  listener = nullptr;
  EXPECT_FALSE(hasHeard);
}

TEST_F(HostRequests, CannotReadItselfByItsOwnNames) {
  // The dataset can be named directly or through its band, and the name can arrive by Init or by
  // new arguments. All four ways would make the dataset its own input.
  for (const bool byBand : {false, true})
    for (const bool byInit : {true, false}) {
      // Counted outside the inner block, whose end releases the dataset, the name and the
      // function.
      const std::int32_t alive = Unknown::LiveCount();
      {
        const auto own = Chain("IdentityFunction", {{u"Raster", ValueOf(inner->FullRaster())}});
        const auto editable = own.Query<IFunctionRasterDataset>();
        ComPtr<IName> name;
        ComPtr<IRasterFunction> function;
        ASSERT_EQ((byBand ? own->Band(0).Query<IDataset>() : own.Query<IDataset>())->get_FullName(&name), S_OK);
        editable->get_Function(&function);
        // Setting the arguments does not report the loop in this test: Refresh is where it is
        // refused.
        if (!byInit) editable->putref_Arguments(name);
        EXPECT_EQ(byInit ? editable->Init(function, name) : editable->Refresh(), E_INVALIDARG);
      }
      ClearErrors();  // releases the thread's error, which would be counted as a live object
      // A dataset and a name that still held each other would show up here as extra objects.
      EXPECT_EQ(Unknown::LiveCount(), alive) << byBand << byInit;
    }
}

TEST_F(HostRequests, ANameThatReadsItselfIsRefusedAsAnInput) {
  const auto name = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  // The arguments hold the name, and the name is given these arguments below, which closes the
  // circle.
  const auto own = CreateArguments("ArithmeticFunction", {{u"Raster", Variant(name)}, {u"Raster2", 1}});
  name->putref_Function(CreateFunction("ArithmeticFunction"));
  name->putref_Arguments(own);
  // The new dataset is not part of the circle itself. Following its input would not end, so Init
  // has to notice the repetition.
  EXPECT_EQ(Create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset)
                ->Init(CreateFunction("IdentityFunction"), name.Query<IUnknown>()),
            E_INVALIDARG);
  own.Query<IRasterFunctionArguments>()->Remove(u"Raster");  // otherwise the two would keep each other alive
}

TEST_F(HostRequests, ARasterOutlivesTheBandsThatItShows) {
  const Picture three{.columns = 2, .rows = 1, .bands = {{1, 2}, {3, 4}, {5, 6}}, .left = 100, .cellSize = 10};
  const auto wide = Chain("IdentityFunction", {{u"Raster", ValueOf(MakeRaster(three))}});
  // Made while the dataset has three bands, and kept while the dataset changes beneath it.
  const auto earlier = wide->FullRaster();
  ComPtr<IRasterFunction> function;
  wide.Query<IFunctionRasterDataset>()->get_Function(&function);
  // The new input has one band, so two of those that the earlier raster shows are gone.
  ASSERT_EQ(wide.Query<IFunctionRasterDataset>()->Init(function, inner->Identity()), S_OK);
  // The index counts from 0 and the name from 1. A name is still given for a band that no longer
  // exists.
  EXPECT_EQ(wide->BandName(2), u"Band_3");
  // Reading the missing bands gives an error of its own and does not reach past the last band.
  EXPECT_EQ(earlier->Read(0, 0, *PixelBlock::Create(2, 1, 3, rstU8)), E_BAND_MISSING);
}

TEST_F(HostRequests, AnUpdateSeesNewPixelsInAFileThatIsOpen) {
  // The input is given as an opened raster and not as a path, so the file stays in use while it is
  // replaced.
  const auto plain = Chain("IdentityFunction", {{u"Raster", ValueOf(Open(u"data/a.tif")->FullRaster())}});
  // This first read gives caches a chance to hold 1 and 2, which Update must then give up.
  ExpectValues(Read(plain->FullRaster()), {1, 2});
  Store(u"data/a.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{7, 8}}, .left = 100, .cellSize = 10});
  ASSERT_EQ(plain.Query<IFunctionRasterDataset>()->Update(), S_OK);
  ExpectValues(Read(plain->FullRaster()), {7, 8});
}

TEST_F(HostRequests, ListsItsMembersAndFunctions) {
  Store(u"b.tif", {.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}, .left = 100, .cellSize = 10});
  SaveChain(Chain("ArithmeticFunction", {{u"Raster", PathOf(u"b.tif")}, {u"Raster2", PathOf(u"data/a.tif")}}),
            u"b.zfr");
  const auto memory = MakeRaster({.columns = 2, .rows = 1, .bands = {{1, 2}}, .left = 100, .cellSize = 10});
  // Mixes an input known by its path with one that exists only in memory.
  const auto mixed = Apply("ArithmeticFunction", {{u"Raster", PathOf(u"b.zfr")}, {u"Raster2", ValueOf(memory)}});
  const auto all =
      Chain("ArithmeticFunction", {{u"Raster", ValueOf(chain->FullRaster())}, {u"Raster2", ValueOf(mixed)}})
          .Query<IFunctionRasterDataset>();
  ComPtr<IArray> found;
  ASSERT_EQ(all->get_MemberDatasets(&found), S_OK);
  std::vector<String> memberNames;
  for (const auto& member : ElementsOf(found)) memberNames.push_back(CompleteNameOf(member.Query<IRasterDataset>()));
  // Members are found at any depth: a.tif through chain and inner, b.tif through the file b.zfr.
  // The path of a.tif is reached twice and listed once. The raster in memory has an empty name.
  EXPECT_EQ(memberNames, (std::vector<String>{PathOf(u"data/a.tif"), PathOf(u"b.tif"), u""}));
  ASSERT_EQ(all->get_MemberDatasetNames(&found), S_OK);
  EXPECT_EQ(ElementsOf(found).size(), 2u);  // the raster in memory has no name
  ASSERT_EQ(all->FindMemberFunctionsByName(u"arithmetic function", &found), S_OK);
  // The three are the function of the dataset itself, that of chain and that of mixed.
  EXPECT_EQ(ElementsOf(found).size(), 3u);  // without that in b.zfr, which is only known by its path
  ASSERT_EQ(all->FindMemberFunctionsByCLSID(CLSID_IdentityFunction, &found), S_OK);
  // This is the function of inner, two levels down.
  EXPECT_EQ(ElementsOf(found).size(), 1u);
}

// Errors must concern the host's call, and not files that the search for members tried to open.
TEST_F(HostRequests, IgnoresFilesThatAreNotRasters) {
  ASSERT_EQ(WriteFile(PathOf(u"notes.txt"), std::string("none")), S_OK);
  // The text file is an extra argument. It looks like a path to an input, so the search has to try
  // it and pass over it.
  const auto noted = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}, {u"Notes", PathOf(u"notes.txt")}});
  ClearErrors();
  // Leaves an error of an earlier call on the thread. If trying the text file changed it, the last
  // check would find another text.
  ChainError(E_FAIL, {}, {}, u"earlier");
  ComPtr<IArray> found;
  ASSERT_EQ(noted.Query<IFunctionRasterDataset>()->get_MemberDatasets(&found), S_OK);
  EXPECT_EQ(ElementsOf(found).size(), 1u);
  EXPECT_EQ(ErrorText(), u"earlier");
}

TEST_F(HostRequests, DescribesItselfAsADataElement) {
  const auto component = SaveChain(chain, u"sum.zfr").Query<IDatasetComponent>();
  ComPtr<IElementResult> element;
  ASSERT_EQ(component->get_DataElement(&element), S_OK);
  BString name, path, format;
  ComPtr<IEnvelope> extent;
  ComPtr<IArray> bands;
  element.Query<IRasterElement>()->get_Name(&name);
  element.Query<IRasterElement>()->get_Children(&bands);
  element.Query<IElementRaster>()->get_Format(&format);
  element.Query<IElementGeography>()->get_Extent(&extent);
  EXPECT_EQ(name.Text(), u"sum.zfr");
  EXPECT_EQ(format.Text(), u"ZFR");
  // The left edge at 100 plus two cells of 10.
  EXPECT_EQ(CoordsOf(extent).xmax, 120);
  ASSERT_EQ(ElementsOf(bands).size(), 1u);
  ElementsOf(bands)[0].Query<IRasterElement>()->get_CatalogPath(&path);
  // The path of a band is that of its dataset with the band's name added, counting from 1.
  EXPECT_EQ(path.Text(), PathOf(u"sum.zfr") + u"\\Band_1");
  ComPtr<IDataset> folder;
  ASSERT_EQ(component->get_WorkspaceDataset(&folder), S_OK);
  EXPECT_TRUE(IsSameObject(folder.Get(), Workspace().Get()));
}

TEST_F(HostRequests, BuildsPyramidsDownToASizeAndReportsItsLevels) {
  Store(u"data/a.tif", {.columns = 100, .rows = 40, .type = rstU8, .bands = {Values(4000, 1)}, .cellSize = 10});
  const auto plain = Chain("IdentityFunction", {{u"Raster", PathOf(u"data/a.tif")}});
  const auto pyramid = plain.Query<IRasterPyramid2>();
  const auto range = [&] {
    std::pair<double, double> sizes;
    EXPECT_EQ(plain.Query<IMultiresolutionRasterDataset>()->GetCellSizeRange(&sizes.first, &sizes.second), S_OK);
    return sizes;
  };
  VARIANT_BOOL isPresent = VARIANT_TRUE;
  // The variable starts as VARIANT_TRUE, so the expected false must come from the call.
  pyramid->get_Present(&isPresent);
  EXPECT_FALSE(isPresent);
  // Without levels there is one cell size, which is both ends of the range.
  EXPECT_EQ(range(), std::pair(10.0, 10.0));
  ASSERT_EQ(pyramid->put_MinimumSize(Make<Pnt>(25, 25)), S_OK);
  ASSERT_EQ(pyramid->Create(), S_OK) << ToUtf8(ErrorText());
  // The pyramid is a change in the stored data, so the dataset is updated before it is asked about
  // levels.
  ASSERT_EQ(plain.Query<IFunctionRasterDataset>()->Update(), S_OK);

  std::int32_t levels = 0;
  ComPtr<IRasterLODInfos> infos;
  NumberPair cell;
  pyramid->get_PyramidLevel(&levels);
  // Level 1 has 50 by 20 pixels and is still wider than 25. Level 2 has 25 by 10 and fits, so
  // building stops there.
  EXPECT_EQ(levels, 2);
  ASSERT_EQ(plain->get_LODInfos(&infos), S_OK);
  ASSERT_EQ(infos->GetCellSize(2, &cell.x, &cell.y), S_OK);
  // The cell of 10 doubles with each level: 20, then 40.
  EXPECT_EQ(cell.x, 40);
  EXPECT_EQ(range(), std::pair(0.0, 0.0))
      << "with levels, the range is that of the input, and files do not know theirs";
}

TEST_F(HostRequests, WithoutAChainItHasNoRasters) {
  // Created by its class alone, with no function or arguments. The calls below have nothing to
  // work on and must fail with a code.
  const auto empty = Create<BasicRasterDataset>(CLSID_FunctionRasterDataset);
  ComPtr<IRaster> raster;
  ComPtr<IRasterLODInfos> infos;
  EXPECT_EQ(empty->CreateRaster(&raster), E_FAIL);
  EXPECT_EQ(empty->get_LODInfos(&infos), E_FAIL);
  EXPECT_EQ(empty.Query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(nullptr), E_FAIL);
  EXPECT_EQ(empty.Query<IRasterDatasetEdit>()->DeleteColormap(), E_FAIL);
}

}  // namespace
}  // namespace tovi::test
