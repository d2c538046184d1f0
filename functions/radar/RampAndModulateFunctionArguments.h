// Arguments of the function that turns the phase of bursts.
#pragma once

#include "functions/radar/RadarFunction.h"

namespace tovi {

// The arguments below repeat the second text literally in .onlyWith. Change all of them together,
// or the two rasters no longer go with the restoring operation.
inline constexpr const char16_t* rampOperations[] = {u"DERAMPING", u"RERAMPING/REMODULATION"};

// Deramping takes only Raster and Operation. The other two rasters are tied to restoring, where
// they tell which burst position each sample came from.
struct IRampAndModulateFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "A6BA4B14-4EA9-4FD7-B67A-FC7285DCEFA8"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IUnknown*, SecondaryRaster, .need = Need::OnceUsed, .onlyWith = {u"Operation", u"RERAMPING/REMODULATION"},
           .help = u"The image in whose bursts the samples were before they were moved.")
  ARGUMENT(IUnknown*, MappingRaster, .need = Need::OnceUsed, .onlyWith = {u"Operation", u"RERAMPING/REMODULATION"},
           .help = u"Where in SecondaryRaster each sample was, as the coregistration mapping tells.")
  ARGUMENT(String, Operation, .texts = rampOperations, .need = Need::Always,
           .help =
               u"DERAMPING takes out the phase that the turning antenna gives to bursts, RERAMPING/REMODULATION "
               u"restores it.")
};

}  // namespace tovi
