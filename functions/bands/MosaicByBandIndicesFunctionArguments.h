// Arguments of the function that mosaics rasters by an index of their bands.
#pragma once

#include "platform/pelmora/arguments/AggregationFunction.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

// The other statistics give no place among the rasters.
inline constexpr Choice mosaicCriteria[] = {
    {u"ArgMax", toviArgMax, u"the raster with the largest index"},
    {u"ArgMin", toviArgMin, u"the raster with the smallest index"},
    {u"ArgMedian", toviArgMedian, u"the raster with the middle index"},
};

struct IMosaicByBandIndicesFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C1DE39CD-4152-40C8-86A7-00C52E463163"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters)
  ARGUMENT(toviArgStatisticsType, MosaicCriteria, .choices = mosaicCriteria, .acceptsNames = true, .whenAbsent = S_OK,
           .help = u"Which raster shows at a pixel.")
  ARGUMENT(String, BandIndices, .need = Need::Always,
           .help = u"The index by which rasters compete, like \"(B4 - B3) / (B4 + B3)\"; B1 is the first band.")
};

class MosaicByBandIndicesFunctionArguments final : public FunctionArguments<IMosaicByBandIndicesFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // The criterion may be given by its name; an unknown one is -1, which the statistics refuse.
  HRESULT get_MosaicCriteria(toviArgStatisticsType* out) override {
    const Variant value = MosaicCriteria.Value(*this);
    return Answer(value.vt == VT_BSTR ? static_cast<toviArgStatisticsType>(-1) : MosaicCriteria(*this), out);
  }
};

}  // namespace tovi
