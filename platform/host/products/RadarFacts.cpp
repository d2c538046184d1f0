#include "platform/host/products/RadarFacts.h"

#include "platform/host/gdal/Items.h"
#include "platform/host/products/RadarKeys.h"
#include "platform/host/products/SARTexts.h"
#include "platform/host/products/Sentinel1Noise.h"
#include "platform/names/Names.h"

namespace tovi {

constexpr const char* spaceItem = "PixelSpace";

static bool ReadRadarDomain(GDALDataset& dataset, ProductFacts& facts) {
  for (char** item = dataset.GetMetadata(radarDomain); item && *item; ++item) {
    const char* const equal = std::strchr(*item, '=');
    if (!equal || std::string_view(*item, static_cast<std::size_t>(equal - *item)) == spaceItem) continue;
    const String name = FromUtf8({*item, equal});
    if (!facts.lazy) facts.lazy = std::make_shared<LazyValues>();
    // Saved images contain only the noise tables. The noise vectors are computed from them when needed.
    if (name.starts_with(noiseTablesKey))
      facts.lazy->Put(noiseVectorsKey + name.substr(View(noiseTablesKey).size()), [text = std::string(equal + 1)] {
        const ComPtr<IJSONArray> vectors = ReadNoiseVectors(text);
        return vectors ? Variant(vectors) : Variant();
      });
    facts.lazy->Put(name, [name, text = std::string(equal + 1)] {
      const Variant value(FromUtf8(text));
      return IsSARKey(name) ? AsSARValue(name, value) : value;
    });
  }
  return facts.lazy != nullptr;
}

WKSEnvelope PixelSpaceOf(GDALDataset& file) {
  const std::vector<double> sides = SplitNumbers(TextOfItem(file, spaceItem, radarDomain));
  if (sides.size() == 4 && sides[0] < sides[2] && sides[1] < sides[3]) return {sides[0], sides[1], sides[2], sides[3]};
  return {-0.5, 0.5 - file.GetRasterYSize(), file.GetRasterXSize() - 0.5, 0.5};
}

void StorePixelSpace(const WKSEnvelope& space, GDALDataset& file) {
  const String text = NumberToText(space.xmin) + u" " + NumberToText(space.ymin) + u" " + NumberToText(space.xmax) +
                      u" " + NumberToText(space.ymax);
  file.SetMetadataItem(spaceItem, ToUtf8(text).c_str(), radarDomain);
}

void PutUnitAndCalibration(const String& path, bool isComplex, NamedValues& values) {
  constexpr std::pair<const char16_t*, toviRadarCalibration> calibrations[] = {
      {u"_CALIB:BETA0", toviBetaNought}, {u"_CALIB:SIGMA0", toviSigmaNought}, {u"_CALIB:GAMMA", toviGammaNought}};
  values.Put(c_name_Unit, path.ends_with(u":INTENSITY") ? u"Intensity" : isComplex ? u"Complex" : u"Amplitude");
  // GDAL does not calibrate complex images of Sentinel-1, even if the path names a calibration.
  if (isComplex && path.starts_with(u"SENTINEL1")) return;
  for (const auto& [name, calibration] : calibrations) {
    if (path.find(name) == String::npos) continue;
    const auto settings = MakePropertySet({{u"CalibrationType", RadarUtil::CalibrationToString(calibration)}});
    values.Put(c_name_ProcessingHistory, MakePropertySet({{u"RadiometricCalibration", settings}}));
    values.Put(c_name_Unit, u"Intensity");
  }
}

bool ReadRadarFacts(GDALDataset& dataset, ProductFacts& facts) {
  return ReadRadarDomain(dataset, facts) || ReadSentinel1(dataset, facts) || ReadRadarsat2(dataset, facts);
}

}  // namespace tovi
