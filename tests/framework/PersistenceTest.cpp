#include <sstream>

#include "platform/host/JsonConverter.h"
#include "platform/host/JsonGeometry.h"
#include "platform/host/Names.h"
#include "platform/host/Records.h"
#include "platform/host/TypeNames.h"
#include "platform/host/Xml.h"
#include "platform/pelmora/ArgumentArray.h"
#include "platform/pelmora/FunctionHelper.h"
#include "platform/pelmora/PathManagers.h"
#include "platform/pelmora/Template.h"
#include "tests/Samples.h"
#include "tests/Support.h"

namespace tovi::test {
namespace {

std::string JSONOf(IUnknown* object) {
  ComPtr<IUnknown> json;
  String text;
  const HRESULT result = ObjectToJSON(object, json);
  return Succeeded(result) && Succeeded(TextOf(json, text)) ? ToUtf8(text) : ToUtf8(ErrorText());
}
ComPtr<IUnknown> FromJSONText(const String& text, const char16_t* type = nullptr) {
  ComPtr<IUnknown> object;
  ObjectFromJSON(ParseJSONObject(text), type, object);
  return object;
}
std::string XmlOf(IUnknown* object) {
  String text;
  return Succeeded(SaveAsXmlString(object, u"Object", text)) ? ToUtf8(text) : ToUtf8(ErrorText());
}

// Each form of the object reads back to an object that writes the same.
void ExpectRoundTrips(const ComPtr<IUnknown>& object, bool inJSON = true) {
  ClearErrors();
  ComPtr<IUnknown> copy;
  ASSERT_EQ(CloneThroughStream(object, copy), S_OK);
  EXPECT_EQ(Saved(copy), Saved(object));
  const std::string xml = XmlOf(object);
  ASSERT_EQ(LoadFromXmlString(FromUtf8(xml), copy), S_OK) << xml;
  EXPECT_EQ(XmlOf(copy), xml);
  if (!inJSON) return;
  const std::string json = JSONOf(object);
  ASSERT_TRUE(copy = FromJSONText(FromUtf8(json))) << json;
  EXPECT_EQ(JSONOf(copy), json);
}

TEST(PersistenceTest, EveryClassRoundTripsFullAndEmpty) {
  for (const auto& object : PersistedObjects()) {
    const bool isList = object.Query<IJSONArraySerialize>() != nullptr;  // a document begins with an object
    const bool isDataset = object.Query<IRasterDataset>() != nullptr;    // and holds the names of datasets
    ExpectRoundTrips(object, !isList && !isDataset);
  }
}

TEST(PersistenceTest, AWriterReturnsTheFirstFailure) {
  const auto unwritable = Create<IUnknown>(CLSID_RasterFunctionHelper);
  const auto set = MakePropertySet();
  const auto info = MakeRasterInfo();
  const auto list = Create<IArray>(CLSID_ArgumentArray);
  set->SetProperty(u"Helper", Variant(unwritable));
  info->put_Colormap(unwritable);
  list->Add(unwritable);
  for (const auto& object : {set.Query<IUnknown>(), info.Query<IUnknown>(), list.Query<IUnknown>()}) {
    String text;
    ComPtr<IUnknown> json;
    EXPECT_EQ(SaveObject(object, CreateMemoryStream()), E_NOINTERFACE);
    EXPECT_EQ(SaveAsXmlString(object, u"Object", text), E_NOINTERFACE);
    EXPECT_EQ(ObjectToJSON(object, json), E_FAIL);
  }
}

TEST(PersistenceTest, RasterInfosHaveTheirMembersInJSON) {
  const std::string box = R"({"xmin":10.0,"ymin":20.0,"xmax":50.0,"ymax":40.0)";
  EXPECT_EQ(JSONOf(MakeRasterInfo()),
            R"({"origin":{"x":10.0,"y":40.0,"spatialReference":{"wkid":32633}},)"
            R"("extent":)" +
                box +
                R"(,"spatialReference":{"wkid":32633}},)"
                R"("geodataXform":{"nativeExtent":{"xmin":0.0,"ymin":0.0,"xmax":4.0,"ymax":2.0},"extent":)" +
                box +
                R"(},"spatialReference":{"wkid":32633},"type":"RectangleTransform"},)"
                R"("blockWidth":128,"blockHeight":64,"bandCount":2,"pixelType":6,"noData":[0,-1],)"
                R"("pixelSizeX":10.0,"pixelSizeY":10.0,"format":"CACHE/LERC","compressionType":"LERC",)"
                R"("firstPyramidLevel":2,"maximumPyramidLevel":5,"packetSize":7,"compressionQuality":1000,)"
                R"("pyramidResamplingType":1,"LERCError":0.001,)"
                R"("statistics":[{"min":-3.0,"max":7.5,"mean":0.0,"standardDeviation":0.0,"median":0.0,"count":8,)"
                R"("skipX":1,"skipY":1,"type":"RasterStatistics"}],)"
                R"("histograms":[{"min":0.0,"max":0.0,"counts":[],"type":"RasterHistogram"},)"
                R"({"min":0.0,"max":2.0,"counts":[5.0,3.0],"type":"RasterHistogram"}],"type":"RasterInfo"})");
}

TEST(PersistenceTest, RasterInfosTakeHandWrittenJSON) {
  const auto info = FromJSONText(
                        u"{\"BandCount\":3,\"pixelType\":\"f32\",\"NoData\":[1,2.5],\"dx\":2,\"dy\":3,"
                        u"\"statistics\":[null,{\"min\":1,\"max\":4}],\"extent\":{\"xmin\":0,\"ymin\":0,"
                        u"\"xmax\":8,\"ymax\":9}}",
                        u"RasterInfo")
                        .Query<IRasterInfo3>();
  ASSERT_TRUE(info);
  std::int32_t bands = 0, columns = 0, rows = 0;
  rstPixelType type = rstUnknown;
  Variant noData;
  ComPtr<IRasterStatistics> statistics;
  BandStatistics values;
  info->get_BandCount(&bands);
  info->get_PixelType(&type);
  info->get_NoData(&noData);
  info->get_Width(&columns);
  info->get_Height(&rows);
  info->get_Statistics(1, &statistics);
  EXPECT_EQ(bands, 3);
  EXPECT_EQ(type, rstF32);
  EXPECT_EQ(std::make_pair(columns, rows), std::make_pair(4, 3));
  EXPECT_EQ(ArrayElements<double>(noData, VT_R8).size(), 2u) << "the array ends before the bands do";
  ASSERT_TRUE(statistics);
  EXPECT_EQ(statistics->get_Values(&values), S_OK);
  EXPECT_EQ(values.maximum, 4);
}

TEST(PersistenceTest, RasterInfosHaveTheirElementsInXml) {
  std::string elements;
  std::istringstream lines(XmlOf(MakeRasterInfo()));
  for (std::string line; std::getline(lines, line);)
    if (line.size() > 3 && line.starts_with("  <") && line[3] != '/')
      elements += line.substr(3, line.find_first_of(" >", 3) - 3) + " ";
  EXPECT_EQ(elements,
            "Origin BlockWidth BlockHeight PixelSizeX PixelSizeY GeodataXform Extent NativeSpatialReference "
            "NativeExtent BandCount PixelType NoData FirstPyramidLevel MaximumPyramidLevel Format RasterStatistics_0 "
            "RasterHistogram_0 RasterHistogram_1 ");
}

// A stream that says which version of the document it belongs to.
class VersionedStream final : public Object<IObjectStream> {
 public:
  explicit VersionedStream(std::int32_t version) : m_stream(CreateMemoryStream()), m_version(version) {}
  HRESULT Read(void* data, std::uint32_t bytes, std::uint32_t* read) override {
    return m_stream->Read(data, bytes, read);
  }
  HRESULT Write(const void* data, std::uint32_t n, std::uint32_t* w) override { return m_stream->Write(data, n, w); }
  HRESULT Seek(std::int64_t move, std::uint32_t from, std::uint64_t* at) override {
    return m_stream->Seek(move, from, at);
  }
  HRESULT SetSize(std::uint64_t size) override { return m_stream->SetSize(size); }
  HRESULT CopyTo(IStream* to, std::uint64_t n, std::uint64_t* r, std::uint64_t* w) override {
    return m_stream->CopyTo(to, n, r, w);
  }
  HRESULT Commit(std::uint32_t flags) override { return m_stream->Commit(flags); }
  HRESULT Revert() override { return m_stream->Revert(); }
  HRESULT LockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT UnlockRegion(std::uint64_t, std::uint64_t, std::uint32_t) override { return E_NOTIMPL; }
  HRESULT Stat(StreamStatus* out, std::uint32_t flags) override { return m_stream->Stat(out, flags); }
  HRESULT Clone(IStream** out) override { return m_stream->Clone(out); }
  HRESULT Attach(IStream* stream) override { return m_stream = stream, S_OK; }
  HRESULT get_DocumentVersion(std::int32_t* out) override { return *out = m_version, S_OK; }
  HRESULT put_DocumentVersion(std::int32_t version) override { return m_version = version, S_OK; }

 private:
  ComPtr<IStream> m_stream;
  std::int32_t m_version;
};

TEST(PersistenceTest, OlderDocumentsHoldOlderVersions) {
  const std::pair<std::int32_t, std::int16_t> written[] = {{3, 0}, {4, 6}, {5, 7}, {7, 7}, {8, 8}, {370, 8}};
  for (const auto& [document, expected] : written) {
    const auto info = MakeRasterInfo();
    const auto persist = info.Query<IPersistStream>();
    const auto stream = Make<VersionedStream>(document);
    std::int16_t version = 0;
    EXPECT_EQ(persist->Save(stream, false), expected ? S_OK : E_FAIL);
    if (expected == 0) {
      EXPECT_EQ(BytesLeft(stream), 0u) << "nothing is half written";
      continue;
    }
    Rewind(stream);
    EXPECT_EQ(Read(stream, version), S_OK);
    EXPECT_EQ(version, expected);
    Rewind(stream);
    const auto copy = Create<IRasterInfo3>(CLSID_RasterInfo);
    EXPECT_EQ(copy.Query<IPersistStream>()->Load(stream), S_OK);
    EXPECT_EQ(BytesLeft(stream), 0u);
    std::int32_t resampling = 0;
    copy->get_PyramidResamplingType(&resampling);
    EXPECT_EQ(resampling, expected >= 7 ? 1 : -1);
  }
}

TEST(PersistenceTest, OlderDocumentsHoldLessOfATemplate) {
  const auto original = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  original->put_Help(u"3");
  original->put_Tag(u"4");
  original->put_ThumbnailEx(u"5");
  EXPECT_EQ(original.Query<IPersistStream>()->Save(Make<VersionedStream>(3), false), E_FAIL);
  const std::pair<std::int32_t, const char16_t*> kept[] = {{4, u""}, {5, u"3"}, {6, u"34"}, {7, u"34"}, {8, u"345"}};
  for (const auto& [document, expected] : kept) {
    const auto stream = Make<VersionedStream>(document);
    const auto copy = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
    ASSERT_EQ(original.Query<IPersistStream>()->Save(stream, false), S_OK);
    Rewind(stream);
    ASSERT_EQ(copy.Query<IPersistStream>()->Load(stream), S_OK);
    EXPECT_EQ(BytesLeft(stream), 0u);
    BString help, tag, thumbnail;
    copy->get_Help(&help);
    copy->get_Tag(&tag);
    copy->get_ThumbnailEx(&thumbnail);
    EXPECT_EQ(String(help.Text()) + String(tag.Text()) + String(thumbnail.Text()), expected) << document;
  }
}

// ---- the converter

TEST(JSONConverterTest, WritesAnObjectOnceAndRefersToIt) {
  const auto converter = Create<IRasterJSONConverter>(CLSID_RasterJSONConverter);
  const auto scalar = Create<IScalar>(CLSID_Scalar);
  scalar->put_Value(Variant(1.5));
  const auto set = MakePropertySet();
  set->SetProperty(u"A", Variant(scalar));
  set->SetProperty(u"B", Variant(scalar));
  converter->put_UseObjectDictionary(VARIANT_TRUE);
  const std::string json = JSONOf(set);
  EXPECT_EQ(json, R"({"A":{"value":1.5,"type":"Scalar","_object_id":1},"B":{"_object_ref_id":1},)"
                  R"("type":"PropertySet","_object_id":2})");
  const auto read = FromJSONText(FromUtf8(json)).Query<IPropertySet>();
  converter->put_UseObjectDictionary(VARIANT_FALSE);
  const auto a = ObjectOf<IScalar>(PropertyOf(read, u"A")), b = ObjectOf<IScalar>(PropertyOf(read, u"B"));
  EXPECT_TRUE(a && a == b);
  EXPECT_FALSE(FromJSONText(u"{\"_object_ref_id\":1}")) << "forgotten";
}

TEST(JSONConverterTest, KnowsObjectsByTheirMembers) {
  EXPECT_TRUE(FromJSONText(u"{\"x\":1,\"y\":2}").Query<IPnt>());
  EXPECT_TRUE(FromJSONText(u"{\"x\":1,\"y\":2,\"z\":3}").Query<IMapPoint>());
  EXPECT_TRUE(FromJSONText(u"{\"xmin\":1,\"ymin\":2,\"xmax\":3,\"ymax\":4}").Query<IEnvelope>());
  EXPECT_TRUE(FromJSONText(u"{\"wkid\":4326}", u"spatialreference").Query<ISpatialReference>());
  ClearErrors();
  EXPECT_FALSE(FromJSONText(u"{\"a\":1}"));
  EXPECT_NE(ErrorText().find(u"Missing Type Name: {\"a\":1}"), String::npos);
  ClearErrors();
  EXPECT_FALSE(FromJSONText(u"{\"type\":\"NoSuchClass\"}"));
  EXPECT_NE(ErrorText().find(u"Can't be Deserialized: {\"type\":\"NoSuchClass\"}"), String::npos);
}

TEST(JSONConverterTest, KeepsPropertiesAsTexts) {
  const auto set = MakePropertySet();
  const auto message = Create<IGPMessage>(GPMessageClass.clsid);
  message->put_ErrorCode(7);
  set->SetProperty(u"Count", Variant(3));
  set->SetProperty(u"Half", Variant(0.5));
  set->SetProperty(u"Day", Variant::Date(45292));
  set->SetProperty(u"Year 10000", Variant::Date(2958466));
  set->SetProperty(u"Message", Variant(message));
  const std::string json = JSONOf(set);
  EXPECT_EQ(json, R"({"Count":"3","Half":"0.5","Day":"2024-01-01","Year 10000":"<?>",)"
                  R"("Message":{"messageType":0,"errorCode":7,"description":""},"type":"PropertySet"})");
  const auto read = FromJSONText(FromUtf8(json)).Query<IPropertySet>();
  EXPECT_EQ(To<String>(PropertyOf(read, u"type")), u"PropertySet");
  EXPECT_EQ(To<String>(PropertyOf(read, u"Message")), u"{\"messageType\":0,\"errorCode\":7,\"description\":\"\"}");
}

TEST(JSONConverterTest, MakesCopiesOfRegisteredPrototypes) {
  const auto mapper = Create<IRasterJSONTypeMapper>(CLSID_RasterJSONTypeMapper);
  const auto named = mapper.Query<IRasterFunctionTemplateMapper>();
  const auto chain = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  ComPtr<IRasterFunctionTemplate> copy;
  ComPtr<IUnknown> object;
  mapper->Register(u"Mine", chain);
  mapper->Register(u"Point2", Make<Pnt>(1, 2)->Identity());
  EXPECT_EQ(named->CreateFunctionTemplate(u"Mine", &copy), S_OK);
  EXPECT_TRUE(copy && copy != chain);
  EXPECT_EQ(named->CreateFunctionTemplate(u"none", &copy), E_INVALIDARG);
  EXPECT_EQ(named->CreateFunctionTemplate(u"mine", &copy), E_FAIL);
  EXPECT_EQ(mapper->CreateObject(u"Point2", &object), S_OK);
  EXPECT_EQ(CoordsOf(object.Query<IPnt>()).y, 2);
  EXPECT_EQ(mapper->Unregister(u"Mine, Point2"), S_OK);
  EXPECT_EQ(mapper->Unregister(u"Mine"), S_FALSE);
  EXPECT_EQ(mapper->CreateObject(u"Point2", &object), REGDB_E_CLASSNOTREG);
}

// ---- arguments in the JSON that people write

ComPtr<IRasterFunctionArguments2> ArgumentsFrom(const char16_t* json) {
  const auto arguments = CreateArguments("ArithmeticFunction", {}).Query<IRasterFunctionArguments2>();
  return arguments->FromJSON(ParseJSONObject(json), nullptr) == S_OK ? arguments : nullptr;
}

TEST(ArgumentsJSONTest, TakesConstantsTextsAndOpenInputs) {
  const auto raster = MakeRaster({.columns = 1, .rows = 1, .bands = {{10}, {20}}});
  const auto compute = [&](const char16_t* json) {
    const auto arguments = ArgumentsFrom(json);
    Variant input;
    arguments->GetValue(u"Raster", &input);
    const auto open = ObjectOf<IRasterFunctionVariable>(input);
    if (open) open->UpdateValue(raster->Identity());
    ComPtr<BasicRasterDataset> dataset;
    MakeFunctionDataset(CreateFunction("ArithmeticFunction"), arguments, dataset);
    return dataset ? Read(dataset->FullRaster(), 1)[0].value() : -1;
  };
  EXPECT_EQ(compute(u"{\"Raster2\":3}"), 23) << "without a raster the first one is left open";
  EXPECT_EQ(compute(u"{\"Raster\":\"$$\",\"Raster2\":[1,2],\"Operation\":2}"), 18);
  EXPECT_EQ(compute(u"{\"Raster\":\"$\",\"Raster2\":4,\"Operation\":\"Product\"}"), 80);
  EXPECT_EQ(compute(u"{\"Raster\":{\"rasterFunction\":\"Arithmetic\",\"rasterFunctionArguments\":{\"Raster2\":1}},"
                    u"\"Raster2\":2}"),
            23);
  for (const char16_t* refused : {u"{\"Raster\":{}}", u"{\"Raster\":true}", u"{\"Raster\":{\"type\":\"NoSuchClass\"}}"})
    EXPECT_FALSE(ArgumentsFrom(refused)) << ToUtf8(refused);
}

TEST(ArgumentsJSONTest, CallsSomeArgumentsByAnotherName) {
  const auto arguments = CreateArguments("ConvolutionFunction", {{u"Type", 3}});
  EXPECT_EQ(JSONOf(arguments), R"({"ConvolutionType":3,"type":"ConvolutionFunctionArguments"})");
  for (const char16_t* json : {u"{\"Type\":4}", u"{\"ConvolutionType\":4}", u"{\"Type\":4,\"ConvolutionType\":5}"}) {
    Variant type;
    EXPECT_EQ(arguments.Query<IRasterFunctionArguments2>()->FromJSON(ParseJSONObject(json), nullptr), S_OK);
    arguments->GetValue(u"Type", &type);
    EXPECT_EQ(To<std::int32_t>(type), 4);
  }
}

// ---- what a document cannot do

TEST(DocumentLimitsTest, KnowOnlyTheirClasses) {
  ComPtr<IUnknown> object;
  for (const char16_t* type : {u"", u"NoSuchClass", u"../x", u"a\\CLSID", u"{4F1E5FCA-2334-4280-B109-17B3CAF9290E}"})
    EXPECT_EQ(CreateByTypeName(type, object), REGDB_E_CLASSNOTREG) << ToUtf8(type);
  EXPECT_TRUE(Failed(LoadFromXmlString(u"<a xmlns:x='y' xsi:type='x:RasterFunctionHelper'/>", object)));
  EXPECT_TRUE(Failed(LoadFromXmlString(u"no XML", object)));
}

TEST(DocumentLimitsTest, NestOnlySoDeep) {
  String open, close;
  for (int i = 0; i < 100000; ++i) open += u"<Object>", close += u"</Object>";
  ComPtr<IUnknown> object;
  EXPECT_EQ(LoadFromXmlString(open + close, object), E_FAIL);
  const auto holder = MakeObjectHolder(nullptr);
  holder->put_Object(holder);
  String text;
  EXPECT_EQ(SaveAsXmlString(holder, u"Holder", text), E_FAIL);
  ComPtr<IUnknown> json;
  EXPECT_EQ(ObjectToJSON(holder, json), E_FAIL);
  holder->put_Object(nullptr);
}

// ---- paths that moved

TEST(PathManagersTest, FollowFoldersThatMoved) {
  const auto moved = Create<IRelativePathManager>(CLSID_RelativePathManager);
  BString path;
  const auto resolved = [&](const char16_t* from) {
    return moved->ResolvePath(from, &path) == S_OK ? ToUtf8(path) : "stays";
  };
  moved->AddPathMapping(u"D:\\Old\\Data\\", u"E:\\New\\Data", 1);
  EXPECT_EQ(resolved(u"d:\\old\\data\\Sub\\Img.TIF"), "E:\\New\\Data\\Sub\\Img.TIF");
  EXPECT_EQ(resolved(u"D:\\OLD\\other.tif"), "E:\\New\\other.tif");
  EXPECT_EQ(resolved(u"D:\\x.tif"), "stays");
  moved->AddPathMapping(u"/old", u"/new/place", 0);
  EXPECT_EQ(resolved(u"/old/a/b.tif"), "/new/place/a/b.tif");
  EXPECT_EQ(resolved(u"/b.tif"), "stays");
  moved->Clear();
  EXPECT_EQ(resolved(u"/old/a/b.tif"), "stays");

  const auto copied = Create<ICopyToPathManager>(CLSID_CopyToPathManager);
  copied->AddCopy(u"d:\\a\\b\\c.tif", u"e:\\x\\y\\c.tif", u"e:\\x");
  EXPECT_EQ(copied->GetCopiedPath(u"D:\\A\\b\\c.tif", &path), S_OK);
  EXPECT_EQ(path.Text(), u"e:\\x\\y\\c.tif");
  EXPECT_EQ(copied->GetCopiedFolder(u"d:\\a\\b\\other.tif", &path), S_OK);
  EXPECT_EQ(path.Text(), u"e:\\x");
  EXPECT_EQ(copied->GetCopiedFolder(u"d:\\a\\other.tif", &path), S_FALSE);
  copied->Clear();
  EXPECT_EQ(copied->GetCopiedPath(u"d:\\a\\b\\c.tif", &path), S_FALSE);
}

}  // namespace
}  // namespace tovi::test
