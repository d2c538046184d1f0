/*
 * Tests a mosaic function that joins the rasters in the rows of a catalog table into one raster.
 * Most tests build a small catalog of one-row rasters with known pixels, bind the function with
 * named arguments through Apply, and compare the pixels of the result with values worked out by
 * hand. Others fetch the function object back from the dataset of the mosaic and change its
 * settings there, so they depend on later reads seeing these changes. Tests of logging install a
 * sink that appends lines to a static vector, and must remove it again, since the logger is shared
 * by the whole process. Refused input is checked through the result of Bind and the error text,
 * which stays until it is cleared.
 */
#include <algorithm>

#include "functions/mosaic/MosaicFunctionArguments.h"
#include "platform/host/documents/Xml.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/host/rasters/DatasetInterfaces.h"
#include "platform/host/rasters/ImageSpaceDataset.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"
#include "tests/functions/display/OneRow.h"
#include "tests/functions/mosaic/Catalogs.h"

namespace tovi::test {
namespace {

// Three rasters of one row, which cover the columns 0 to 3, 2 to 5 and 1 to 4.
ComPtr<BasicTable> ThreeItems() {
  // A cell is one unit wide, so left is also the column of the mosaic at which the item begins.
  const auto item = [](double left, const Values& values) {
    return MakeRaster({.columns = 4, .rows = 1, .type = rstU8, .bands = {values}, .left = left});
  };
  // The rows get the identifiers 1, 2 and 3 in this order, by which other tests select them. The
  // items overlap so that each rule for joining them gives other values: column 2 has 30, 250 and
  // 2, while column 3 has a hole, 5 and 3. Column 0 is covered by item 1 only, and column 5 by
  // item 2 only.
  return MakeCatalog({{item(0, {10, 20, 30, hole}), {{u"Weight", 3.0}, {u"SOrder", 2}}},
                      {item(2, {250, 5, 60, 70}), {{u"Weight", 1.0}, {u"SOrder", 3}}},
                      {item(1, {1, 2, 3, 4}), {{u"Weight", 8.0}, {u"SOrder", 1}}}});
}

// Both identifiers must lead to the same interface pointer, so that callers which know either of
// them can work with the object.
TEST(MosaicFunctionTest, ItsInterfacesHaveTwoIdentifiersEach) {
  // The ASSERT macros return from this lambda only, not from the test, so a failure for the
  // function does not prevent the check of the arguments.
  const auto expectSame = [](IUnknown* object, const GUID& one, const GUID& other) {
    void *first = nullptr, *second = nullptr;
    ASSERT_EQ(object->QueryInterface(one, &first), S_OK);
    ASSERT_EQ(object->QueryInterface(other, &second), S_OK);
    EXPECT_EQ(first, second);
    // Each successful QueryInterface has added a reference. Both are given back through the
    // object, because the pointers received are untyped.
    object->Release();
    object->Release();
  };
  expectSame(CreateFunction("MosaicFunction"), "2E7A3BB4-76E1-4B84-A359-68233D60450A"_guid,
             "9BEAEF50-906F-4BB9-A693-92C9A63BAABC"_guid);
  expectSame(CreateArguments("MosaicFunction", {}), "1DEB3969-3E04-4328-8041-9B4F06B6A625"_guid,
             "1A16C6F0-8F1C-498E-81AF-26D50A8DDDD3"_guid);
}

// The expected values follow from the overlaps. In column 2, Sum gives 30 + 250 + 2 = 282, which
// is cut to 255 because the items are 8-bit, and Mean gives 282 / 3 = 94. In column 1, the mean of
// 20 and 1 is 10.5, which is rounded up to 11. A hole takes no part: in column 3, First shows the
// 5 of item 2, and Mean is (5 + 3) / 2 = 4.
TEST(MosaicFunctionTest, JoinsItemsByOperatorAndOrder) {
  // For the method Attribute, the weights are 3, 1 and 8. With the base 0.5 their distances are
  // 2.5, 0.5 and 7.5, so item 2 is on top and column 2 shows 250. With the base 7 they are 4, 6
  // and 1, so item 3 is on top and column 2 shows 2. Locking the items 3 and 1 leaves column 5
  // empty, but the mosaic keeps its six columns.
  struct Case {
    Named settings;
    Values expected;
  };
  // The method Attribute shows the item on top whose number is nearest to OrderBaseValue.
  const Case cases[] = {
      {{}, {10, 20, 30, 5, 60, 70}},
      {{{u"MosaicOperator", rstMosaicLast}}, {10, 1, 2, 3, 4, 70}},
      {{{u"MosaicOperator", rstMosaicMin}}, {10, 1, 2, 3, 4, 70}},
      {{{u"MosaicOperator", rstMosaicMax}}, {10, 20, 250, 5, 60, 70}},
      {{{u"MosaicOperator", rstMosaicMean}}, {10, 11, 94, 4, 32, 70}},
      {{{u"MosaicOperator", rstMosaicSum}}, {10, 21, 255, 8, 64, 70}},
      {{{u"MosaicMethod", toviMosaicAttribute}, {u"OrderField", u"Weight"}, {u"OrderBaseValue", 0.5}},
       {10, 20, 250, 5, 60, 70}},
      {{{u"MosaicMethod", toviMosaicAttribute}, {u"OrderField", u"Weight"}, {u"OrderBaseValue", 7.0}},
       {10, 1, 2, 3, 4, 70}},
      {{{u"MosaicMethod", toviMosaicAttribute}, {u"OrderField", u"Weight"}, {u"Ascending", false}},
       {10, 1, 2, 3, 4, 70}},
      {{{u"MosaicMethod", toviMosaicLockRaster}, {u"LockRasterIDs", u"3;1"}}, {10, 1, 2, 3, 4, hole}},
      {{{u"WhereClause", u"Weight < 5"}}, {10, 20, 30, 5, 60, 70}},
      {{{u"MaxRastersPerMosaic", 1}}, {10, 20, 30, hole, hole, hole}},
  };
  // The catalog is made anew for each case, so no case depends on what an earlier one has done to
  // it.
  for (const Case& each : cases) {
    Named arguments = each.settings;
    arguments.emplace_back(u"Catalog", ValueOf(ThreeItems()));
    const ComPtr<Raster> mosaic = Apply("MosaicFunction", arguments);
    // The limit applies to each block.
    const bool isLimited = each.settings.size() == 1 && View(each.settings[0].first) == u"MaxRastersPerMosaic";
    // With a limit of one raster, a block over the columns 3 to 5 alone could use another item
    // than a block over the whole row, so only this case may depend on how the reads are divided.
    ExpectConsistentReads(mosaic, isLimited ? Blocks::Matter : Blocks::DoNotMatter);
    ExpectValues(Read(mosaic), each.expected);
  }
}

// One missing file must not make the whole mosaic unusable, but a catalog without a single usable
// raster is an error of the caller.
TEST(MosaicFunctionTest, NamesMissingRastersOnlyIfNoneCanBeOpened) {
  const CatalogItem there{MakeRaster({.columns = 1, .rows = 1, .bands = {{7}}})};
  // The value for the field Raster replaces the raster of the row by a path that does not exist.
  const CatalogItem gone{there.raster, {{u"Raster", u"/nowhere.tif"}}};
  ClearErrors();
  // The missing raster comes first, so the function has to go on to the second row to find one
  // that it can open.
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({gone, there}))}});
  EXPECT_EQ(ErrorText(), u"");
  ExpectValues(Read(mosaic), {7});
  ComPtr<BasicRasterDataset> none;
  // The error must name both the argument and the file, since the host shows only this text to its
  // user.
  EXPECT_EQ(Bind("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({gone, gone}))}}, none), E_ITEM_OPEN);
  EXPECT_NE(ErrorText().find(u"Catalog: None of its rasters can be opened."), String::npos) << ToUtf8(ErrorText());
  EXPECT_NE(ErrorText().find(u"/nowhere.tif"), String::npos) << ToUtf8(ErrorText());
}

// Settings that are changed on the function apply to all later reads, also of a raster that is already open.
TEST(MosaicFunctionTest, AppliesLaterSettingsOfItsHost) {
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(ThreeItems())}});
  ComPtr<IRasterFunction> function;
  // This is the function that the dataset itself uses, not a copy, so the settings below change
  // what the open mosaic returns.
  ASSERT_EQ(Query<IFunctionRasterDataset>(mosaic->view.Dataset())->get_Function(&function), S_OK);
  const auto settings = function.Query<IMosaicFunction3>();
  ASSERT_TRUE(settings);
  EXPECT_EQ(settings->put_MosaicOperator(rstMosaicMean), S_OK);
  ExpectValues(Read(mosaic), {10, 11, 94, 4, 32, 70});
  EXPECT_EQ(settings->put_WhereClause(u"Weight < 5"), S_OK);
  // The operator is still Mean, but the clause removes item 3 with its weight of 8. Column 2
  // becomes (30 + 250) / 2 = 140, and column 1 keeps the 20 of item 1 alone.
  ExpectValues(Read(mosaic), {10, 20, 140, 5, 60, 70});
  EXPECT_EQ(settings->put_MosaicOperator(rstMosaicFirst), S_OK);
  EXPECT_EQ(settings->put_MosaicMethod(toviMosaicLockRaster), S_OK);
  EXPECT_EQ(settings->put_LockRasterIDs(u"2;1"), S_OK);
  // The locked list puts item 2 above item 1, hence 250 in column 2. The earlier clause still
  // applies, but both items pass it.
  ExpectValues(Read(mosaic), {10, 20, 250, 5, 60, 70});

  BString text;
  EXPECT_EQ(settings->GetWhereClause(nullptr, &text), S_OK);
  // The list of locked identifiers and the clause of the host are joined by AND, each in its own
  // parentheses, so that an OR within one of them cannot change the meaning of the other. The
  // identifiers keep the order in which they were set.
  EXPECT_EQ(text.Text(), u"( OBJECTID IN ( 2,1 ) ) AND ( Weight < 5 )");
  // The setter accepts any text. The list is checked only when the clause is built from it, which
  // then fails, so that nothing but numbers gets into the SQL.
  EXPECT_EQ(settings->put_LockRasterIDs(u"1 OR 1=1"), S_OK);
  EXPECT_EQ(settings->GetWhereClause(nullptr, &text), E_INVALIDARG);

  // Seamlines need the field SOrder, so a function without a catalog refuses them (S_FALSE). A blend is computed by an
  // operator object.
  ComPtr<IMosaicOperator> object;
  // Here the function is bound to a catalog that has SOrder, so the same call returns S_OK.
  EXPECT_EQ(settings->put_MosaicMethod(toviMosaicSeamline), S_OK);
  EXPECT_EQ(settings->put_MosaicOperator(rstMosaicBlend), S_OK);
  EXPECT_EQ(settings->get_CustomMosaicOperator(&object), S_OK);
  EXPECT_TRUE(object);
  rstMosaicOperatorType type{};
  // Setting an operator object changes the type from Blend to Custom, even if the object is null.
  EXPECT_EQ(settings->putref_CustomMosaicOperator(nullptr), S_OK);
  EXPECT_EQ(settings->get_MosaicOperator(&type), S_OK);
  EXPECT_EQ(type, rstMosaicCustom);
  EXPECT_EQ(CreateFunction("MosaicFunction").Query<IMosaicFunction>()->put_MosaicMethod(toviMosaicSeamline), S_FALSE);

  std::int32_t width = 0;
  // The older property holds whole numbers, so the fraction is lost. -2.5 becomes -2 and not -3.
  EXPECT_EQ(settings->put_BlendWidthValue(-2.5), S_OK);
  EXPECT_EQ(settings->get_BlendWidth(&width), S_OK);
  EXPECT_EQ(width, -2);
  // The largest cell size is 4 times that of the mosaic, and must be exceeded on both axes.
  EXPECT_EQ(settings->IsBeyondMaxCellSize(5, 5, nullptr), S_OK);
  EXPECT_EQ(settings->IsBeyondMaxCellSize(5, 3, nullptr), S_FALSE);
}

// A catalog in a database that accepts only short lists of values.
class LimitedCatalog final : public BasicTable {
 public:
  // Takes over the fields of the wrapped table and keeps a reference to it, so that its rows can
  // be searched for as long as this catalog exists.
  explicit LimitedCatalog(const ComPtr<BasicTable>& rows) : BasicTable(rows->TableFields()), m_rows(rows) {}
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    // The identifiers and values come from the wrapped table. Only the answer about the workspace
    // differs from it.
    return m_rows->Search(filter, recycling, out);
  }
  HRESULT get_Workspace(IWorkspace** out) override { return CopyToOut(Make<Database>(), out); }

 private:
  // The smallest workspace that can tell the function which kind of database it is. The kind is
  // asked for through a second interface, so the object must implement both.
  struct Database final : Object<IWorkspace, IDatabaseKind> {
    HRESULT get_Type(std::int32_t* out) override { return SetOut(toviDatabaseWorkspace, out); }
    HRESULT get_PathName(BSTR* out) override { return CopyToOut(u"", out); }
    HRESULT get_Kind(std::int32_t* out) override { return SetOut(toviDatabaseWithShortLists, out); }
  };
  ComPtr<BasicTable> m_rows;
};

TEST(MosaicFunctionTest, LongListsOfIdentifiersAreSplitForDatabasesThatTakeOnlyShortOnes) {
  // Returns the clause that the function builds for the identifiers 1 to count. Only the first
  // three exist in the catalog, so the pixels must be the same for every length of the list.
  const auto clauseOf = [](const ComPtr<BasicTable>& catalog, int count) {
    String identifiers = u"1";
    for (int i = 2; i <= count; ++i) identifiers += u"," + NumberToText(std::int64_t{i});
    const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(catalog)},
                                                           {u"MosaicMethod", toviMosaicLockRaster},
                                                           {u"LockRasterIDs", Variant(identifiers)}});
    // Reading shows that the split clause still selects the same rows, which a comparison of its
    // text alone would not.
    ExpectValues(Read(mosaic), {10, 20, 30, 5, 60, 70});
    ComPtr<IRasterFunction> function;
    Query<IFunctionRasterDataset>(mosaic->view.Dataset())->get_Function(&function);
    BString text;
    EXPECT_EQ(function.Query<IMosaicFunction3>()->GetWhereClause(nullptr, &text), S_OK);
    return ToUtf8(text.Text());
  };
  const auto limited = Make<LimitedCatalog>(ThreeItems());
  // With at most 1000 values in a list, 2500 identifiers need three lists: 1 to 1000, 1001 to 2000
  // and 2001 to 2500.
  const std::string split = clauseOf(limited, 2500);
  EXPECT_TRUE(split.starts_with("OBJECTID IN (1,2,")) << split.substr(0, 40);
  EXPECT_NE(split.find(",1000) OR OBJECTID IN (1001,"), std::string::npos);
  EXPECT_NE(split.find(",2000) OR OBJECTID IN (2001,"), std::string::npos);
  EXPECT_TRUE(split.ends_with(",2500)"));
  // One parenthesis is opened for each list, and none around the whole clause.
  EXPECT_EQ(std::ranges::count(split, '('), 3);
  // Exactly 1000 identifiers still fit into one list. This guards the limit against an error by
  // one.
  EXPECT_EQ(clauseOf(limited, 1000).find("OR"), std::string::npos);
  // A catalog that does not report such a database gets a single list, however long it is.
  EXPECT_TRUE(clauseOf(ThreeItems(), 2500).ends_with(",2500 )"));
}

// Doubles the values of each item. All reads share the object, since it cannot be copied.
class DoublingOperator final : public Object<IMosaicOperator> {
 public:
  HRESULT Init(std::int32_t, std::int32_t, std::int32_t) override { return S_OK; }
  HRESULT SelectBand(std::int32_t) override { return S_OK; }
  // The column and row are the place of the item within the block, which may be larger than the
  // item. Pixels are stored row by row, so column 2 in row 1 of a block of width 5 has the index 1
  // * 5 + 2 = 7. Only the first row of the item and its first band are written, which is enough
  // for rasters of one row and one band, and both blocks must hold doubles.
  HRESULT Compose(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block) override {
    for (std::int32_t i = 0; i < item.Width(); ++i) {
      block.Pixels<double>(0)[row * block.Width() + column + i] = 2 * item.Pixels<double>(0)[i];
      // A block marks which of its pixels are valid apart from their values, so a pixel that is
      // written but not marked would still count as a hole.
      block.Mask(0).SetValid(row * block.Width() + column + i);
    }
    return S_OK;
  }
};

// Reading the outer mosaic reads the inner one while the outer operator is in use, so the two must
// not share any state of a read.
TEST(MosaicFunctionTest, AnItemMayBeAMosaicWithAnOperatorOfItsOwn) {
  const auto mosaic = [](const ComPtr<Raster>& item) {
    const ComPtr<Raster> shown = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({{item}}))}});
    ComPtr<IRasterFunction> function;
    EXPECT_EQ(Query<IFunctionRasterDataset>(shown->view.Dataset())->get_Function(&function), S_OK);
    // Each call makes its own operator, so the inner and the outer mosaic have different objects.
    EXPECT_EQ(function.Query<IMosaicFunction3>()->putref_CustomMosaicOperator(Make<DoublingOperator>()), S_OK);
    return shown;
  };
  const auto pixels = MakeRaster({.columns = 3, .rows = 1, .bands = {{1, 2, 3}}});
  // The values are doubled once by each mosaic: 1 becomes 2 in the inner one and 4 in the outer
  // one.
  ExpectValues(Read(mosaic(mosaic(pixels))), {4, 8, 12});
}

// All settings are restored from every kind of document, and so is the raster.
TEST(MosaicFunctionTest, Persists) {
  const auto function = CreateFunction("MosaicFunction").Query<IMosaicFunction3>();
  // The doubled quote is how SQL writes a quote within a text. It must come back unchanged,
  // neither reduced to one nor doubled again.
  function->put_WhereClause(u"A = 'it''s'");
  function->put_MosaicOperator(rstMosaicMax);
  function->put_MosaicMethod(toviMosaicAttribute);
  function->put_OrderField(u"Weight");
  function->put_OrderBaseValue(Variant(7.5));
  function->put_CheckHoles(VARIANT_FALSE);
  function->put_ClipToBoundary(VARIANT_FALSE);
  const auto check = [](const ComPtr<IUnknown>& object) {
    const auto copy = object.Query<IMosaicFunction3>();
    ASSERT_TRUE(copy);
    BString text;
    Variant base;
    // Starts with the opposite of the expected value, so that a getter which writes nothing fails
    // the test.
    VARIANT_BOOL checksHoles = VARIANT_TRUE;
    toviMosaicMethod method{};
    rstMosaicOperatorType type{};
    copy->get_WhereClause(&text);
    copy->get_OrderBaseValue(&base);
    copy->get_CheckHoles(&checksHoles);
    copy->get_MosaicMethod(&method);
    copy->get_MosaicOperator(&type);
    EXPECT_EQ(text.Text(), u"A = 'it''s'");
    EXPECT_EQ(To<double>(base), 7.5);
    EXPECT_EQ(checksHoles, VARIANT_FALSE);
    EXPECT_EQ(method, toviMosaicAttribute);
    EXPECT_EQ(type, rstMosaicMax);
  };
  ComPtr<IUnknown> copy;
  // The copy is replaced by each way of saving, and is checked before the next one, so a failure
  // can be assigned to the stream or to the XML.
  ASSERT_EQ(CloneThroughStream(function, copy), S_OK);
  check(copy);
  String xml;
  ASSERT_EQ(SaveAsXmlString(function, u"Mosaic", xml), S_OK);
  ASSERT_EQ(LoadFromXmlString(xml, copy), S_OK);
  check(copy);
}

// The last setting wins: a host's setting replaces that of the arguments, and is kept for the next Bind.
TEST(MosaicFunctionTest, SettingsOfAHostReplaceItsArguments) {
  // The arguments begin with settings that differ from those the host makes below, so each can be
  // seen to be replaced.
  const ComPtr<Raster> mosaic =
      Apply("MosaicFunction",
            {{u"Catalog", ValueOf(ThreeItems())}, {u"MosaicOperator", rstMosaicMean}, {u"WhereClause", u"Weight < 5"}});
  ComPtr<IRasterFunction> function;
  ASSERT_EQ(Query<IFunctionRasterDataset>(mosaic->view.Dataset())->get_Function(&function), S_OK);
  const auto settings = function.Query<IMosaicFunction3>();
  rstMosaicOperatorType type{};
  // The arguments have been taken over into the function by the time it is bound, so a host that
  // reads the settings sees Mean and not a default.
  EXPECT_EQ(settings->get_MosaicOperator(&type), S_OK);
  EXPECT_EQ(type, rstMosaicMean);
  EXPECT_EQ(settings->put_MosaicOperator(rstMosaicMax), S_OK);
  // An empty clause is a setting too: it removes the restriction given in the arguments, and does
  // not mean that the argument should be used.
  EXPECT_EQ(settings->put_WhereClause(u""), S_OK);
  ExpectValues(Read(mosaic), {10, 20, 250, 5, 60, 70});
  // Update binds the function again with its original arguments, which still contain Mean and the
  // old clause. The result must stay that of the host's settings.
  ASSERT_EQ(function->Update(), S_OK);
  ExpectValues(Read(mosaic), {10, 20, 250, 5, 60, 70});

  // Unlike the cell sizes of the items, this limit can differ between the axes, so both
  // coordinates are checked.
  EXPECT_EQ(settings->put_MaxCellSize(Make<Pnt>(5, 6)), S_OK);
  ComPtr<IPnt> size;
  EXPECT_EQ(settings->get_MaxCellSize(&size), S_OK);
  EXPECT_EQ(CoordsOf(size).x, 5);
  EXPECT_EQ(CoordsOf(size).y, 6);

  const auto impl = function.Query<IMosaicFunctionImpl>();
  // The boundary reaches from column 1 to column 3, so the mosaic shrinks from six columns to two.
  // The rows of these rasters lie between y = -1 and y = 0, which is why the polygons in these
  // tests use these values.
  ASSERT_EQ(impl->putref_Boundary(MakePolygon({1, -1, 3, 0}, nullptr)), S_OK);  // in the mosaic's own reference
  ComPtr<IRasterInfo3> info;
  std::int32_t columns = 0;
  ASSERT_EQ(function->get_RasterInfo(&info), S_OK);
  info->get_Width(&columns);
  EXPECT_EQ(columns, 2);
}

// Returns an item as a host gets it.
ComPtr<Raster> ItemOf(const ComPtr<Raster>& mosaic, const char16_t* whereClause) {
  ComPtr<IRasterFunction> function;
  ComPtr<IRaster> item;
  EXPECT_EQ(Query<IFunctionRasterDataset>(mosaic->view.Dataset())->get_Function(&function), S_OK);
  EXPECT_EQ(function.Query<IMosaicFunctionImpl>()->GetItemRaster(whereClause, &item), S_OK) << ToUtf8(ErrorText());
  return item.Query<Raster>();
}

// The mosaic has three bands, while its items have three, one with a colormap, and four. When an
// item is requested alone, it must not be converted to the three bands.
TEST(MosaicFunctionTest, AnItemForAHostIsNotAdaptedToTheMosaic) {
  const auto classes =
      Apply("ColormapFunction",
            {{u"Raster", ValueOf(MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 2}}}))},
             {u"Colormap", MakeColormap({0, 0xFF030201, 0xFF060504})}});
  const auto photo =
      MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{10, 11}, {20, 21}, {30, 31}, {40, 41}}});
  const auto rest = MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{1, 1}, {1, 1}, {1, 1}}});
  // The footprint of the photo covers only the first of its two pixels.
  const auto catalog = MakeCatalog({{rest}, {classes}, {photo, {}, MakePolygon({0, -1, 1, 0}, nullptr)}});
  // Clipping still applies to an item that is requested alone. With it, the second pixel of the
  // photo, 41 in its last band, becomes a hole.
  for (const auto& [isClipped, last] : {std::pair(false, std::optional(41.0)), {true, hole}}) {
    const auto mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(catalog)}, {u"ClipToFootprint", isClipped}});
    ASSERT_EQ(mosaic->BandCount(), 3);
    // These are the class numbers, not the colours from the colormap that the mosaic shows for
    // them.
    ExpectValues(Read(ItemOf(mosaic, u"OBJECTID = 2")), {1, 2});
    const ComPtr<Raster> item = ItemOf(mosaic, u"OBJECTID = 3");
    ASSERT_EQ(item->BandCount(), 4);
    // The fourth band exists only in the item itself, so this read would be impossible if the item
    // had been adapted.
    ExpectValues(Read(item, 3), {40, last});
  }
}

// The item with the lowest ZOrder is on top, even if another one is nearer to the centre. 64-bit integers, as in
// GeoPackages, are read as doubles.
TEST(MosaicFunctionTest, OrdersByWholeNumbersOfAnySize) {
  const auto item = [](double value, double order) {
    return CatalogItem{MakeRaster({.columns = 1, .rows = 1, .bands = {{value}}}),
                       {{u"ZOrder", Variant(order)}, {u"CenterX", 0.5}, {u"CenterY", -0.5}}};
  };
  // The number 1e12 does not fit into 32 bits, so the orders must be compared without being
  // narrowed to that size.
  const auto catalog = MakeCatalog({item(1, 30), item(2, 1e12), item(3, 10)});
  ExpectValues(Read(Apply("MosaicFunction", {{u"Catalog", ValueOf(catalog)}, {u"MosaicMethod", toviMosaicCenter}})),
               {3});
}

// A blend shows the same item on top as the operator First, even if no order is defined.
TEST(MosaicFunctionTest, BlendsTheTopmostItems) {
  // All ranks are equal, so ordering by this field leaves only ties, which must be resolved by the
  // order of the rows.
  const auto item = [](double value) {
    return CatalogItem{MakeRaster({.columns = 9, .rows = 1, .bands = {Values(9, value)}}), {{u"Rank", 1}}};
  };
  const Variant catalog = ValueOf(MakeCatalog({item(1), item(2), item(3)}));
  // Rows are taken in the order of the catalog if ascending, and in the reverse order otherwise,
  // also by the method None. Hence item 1 is on top in the first case and item 3 in the second,
  // for both operators.
  for (const int method : {toviMosaicNone, toviMosaicAttribute})
    for (const bool isAscending : {true, false})
      for (const int type : {rstMosaicFirst, rstMosaicBlend}) {
        const auto mosaic = Apply("MosaicFunction", {{u"Catalog", catalog},
                                                     {u"MosaicMethod", method},
                                                     {u"OrderField", u"Rank"},
                                                     {u"Ascending", isAscending},
                                                     {u"MosaicOperator", type}});
        // The pixel with index 4 is the middle of nine, as far from the edges as possible, so the
        // blend shows the topmost item there unmixed.
        EXPECT_EQ(Read(mosaic)[4], isAscending ? 1 : 3) << method << type;
      }
}

// The first item is 8-bit and the second has 1000.5. If the mosaic took the type of its first
// item, the second value would lose its fraction and be cut to 255.
TEST(MosaicFunctionTest, HasAPixelTypeForTheValuesOfItsItems) {
  const auto item = [](rstPixelType type, double left, double value) {
    return CatalogItem{MakeRaster({.columns = 1, .rows = 1, .type = type, .bands = {{value}}, .left = left})};
  };
  const auto mosaic =
      Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({item(rstU8, 0, 7), item(rstF32, 1, 1000.5)}))}});
  ExpectValues(Read(mosaic), {7, 1000.5});
}

// Three surveys of the same place, from 2015, 2022 and 2019.
TEST(MosaicFunctionTest, OrdersSurveysHoweverTheirDatesAreWritten) {
  const auto date = [](const char16_t* text) {
    double day = 0;
    ParseDate(text, day);
    return Variant::Date(day);
  };
  // The same three dates as real dates, as texts of different precision, and as numbers. The order
  // of the years is not sorted, so an item cannot be on top merely by its place in the catalog.
  const std::vector<Variant> columns[] = {{date(u"2015-06-01"), date(u"2022-06-01"), date(u"2019-06-01")},
                                          {u"2015-06-01", u"2022-06-01", u"2019-06-01"},
                                          {u"2015/6", u"2022/6", u"2019/6"},
                                          {u"20150601", u"20220601", u"20190601"},
                                          {20150601, 20220601, 20190601},
                                          {u"2015", u"2022", u"2019"},
                                          {2015, 2022, 2019}};
  // Each base is paired with the year of the survey nearest to it. December 2018 is half a year
  // from June 2019 but more than three years from 2015. The base 2030 must be understood as a
  // year: as a plain number it would be nearest to 20150601, and show 2015 instead of 2022.
  const std::pair<const char16_t*, double> cases[] = {
      {u"2030", 2022}, {u"2030-01-01", 2022}, {u"2022-06", 2022}, {u"2018-12", 2019}, {u"1990", 2015}};
  for (const std::vector<Variant>& column : columns) {
    std::vector<CatalogItem> items;
    // The number of items made so far is the index of the date for the next one. The pixel holds
    // the year itself, so a read shows directly which survey is on top, and it needs 16 bits
    // because years exceed 255.
    for (const double year : {2015, 2022, 2019})
      items.push_back({MakeRaster({.columns = 1, .rows = 1, .type = rstU16, .bands = {{year}}}),
                       {{u"Flown", column[items.size()]}}});
    Named values{
        {u"Catalog", ValueOf(MakeCatalog(items))}, {u"MosaicMethod", toviMosaicAttribute}, {u"OrderField", u"Flown"}};
    for (const auto& [base, year] : cases)
      EXPECT_EQ(Read(Apply("MosaicFunction", one_row::With(values, {{u"OrderBaseValue", base}})))[0], year)
          << ToUtf8(To<String>(column[0])) << " " << ToUtf8(base);
    ComPtr<BasicRasterDataset> refused;
    // The text can mean 1 February or 2 January, so the function refuses it instead of choosing
    // one, whatever type the column has.
    EXPECT_EQ(Bind("MosaicFunction", one_row::With(values, {{u"OrderBaseValue", u"1/2/2030"}}), refused), E_INVALIDARG);
  }
}

TEST(MosaicFunctionTest, WarnsOfItemsWithAnotherMeaning) {
  const auto item = [](const char16_t* property, const char16_t* value) {
    const auto raster = MakeRaster({.columns = 1, .rows = 1, .type = rstF32, .bands = {{1}}});
    // The identity function gives each item a dataset of its own, on which the property can be set
    // without changing the raster below it.
    const auto withProperty = Apply("IdentityFunction", {{u"Raster", ValueOf(raster)}});
    withProperty->view.Dataset()->SetBandProperty(property, 0, Variant(value));
    return withProperty;
  };
  const auto metres = item(c_name_ValueUnit, u"m"), feet = item(c_name_ValueUnit, u"ft");
  const auto red = item(c_name_BandName, u"Red"), infrared = item(c_name_BandName, u"NIR");
  // Items with different units are reported, and the mosaic then states no unit, because none
  // would be true of all pixels. If their variables differ, a difference in units is expected and
  // there is no warning, but the unit is still left out. A unit shared by all items is kept.
  const struct {
    std::vector<CatalogItem> items;
    const char* expected;
    const char16_t *property, *value;  // of the mosaic
  } cases[] = {{{{metres}, {feet}}, "the units ft and m", c_name_ValueUnit, u""},
               {{{metres}, {metres}}, "", c_name_ValueUnit, u"m"},
               {{{metres, {{c_name_Variable, u"a"}}}, {feet, {{c_name_Variable, u"b"}}}}, "", c_name_ValueUnit, u""},
               {{{red}, {infrared}}, "Band 1 shows red in one raster, and near", c_name_BandName, u""}};
  for (const auto& [items, expected, property, value] : cases) {
    const Named catalog{{u"Catalog", ValueOf(MakeCatalog(items))}};
    const Named list{{u"Rasters", one_row::Objects({ValueOf(items[0].raster), ValueOf(items[1].raster)})}};
    // The warnings are requested before anything is read, so they must come from the properties of
    // the items and not from their pixels.
    const std::string warnings = one_row::WarningsOf("MosaicFunction", catalog);
    // An expected text that is empty means that there must be no warning at all, not merely that
    // nothing was found.
    if (*expected) EXPECT_NE(warnings.find(expected), std::string::npos) << warnings;
    else EXPECT_EQ(warnings, "");
    // A list of rasters cannot state their variables.
    if (items[0].values.empty()) EXPECT_EQ(one_row::WarningsOf("MosaicRastersFunction", list), warnings);
    EXPECT_EQ(To<String>(Apply("MosaicFunction", catalog)->BandProperty(property, 0)), value) << expected;
  }
}

// The mean of item 1 changes from 20 to 100, and its standard deviation from 5 to 20. The target is the row of item -1.
TEST(MosaicFunctionTest, ATableOfColourCorrectionsTurnsThemOn) {
  // The order of these fields must match the order of the values in tone, since a row is only a
  // list of values.
  const auto fields = Make<Fields>();
  for (const char16_t* name : {u"RasterOID", u"Band", u"Mean", u"Deviation"})
    fields->AddField({.name = name, .type = toviFieldDouble});
  const auto tone = [](double item, double mean, double deviation) {
    return std::make_shared<const RowValues>(RowValues{item, 0.0, mean, deviation});
  };
  const Variant tones = ValueOf(MakeMemoryTable(fields, u"Tones", {{1, tone(-1, 100, 20)}, {2, tone(1, 20, 5)}}));
  const Variant catalog =
      ValueOf(MakeCatalog({{MakeRaster({.columns = 2, .rows = 1, .type = rstU8, .bands = {{10, 30}}})}}));
  // Each value is moved and stretched from the statistics of the item to those of the target: (10
  // - 20) * 20 / 5 + 100 = 60, and (30 - 20) * 20 / 5 + 100 = 140. The table is enough, no other
  // argument turns this on.
  ExpectValues(Read(Apply("MosaicFunction", {{u"Catalog", catalog}, {u"DodgingTable", tones}})), {60, 140});

  // Without the row of item -1 there is nothing to adjust the items to, which is reported as a
  // warning before any pixel is read.
  const Variant withoutTargets = ValueOf(MakeMemoryTable(fields, u"Tones", {{1, tone(1, 20, 5)}}));
  for (const auto& [table, isWarningExpected] : {std::pair(tones, false), {withoutTargets, true}}) {
    const auto warnings = one_row::WarningsOf("MosaicFunction", {{u"Catalog", catalog}, {u"DodgingTable", table}});
    EXPECT_EQ(warnings.find("corrects nothing") != std::string::npos, isWarningExpected) << warnings;
  }

  // The target exists, but the other row belongs to item 2, which the catalog does not have.
  const Variant forAnotherRaster =
      ValueOf(MakeMemoryTable(fields, u"Tones", {{1, tone(-1, 100, 20)}, {2, tone(2, 20, 5)}}));
  // The sink has no captures, so its lines go to a static vector. This outlives the test, and is
  // cleared in case the test runs more than once in a process.
  static std::vector<String> logged;
  logged.clear();
  ServerLogger::SetSink([](TextView line) { logged.emplace_back(line); });
  // An item without statistics of its own is shown uncorrected, not left out.
  ExpectValues(Read(Apply("MosaicFunction", {{u"Catalog", catalog}, {u"DodgingTable", forAnotherRaster}})), {10, 30});
  // The sink is removed before the checks, because a failed ASSERT leaves the test at once and
  // would leave the sink installed for all later tests.
  ServerLogger::SetSink(nullptr);
  ASSERT_EQ(logged.size(), 1u);
  EXPECT_NE(logged[0].find(u"no row for the raster 1"), String::npos) << ToUtf8(logged[0]);
}

// A single item can be requested in its own reference, and returns only its own pixels.
TEST(MosaicFunctionTest, ShowsAnItemInItsOwnPixels) {
  const auto mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(ThreeItems())}})->Copy();
  const auto image = Create<IImageSpaceDataset>(CLSID_ImageSpaceDataset);
  ASSERT_TRUE(image);
  ComPtr<ISpatialReference> reference, same;
  // The reference depends on the dataset and on the item. Until these are set, the request fails
  // with E_PENDING.
  EXPECT_EQ(image->get_ImageReference(&reference), E_PENDING);
  image->putref_RasterDataset(mosaic->view.Dataset());
  image->put_ItemID(2);
  ASSERT_EQ(image->get_ImageReference(&reference), S_OK);
  ASSERT_EQ(image->get_ImageReference(&same), S_OK);
  VARIANT_BOOL isEqual = VARIANT_FALSE;
  // Each request may return a new object, so the two are compared by their content and not by
  // their addresses.
  EXPECT_EQ(reference.Query<IClone>()->IsEqual(same.Query<IClone>(), &isEqual), S_OK);
  EXPECT_TRUE(isEqual);
  ASSERT_EQ(mosaic->putref_SpatialReference(reference), S_OK);
  // The extent is still that of the whole mosaic. Column 2 shows the 250 of item 2, although item
  // 1 with its 30 would be on top there, and the columns that item 2 does not cover are holes.
  ExpectValues(Read(mosaic), {hole, hole, 250, 5, 60, 70});
}

// Two rasters of the same place meet in its middle, where they are blended over two pixels.
TEST(MosaicFunctionTest, BlendsAlongSeamlines) {
  const auto item = [](double value, std::int32_t order) {
    return CatalogItem{MakeRaster({.columns = 8, .rows = 1, .bands = {Values(8, value)}}), {{u"SOrder", order}}};
  };
  // A row of the table of seamlines, which names its item by RasterID. The table is made like a
  // catalog, so each row also needs a raster. Its one pixel of 0 is not part of the result.
  const auto seam = [](double left, double right, std::int32_t raster) {
    constexpr std::int32_t inPixels = 1, centred = 1;
    return CatalogItem{
        MakeRaster({.columns = 1, .rows = 1, .bands = {{0}}}),
        {{u"RasterID", raster}, {u"BlendWidth", 2.0}, {u"BlendType", centred}, {u"BlendWidthUnits", inPixels}},
        MakePolygon({left, -1, right, 0}, nullptr)};
  };
  const ComPtr<BasicTable> seams = MakeCatalog({seam(0, 4, 1), seam(4, 8, 2)});
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({item(0, 1), item(100, 2)}))},
                                                         {u"Seamline", ValueOf(seams)},
                                                         {u"MosaicMethod", toviMosaicSeamline}});
  ExpectConsistentReads(mosaic);
  // The blend is two pixels wide and centred on the seam at 4, so it reaches from 3 to 5. The
  // centre of pixel 3 lies at 3.5, a quarter of the way, which gives 25. That of pixel 4 lies at
  // 4.5, which gives 75. All other pixels show one item unmixed.
  ExpectValues(Read(mosaic), {0, 0, 0, 25, 75, 100, 100, 100}, 1e-9);
}

TEST(MosaicFunctionTest, SeamlinesMayLieInDegrees) {
  const ComPtr<ISpatialReference> metres = MakeSpatialReference("EPSG:32633");
  const auto item = [](double value, std::int32_t order) {
    return CatalogItem{
        MakeRaster({4, 1, rstF32, {Values(4, value)}, /*left=*/500000, /*top=*/5200000, /*cellSize=*/10, "EPSG:32633"}),
        {{u"SOrder", order}}};
  };
  const auto seam = [&](double left, double right, std::int32_t raster) {
    // The halves are defined in metres, where they are known to meet between the second and the
    // third pixel, and only then converted. Project changes the polygon itself.
    const ComPtr<IGeometry> half = MakePolygon({500000 + left, 5199990, 500000 + right, 5200000}, metres);
    EXPECT_EQ(half->Project(MakeSpatialReference("EPSG:4326")), S_OK);
    // The raster of the row uses degrees as well, so that the table and its polygons have the same
    // reference.
    return CatalogItem{MakeRaster({1, 1, rstU8, {{0}}, /*left=*/15, /*top=*/47, /*cellSize=*/1, "EPSG:4326"}),
                       {{u"RasterID", raster}, {u"BlendWidth", 0.0}},
                       half};
  };
  const Named values{{u"Catalog", ValueOf(MakeCatalog({item(1, 1), item(2, 2)}))},
                     {u"Seamline", ValueOf(MakeCatalog({seam(0, 20, 1), seam(20, 40, 2)}))},
                     {u"MosaicMethod", toviMosaicSeamline}};
  // Each item is 40 metres wide with cells of 10 metres, so the seam at 20 metres gives two pixels
  // to each. If the degrees were taken for metres, the seams would not touch the items at all.
  ExpectValues(Read(Apply("MosaicFunction", values)), {1, 1, 2, 2});
}

// A seam with width 0 is hard, but the others are still blended. Items are not shown outside their footprints.
TEST(MosaicFunctionTest, EachSeamHasItsOwnWidth) {
  const auto item = [](double value, std::int32_t order, double right) {
    return CatalogItem{MakeRaster({.columns = 12, .rows = 1, .bands = {Values(12, value)}}),
                       {{u"SOrder", order}},
                       MakePolygon({0, -1, right, 0}, nullptr)};
  };
  const auto seam = [](double left, double right, std::int32_t raster, double width) {
    return CatalogItem{MakeRaster({.columns = 1, .rows = 1, .bands = {{0}}}),
                       {{u"RasterID", raster}, {u"BlendWidth", width}, {u"BlendType", /*centred*/ 1}},
                       MakePolygon({left, -1, right, 0}, nullptr)};
  };
  // The width of a seam tells how far its own item reaches beyond its edges. Around 8, the polygon
  // of item 2 has the width 2 and that of item 3 the width 0.
  const ComPtr<BasicTable> seams = MakeCatalog({seam(0, 4, 1, 2), seam(4, 8, 2, 2), seam(8, 12, 3, 0)});
  const ComPtr<Raster> mosaic =
      Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({item(0, 1, 12), item(100, 2, 12), item(200, 3, 11)}))},
                               {u"Seamline", ValueOf(seams)},
                               {u"MosaicMethod", toviMosaicSeamline}});
  ExpectConsistentReads(mosaic);
  // Item 2 fades out over pixel 8, which therefore shows 0.25 * 100 + 0.75 * 200 = 175, while item
  // 3 does not reach into pixel 7, which stays 100. Pixel 11 lies in the seam of item 3 but beyond
  // its footprint, which ends at 11. It is a hole, although the footprints of the other items
  // cover it.
  ExpectValues(Read(mosaic), {0, 0, 0, 25, 75, 100, 100, 100, 175, 200, 200, hole}, 1e-9);
}

// Each image has a collar with a value that is not declared as NoData. The footprints meet inside a cell.
TEST(MosaicFunctionTest, ShowsNothingOfCollarsBesideFootprints) {
  // The seam at 2.4 divides the cell from 2 to 3, whose centre lies beyond it. The left image has
  // only collar there.
  constexpr double collar = 9, seam = 2.4;
  const auto left = MakeRaster({.columns = 5, .rows = 1, .bands = {{1, 1, collar, collar, collar}}});
  const auto right = MakeRaster({.columns = 5, .rows = 1, .bands = {{collar, collar, 2, 2, 2}}});
  const ComPtr<IGeometry> ofLeft = MakePolygon({0, -1, seam, 0}, nullptr),
                          ofRight = MakePolygon({seam, -1, 5, 0}, nullptr);
  const Variant catalog = ValueOf(MakeCatalog({{left, {}, ofLeft}, {right, {}, ofRight}}));
  const ComPtr<IArray> rasters = MakeObjectArray(), footprints = MakeObjectArray();
  for (const auto& image : {left, right}) rasters->Add(static_cast<IRaster*>(image));
  for (const auto& footprint : {ofLeft, ofRight}) footprints->Add(footprint.Query<IUnknown>());
  // The same images are joined once from a catalog and once from plain lists, and must give the
  // same result.
  const ComPtr<Raster> mosaics[] = {
      Apply("MosaicFunction", {{u"Catalog", catalog}, {u"ClipToFootprint", true}}),
      Apply("MergeRastersFunction", {{u"Rasters", Variant(rasters)}, {u"Footprints", Variant(footprints)}})};
  for (const ComPtr<Raster>& mosaic : mosaics)
    for (const rstResamplingTypes method : {rstNearest, rstBilinear, rstCubic}) {
      // The cells are now half as wide. The fifth has its centre at 2.25, still within the left
      // footprint but over a collar cell, so its 1 must come from the neighbouring cell. The
      // sixth, at 2.75, belongs to the right image.
      const ComPtr<Raster> finer = Resized(*mosaic, 10, 1);
      // Bilinear and cubic resampling mix neighbouring cells, so a collar that is removed only
      // after resampling would already have changed the pixels near the seam.
      finer->view.ChooseMethod(method);
      ExpectValues(Read(finer), {1, 1, 1, 1, 1, 2, 2, 2, 2, 2});
    }
}

// The parallels at the edges of a wide image are curves on the map.
TEST(MosaicFunctionTest, CutsItemsToFootprintsWithLongEdges) {
  // The image reaches from 20 degrees west to 40 degrees east and from 40 to 70 degrees north. A
  // straight line between the projected corners of its lower edge would cut off part of the curved
  // area below.
  constexpr std::int32_t columns = 60, rows = 30;
  const auto wide = MakeRaster(
      {columns, rows, rstU8, {Values(columns * rows, 1)}, /*left=*/-20, /*top=*/70, /*cellSize=*/1, "EPSG:4326"});
  const Variant catalog = ValueOf(MakeCatalog({{wide}}));
  const auto onMap = [&](bool clips) {
    const auto mosaic = Apply("MosaicFunction", {{u"Catalog", catalog}, {u"ClipToFootprint", clips}});
    return Read(Apply("ReprojectFunction", {{u"Raster", ValueOf(mosaic)},
                                            {u"SpatialReference", Variant(MakeSpatialReference("EPSG:3035"))}}));
  };
  // The footprint is the outline of the image itself, so clipping to it must not change a single
  // pixel.
  ExpectValues(onMap(true), onMap(false));
}

// Item 1 has pixels in all four columns, but its footprint ends after two. It is on top, so its 1
// would hide item 2 in the last two columns if it were not clipped.
TEST(MosaicFunctionTest, ClipsItemsToTheirFootprintsOrBoundingBoxes) {
  const auto item = [](double value, double right) {
    return CatalogItem{MakeRaster({.columns = 4, .rows = 1, .bands = {Values(4, value)}}),
                       {{u"Category", 1}},
                       MakePolygon({0, -1, right, 0}, nullptr)};
  };
  const Variant catalog = ValueOf(MakeCatalog({item(1, 2), item(2, 4)}));
  ExpectValues(Read(Apply("MosaicFunction", {{u"Catalog", catalog}, {u"ClipToFootprint", true}})), {1, 1, 2, 2});
  // Without this option, an item still ends at the bounding box of its footprint, in any block.
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", catalog}});
  ExpectConsistentReads(mosaic);
  ExpectValues(Read(mosaic), {1, 1, 2, 2});
}

// Each pixel inside a footprint has this colour. The last band contains its lowest byte.
TEST(MosaicFunctionTest, DrawsFootprints) {
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(ThreeItems())}});
  ComPtr<IRasterFunction> function;
  ASSERT_EQ(Query<IFunctionRasterDataset>(mosaic->view.Dataset())->get_Function(&function), S_OK);
  const auto settings = function.Query<IMosaicFunctionImpl>();
  const auto style = Create<IFillStyle>(CLSID_FillStyle);
  // The three bands get the bytes 0x10, 0x20 and 0x30 of this colour, from the highest to the
  // lowest.
  style->put_Color(0x102030);
  const auto block = PixelBlock::Create(3, 1, 3, rstU8);
  // Without a style nothing can be drawn, which is reported by S_FALSE and is not an error.
  EXPECT_EQ(settings->RasterizeFootprints(Make<Pnt>(4, 0), nullptr, block), S_FALSE);
  // The block begins at column 4 and is three wide, so it covers the columns 4 to 6. The mosaic
  // ends with column 5.
  ASSERT_EQ(settings->RasterizeFootprints(Make<Pnt>(4, 0), style, block), S_OK);
  for (const std::int32_t band : {0, 1, 2}) {
    EXPECT_EQ(block->Pixels(band)[0], 0x10 * (band + 1));
    EXPECT_TRUE(block->Mask(band).IsValid(1));
    EXPECT_FALSE(block->Mask(band).IsValid(2));  // beyond the last item
  }
}

// Later items fill the missing pixels of each band, whichever pixels of the first band are missing.
TEST(MosaicFunctionTest, FillsTheHolesOfEveryBand) {
  // The seeds differ, so that the holes of the items lie at different places.
  const auto catalog = MakeCatalog({{MakeRandomRasterWithHoles(3, rstF32, /*seed=*/1)},
                                    {MakeRandomRasterWithHoles(3, rstF32, /*seed=*/2)},
                                    {MakeRandomRasterWithHoles(3, rstF32, /*seed=*/3)}});
  ExpectConsistentReads(Apply("MosaicFunction", {{u"Catalog", ValueOf(catalog)}}));
  const auto item = [](const Values& first, const Values& second) {
    return CatalogItem{MakeRaster({.columns = 2, .rows = 1, .bands = {first, second}})};
  };
  const auto mosaic =
      Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({item({1, 2}, {hole, 4}), item({5, 6}, {7, 8})}))}});
  // The first item has no hole in its first band, so a mosaic which stops as soon as that band is
  // full would leave a hole here. The second band takes 7 from the second item, but keeps the 4 of
  // the first.
  ExpectValues(Read(mosaic, 1), {7, 4});
}

// Items with cells of up to two units are also used for samples of every fourth cell.
TEST(MosaicFunctionTest, StatisticsUseItemsBeyondTheirLargestCellSize) {
  const auto pixels = MakeRaster({.columns = 8, .rows = 8, .bands = {Values(64, 5)}});
  // At a cell size above 2 the item is normally not used, so a mosaic read at the size of the
  // samples would be empty.
  const auto mosaic =
      Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({{pixels, {{u"MinPS", 0.0}, {u"MaxPS", 2.0}}}}))}});
  BasicRasterDataset& dataset = *mosaic->view.Dataset();
  // Level 2 takes every fourth cell on each axis, so the 8 by 8 pixels give 2 by 2 samples, hence
  // the count of 4 below.
  ASSERT_EQ(Query<IRasterDatasetEdit3>(&dataset)->ComputeStatistics(/*level=*/2), S_OK) << ToUtf8(ErrorText());
  BandStatistics statistics;
  ASSERT_EQ(dataset.Statistics(0)->get_Values(&statistics), S_OK);
  EXPECT_EQ(statistics.mean, 5);
  EXPECT_EQ(statistics.pixelCount, 4);
}

TEST(MosaicFunctionTest, EndsWhereTheMapEnds) {
  // Half the width of the square world in EPSG:3857, so the map reaches from -edge to edge.
  constexpr double edge = 20037508.342789244;
  // The raster begins one cell to the left of the map, so its second cell starts exactly at the
  // edge.
  const auto world = MakeRaster({.columns = 4,
                                 .rows = 1,
                                 .bands = {{1, 2, 3, 4}},
                                 .left = -edge - 1e7,
                                 .cellSize = 1e7,
                                 .reference = "EPSG:3857"});
  const auto mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({{world}}))}});
  EXPECT_EQ(mosaic->view.grid.extent.xmin, -edge);
  // The cell with the value 1 lies outside the map and is cut off.
  ExpectValues(Read(mosaic), {2, 3, 4});
}

// At the highest level of detail, the log lists the items of which a block consists. Lines begin with the level, the
// function and a code.
TEST(MosaicFunctionTest, LogsTheItemsThatItReads) {
  static std::vector<String> logged;
  logged.clear();
  const auto pixels = MakeRaster({.columns = 1, .rows = 1, .bands = {{5}}});
  // The LowPS of the row is the cell size that appears in the log as PS.
  const auto mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(MakeCatalog({{pixels, {{u"LowPS", 0.5}}}}))}});
  // The sink is installed after the mosaic is bound, so the vector holds only what the read logs.
  // The detail is written only if the sink asks for this level.
  ServerLogger::SetSink([](TextView line) { logged.emplace_back(line); }, ServerLogger::levelDetail);
  Read(mosaic);
  ServerLogger::SetSink(nullptr);
  EXPECT_EQ(logged, (std::vector<String>{u"5 MosaicFunction 80020 OID = 1, PS = 0.5000000000, Expression = ()"}));
}

// If the catalog lacks the field to order by, this is logged once, when the mosaic is bound.
TEST(MosaicFunctionTest, LogsAMissingFieldToOrderBy) {
  static std::vector<String> logged;
  logged.clear();
  ServerLogger::SetSink([](TextView line) { logged.emplace_back(line); });
  // Neither method can be applied: the catalog has no CenterX, and no LockRasterIDs are given. The
  // mosaic must still be bound and read, and the reads must not repeat the message, so there is
  // one line for each method.
  for (const toviMosaicMethod method : {toviMosaicCenter, toviMosaicLockRaster})
    Read(Apply("MosaicFunction", {{u"Catalog", ValueOf(ThreeItems())}, {u"MosaicMethod", Variant(method)}}));
  ServerLogger::SetSink(nullptr);
  ASSERT_EQ(logged.size(), 2u);
  for (const String& line : logged) EXPECT_NE(line.find(u"cannot order its rasters"), String::npos) << ToUtf8(line);
  EXPECT_NE(logged[0].find(u"CenterX"), String::npos) << ToUtf8(logged[0]);
  EXPECT_NE(logged[1].find(u"LockRasterIDs"), String::npos) << ToUtf8(logged[1]);
}

// The type is set after loading, since it tells the mosaic to what the function is applied: to
// each item or to each group of items.
ComPtr<IRasterFunctionTemplate> LoadTemplate(const char16_t* json, std::int32_t type) {
  ComPtr<IRasterFunctionTemplate> out;
  EXPECT_EQ(LoadRasterFunction(json, out), S_OK) << ToUtf8(ErrorText());
  out->put_FunctionType(type);
  return out;
}

ComPtr<Raster> MosaicWith(const ComPtr<BasicTable>& catalog, const ComPtr<IRasterFunctionTemplate>& itemFunction) {
  const ComPtr<Raster> mosaic = Apply("MosaicFunction", {{u"Catalog", ValueOf(catalog)}});
  ComPtr<IRasterFunction> function;
  EXPECT_EQ(Query<IFunctionRasterDataset>(mosaic->view.Dataset())->get_Function(&function), S_OK);
  // The function is set on a mosaic that is already bound, and applies to the reads that follow.
  EXPECT_EQ(function.Query<IMosaicFunctionImpl>()->putref_ItemFunction(itemFunction), S_OK);
  return mosaic;
}

// Each item is multiplied by a number in its row.
TEST(MosaicFunctionTest, AppliesAFunctionToEachItem) {
  const auto itemFunction = LoadTemplate(
      uR"({"rasterFunction": "Arithmetic",
           "rasterFunctionArguments": {"Raster": "$Raster", "Raster2": "@Field.Weight", "Operation": 3}})",
      toviFunctionItem);
  const ComPtr<Raster> mosaic = MosaicWith(ThreeItems(), itemFunction);
  ExpectConsistentReads(mosaic);
  // The weight of item 1 is 3, so its 10, 20 and 30 become 30, 60 and 90. Item 2 has the weight 1
  // and keeps its 5, 60 and 70. Item 3 is hidden below them.
  ExpectValues(Read(mosaic), {30, 60, 90, 5, 60, 70});
  for (const std::int32_t none : {0, 7}) {  // with these types, the function is not applied to items
    // The template is shared by the mosaics, so the new type is set before the next one is made.
    itemFunction->put_FunctionType(none);
    ExpectValues(Read(MosaicWith(ThreeItems(), itemFunction)), {10, 20, 30, 5, 60, 70});
  }
}

// Without an area in the row, Clip keeps the whole item.
TEST(MosaicFunctionTest, DoesNotClipItemsWhoseRowsHaveNoArea) {
  const auto itemFunction = LoadTemplate(
      uR"({"rasterFunction": "Clip", "rasterFunctionArguments": {"Raster": "$Raster"}})", toviFunctionItem);
  ExpectValues(Read(MosaicWith(ThreeItems(), itemFunction)), {10, 20, 30, 5, 60, 70});
}

// Items with the same group value become the bands of one raster. Those with "*" belong to every group. The first band
// is compared, which comes from the first item of each group.
TEST(MosaicFunctionTest, AppliesAFunctionToEachGroup) {
  const auto item = [](double left, double value, const char16_t* group) {
    return CatalogItem{MakeRaster({.columns = 2, .rows = 1, .bands = {{value, value}}, .left = left}),
                       {{u"Scene", group}}};
  };
  const ComPtr<BasicTable> catalog =
      MakeCatalog({item(0, 1, u"a"), item(0, 10, u"a"), item(2, 5, u"b"), item(0, 100, u"*"), item(2, 200, u"*")});
  // The brackets stand for a list, so the variable takes all items of a group and not only one.
  const auto group =
      LoadTemplate(uR"({"rasterFunction": "CompositeBand", "rasterFunctionArguments": {"Rasters": "$Raster[]"}})",
                   toviFunctionGroup);
  group->put_Group(u"Scene");
  const ComPtr<Raster> mosaic = MosaicWith(catalog, group);
  // Group a covers the first two columns beginning with the item of value 1, and group b the last
  // two beginning with 5. The items with "*" come last in both groups, so their 100 and 200 are
  // never in the first band.
  ExpectValues(Read(mosaic), {1, 1, 5, 5});
}

// Items whose tag is not used by any variable are ignored. Otherwise, they would form a group without inputs.
TEST(MosaicFunctionTest, TakesOnlyItemsWithTheTagsOfItsTemplate) {
  const auto item = [](double value, const char16_t* scene, const char16_t* tag) {
    return CatalogItem{MakeRaster({.columns = 1, .rows = 1, .bands = {{value}}}), {{u"Scene", scene}, {u"Tag", tag}}};
  };
  // The item with another tag comes first and is alone in its group, so a group made of it would
  // be on top. The apostrophe in the third tag has to survive being quoted in a query.
  const ComPtr<BasicTable> catalog =
      MakeCatalog({item(1, u"b", u"Other"), item(10, u"a", u"PAN"), item(3, u"a", u"O'Neil")});
  // The variable $Pan must find the tag PAN, so case does not matter. The result is 10 - 3 = 7.
  const auto difference = LoadTemplate(
      uR"({"rasterFunction": "Arithmetic",
           "rasterFunctionArguments": {"Raster": "$Pan", "Raster2": "$O'Neil", "Operation": 2}})",
      toviFunctionGroup);
  difference->put_Group(u"Scene");
  difference->put_Tag(u"Tag");
  ExpectValues(Read(MosaicWith(catalog, difference)), {7});
}

// An item whose function fails, here because it lacks Raster2, is missing from the mosaic, but this is always logged.
TEST(MosaicFunctionTest, ReportsItemsThatTheirFunctionRefuses) {
  static std::vector<String> logged;
  logged.clear();
  const auto itemFunction = LoadTemplate(
      uR"({"rasterFunction": "Arithmetic",
           "rasterFunctionArguments": {"Raster": "$Raster", "Operation": 1}})",
      toviFunctionItem);
  const ComPtr<Raster> mosaic = MosaicWith(ThreeItems(), itemFunction);
  ServerLogger::SetSink([](TextView line) { logged.emplace_back(line); });
  Read(mosaic);
  ServerLogger::SetSink(nullptr);
  // There is one line for each of the three items, and the read itself does not fail.
  ASSERT_EQ(logged.size(), 3u);
  EXPECT_NE(logged[0].find(u"Failed to open raster item: [Items 1]"), String::npos) << ToUtf8(logged[0]);
}

TEST(MosaicFunctionTest, RefusesWhatItCannotUse) {
  // Checks that Bind fails and that the error names the argument at fault.
  const auto expectRefusal = [](const Named& arguments, const char16_t* name) {
    ComPtr<BasicRasterDataset> out;
    EXPECT_TRUE(Failed(Bind("MosaicFunction", arguments, out)));
    EXPECT_NE(ErrorText().find(name), String::npos) << ToUtf8(ErrorText());
    // The text stays until it is cleared, so without this a later case could pass by finding the
    // name in the error of an earlier one.
    ClearErrors();
  };
  const Variant catalog = ValueOf(ThreeItems());
  expectRefusal({}, u"Catalog");
  expectRefusal({{u"Catalog", u"/missing.gpkg"}}, u"Catalog");
  // The identifiers become part of an SQL clause, so a text that is not a list of numbers is
  // refused before it can alter the clause.
  expectRefusal({{u"Catalog", catalog}, {u"MosaicMethod", toviMosaicLockRaster}, {u"LockRasterIDs", u"1) OR (1=1"}},
                u"LockRasterIDs");
  expectRefusal({{u"Catalog", catalog}, {u"MosaicMethod", toviMosaicAttribute}, {u"OrderField", u"Missing"}},
                u"OrderField");
  // This clause is valid but selects nothing, so it has a message of its own. The next one cannot
  // be parsed.
  expectRefusal({{u"Catalog", catalog}, {u"WhereClause", u"Weight < 0"}}, u"WhereClause: No row");
  expectRefusal({{u"Catalog", catalog}, {u"WhereClause", u"Weight <"}}, u"WhereClause");
}

// The flag belongs to each argument, so one from the first interface and one from the second stand
// for the difference.
TEST(MosaicArgumentsTest, OnlyTheLaterOnesAcceptCatalogFields) {
  EXPECT_FALSE(IMosaicFunctionArguments::Boundary.acceptsCatalogFields);
  EXPECT_TRUE(IMosaicFunctionArguments2::CellSizeTolerance.acceptsCatalogFields);
}

}  // namespace
}  // namespace tovi::test
