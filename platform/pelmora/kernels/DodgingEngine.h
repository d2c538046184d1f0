// Colour balancing: each band of each raster of a collection is brought to one mean and one deviation.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct ITable;

inline constexpr const char16_t* columnsOfTones[] = {u"RasterOID", u"Band", u"Mean", u"Deviation"};
inline constexpr const char16_t* helpOfTones =
    u"Mean and deviation of each raster's bands, which count from 0, and with the RasterOID -1 those that all are "
    u"brought to.";
inline constexpr std::int32_t targetItem = -1;  // the RasterOID of what all rasters are brought to

// What users are told of a table, given as that argument, which has no target for some of so many bands. Empty where
// none is missing.
String MissingTargets(TextView argument, ITable& table, std::int32_t bands);

// Once it is set up, many threads may prepare items and balance their blocks.
struct IDodgingEngine : Interface<> {
  static constexpr GUID iid = "861A381C-9AD0-4EC4-8C1E-08BE27180846"_guid;
  // The table has `columnsOfTones`. Bands count from 0, and the rows of `targetItem` are the target. A band without
  // numbers of its own or without a target passes unchanged.
  virtual HRESULT Initialize(ITable* table, rstPixelType type, std::int32_t bands) = 0;
  // Above 0, integer results are bent by a sigmoid of this strength over the range of their type.
  virtual HRESULT put_SigmoidLevel(std::int32_t level) = 0;
  // True: an item that the table lacks gets its numbers from its own pixels.
  virtual HRESULT put_Option(VARIANT_BOOL measuresItems) = 0;
  // S_FALSE for an item without numbers, which passes unchanged.
  virtual HRESULT PrepareItem(IUnknown* reserved, IRaster* raster, std::int32_t item) = 0;
  // In place; masks stay. E_FAIL for an item that was never prepared.
  virtual HRESULT DodgeBlock(IRaster* reader, std::int32_t item, IPnt* topLeft, IPixelBlock* block) = 0;
};
inline constexpr GUID CLSID_DodgingEngine = "4EEFF6D2-EF24-43CC-97A4-5190D531C944"_guid;

// Answered by the dodging function, which takes the engine at its next Bind.
struct IDodgingFunction : Interface<> {
  static constexpr GUID iid = "157E6A8A-00C5-45FB-8D10-91E5EC261D2B"_guid;
  virtual HRESULT get_DodgingEngine(IDodgingEngine** out) = 0;
  virtual HRESULT put_DodgingEngine(IDodgingEngine* engine) = 0;
};

}  // namespace tovi
