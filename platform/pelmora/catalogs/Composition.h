// Overlapping rasters joined into one block. Whoever fills a block clears it first (PixelBlock::Clear) and then
// composes one item after the other, so that what no item reaches stays invalid.
#pragma once

#include "platform/pelmora/kernels/BandMatching.h"

namespace tovi {

// What becomes of a pixel that the block has already and the item has too. In any case an invalid pixel of the item
// changes nothing, and an invalid pixel of the block takes the item's. Other codes leave the block as it is.
enum rstMosaicOperatorType : std::int32_t {
  rstMosaicUnknown = -1,
  rstMosaicFirst = 1,  // the block's stays
  rstMosaicLast = 2,   // the item's
  rstMosaicMin = 3,
  rstMosaicMax = 4,
  rstMosaicMean = 5,
  rstMosaicBlend = 6,   // a soft seam, see IMosaicBlend
  rstMosaicSum = 7,     // as far as the pixel's type reaches
  rstMosaicCustom = 64  // what an operator object of the caller's decides
};
// "First", "Last", "Min", "Max", "Mean", "Blend", "Sum" in any letter case.
rstMosaicOperatorType StringToMosaicOperatorType(TextView name);

// An operator with a memory, like the sums and counts behind a mean. One object serves all items of one block, and no
// other block meanwhile.
struct IMosaicOperator : Interface<> {
  static constexpr GUID iid = "7D94E2C9-CD9A-41A6-BB5B-64EF0E7F784D"_guid;
  virtual HRESULT Init(std::int32_t bands, std::int32_t width, std::int32_t height) = 0;  // of the block, once
  virtual HRESULT SelectBand(std::int32_t band) = 0;
  // The selected band of an item whose first pixel lies at (column, row) of the block, into the block.
  virtual HRESULT Compose(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block) = 0;
};
// Answered by operators that want to see the blocks before each band.
struct IMosaicPlacement : Interface<> {
  static constexpr GUID iid = "7A7D028C-C5D4-450C-9460-8AD92008C235"_guid;
  virtual HRESULT Place(std::int32_t column, std::int32_t row, IPixelBlock* item, IPixelBlock* block) = 0;
};

// The band that says how opaque the others are, up to a number that hides all below.
struct OpacityBand {
  std::int32_t band = noBand;
  double full = 1;
};
OpacityBand OpacityOf(const Raster& raster);  // noBand: none

enum toviSeamType : std::int32_t {  // where the strip lies in which two items mix
  toviSeamCentred = 1,              // half of it on each side of the item's footprint
  toviSeamInside = 2,
  toviSeamOutside = 3,  // and every other number
};

// Answered by the operator of rstMosaicBlend. A pixel at the distance d from the edge of the area counts with the
// weight min(1, d / width) against what the block has; outside the area with 0.
struct IMosaicBlend : Interface<> {
  static constexpr GUID iid = "50082893-79A5-4217-9356-4DB6DA6F6365"_guid;
  virtual HRESULT put_Width(std::int32_t pixels) = 0;
  virtual HRESULT put_Type(std::int32_t type) = 0;  // tells what was done to the area, see GrowForSeam
  // All that the items cover together. Edges along its sides are no seams, for nothing lies beyond them.
  virtual HRESULT put_Outline(IEnvelope* outline) = 0;
  // Before each item: its block's size and place, and its area, in one reference. Without an area all of it counts.
  virtual HRESULT SetItem(std::int32_t width, std::int32_t height, IEnvelope* place, IGeometry* area) = 0;
  // The item's bands, and who reads the mosaic. What he takes for codes does not mix: where both have a pixel, the one
  // that counts more stays.
  virtual void PutBands(const RasterView& item, const Raster* reader) = 0;
  virtual void PutOpacity(const OpacityBand& opacity) = 0;  // done by ComposeBlock
};

inline constexpr GUID CLSID_MeanMosaicOperator = "8B65A2E0-EFB3-4E14-8B82-7499331B691A"_guid;
inline constexpr GUID CLSID_BlendMosaicOperator = "E94B7EFB-45F9-4C1E-B9B2-AC31588733BA"_guid;
// A new object for a mean or a blend; null for the other codes, which need none.
ComPtr<IMosaicOperator> MakeMosaicOperator(rstMosaicOperatorType type);

// The part of the block at (column, row) that the item covers, in all bands that both have. Both have one type of real
// pixels, else E_INVALIDARG. Mean, Blend and Custom need an operator after its Init: E_FAIL without one. In First, Last
// and Blend a translucent pixel hides what lies below only as far as it is opaque.
HRESULT ComposeBlock(const PixelBlock& item, std::int32_t column, std::int32_t row, PixelBlock& block,
                     rstMosaicOperatorType type, IMosaicOperator* object = nullptr, const OpacityBand& opacity = {});

// Where an item lies on the grid of a block that it is composed into.
struct ItemWindow {
  std::int32_t column = 0, row = 0, width = 0, height = 0;  // in pixels of the block
  WKSEnvelope extent;                                       // of exactly these pixels
};
// The pixels of the block that an item covers by more than about half; false when there is none. The block's upper left
// corner is that of its extent.
bool PlaceItem(const WKSEnvelope& item, const WKSEnvelope& block, double cellWidth, double cellHeight, ItemWindow& out);

}  // namespace tovi
