#include "platform/host/products/RadarFacts.h"

#include <gdal_priv.h>

#include <cstring>

#include "platform/host/products/RadarKeys.h"
#include "platform/host/products/SARTexts.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

bool ReadDomain(GDALDataset& dataset, ProductFacts& facts) {
  for (char** item = dataset.GetMetadata("SAR"); item && *item; ++item) {
    const char* const equal = std::strchr(*item, '=');
    if (!equal) continue;
    const String name = FromUtf8({*item, equal});
    if (!facts.late) facts.late = std::make_shared<LateValues>();
    facts.late->Put(name, [name, text = std::string(equal + 1)] {
      const Variant value(FromUtf8(text));
      return IsSARKey(name) ? AsSARValue(name, value) : value;
    });
  }
  return facts.late != nullptr;
}

}  // namespace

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
