/*
 * Defines the key properties of a radar image that is resampled to the pixels of a reference
 * image. Keys about the acquisition come from the image and others from the reference, whose times
 * are moved by the difference between the first lines of both. DefineCoregisteredKeys first checks
 * that both orbits have the same direction, then sets the keys it cannot do without, and last goes
 * through the names of the image's keys. Calibration and noise tables are left to a
 * TableResampler, which the lists it hands out keep alive until they are computed.
 */
#include "functions/radar/CoregisteredKeys.h"

#include "platform/host/documents/LazyList.h"
#include "platform/radar/SARVectorList.h"
#include "platform/radar/SensorModelXform.h"

namespace tovi {
namespace {

constexpr double microsecondsOfDay = 86400e6;

// Lists of the product, without "SAR_Product_" in their names, and the members of their elements that are times.
struct TimedList {
  const char16_t* name;
  std::initializer_list<const char16_t*> times;
};
const TimedList timedLists[] = {
    {u"OrbitStateVectors", {u"time"}},
    {u"Bursts", {u"azimuthTime", u"sensingTime"}},
    {u"DopplerCentroids", {u"azimuthTime", u"fineDceAzimuthStopTime", u"fineDceAzimuthStartTime"}},
    {u"CoordinateConversion", {u"azimuthTime"}},
    {u"GeolocationGridPoints", {u"azimuthTime"}},
    {u"TerrainHeights", {u"azimuthTime"}},
    {u"AzimuthFmRates", {u"azimuthTime"}},
};

constexpr const char16_t* tables[] = {u"SAR_Calibration_CalibrationVectors", u"SAR_Noise_NoiseVectors"};

// Names of keys that describe the acquisition, without "SAR_Product_".
constexpr TextView acquisitionKeys =
    u" AnchorTime AntennaAzimuthElementPatternApplied AntennaAzimuthPatternApplied AntennaElevationPatternApplied"
    u" ApplicationLutId AscendingNodeTime AttitudeDataFileUsed Attitudes AttitudeSource"
    u" BistaticDelayCorrectionApplied ChirpSource CollectStart CycleNumber FirstLineUtcTime IncidenceAngleMidSwath"
    u" InputDimensionsList LastLineUtcTime MissionDataTakeId MissionId Mode NoiseList OrbitDataFileUsed"
    u" OrbitNumberStart OrbitNumberStop OrbitSource OutputPixels Pass PgSource PixelValue PlatformHeading"
    u" Polarisation Polarisations ProductComposition ProductQualityIndex ProductType Projection RadarFrequency"
    u" RangePixelSpacing RangeSamplingRate RangeSpreadingLossCompensationApplied RawDataAnalysisUsed ReferenceRange"
    u" RelOrbitNumberStart RelOrbitNumberStop RrfSpectrum RxVariationCorrectionApplied SlantRangeTime SliceNumber"
    u" Slices StartTime StopTime Swath SwathMergeList SwathProcParamsList Swaths ThermalNoiseCorrectionPerformed"
    u" TimelinessCategory TopsFilterConvention Version ZeroDopMinusAcqTime ";

// Prefixes of further keys that describe the acquisition.
constexpr const char16_t* acquisitionPrefixes[] = {u"SAR_SourceMetadata",
                                                   u"SAR_Calibration_StartTime",
                                                   u"SAR_Calibration_StopTime",
                                                   u"SAR_Noise_StartTime",
                                                   u"SAR_Noise_StopTime",
                                                   u"SAR_Product_AntennaPatternList",
                                                   u"SAR_Product_DownlinkInformationList",
                                                   u"SAR_Product_QualityDataList",
                                                   u"SAR_Product_RawDataAnalysisList",
                                                   u"SAR_Product_ReplicaInformationList"};

constexpr TextView productKey = u"SAR_Product_";

TextView ShortKey(TextView key) { return key.starts_with(productKey) ? key.substr(productKey.size()) : TextView(); }

// The blanks around the name make it match whole words: Pass is in the list, but PassDirection is
// not found because of it. A key without SAR_Product_ is looked up as two blanks, so the list must
// not contain two in a row.
bool DescribesAcquisition(TextView key) {
  const auto isPrefix = [&](const char16_t* prefix) { return key.starts_with(prefix); };
  return FindNoCase(acquisitionKeys, u' ' + String(ShortKey(key)) + u' ') >= 0 ||
         std::ranges::any_of(acquisitionPrefixes, isPrefix);
}

// Empty if it is unknown. Without a key, hosts call an orbit ascending if its middle is north of the equator.
String PassDirection(const SARProperties& keys) {
  for (const char16_t* name : {u"SAR_Product_PassDirection", u"SAR_Product_Pass", u"SAR_Product_OrbitDirection"})
    if (const std::optional<String> text = keys.Text(name)) return *text;
  const std::vector<Variant> states = ElementsOf(keys.List(u"SAR_Product_OrbitStateVectors"));
  if (states.empty()) return {};
  ComPtr<IJSONObject> position;
  double z = noCoordinate;
  if (!TryGet(ObjectOf<IJSONObject>(states[states.size() / 2]).Get(), u"position", position) ||
      !TryGet(position.Get(), u"z", z) || !std::isfinite(z))
    return {};
  return z > 0 ? u"ASCENDING" : u"DESCENDING";
}

// Adds days to a time: a date and time as text, or a number of days, also as text. Returns false for anything else.
bool ShiftTime(Variant& time, double days) {
  // A number stays a number and text stays text. The time is assigned only on success, so a caller
  // that gets false still has the old value.
  double number = 0;
  if (time.vt != VT_BSTR) {
    if (!To(time, number)) return false;
    time = Variant(number + days);
    return true;
  }
  String shifted;
  if (Failed(RadarUtil::AddDaysToTime(View(time.bstrVal), days, shifted))) {
    if (!SARUtilString::ToDouble(SARUtilString::ToString(View(time.bstrVal)), number)) return false;
    // Twelve decimals of a day are steps of 0.0864 microseconds, finer than the microseconds in
    // which this code counts time.
    shifted = FromUtf8(SARUtilString::ToString(number + days, /*isScientific=*/false, /*decimals=*/12));
  }
  time = Variant(shifted);
  return true;
}

// Builds new objects instead of changing the list, which belongs to the reference. Fails if the
// list is null or an element is not an object; the result is set only on success.
HRESULT ShiftListTimes(IJSONArray* list, const TimedList& timedList, double days, Variant& out) {
  if (!list) return E_FAIL;
  const ComPtr<IJSONArrayEx> shifted = MakeJSONArray();
  for (const Variant& element : ElementsOf(list)) {
    const auto object = ObjectOf<IJSONObject>(element);
    const ComPtr<IJSONObjectEx> copy = MakeJSONObject();
    if (!object) return E_FAIL;
    for (auto& [name, value] : MembersOf(object.Get())) {
      const auto isName = [&name = name](const char16_t* time) { return name == time; };
      if (std::ranges::any_of(timedList.times, isName)) {
        String text;
        if (!JSONTo(value, text)) return E_FAIL;
        value = Variant(text);
        // A time that cannot be read becomes empty instead of failing the list, so that no
        // unshifted time of the reference passes as one of the image.
        if (!ShiftTime(value, days)) value = Variant(u"");
      }
      RETURN_IF_FAILED(copy->AddValue(name.c_str(), value));
    }
    RETURN_IF_FAILED(shifted->AddValue(Variant(copy)));
  }
  out = Variant(shifted);
  return S_OK;
}

// Lists that are computed on demand always have elements.
bool HasElements(IJSONArray* list) {
  std::int32_t count = 0;
  return list && (SourceOf(list) || (Succeeded(list->get_Count(&count)) && count > 0));
}

// Creates tables of calibration and noise for the coregistered image. Their vectors are at the positions of the
// reference's vectors, and contain the image's values there.
class TableResampler : public std::enable_shared_from_this<TableResampler> {
 public:
  // Must succeed before Resample is called, because the tables need the transforms and line times
  // of both products.
  HRESULT Initialize(const Input& image, const Input& reference) {
    for (const auto& [input, side] : {std::pair{&image, &m_image}, {&reference, &m_reference}}) {
      side->keys = SARProperties(*input->raster);
      // Both transforms are made with the same settings, because MakeTable passes the map points
      // of one on to the other; different settings could move the points apart.
      side->transform = RadarUtil::GetSARXform2(input->raster->view.Dataset(), SARSysCnst::SAR_SENSOR_MODEL_RGZERO,
                                                /*elevation=*/nullptr, /*correctsGeoid=*/false, SARSysCnst::DOUBLE_NAN)
                            .Query<IPointTransform3D>();
      if (!side->transform || Failed(side->times.Initialize(side->keys))) return E_FAIL;
    }
    return S_OK;
  }

  // Null if one of the products has no such table. Computes the table on demand, because products have thousands of
  // vectors, and few readers need them.
  ComPtr<IJSONArray> Resample(const char16_t* key, double days) const {
    const ComPtr<IJSONArray> own = m_image.keys.List(key), referenceTable = m_reference.keys.List(key);
    if (!HasElements(own) || !HasElements(referenceTable)) return nullptr;
    // The list may be read after the binding has ended. The lambda therefore shares ownership of
    // this object, and with it the keys and transforms, which requires that the object was created
    // as a shared_ptr.
    return MakeVectorList([self = shared_from_this(), own, referenceTable, days](SARVectorTable& table) {
      return self->MakeTable(own, referenceTable, days, table);
    });
  }

 private:
  struct Side {
    SARProperties keys;
    SARLineTimes times;
    ComPtr<IPointTransform3D> transform;

    HRESULT Read(IJSONArray* list, SARVectorList& out) const {
      return SARVectorList::Read(list, out, times.Bursts().burstCount > 0);
    }
  };

  // Leaves out vectors at places where the image has no values.
  HRESULT MakeTable(IJSONArray* ofImage, IJSONArray* ofReference, double days, SARVectorTable& out) const {
    SARVectorList own, referenceTable;
    for (const HRESULT result : {m_image.Read(ofImage, own), m_reference.Read(ofReference, referenceTable)})
      if (Failed(result)) return result == E_FAIL ? S_OK : result;  // a malformed table is treated as empty
    out.names = own.Names();
    // The shift is the image's start minus the reference's, so adding it moves times of the
    // reference to those of the image: 12 days are 1036800000000 microseconds.
    const auto shift = static_cast<std::int64_t>(std::round(days * microsecondsOfDay));
    for (const SARVector& vector : referenceTable.Vectors()) {
      std::vector<WKSPointZ> points;
      const double row = m_reference.times.RowAt(SecondsOf(vector.time));
      // Rows count downward while y points up, so row 100 becomes -100; ValuesAt turns the sign
      // back.
      for (const std::int32_t column : vector.columns) points.push_back({static_cast<double>(column), -row, 0});
      const auto count = static_cast<std::int32_t>(points.size());
      // Goes from the reference's pixel to the map and from there to the image's pixel. The points
      // are changed in place, so the second call starts from the result of the first, and their
      // order matters.
      RETURN_IF_FAILED(m_reference.transform->TransformPoints3D(toviNativeToMap, count, points.data()));
      RETURN_IF_FAILED(m_image.transform->TransformPoints3D(toviMapToNative, count, points.data()));
      std::vector<std::vector<double>> values;
      // A vector is dropped whole if one of its points has no value. Otherwise it keeps the
      // reference's line and columns, with the shifted time and the image's values.
      if (ValuesAt(own, points, values))
        out.vectors.push_back({vector.time + shift, vector.line, vector.columns, std::move(values)});
    }
    return S_OK;
  }

  // Interpolates each quantity that the table's first vector has. Returns false if a value is missing at any point.
  bool ValuesAt(const SARVectorList& table, std::span<const WKSPointZ> points,
                std::vector<std::vector<double>>& out) const {
    // One row for each name. A quantity that the first vector lacks keeps an empty row, so that
    // rows and names stay aligned.
    out.assign(table.Names().size(), {});
    for (const WKSPointZ& point : points) {
      if (!std::isfinite(point.x + point.y)) return false;
      const SARLineTimes::Moment moment = m_image.times.At(-point.y);
      const auto [before, after, fraction] = table.Locate(moment);
      for (std::size_t name = 0; name < out.size(); ++name) {
        if (table.Vectors().front().values[name].empty()) continue;
        if (before->values[name].empty() || after->values[name].empty()) return false;
        // Appends one value for this point and has it filled in, so the values stay in the order
        // of the points and thus of the vector's columns.
        table.InterpolateRow(static_cast<std::int32_t>(name), moment, point.x, /*step=*/1,
                             {&out[name].emplace_back(), 1});
      }
    }
    return true;
  }

  Side m_image, m_reference;
};

// Returns the acquisition geometry and times of the image itself. Files store it, because most other keys are those of
// the reference.
Variant AcquisitionOf(BasicRasterDataset& dataset) {
  const SARProperties keys = RadarUtil::GetAcquisitionProperties(dataset);
  const ComPtr<IJSONObjectEx> acquisition = MakeJSONObject();
  for (const char16_t* name :
       {u"Cols", u"Rows", u"FirstLineUtcTime", u"LastLineUtcTime", u"AzimuthTimeInterval", u"SlantRangeTime",
        u"RangeSamplingRate", u"RangePixelSpacing", u"PixelTimeOrdering", u"AntennaPointing", u"OrbitStateVectors",
        u"CoordinateConversion", u"GeolocationGridPoints", u"TerrainHeights"}) {
    const String key = String(productKey) + name;
    if (const Variant value = keys.Value(key.c_str()); !IsEmpty(value)) acquisition->AddValue(key.c_str(), value);
  }
  return Variant(acquisition);
}

}  // namespace

HRESULT DefineCoregisteredKeys(Binding& binding, const Input& image, const Input& reference) {
  const SARProperties imageKeys(*image.raster), referenceKeys(*reference.raster);
  const String direction = PassDirection(imageKeys), referenceDirection = PassDirection(referenceKeys);
  if (direction.empty() || referenceDirection.empty())
    return binding.Refuse(direction.empty() ? image.argument : reference.argument, E_FAIL,
                          u"The product does not state the flight direction.");
  if (!EqualNoCase(direction, referenceDirection))
    return binding.Refuse(image.argument, E_INVALIDARG, u"The satellites flew in different directions.");

  const auto refuse = [&](const Input& input, TextView key) {
    return binding.Refuse(input.argument, E_FAIL, FormatString(u"The product lacks its key %s.", key));
  };
  constexpr const char16_t *firstLine = u"SAR_Product_FirstLineUtcTime", *lastLine = u"SAR_Product_LastLineUtcTime";
  std::int64_t start = 0, referenceStart = 0;
  if (!ParseTime(imageKeys.Text(firstLine).value_or(String()), start)) return refuse(image, firstLine);
  if (!ParseTime(referenceKeys.Text(firstLine).value_or(String()), referenceStart)) return refuse(reference, firstLine);
  // Positive if the image is the later one: a start 12 days and 2 seconds after that of the
  // reference gives about 12.0000231.
  const double days = static_cast<double>(start - referenceStart) / microsecondsOfDay;

  // Remembers what is set from the reference, so that the loop below leaves it alone.
  // LastLineUtcTime, RangePixelSpacing and SlantRangeTime are also in acquisitionKeys and would
  // otherwise be replaced by the image's own values.
  std::vector<String> defined;
  for (const char16_t* key :
       {u"SAR_Product_Cols", u"SAR_Product_Rows", u"SAR_Product_AzimuthTimeInterval", lastLine,
        u"SAR_Product_AzimuthPixelSpacing", u"SAR_Product_RangePixelSpacing", u"SAR_Product_SlantRangeTime"}) {
    Variant value = referenceKeys.Value(key);
    // The key is compared by address, which works because the list above holds lastLine itself. If
    // the reference runs from 06:00:00 to 06:00:25 and the image starts 12 days later at 06:00:02,
    // the last line is at 06:00:27 of that later day.
    if (IsEmpty(value) || (key == lastLine && !ShiftTime(value, days))) return refuse(reference, key);
    binding.DefineKeyProperty(key, value);
    defined.emplace_back(key);
  }

  const auto resampler = std::make_shared<TableResampler>();
  if (const HRESULT result = resampler->Initialize(image, reference); Failed(result))
    return binding.Refuse(image.argument, result, u"The products do not tell from where both images were taken.");
  ComPtr<IStringArray> names;
  if (imageKeys.Adapter()) imageKeys.Adapter()->GetNames(&names);
  for (const String& key : TextsOf(Variant(names))) {
    if (std::ranges::find(defined, key) != defined.end()) continue;
    const auto isList = [&](const TimedList& list) { return EqualNoCase(ShortKey(key), list.name); };
    const auto* const list = std::ranges::find_if(timedLists, isList);
    const auto isTable = [&](const char16_t* table) { return key.starts_with(table); };
    Variant value;
    HRESULT result = S_OK;
    if (key == acquisitionKey) continue;
    if (key.starts_with(noiseTablesKey)) {  // the resampled noise vectors are not computed from these
      binding.ForgetKeyProperty(key);
      continue;
    }
    // A timed list that the image has must exist in the reference too, or the binding is refused,
    // whereas a table that either product lacks just gives null. FirstLineUtcTime is in
    // acquisitionKeys and so stays the image's, which matches the shifted times.
    if (list != std::end(timedLists)) result = ShiftListTimes(referenceKeys.List(key.c_str()), *list, days, value);
    else if (std::ranges::any_of(tables, isTable)) value = Variant(resampler->Resample(key.c_str(), days));
    else value = (DescribesAcquisition(key) ? imageKeys : referenceKeys).Value(key.c_str());
    if (Failed(result)) return refuse(reference, key);
    // A key whose source has no value is removed rather than skipped, so that a value describing
    // the image's former pixels is not mistaken for one of the result.
    if (IsEmpty(value)) binding.ForgetKeyProperty(key);
    else binding.DefineKeyProperty(key, value);
  }
  binding.DefineKeyProperty(acquisitionKey, AcquisitionOf(*image.raster->view.Dataset()));
  return S_OK;
}

}  // namespace tovi
