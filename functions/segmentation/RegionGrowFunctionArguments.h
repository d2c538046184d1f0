// Arguments of the region grow function.
#pragma once

#include "functions/segmentation/RegionGrowing.h"
#include "platform/pelmora/function/TableArguments.h"

namespace tovi {

struct IRegionGrowFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2FBB96E1-6D67-4ABC-A236-1047B72815DC"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT_ROW(ITable*, PointFeatureClass, .resolves = false)  // the seeds, of which those with IsActive = 0 rest
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(String, MaxGrowthRadiusField)      // on the map
  ARGUMENT(String, SimilarityThresholdField)  // of the distance between the values of all bands
  ARGUMENT(String, FillValueField)            // without one, or for -1, a region takes the values of its seed's pixel
  // The seeds' rows, when their table is elsewhere.
  ARGUMENT_ROW(IUnknown*, AttributeTableAsRecordSet, .kind = ArgumentKind::Table, .resolves = false)
};
struct IBackgroundRegionGrowArguments : ArgumentsInterface {
  static constexpr GUID iid = "132FEF0E-7237-46FF-9333-1B26ADAF3DFA"_guid;
  ARGUMENT(double, NoDataValue, .fallback = noNoDataValue)  // of the pixels outside all regions; -1: they keep theirs
};

class RegionGrowFunctionArguments final
    : public TableArguments<IRegionGrowFunctionArguments::PointFeatureClass, IRegionGrowFunctionArguments,
                            IBackgroundRegionGrowArguments> {
 public:
  using TableArguments::TableArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  // The seeds are a table as "PointFeatureClass", or else a list as "SeedPoints":
  //   [{"geometry": {"x": 3, "y": 4}, "MaxGrowthRadius": 50, "SimilarityThreshold": 20, "FillValue": 1}, …]
  // with the names of the fields, where they are given, in place of these three.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  HRESULT PutSeedPoints(IJSONArray* seeds);
};

}  // namespace tovi
