// Arguments of the haze removal function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

enum toviHazeMethod : std::int32_t {
  toviHazeTileMinimum = 0,  // the darkest colour of each tile is the haze at its centre
  toviHazeLayer = 1,        // the darkest colour around each pixel is haze
  toviHazeDarkChannel = 2,  // haze hides a part of the scene that grows with its brightness
};
inline constexpr Choice hazeMethods[] = {
    {u"TileMinimum", toviHazeTileMinimum}, {u"HazeLayer", toviHazeLayer}, {u"DarkChannel", toviHazeDarkChannel}};

struct IRemoveHazeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6D0A71FB-FDBB-4E20-83CC-11496DC5539E"_guid;
  ARGUMENT_PUT_FIRST(IUnknown*, Raster, .help = u"An image whose first three bands are red, green and blue.")
  ARGUMENT(toviHazeMethod, Method, .choices = hazeMethods, .whenAbsent = S_OK,
           .help =
               u"Takes as haze the darkest colour of each tile or around each pixel, or assumes a veil that hides more "
               u"of bright places.")
  ARGUMENT(std::int32_t, WindowSize, .low = 0,
           .help =
               u"Width in pixels of a tile, or of the surroundings that are looked at for each pixel; 0 stands for "
               u"1000 and 15.")
  ARGUMENT_PUT_FIRST(IUnknown*, NoHazeRefRaster, .need = Need::Never, .isIdle = true)
};

}  // namespace tovi
