/*
 * Collects the facts of a radar product from the dataset's "SAR" metadata, or through
 * ReadSentinel1 when that yields none.
 */
#include "platform/sondrel/RadarFacts.h"

#include <gdal_priv.h>

#include <cstring>

#include "platform/sondrel/SARProperties.h"

namespace tovi {
namespace {

bool ReadDomain(GDALDataset& dataset, ProductFacts& facts) {
  for (char** item = dataset.GetMetadata("SAR"); item && *item; ++item) {
    const char* const equal = std::strchr(*item, '=');
    if (!equal) continue;
    const String name = FromUtf8({*item, equal});
    if (!facts.late) facts.late = std::make_shared<LateValues>();
    // The function keeps its own copy of the text, so it does not depend on GDAL's list. Only the
    // first equals sign splits: "A=b=c" gives A the text "b=c".
    facts.late->Put(name, [name, text = std::string(equal + 1)] {
      const Variant value(FromUtf8(text));
      return IsSARKey(name) ? AsSARValue(name, value) : value;
    });
  }
  return facts.late != nullptr;
}

}  // namespace

bool ReadRadarFacts(GDALDataset& dataset, const String& path, ProductFacts& facts) {
  return ReadDomain(dataset, facts) || ReadSentinel1(dataset, path, facts);
}

}  // namespace tovi
