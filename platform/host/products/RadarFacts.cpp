#include "platform/host/products/RadarFacts.h"

#include <gdal_priv.h>

#include "platform/host/products/RadarKeys.h"
#include "platform/host/products/SARTexts.h"
#include "platform/host/products/Sentinel1Noise.h"
#include "platform/vorlish/Names.h"

namespace tovi {

constexpr const char* spaceItem = "PixelSpace";

static bool ReadDomain(GDALDataset& dataset, ProductFacts& facts) {
  for (char** item = dataset.GetMetadata(radarDomain); item && *item; ++item) {
    const char* const equal = std::strchr(*item, '=');
    if (!equal || std::string_view(*item, static_cast<std::size_t>(equal - *item)) == spaceItem) continue;
    const String name = FromUtf8({*item, equal});
    if (!facts.late) facts.late = std::make_shared<LateValues>();
    if (name.starts_with(noiseTablesKey))
      facts.late->Put(noiseVectorsKey + name.substr(View(noiseTablesKey).size()), [text = std::string(equal + 1)] {
        const ComPtr<IJSONArray> vectors = ReadNoiseVectors(text);
        return vectors ? Variant(vectors) : Variant();
      });
    facts.late->Put(name, [name, text = std::string(equal + 1)] {
      const Variant value(FromUtf8(text));
      return IsSARKey(name) ? AsSARValue(name, value) : value;
    });
  }
  return facts.late != nullptr;
}

WKSEnvelope PixelSpaceOf(GDALDataset& file) {
  const char* const text = file.GetMetadataItem(spaceItem, radarDomain);
  std::vector<std::string_view> sides;
  WKSEnvelope space;
  if (text && SARUtilString::Tokenize(" ", text, sides) && sides.size() == 4 &&
      SARUtilString::ToDouble(sides[0], space.xmin) && SARUtilString::ToDouble(sides[1], space.ymin) &&
      SARUtilString::ToDouble(sides[2], space.xmax) && SARUtilString::ToDouble(sides[3], space.ymax) &&
      space.Width() > 0 && space.Height() > 0)
    return space;
  return {-0.5, 0.5 - file.GetRasterYSize(), file.GetRasterXSize() - 0.5, 0.5};
}

void KeepPixelSpace(const WKSEnvelope& space, GDALDataset& file) {
  const String text = NumberToText(space.xmin) + u" " + NumberToText(space.ymin) + u" " + NumberToText(space.xmax) +
                      u" " + NumberToText(space.ymax);
  file.SetMetadataItem(spaceItem, ToUtf8(text).c_str(), radarDomain);
}

void PutCalibratedPixels(std::int32_t calibration, NamedValues& values) {
  const ComPtr<IPropertySet> settings = MakePropertySet(), history = MakePropertySet();
  settings->SetProperty(u"CalibrationType", Variant(RadarUtil::CalibrationToString(calibration)));
  history->SetProperty(u"RadiometricCalibration", Variant(settings));
  values.Put(c_name_ProcessingHistory, Variant(history));
  values.Put(c_name_Unit, Variant(u"Intensity"));
}

bool ReadRadarFacts(GDALDataset& dataset, ProductFacts& facts) {
  return ReadDomain(dataset, facts) || ReadSentinel1(dataset, facts) || ReadRadarsat2(dataset, facts);
}

}  // namespace tovi
