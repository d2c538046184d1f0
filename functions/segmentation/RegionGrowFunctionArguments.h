// Arguments of the region grow function.
#pragma once

#include "functions/segmentation/RegionGrowing.h"
#include "platform/toolkit/arguments/TableArguments.h"

namespace tovi {

struct IRegionGrowFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2FBB96E1-6D67-4ABC-A236-1047B72815DC"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT_WITHOUT_ACCESSORS(ITable*, PointFeatureClass, .acceptsCatalogFields = false, .need = Need::Always,
                             .help = u"The seed points of the regions. Points whose field IsActive is 0 are ignored.")
  ARGUMENT_GET(IUnknown*, get_PointFeatureClass, PointFeatureClass)
  ARGUMENT_PUT(IUnknown*, put_PointFeatureClass, PointFeatureClass)
  ARGUMENT(String, MaxGrowthRadiusField, .need = Need::Always,
           .help = u"The field of the points with the maximum radius of their region, in map units.")
  ARGUMENT(String, SimilarityThresholdField, .need = Need::Always,
           .help =
               u"The field of the points with the maximum difference from the values at the point, as a distance over "
               u"all bands.")
  ARGUMENT(
      String, FillValueField,
      .help = u"The field of the points with the value of their region. Default, also for -1: the values at the point.")
  ARGUMENT_WITHOUT_ACCESSORS(IUnknown*, AttributeTableAsRecordSet, .kind = ArgumentKind::Table,
                             .acceptsCatalogFields = false,
                             .help = u"The seed points in JSON, if PointFeatureClass cannot be opened.")
};
struct IBackgroundRegionGrowArguments : ArgumentsInterface {
  static constexpr GUID iid = "132FEF0E-7237-46FF-9333-1B26ADAF3DFA"_guid;
  ARGUMENT(
      double, NoDataValue, .helpOmitsDefault = true,
      .help = u"The NoData value of pixels outside all regions. Default, also for -1: these pixels keep their values.")
};

class RegionGrowFunctionArguments final
    : public TableArguments<IRegionGrowFunctionArguments::PointFeatureClass, IRegionGrowFunctionArguments,
                            IBackgroundRegionGrowArguments> {
 public:
  using TableArguments::TableArguments;

  HRESULT get_PointFeatureClass(IUnknown** out) override { return GetTableOrObject(*this, PointFeatureClass, out); }
  // The seeds are a table in "PointFeatureClass", or else a list in "SeedPoints":
  //   [{"geometry": {"x": 3, "y": 4}, "MaxGrowthRadius": 50, "SimilarityThreshold": 20, "FillValue": 1}, …]
  // The last three members are named like the fields, if the arguments name these.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 protected:
  HRESULT ReadRows(IJSONObject* json) override;

 private:
  HRESULT PutSeedPoints(IJSONArray* seeds);
};

}  // namespace tovi
