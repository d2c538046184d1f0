// Determines how a written file represents invalid pixels: by a value that no valid pixel has, or if there is none, by
// a mask for all bands or an alpha band. The value is the raster's own NoData value, or the default of the type, so
// that parts of a raster use the same one. It is used until a valid pixel has it. Then masks are kept, because free
// values are only known at the end.
#pragma once

#include "platform/host/rasters/Raster.h"
#include "platform/host/rasters/Tally.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/pelmora/writing/PackedMasks.h"
#include "platform/pelmora/writing/PlainPixels.h"

namespace tovi {

class Validity {
 public:
  // What the file supports.
  struct Ways {
    bool number = true;  // false if values are changed, as with JPEG
    bool nan = true;     // false if floating-point pixels need another NoData value
    // False if the value is stored as text, because the limit of a floating-point type would be rounded beyond its
    // range.
    bool ends = true;
    bool usual = false;   // the default of the type is used if the raster has no NoData value
    bool shades = false;  // a value that is free here may be white or black in other parts of the raster
    bool mask = false;    // for all bands
    bool alpha = false;   // the last band is alpha, if there is no NoData value
    bool shared = false;  // pixels that are invalid in some bands may become invalid in all
  };
  Validity(const Raster& raster, rstPixelType type, const Ways& ways);

  // Information about a block that is collected before its turn to be written.
  struct Found {
    PackedMasks masks;
    bool hasInvalid = false, hasValid = false, losesPixels = false;
    bool takesNumber = false;  // a valid pixel has the NoData value
  };
  // These three are thread-safe. Call them in this order.
  Found Find(PixelBlock& block) const;
  BitMask Counted(PixelBlock& block, std::int32_t band) const;  // transparent pixels are not counted
  void Fill(PixelBlock& block, std::span<const Tally> tallies, Found& found) const;

  // Also writes the pixels of the block.
  void Add(std::int32_t column, std::int32_t row, PixelBlock& block, Found found, PlainPixels& file);
  // Whether Settle will certainly fail, regardless of the remaining blocks.
  bool IsCertainToFail(const PlainPixels& file) const;
  // Returns false if the file cannot represent the invalid pixels.
  bool Settle(PlainPixels& file);
  // Replaces all pixels by converted ones, which represent invalid pixels themselves.
  void Convert(const PlainPixels& from, PlainPixels& to,
               FunctionRef<ComPtr<PixelBlock>(const PixelBlock&)> convert) const;

  // The value of invalid pixels; empty if there is a mask instead.
  const std::optional<double>& Number() const { return m_number; }
  // Also true if no pixel has it, because other parts of the raster may have invalid pixels.
  bool StatesNumber() const { return m_number && (m_anyInvalid || m_isOwn || (m_ways.usual && !m_ways.shades)); }
  bool AnyInvalid() const { return m_anyInvalid; }
  bool AnyValid() const { return m_anyValid; }
  bool HasMask() const { return m_anyInvalid && !m_number; }  // and no NoData value
  bool HasAlpha() const { return m_ways.alpha; }
  bool LosesPixels() const { return m_losesPixels; }                 // pixels that were only invalid in some bands
  bool KeepsAll() const { return m_ways.number && !m_losesPixels; }  // all valid pixels are unchanged

 private:
  struct Part {
    std::int32_t column, row, width, height;
    bool hasInvalid;
    PackedMasks masks;  // empty as long as the NoData value is sufficient
  };
  ComPtr<PixelBlock> Read(const PlainPixels& file, const Part& part) const;
  void GiveUpNumber(PlainPixels& file);
  std::optional<double> FindFreeNumber(const PlainPixels& file) const;
  void UseNumber(double number, PlainPixels& file);
  void WriteMask(PlainPixels& file) const;

  Ways m_ways;
  bool m_isInteger;
  bool m_keepsMasks = false;       // even though there is a NoData value
  std::optional<double> m_first;   // the initial value of invalid pixels
  std::optional<double> m_number;  // their current value
  bool m_isOwn = false;            // it is the raster's own, and declared even if no pixel has it
  bool m_gaveUpFirst = false;      // because a valid pixel had it
  bool m_anyInvalid = false, m_anyValid = false, m_masksDiffer = false, m_losesPixels = false;
  std::vector<Part> m_parts;
};

}  // namespace tovi
