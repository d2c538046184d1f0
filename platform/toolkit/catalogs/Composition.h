// Joins overlapping rasters into one block. The caller clears the block first (PixelBlock::Clear), and then composes
// one item after the other. Pixels without an item stay invalid.
#pragma once

#include "platform/toolkit/kernels/BandMatching.h"

namespace tovi {

// Determines the result if both the block and the item have a valid pixel. Invalid pixels of the item never change
// anything, and invalid pixels of the block are always replaced. Other codes do not change the block.
enum rstMosaicOperatorType : std::int32_t {
  rstMosaicUnknown = -1,
  rstMosaicFirst = 1,  // keeps the pixel of the block
  rstMosaicLast = 2,   // uses the pixel of the item
  rstMosaicMin = 3,
  rstMosaicMax = 4,
  rstMosaicMean = 5,
  rstMosaicBlend = 6,   // blends along seams, see IMosaicBlend
  rstMosaicSum = 7,     // clamped to the range of the pixel type
  rstMosaicCustom = 64  // uses an operator object of the caller
};
// Accepts "First", "Last", "Min", "Max", "Mean", "Blend" and "Sum" in upper or lower case.
rstMosaicOperatorType StringToMosaicOperatorType(TextView name);

// An operator with a state, like the sums and counts for a mean. Use one object for all items of one block, and for no
// other block at the same time.
struct IMosaicOperator : Interface<> {
  static constexpr GUID iid = "7D94E2C9-CD9A-41A6-BB5B-64EF0E7F784D"_guid;
  virtual HRESULT Init(std::int32_t bands, std::int32_t width, std::int32_t height) = 0;  // of the block; call it once
  virtual HRESULT SelectBand(std::int32_t band) = 0;
  // Composes the selected band of an item whose first pixel is at (column, row) of the block, or outside it.
  virtual HRESULT Compose(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block) = 0;
};
// Implemented by operators that need the blocks before each band.
struct IMosaicPlacement : Interface<> {
  static constexpr GUID iid = "7A7D028C-C5D4-450C-9460-8AD92008C235"_guid;
  virtual HRESULT Place(std::int32_t column, std::int32_t row, IPixelBlock* item, IPixelBlock* block) = 0;
};

// The band with the opacity of all other bands, and its value for fully opaque pixels.
struct OpacityBand {
  std::int32_t band = noBand;
  double full = 1;
};
OpacityBand OpacityOf(const Raster& raster);  // noBand if there is none

enum toviSeamType : std::int32_t {  // the position of the strip in which two items are blended
  toviSeamCentred = 1,              // half of it on each side of the footprint's edge
  toviSeamInside = 2,
  toviSeamOutside = 3,  // used for any other number, too
};

// Implemented by the operator for rstMosaicBlend. The weight of a pixel is min(1, d / width), where d is its distance
// from the edge of the item's area; 0 outside the area.
struct IMosaicBlend : Interface<> {
  static constexpr GUID iid = "50082893-79A5-4217-9356-4DB6DA6F6365"_guid;
  virtual HRESULT put_Width(std::int32_t pixels) = 0;
  virtual HRESULT put_Type(std::int32_t type) = 0;  // a toviSeamType; the caller grows the areas accordingly
  // Sets the extent of all items together. Edges along its sides are not blended, because there is nothing beyond them.
  virtual HRESULT put_Outline(IEnvelope* outline) = 0;
  // Call it before each item, with the size and extent of its block, and its area, in the same spatial reference.
  // Without an area, the whole item has weight 1.
  virtual HRESULT SetItem(std::int32_t width, std::int32_t height, IEnvelope* place, IGeometry* area) = 0;
  // Bands of codes are not blended: the pixel with the larger weight is used.
  virtual void PutBands(const RasterView& item) = 0;
  virtual void PutOpacity(const OpacityBand& opacity) = 0;  // called by ComposeBlock
};

inline constexpr GUID CLSID_MeanMosaicOperator = "8B65A2E0-EFB3-4E14-8B82-7499331B691A"_guid;
inline constexpr GUID CLSID_BlendMosaicOperator = "E94B7EFB-45F9-4C1E-B9B2-AC31588733BA"_guid;
// Creates an operator for a mean or a blend; null for other codes, which need none.
ComPtr<IMosaicOperator> MakeMosaicOperator(rstMosaicOperatorType type);

// Composes the part of the block that the item at (column, row) covers, in all bands that both have. Both must have the
// same real pixel type, else E_INVALIDARG is returned. Mean, Blend and Custom need an operator after its Init, else
// E_FAIL is returned. With First, Last and Blend, a translucent pixel only partly hides the one below.
HRESULT ComposeBlock(const PixelBlock& item, std::int32_t column, std::int32_t row, PixelBlock& block,
                     rstMosaicOperatorType type, IMosaicOperator* object = nullptr, const OpacityBand& opacity = {});

// The position of an item in the block.
struct ItemWindow {
  std::int32_t column = 0, row = 0, width = 0, height = 0;  // in pixels of the block
  WKSEnvelope extent;                                       // exactly that of these pixels
};
// Finds the columns and rows of the block of which an item covers at least about 0.4; false if there are none. The
// block's extent begins at its upper left corner.
bool PlaceItem(const WKSEnvelope& item, const WKSEnvelope& block, double cellWidth, double cellHeight, ItemWindow& out);

}  // namespace tovi
