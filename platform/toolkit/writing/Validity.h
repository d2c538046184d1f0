// Determines how a written file represents invalid pixels: by a value that no valid pixel has, or if there is none, by
// a mask for all bands or an alpha band. The value is the raster's own NoData value, or the default of the type, so
// that parts of a raster use the same one. It is used until a valid pixel has it. Then masks are kept, because free
// values are only known at the end.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/rasters/Tally.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/toolkit/writing/CompressedMasks.h"
#include "platform/toolkit/writing/PlainPixels.h"

namespace tovi {

class Validity {
 public:
  // What the file supports, and what the raster needs.
  struct Options {
    bool noDataValue = true;  // false if compression changes values, as with JPEG
    bool nanAsNoData = true;  // false if floating-point pixels need another NoData value
    // False if the value is stored as text, because the largest float would be rounded beyond the type's range.
    bool typeLimitAsNoData = true;
    bool usesDefaultNoData = false;  // that of the pixel type, if the raster has no NoData value
    // A value that is unused here, like white or black, may occur in other parts of the raster.
    bool anyValueMayBeValid = false;
    bool mask = false;               // for all bands
    bool alpha = false;              // the last band is alpha, if there is no NoData value
    bool bandsMayShareMask = false;  // pixels that are invalid in some bands may become invalid in all
  };
  Validity(const Raster& raster, rstPixelType type, const Options& options);

  // Information about a block that is collected before its turn to be written.
  struct BlockValidity {
    CompressedMasks masks;
    bool hasInvalid = false, hasValid = false, losesPixels = false;
    bool validPixelHasNoData = false;
  };
  // These three are thread-safe. Call them in this order.
  BlockValidity Inspect(PixelBlock& block) const;
  BitMask MaskForStatistics(PixelBlock& block, std::int32_t band) const;  // without transparent pixels
  // Sets the value of invalid pixels, and `validPixelHasNoData`. `tallies` are the statistics of the bands.
  void Fill(PixelBlock& block, std::span<const Tally> tallies, BlockValidity& found) const;

  // Also writes the pixels of the block.
  void Add(std::int32_t column, std::int32_t row, PixelBlock& block, BlockValidity found, PlainPixels& file);
  // Whether Finish will certainly fail, regardless of the remaining blocks.
  bool IsCertainToFail(const PlainPixels& file) const;
  // Returns false if the file cannot represent the invalid pixels.
  bool Finish(PlainPixels& file);
  // Replaces all pixels by converted ones, which represent invalid pixels themselves.
  void Convert(const PlainPixels& from, PlainPixels& to,
               FunctionRef<ComPtr<PixelBlock>(const PixelBlock&)> convert) const;

  // The value of invalid pixels; empty if there is a mask instead.
  const std::optional<double>& NoDataValue() const { return m_noData; }
  // Also true if no pixel has it, because other parts of the raster may have invalid pixels.
  bool DeclaresNoData() const {
    return m_noData &&
           (m_anyInvalid || m_isNoDataOfRaster || (m_options.usesDefaultNoData && !m_options.anyValueMayBeValid));
  }
  bool AnyInvalid() const { return m_anyInvalid; }
  bool AnyValid() const { return m_anyValid; }
  bool HasMask() const { return m_anyInvalid && !m_noData; }  // and no NoData value
  bool HasAlpha() const { return m_options.alpha; }
  bool LosesPixels() const { return m_losesPixels; }  // pixels that were only invalid in some bands
  bool KeepsAllValidPixels() const { return m_options.noDataValue && !m_losesPixels; }

 private:
  struct Part {
    std::int32_t column, row, width, height;
    bool hasInvalid;
    CompressedMasks masks;  // empty as long as the NoData value is sufficient
  };
  ComPtr<PixelBlock> Read(const PlainPixels& file, const Part& part) const;
  void ReplaceNoData(PlainPixels& file);
  std::optional<double> FindFreeNumber(const PlainPixels& file) const;
  void UseNoData(double number, PlainPixels& file);
  void WriteMask(PlainPixels& file) const;

  Options m_options;
  bool m_isInteger;
  bool m_alwaysKeepsMasks = false;        // even though there is a NoData value
  std::optional<double> m_initialNoData;  // the initial value of invalid pixels
  std::optional<double> m_noData;         // their current value
  bool m_isNoDataOfRaster = false;        // so it is declared even if no pixel has it
  bool m_hasReplacedNoData = false;       // because a valid pixel had it
  bool m_anyInvalid = false, m_anyValid = false, m_masksDiffer = false, m_losesPixels = false;
  std::vector<Part> m_parts;
};

}  // namespace tovi
