// Colour balancing: adjusts each band of each raster in a collection to a common mean and standard deviation.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct ITable;

inline constexpr const char16_t* columnsOfBandStatistics[] = {u"RasterOID", u"Band", u"Mean", u"Deviation"};
inline constexpr const char16_t* helpOfBandStatistics =
    u"A table with the mean and standard deviation of each raster's bands, counted from 0. Rows with the RasterOID -1 "
    u"have the target statistics.";
inline constexpr std::int32_t targetItem = -1;  // the RasterOID of the target values for all rasters

// Returns a warning if the table, which is the value of this argument, has no target for some of the bands; else empty.
String WarningOfMissingTargetStatistics(TextView argument, ITable& table, std::int32_t bands);

// Items are the rasters of the collection. After Initialize, several threads may prepare them and balance their blocks.
struct IDodgingEngine : Interface<> {
  static constexpr GUID iid = "861A381C-9AD0-4EC4-8C1E-08BE27180846"_guid;
  // The table has `columnsOfBandStatistics`. Bands start at 0, and the rows of `targetItem` contain the target. A band
  // without its own values or without a target is not changed.
  virtual HRESULT Initialize(ITable* table, rstPixelType type, std::int32_t bands) = 0;
  // If positive, a sigmoid of this strength is applied to integer results over the range of their type.
  virtual HRESULT put_SigmoidLevel(std::int32_t strength) = 0;
  // If true, the values of an item that the table lacks are computed from its pixels.
  virtual HRESULT put_Option(VARIANT_BOOL measuresItems) = 0;
  // S_FALSE for an item without values, which is not changed.
  virtual HRESULT PrepareItem(IUnknown* reserved, IRaster* raster, std::int32_t item) = 0;
  // Changes the block in place, but not its masks. E_FAIL for an item that was not prepared. `reader` selects the slice
  // of a cube, and may be null for other rasters; `topLeft` has no effect.
  virtual HRESULT DodgeBlock(IRaster* reader, std::int32_t item, IPnt* topLeft, IPixelBlock* block) = 0;
};
inline constexpr GUID CLSID_DodgingEngine = "4EEFF6D2-EF24-43CC-97A4-5190D531C944"_guid;

// Implemented by the dodging function, which uses the engine from its next Bind on.
struct IDodgingFunction : Interface<> {
  static constexpr GUID iid = "157E6A8A-00C5-45FB-8D10-91E5EC261D2B"_guid;
  virtual HRESULT get_DodgingEngine(IDodgingEngine** out) = 0;
  virtual HRESULT put_DodgingEngine(IDodgingEngine* engine) = 0;
};

}  // namespace tovi
