// Radar products on disk, with short metadata files.
#include <fstream>

#include "platform/host/products/RadarFacts.h"
#include "platform/host/products/SARTexts.h"
#include "platform/names/Names.h"
#include "platform/radar/RadarUtil.h"
#include "platform/radar/SARVectorList.h"
#include "platform/toolkit/writing/Saving.h"
#include "tests/Folders.h"

namespace tovi::test {
namespace {

// Each test writes its product into the folder of the fixture and opens it like a user's file, so
// the readers of metadata are tested together with the opening of the dataset.
class RadarProduct : public FolderTest {
 protected:
  void Write(TextView name, const std::string& text) {
    // The stream does not create folders, so this comes first. The stream is a temporary that
    // closes at the end of its statement, which puts the text on disk before anything opens the
    // file.
    MakeFolder(FolderOf(PathOf(name)));
    std::ofstream(ToNative(PathOf(name))) << text;
  }
  // Opens an image with these items in the metadata domain "SAR".
  ComPtr<BasicRasterDataset> OpenWith(const std::string& items) {
    // An image of 4 × 6 pixels whose band has no source. The tests that use it look at the
    // metadata and not at the pixels.
    Write(u"image.vrt", R"(<VRTDataset rasterXSize="4" rasterYSize="6"><Metadata domain="SAR">)" + items +
                            R"(</Metadata><VRTRasterBand dataType="Float32" band="1"/></VRTDataset>)");
    return Open(u"image.vrt");
  }
  static std::string Item(const std::string& name, const std::string& value) {
    return "<MDI key=\"SAR_Product_" + name + "\">" + value + "</MDI>";
  }
  // Metadata items of two bursts with three lines, 1 s per line. The second burst starts at the time of the first one's
  // last line.
  std::string BurstItems(const std::string& rows = "6") {
    // Two bursts of three lines make the 6 rows of the default; another number contradicts them. A
    // valid sample of -1 marks a line without data: the last line of the first burst and the first
    // line of the second. The two UTC times are written in different forms on purpose, since both
    // must be understood.
    return Item("Cols", "4") + Item("Rows", rows) + Item("AzimuthTimeInterval", "1") + Item("Burst_Rows", "3") +
           Item("FirstLineUtcTime", "2020-02-28T23:59:58") + Item("LastLineUtcTime", "2020-02-29 00:00:02Z") +
           Item(
               "Bursts",
               R"([{"azimuthTime": "2020-02-28T23:59:58", "firstValidSample": "0 1 -1", "lastValidSample": "3 3 -1"},)"
               R"( {"azimuthTime": "2020-02-29T00:00:00", "firstValidSample": "-1 0 0", "lastValidSample": "-1 3 3"}])");
  }
};

TEST_F(RadarProduct, ConvertsTheValuesOfItsKeysToTheirTypes) {
  const auto dataset =
      OpenWith(Item("Cols", "4") + Item("SlantRangeTime", "5e-3") + Item("Pass", "ASCENDING") +
               Item("ThermalNoiseCorrectionPerformed", "true") + Item("Rows", "many") +
               Item("StartTime", "2020-02-28 23:59:58.5Z") + Item("OrbitStateVectors", R"([{"a": 1}])"));
  // In the file every item is a text, and the key decides its type: Cols becomes an integer,
  // "true" a boolean, and a time is rewritten with "T" and six decimals. A value that does not fit
  // its key, like "many" for Rows, reads as missing and does not stop the others from being read.
  const SARProperties keys(*dataset);
  ASSERT_TRUE(keys);
  EXPECT_EQ(keys.Value(u"SAR_Product_Cols").vt, VT_I4);
  EXPECT_EQ(keys.Value(u"SAR_Product_ThermalNoiseCorrectionPerformed").vt, VT_BOOL);
  EXPECT_EQ(keys.Number(u"SAR_Product_SlantRangeTime"), 0.005);
  EXPECT_EQ(keys.Text(u"SAR_Product_StartTime"), u"2020-02-28T23:59:58.500000");
  EXPECT_EQ(ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors")).size(), 1u);
  EXPECT_FALSE(keys.Integer(u"SAR_Product_Rows"));    // cannot be converted
  EXPECT_FALSE(keys.Integer(u"SAR_PRODUCT_COLS"));    // names are case-sensitive
  EXPECT_FALSE(keys.Number(u"SAR_Product_Pass"));     // is a text
  EXPECT_FALSE(keys.List(u"SAR_Product_Attitudes"));  // is missing

  // Values of the caller take precedence.
  const ComPtr<IPropertySet> first = MakePropertySet();
  // The file says 4, so the 9 below can only come from the caller's set.
  first->SetProperty(u"SAR_Product_Cols", Variant(9));
  ComPtr<IRadarAdapter2> adapter;
  ASSERT_EQ(dataset->GetRadarPropertiesEx(first, &adapter), S_OK);
  Variant columns;
  EXPECT_EQ(adapter->GetProperty(u"SAR_Product_Cols", &columns), S_OK);
  EXPECT_EQ(To<double>(columns), 9);

  // Functions pass the keys on, and the original dataset can be found from their output.
  const auto chain = Chain("IdentityFunction", {{u"Raster", Variant(static_cast<IRasterDataset3*>(dataset))}});
  EXPECT_EQ(SARProperties(*chain).Integer(u"SAR_Product_Cols"), 4);
  EXPECT_TRUE(IsSameObject(RadarUtil::GetAcquisitionProperties(*chain).Dataset().Get(), dataset.Get()));
}

TEST_F(RadarProduct, IsSavedWithItsBurstsAndProcessingHistory) {
  const auto dataset = OpenWith(BurstItems());
  const auto chain = Chain("IdentityFunction", {{u"Raster", Variant(static_cast<IRasterDataset3*>(dataset))}});
  // The history has two levels: a set with one entry for each step, and in it a set with the
  // settings of that step. CalibrationInHistory must find the calibration again after it has gone
  // through a file.
  const ComPtr<IPropertySet> history = MakePropertySet(), settings = MakePropertySet();
  settings->SetProperty(u"CalibrationType", Variant(RadarUtil::CalibrationToString(toviSigmaNought)));
  history->SetProperty(u"RadiometricCalibration", Variant(settings));
  chain->SetProperty(c_name_ProcessingHistory, Variant(history));
  // Once with the default layout and once in tiles of 64 × 64, which are larger than the image.
  // The second round writes over the file of the first.
  for (const std::optional<TileSize>& tiles : {std::optional<TileSize>(), {TileSize{64, 64}}}) {
    ASSERT_EQ(SaveRaster(*chain->FullRaster(), PathOf(u"saved.tif"), {.tiles = tiles}), S_OK);
    const auto saved = Open(u"saved.tif");
    EXPECT_EQ(RadarUtil::CalibrationInHistory(*saved), toviSigmaNought);
    RadarUtil::S1Bursts bursts;
    ASSERT_EQ(bursts.Initialize(*saved), S_OK);
    EXPECT_EQ(bursts.burstCount, 2);
  }
}

TEST_F(RadarProduct, SavesCalibrationAndNoiseTablesOnlyWithTheWholeImage) {
  const auto dataset = OpenWith(BurstItems() + R"(<MDI key="SAR_Calibration_CalibrationVectors">[{"line": 0}]</MDI>)" +
                                R"(<MDI key="SAR_Noise_NoiseVectors_VV">[{"line": 0}]</MDI>)");
  // Two separate rasters of the same dataset, since the next lines change one of them. The extent
  // and the number of columns are reduced together, so that the cell size stays the same and only
  // the last column is lost.
  const ComPtr<Raster> whole = dataset->FullRaster(), part = dataset->FullRaster();
  part->view.grid.extent.xmax -= part->view.grid.CellWidth();
  --part->view.grid.columns;
  for (const ComPtr<Raster>& raster : {whole, part}) {
    ASSERT_EQ(SaveRaster(*raster, PathOf(u"saved.tif")), S_OK);
    const SARProperties keys(*Open(u"saved.tif"));
    // The tables must be there for the whole image and absent for the part, while the list of
    // bursts is kept in both cases.
    EXPECT_EQ(static_cast<bool>(keys.List(u"SAR_Calibration_CalibrationVectors")), raster == whole);
    EXPECT_EQ(static_cast<bool>(keys.List(u"SAR_Noise_NoiseVectors_VV")), raster == whole);
    EXPECT_TRUE(keys.List(u"SAR_Product_Bursts"));
  }
}

// A raster without such metadata is a normal case: the keys are false, and the properties are
// reported as not implemented. The older adapter is still handed out, and a null pointer is
// reported before anything else is looked at.
TEST_F(RadarProduct, IsNotRecognisedWithoutKeys) {
  const ComPtr<Raster> plain = MakeRaster({.columns = 1, .rows = 1, .bands = {{7}}});
  EXPECT_FALSE(SARProperties(*plain));
  ComPtr<IRadarAdapter> adapter;
  EXPECT_EQ(plain->view.Dataset()->get_RadarProperties(&adapter), E_NOTIMPL);
  EXPECT_EQ(plain->view.Dataset()->get_RadarProperties(nullptr), E_POINTER);
  EXPECT_EQ(plain->view.Dataset()->get_RadarAdapter(&adapter), S_OK);
}

TEST_F(RadarProduct, ConvertsBetweenRowsOfStackedBurstsAndTimes) {
  RadarUtil::S1Bursts bursts;
  const auto dataset = OpenWith(BurstItems());
  ASSERT_EQ(bursts.Initialize(*dataset), S_OK);
  EXPECT_EQ(bursts.burstCount, 2);
  EXPECT_EQ(bursts.linesPerBurst, 3);
  // Times are compared relative to the first line, so that the numbers below are seconds.
  const double start = bursts.burstStartTimes[0];
  std::int32_t burst = 0;
  // A time before the first burst gives burst 0, and one after the last gives the number of
  // bursts, 2, which is not a valid index. The change from the first to the second lies between
  // 2.4 and 2.6 s.
  for (const auto& [time, expected] : {std::pair(-9.0, 0), std::pair(2.4, 0), std::pair(2.6, 1), std::pair(5.0, 2)}) {
    bursts.FindBurst(/*from=*/0, start + time, burst);
    EXPECT_EQ(burst, expected) << time;
  }
  // The last valid line of the first burst is at 1 s, and the first one of the second burst at 3 s, so they meet at 2
  // s.
  double time = 0;
  // The second call gives 5 s: the second burst starts at 2 s and has three lines of 1 s.
  EXPECT_EQ(bursts.BurstTime(0, time), S_OK);
  EXPECT_EQ(time - start, 2);
  EXPECT_EQ(bursts.BurstTime(1, time), S_OK);
  EXPECT_EQ(time - start, 5);

  // the last point is on the border between the bursts
  WKSPoint points[] = {{1.5, -1}, {0, -3}, {0, 2}, {0, -7}, {0, -2.5}};
  ASSERT_EQ(bursts.Transform(points), S_OK);
  // The bursts share one line, so rows of the second burst move up by one: row 3 is acquired at 2
  // s and becomes 2, row 7 becomes 6, and 2.5 on the border becomes 1.5. Rows of the first burst
  // stay as they are, also outside the image, like -2.
  const double rows[] = {1, 2, -2, 6, 1.5};
  for (std::size_t i = 0; i < std::size(rows); ++i) EXPECT_EQ(points[i].y, -rows[i]);

  ComPtr<IPropertySet> selection;
  // Bursts are counted from 1 here, unlike in FindBurst and BurstTime. The pair 2, 2 is therefore
  // the second burst alone, whose last line comes 4 s after 23:59:58.
  EXPECT_EQ(bursts.GetSelectionProperties(/*first=*/2, /*last=*/1, selection), E_INVALIDARG);
  ASSERT_EQ(bursts.GetSelectionProperties(2, 2, selection), S_OK);
  EXPECT_EQ(To<String>(PropertyOf(selection, u"SAR_Product_LastLineUtcTime")), u"2020-02-29T00:00:02.000000");

  SARLineTimes lines;
  ASSERT_EQ(lines.Initialize(*dataset), S_OK);
  // Rows 2 and 3 were both acquired at 2 s, because the bursts overlap by a line. The way back
  // from a time must choose one of them, and it takes the row of the first burst. At 3 s only row
  // 4 is left.
  EXPECT_EQ(lines.At(3).time - start, 2);
  EXPECT_EQ(lines.RowAt(start + 2), 2);
  EXPECT_EQ(lines.RowAt(start + 3), 4);

  // The object still holds the bursts of the first dataset, and the failure must clear them.
  EXPECT_EQ(bursts.Initialize(*OpenWith(BurstItems("5"))), E_FAIL);  // does not fit the image
  EXPECT_EQ(bursts.burstCount, 0);
}

// Five lines from 0 to 4 s, 1 s apart, with 4 samples each. The list of bursts is empty, so this
// product has keys but no bursts.
constexpr const char* annotation = R"(<product>
  <adsHeader><missionId>S1A</missionId><productType>GRD</productType><polarisation>VV</polarisation><swath>IW</swath></adsHeader>
  <generalAnnotation><productInformation><pass>Ascending</pass></productInformation>
    <orbitList count="1"><orbit><time>2020-01-01T00:00:00.000000</time><position><x>1.5</x></position></orbit></orbitList>
  </generalAnnotation>
  <imageAnnotation><imageInformation>
    <productFirstLineUtcTime>2020-01-01T00:00:00.000000</productFirstLineUtcTime>
    <productLastLineUtcTime>2020-01-01T00:00:04.000000</productLastLineUtcTime>
    <azimuthTimeInterval>1.0</azimuthTimeInterval><pixelValue>Detected</pixelValue>
    <numberOfSamples>4</numberOfSamples><numberOfLines>5</numberOfLines>
  </imageInformation></imageAnnotation>
  <swathTiming><linesPerBurst>0</linesPerBurst><burstList count="0"/></swathTiming>
</product>)";

// Two parts side by side, each with its own factors along the lines.
constexpr const char* noise = R"(<noise>
  <noiseRangeVectorList count="2">
    <noiseRangeVector><azimuthTime>2020-01-01T00:00:00.000000</azimuthTime><line>0</line>
      <pixel count="2">0 3</pixel><noiseRangeLut count="2">10 41</noiseRangeLut></noiseRangeVector>
    <noiseRangeVector><azimuthTime>2020-01-01T00:00:04.000000</azimuthTime><line>4</line>
      <pixel count="2">0 3</pixel><noiseRangeLut count="2">20 80</noiseRangeLut></noiseRangeVector>
  </noiseRangeVectorList>
  <noiseAzimuthVectorList count="2">
    <noiseAzimuthVector><firstAzimuthLine>0</firstAzimuthLine><firstRangeSample>0</firstRangeSample>
      <lastAzimuthLine>4</lastAzimuthLine><lastRangeSample>1</lastRangeSample>
      <line count="3">0 2 4</line><noiseAzimuthLut count="3">1 2 1</noiseAzimuthLut></noiseAzimuthVector>
    <noiseAzimuthVector><firstAzimuthLine>0</firstAzimuthLine><firstRangeSample>2</firstRangeSample>
      <lastAzimuthLine>4</lastAzimuthLine><lastRangeSample>3</lastRangeSample>
      <line count="1">0</line><noiseAzimuthLut count="1">0.5</noiseAzimuthLut></noiseAzimuthVector>
  </noiseAzimuthVectorList>
</noise>)";

TEST_F(RadarProduct, OfSentinel1HasTheKeysAndNoiseOfItsAnnotation) {
  // The product is recognised by its folders: the image in measurement, its annotation under the
  // same name in annotation, and the noise in calibration with "noise-" before the name. Only the
  // image is opened.
  Store(u"a.SAFE/measurement/s1a-vv.tif", {.columns = 4, .rows = 5, .type = rstU16, .bands = {Values(20, 1)}});
  Write(u"a.SAFE/annotation/s1a-vv.xml", annotation);
  Write(u"a.SAFE/annotation/calibration/noise-s1a-vv.xml", noise);
  const auto dataset = Open(u"a.SAFE/measurement/s1a-vv.tif");
  const SARProperties keys(*dataset);
  ASSERT_TRUE(keys);
  EXPECT_EQ(keys.Integer(u"SAR_Product_Cols"), 4);
  // Values are brought to one form: the pass is written in capitals, S1A becomes the full name of
  // the sensor, and detected pixels get the unit Amplitude. The product ID is the file name
  // without its extension.
  EXPECT_EQ(keys.Text(u"SAR_Product_Pass"), u"ASCENDING");
  EXPECT_EQ(keys.Text(c_name_SensorName), u"SENTINEL-1A");
  EXPECT_EQ(keys.Text(c_name_Unit), u"Amplitude");
  String id;
  EXPECT_EQ(RadarUtil::GetProductID(*dataset->FullRaster(), id), S_OK);
  EXPECT_EQ(id, u"s1a-vv");
  EXPECT_EQ(RadarUtil::S1Bursts().Initialize(keys), E_FAIL);

  SARVectorList table;
  ASSERT_EQ(SARVectorList::Read(keys.ListOfBand(u"SAR_Noise_NoiseVectors", 0), table), S_OK);
  SARLineTimes lines;
  ASSERT_EQ(lines.Initialize(keys), S_OK);
  // Interpolates first across the row, then between the lines, and applies the factor of the part
  // to which a column belongs. In row 0, column 2 is 10 + 31 · 2/3 = 92/3, and half of that is
  // 46/3.
  const auto expectRow = [&](double row, const std::vector<double>& expected) {
    std::vector<double> values(4);
    table.InterpolateRow(table.Find(u"noiseLut"), lines.At(row), /*column=*/0, /*step=*/1, values);
    for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(values[i], expected[i], 1e-5) << row << " " << i;
  };
  // 10 to 41 across the row, times 1 in the left part and 0.5 in the right one.
  expectRow(0, {10, 61.0 / 3, 46.0 / 3, 20.5});
  expectRow(2, {30, 181.0 / 3, 68.0 / 3, 30.25});  // (10 + 20) / 2 · 2, and so on
  expectRow(9, {20, 40, 30, 40});                  // the last values also apply to later rows

  // A file stores the table as text. Reading it must restore every bit.
  const ComPtr<IJSONArray> list = keys.List(u"SAR_Noise_NoiseVectors");
  String text;
  ASSERT_EQ(TextOf(list, text), S_OK);
  const ComPtr<IJSONArrayEx> stored = MakeJSONArray();
  ASSERT_EQ(stored->Parse(text.c_str()), S_OK);
  SARVectorList again;
  ASSERT_EQ(SARVectorList::Read(stored, again), S_OK);
  EXPECT_EQ(ElementsOf(list).size(), table.Vectors().size());
  // Must stop the test if it fails, because the loop uses the same index for both tables.
  ASSERT_EQ(again.Vectors().size(), table.Vectors().size());
  for (std::size_t i = 0; i < table.Vectors().size(); ++i) {
    EXPECT_EQ(again.Vectors()[i].time, table.Vectors()[i].time);
    EXPECT_EQ(again.Vectors()[i].line, table.Vectors()[i].line);
    EXPECT_EQ(again.Vectors()[i].columns, table.Vectors()[i].columns);
    EXPECT_EQ(again.Vectors()[i].values, table.Vectors()[i].values);
  }
}

TEST_F(RadarProduct, HasNoNoiseTableIfItsFileIsDamaged) {
  // The damaged texts are made from the good one, so each differs in one point only: it ends
  // inside the first list, it ends between the two lists, or one factor is not a number. A table
  // that is only partly readable is left out as a whole, because noise without its factors would
  // be wrong without any sign of it.
  const std::string whole = noise;
  std::string withoutNumber = whole;
  withoutNumber.replace(withoutNumber.find("1 2 1"), 5, "1 2 x");
  int product = 0;
  for (const auto& [text, isRead] : {std::pair(whole, true),
                                     {whole.substr(0, whole.find("</noiseRangeVectorList>")), false},
                                     {whole.substr(0, whole.find("<noiseAzimuthVectorList")), false},
                                     {withoutNumber, false}}) {
    // A folder for each case, so that none of them finds the files of another.
    const String folder = FormatString(u"%d.SAFE/", product++);
    Store(folder + u"measurement/s1a-vv.tif", {.columns = 4, .rows = 5, .type = rstU16, .bands = {Values(20, 1)}});
    Write(folder + u"annotation/s1a-vv.xml", annotation);
    Write(folder + u"annotation/calibration/noise-s1a-vv.xml", text);
    const SARProperties keys(*Open(folder + u"measurement/s1a-vv.tif"));
    EXPECT_EQ(static_cast<bool>(keys.ListOfBand(u"SAR_Noise_NoiseVectors", 0)), isRead) << text;
  }
}

// The first line has the later time, so the rows run against time: 5 lines in 4 s, 1 s apart. The
// noise is given in dB at pixels 0 and 3, and the calibration table is in a file of its own that
// is named here.
constexpr const char* radarsat = R"(<product xmlns="http://any/rs2">
  <sourceAttributes><satellite>RADARSAT-2</satellite>
    <radarParameters><antennaPointing>Left</antennaPointing>
      <referenceNoiseLevel incidenceAngleCorrection="Sigma Nought"><pixelFirstNoiseValue>0</pixelFirstNoiseValue>
        <stepSize>3</stepSize><noiseLevelValues units="dB">-20 -10</noiseLevelValues></referenceNoiseLevel>
    </radarParameters>
    <orbitAndAttitude><orbitInformation><passDirection>Ascending</passDirection>
      <stateVector><timeStamp>2009-03-13T00:00:01.5Z</timeStamp><xPosition units="m">7000000.5</xPosition></stateVector>
    </orbitInformation></orbitAndAttitude></sourceAttributes>
  <imageGenerationParameters><generalProcessingInformation><productType>SGF</productType></generalProcessingInformation>
    <sarProcessingInformation><slantRangeNearEdge units="m">899377.374</slantRangeNearEdge>
      <zeroDopplerTimeFirstLine>2009-03-13T00:00:04Z</zeroDopplerTimeFirstLine>
      <zeroDopplerTimeLastLine>2009-03-13T00:00:00Z</zeroDopplerTimeLastLine></sarProcessingInformation>
  </imageGenerationParameters>
  <imageAttributes><rasterAttributes><dataType>Magnitude Detected</dataType><bitsPerSample>16</bitsPerSample>
      <numberOfSamplesPerLine>4</numberOfSamplesPerLine><numberOfLines>5</numberOfLines></rasterAttributes>
    <geographicInformation><geolocationGrid/><referenceEllipsoidParameters/></geographicInformation>
    <lookupTable incidenceAngleCorrection="Sigma Nought">lutSigma.xml</lookupTable>
    <fullResolutionImageData pole="HH">image.tif</fullResolutionImageData></imageAttributes>
</product>)";

TEST_F(RadarProduct, OfRadarsat2HasKeysAndCalibrationAndNoiseTables) {
  // Here the XML file is opened, and it names the image and the table, so all three must be in
  // place before that.
  Store(u"image.tif", {.columns = 4, .rows = 5, .type = rstU16, .bands = {Values(20, 1)}});
  Write(u"product.xml", radarsat);
  Write(u"lutSigma.xml", "<lut><offset>2.5</offset><gains>10 20 30 40</gains></lut>");
  const auto dataset = Open(u"product.xml");
  const SARProperties keys(*dataset);
  ASSERT_TRUE(keys);
  EXPECT_EQ(keys.Text(c_name_SensorName), u"RADARSAT-2");
  EXPECT_EQ(keys.Text(u"SAR_Product_PassDirection"), u"ASCENDING");
  // The file gives a distance, the key a time there and back: 2 · 899377.374 m divided by the
  // speed of light is 0.006 s.
  EXPECT_NEAR(*keys.Number(u"SAR_Product_SlantRangeTime"), 0.006, 1e-12);
  // The interval is positive although the time falls from row to row.
  EXPECT_EQ(keys.Number(u"SAR_Product_AzimuthTimeInterval"), 1);
  const std::vector<Variant> orbit = ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors"));
  ASSERT_EQ(orbit.size(), 1u);
  String time;
  EXPECT_TRUE(TryGet(ObjectOf<IJSONObject>(orbit[0]).Get(), u"time", time));
  EXPECT_EQ(time, u"2009-03-13T00:00:01.500000");

  SARLineTimes lines;
  ASSERT_EQ(lines.Initialize(keys), S_OK);
  EXPECT_EQ(lines.At(0).time - lines.At(4).time, 4);  // the last line was acquired first
  // An ASSERT in a lambda leaves only the lambda, so the rows after a failed one are still
  // checked. Find gives a negative index for an unknown name, which must not reach InterpolateRow.
  const auto expectRow = [&](const char16_t* list, const char16_t* values, const std::vector<double>& expected) {
    SARVectorList table;
    ASSERT_EQ(SARVectorList::Read(keys.ListOfBand(list, 0), table), S_OK);
    ASSERT_GE(table.Find(values), 0) << ToUtf8(values);
    std::vector<double> row(4);
    table.InterpolateRow(table.Find(values), lines.At(2), /*column=*/0, /*step=*/1, row);
    for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(row[i], expected[i], 1e-12) << ToUtf8(values) << " " << i;
  };
  expectRow(u"SAR_Calibration_CalibrationVectors", u"sigmaNought", {10, 20, 30, 40});
  expectRow(u"SAR_Calibration_CalibrationVectors", u"sigmaNoughtOffset", {2.5, 2.5, 2.5, 2.5});
  // The levels are converted from dB before they are interpolated: -20 dB is 0.01 and -10 dB is
  // 0.1, with equal steps of 0.03 between them. Interpolation in dB would give other values in the
  // middle.
  expectRow(u"SAR_Noise_NoiseVectors", u"sigmaNought", {0.01, 0.04, 0.07, 0.1});
}

// GDAL renames RADARSAT_2_CALIB:GAMMA:product.xml when it opens the file.
TEST(CalibratedPixels, AreRecognisedByTheNamesThatGdalGivesThem) {
  for (const char16_t* const name : {u"RADARSAT_2_CALIB:BETA0:", u"RADARSAT_2_CALIB:SIGMA0:",
                                     u"RADARSAT_2_CALIB:GAMMA0:", u"SENTINEL1_CALIB:GAMMA:"}) {
    NamedValues values;
    // The name alone shows that the pixels are already calibrated. So a processing history is
    // added, and the unit is Intensity, not Amplitude as for the detected pixels above.
    PutUnitAndCalibration(name + String(u"/data/product.xml"), /*isComplex=*/false, values);
    EXPECT_TRUE(values.Find(c_name_ProcessingHistory)) << ToUtf8(name);
    EXPECT_EQ(To<String>(*values.Find(c_name_Unit)), u"Intensity") << ToUtf8(name);
  }
}

TEST_F(RadarProduct, FindsStepsInItsProcessingHistory) {
  const auto dataset = OpenWith(Item("Rows", "6"));
  const auto chain = Chain("IdentityFunction", {{u"Raster", Variant(static_cast<IRasterDataset3*>(dataset))}});
  // The codes are stored as readable texts: filter 5 is "Refined Lee", and size code 2 is "7x7".
  // The same settings serve for both steps, as only their names matter here.
  const ComPtr<IPropertySet> history = MakePropertySet(),
                             settings = RadarUtil::GetDespeckleProcessingHistory(
                                 /*filterType=*/5, /*sizeCode=*/2, /*looks=*/1, /*dampFactor=*/1,
                                 /*noiseVariance=*/0.25, /*additiveMean=*/0, /*multiplicativeMean=*/1,
                                 /*noiseModel=*/0);
  history->SetProperty(u"Speckle", Variant(settings));
  history->SetProperty(u"RampAndModulate", Variant(settings));
  chain->SetProperty(c_name_ProcessingHistory, Variant(history));
  bool found = false;
  ComPtr<IPropertySet> step;
  // The history has "Speckle", so names of steps are compared without regard to case, unlike the
  // keys of the product.
  EXPECT_EQ(RadarUtil::IsFunctionInHistory(*chain, u"speckle", found, step), S_OK);
  ASSERT_TRUE(found);
  EXPECT_EQ(To<String>(PropertyOf(step, u"FilterType")), u"Refined Lee");
  EXPECT_EQ(To<String>(PropertyOf(step, u"FilterSize")), u"7x7");
  // The history was set on the chain and not on the dataset below it. A missing history is no
  // error, but the flag, still true from the call before, must be cleared.
  EXPECT_EQ(RadarUtil::IsFunctionInHistory(*dataset, u"Speckle", found, step), S_OK);
  EXPECT_FALSE(found);
  String name;
  // The name is taken in this history, so the next one gets the number 2.
  EXPECT_EQ(RadarUtil::GenerateUniqueName(*chain, ProcessingHistoryNames::RampAndModulate, name), S_OK);
  EXPECT_EQ(name, u"RampAndModulate_2");
}

TEST(RadarPixels, OfAClipAreCountedInTheWholeImage) {
  // The corner at (-0.5, 0.5) puts the centres of the pixels on whole numbers, with y falling by
  // one for each row.
  const ComPtr<Raster> clip = MakeRaster({.columns = 8, .rows = 8, .bands = {Values(64, 1)}, .left = -0.5, .top = 0.5});
  clip->view.grid.extent = {1.5, -5.5, 5.5, -1.5};  // from column 2 and row 2 on
  clip->view.grid.columns = clip->view.grid.rows = 4;
  // The clip starts 1.5 - (-0.5) = 2 columns and 0.5 - (-1.5) = 2 rows inside the image, so its
  // pixel (1, 2) is (3, 4) there.
  const WKSPoint first = RadarUtil::AdjustTLC(/*topLeft=*/{1, 2}, *clip, /*corner=*/{-0.5, 0.5});
  EXPECT_EQ(first.x, 3);
  EXPECT_EQ(first.y, 4);
}

TEST_F(RadarProduct, RefusesMalformedTables) {
  SARVectorList table;
  EXPECT_EQ(SARVectorList::Read(nullptr, table), E_INVALIDARG);
  // An empty list, a time that cannot be read, and two pixels with only one value. These give
  // E_FAIL, while a missing list is an invalid argument.
  for (const char16_t* text :
       {u"[]", uR"([{"azimuthTime": "today", "line": 0, "pixel": "0 1", "gamma": "1 2"}])",
        uR"([{"azimuthTime": "2020-01-01T00:00:00", "line": 0, "pixel": "0 1", "gamma": "1"}])"}) {
    const ComPtr<IJSONArrayEx> list = MakeJSONArray();
    ASSERT_EQ(list->Parse(text), S_OK);
    EXPECT_EQ(SARVectorList::Read(list, table), E_FAIL) << ToUtf8(text);
  }
}

TEST(RadarTables, AreSortedByLineAndColumn) {
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  ASSERT_EQ(list->Parse(uR"([{"azimuthTime": "2020-01-01T00:00:09", "line": 9, "pixel": "4 0", "gamma": "1 2"},
                             {"azimuthTime": "2020-01-01T00:00:00", "line": 0, "pixel": "4 0", "gamma": "5 6"}])"),
            S_OK);
  SARVectorList table;
  ASSERT_EQ(SARVectorList::Read(list, table, /*stacksBursts=*/false), S_OK);
  EXPECT_EQ(table.Vectors()[0].line, 0);
  EXPECT_EQ(table.Vectors()[1].columns, (std::vector<std::int32_t>{0, 4}));
  EXPECT_EQ(table.Vectors()[1].values[0], (std::vector<double>{2, 1}));
}

// Times are whole microseconds since 1858-11-17: one day and one second are 86401 · 1000000. A
// seventh decimal is rounded away, but ten decimals are refused, as are a date without a time,
// hour 24 and a zone other than Z.
TEST(RadarTexts, TimesAreReadInSeveralFormsAndWrittenInOne) {
  std::int64_t time = 0;
  for (const char16_t* good :
       {u"1858-11-18T00:00:01", u"1858-11-18 00:00:01.000000Z", u"1858-11-18T00:00:01.0000004"}) {
    EXPECT_TRUE(ParseTime(good, time)) << ToUtf8(good);
    EXPECT_EQ(time, 86401000000) << ToUtf8(good);
  }
  for (const char16_t* bad : {u"", u"2020-02-30T00:00:00", u"2020-02-28", u"2020-02-28T24:00:00",
                              u"2020-02-28T00:00:00+01", u"2020-02-28T00:00:00.0000000001"})
    EXPECT_FALSE(ParseTime(bad, time)) << ToUtf8(bad);

  String moved;
  // One microsecond, given in days, carries through seconds, minutes and hours into 29 February.
  EXPECT_EQ(RadarUtil::AddDaysToTime(u"2020-02-28T23:59:59.999999", 1e-6 / 86400, moved), S_OK);
  EXPECT_EQ(moved, u"2020-02-29T00:00:00.000000");
  EXPECT_EQ(RadarUtil::AddDaysToTime(u"yesterday", 1, moved), E_INVALIDARG);
  double seconds = 0;
  // Spaces around the number are ignored, and 1.5 days are 1.5 · 86400 = 129600 s.
  EXPECT_EQ(RadarUtil::VariantToTime(Variant(u" 1.5 "), seconds), S_OK);
  EXPECT_EQ(seconds, 129600);  // a number without a unit is in days
  EXPECT_EQ(RadarUtil::VariantToTime(Variant(u"soon"), seconds), E_INVALIDARG);
  EXPECT_EQ(SARUtilString::ToString(2.0 / 3, /*isScientific=*/false, /*decimals=*/12), "0.666666666667");
}

TEST(RadarNoData, FitsThePixelType) {
  Variant value;
  // The Variant gets the type of the pixels, here a float. An unsigned type cannot hold -9999, so
  // the call fails instead of wrapping the value.
  EXPECT_EQ(RadarUtil::GetVariantForNoDataValue(-9999, rstF32, value), S_OK);
  EXPECT_EQ(value.vt, VT_R4);
  EXPECT_EQ(RadarUtil::GetVariantForNoDataValue(-9999, rstU16, value), E_INVALIDARG);
  // The default also depends on the type: -9999 for signed 16-bit pixels, but 0 for complex ones.
  EXPECT_EQ(RadarUtil::RadarNoDataValue(rstS16), -9999);
  EXPECT_EQ(RadarUtil::RadarNoDataValue(rstComplexF32), 0);
}

}  // namespace
}  // namespace tovi::test
