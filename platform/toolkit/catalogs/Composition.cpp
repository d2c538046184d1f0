/*
 * Composes items into a block, band by band. ComposePixels does the common part: it compares the
 * masks of item and block in words of up to 64 pixels, passes runs that are valid in both to a
 * combining function, and copies the item where the block is still empty. ComposeBand supplies the
 * formulas that need only the two pixels, while the mean and blend operators keep state between
 * calls and need SelectBand before each Compose. ComposeBlock checks the blocks, chooses between
 * the two ways and leaves the opacity band for last. PlaceItem finds the window of the block that
 * an item fills.
 */
#include "platform/toolkit/catalogs/Composition.h"

#include <bit>

#include "platform/host/pixels/Store.h"
#include "platform/host/rasters/Resample.h"
#include "platform/toolkit/catalogs/MosaicOperators.h"
#include "platform/toolkit/catalogs/SeamWeights.h"

namespace tovi {
namespace {

// ---- runs of up to 64 pixels as bits; the first pixel is the highest bit

constexpr std::int64_t wordPixels = 64;
// FirstBits(3) has only the three highest bits set. A full word needs its own case, because
// shifting a 64-bit value by 64 is undefined.
constexpr std::uint64_t FirstBits(std::int64_t count) { return count >= 64 ? ~0ULL : ~(~0ULL >> count); }

// A mask has an additional byte at its end, so nine bytes can always be read for 64 pixels.
std::uint64_t LoadBits(const BitMask& mask, std::int64_t first, std::int64_t count) {
  std::uint8_t bytes[9] = {};
  const std::uint8_t* const source = mask.GetBits() + (first >> 3);
  // A full word copies a fixed nine bytes. Shorter runs copy only the bytes that hold their
  // pixels: with first = 13 and count = 10, the shift is 5 and (5 + 10 + 7) >> 3 = 2 bytes are
  // read from byte 1 on.
  if (count == wordPixels) std::memcpy(bytes, source, sizeof bytes);
  else std::memcpy(bytes, source, static_cast<std::size_t>(((first & 7) + count + 7) >> 3));
  std::uint64_t word = 0;
  std::memcpy(&word, bytes, sizeof word);
  // The swap makes the first byte in memory the highest one. The left shift then drops the pixels
  // before `first`, and the ninth byte fills the gap at the low end: with a shift of 5, it gives
  // its upper 5 bits; with a shift of 0, it gives none.
  word = __builtin_bswap64(word) << (first & 7) | static_cast<std::uint64_t>(bytes[8]) >> (8 - (first & 7));
  return word & FirstBits(count);
}

// Makes pixels valid whose bits are set.
void AddBits(BitMask& mask, std::int64_t first, std::int64_t count, std::uint64_t bits) {
  // Bits after the first `count` must be 0, because they are not masked here and would make
  // further pixels valid.
  std::uint8_t* const target = mask.GetBits() + (first >> 3);
  const int shift = static_cast<int>(first & 7), bytes = static_cast<int>((shift + count + 7) >> 3);
  const std::uint64_t word = bits >> shift;
  if (count == wordPixels) {
    std::uint64_t existing;
    std::memcpy(&existing, target, sizeof existing);
    existing |= __builtin_bswap64(word);
    std::memcpy(target, &existing, sizeof existing);
  } else {
    // Touches only the bytes that hold these pixels, since a run at the end of the mask may have
    // fewer than eight left.
    for (int i = 0; i < std::min(bytes, 8); ++i) target[i] |= static_cast<std::uint8_t>(word >> (56 - 8 * i));
  }
  // Up to seven pixels were pushed out of the word by the shift. With a shift of 5, the lowest 5
  // bits become the upper 5 bits of the ninth byte.
  if (bytes > 8) target[8] |= static_cast<std::uint8_t>(bits << (8 - shift));
}

// Calls use(first, end) for each run of set bits.
template <class Use>
void ForEachRun(std::uint64_t bits, Use&& use) {
  while (bits) {
    // For bits that begin with 0110, `first` is 1 and two ones follow, so `end` is 3. The first
    // three bits are then cleared before the next search.
    const int first = std::countl_zero(bits), end = first + std::countl_one(bits << first);
    use(first, end);
    // A run up to the last bit is the final one, and a shift by 64 below would be undefined.
    if (end >= wordPixels) return;
    bits &= ~0ULL >> end;
  }
}

// ---- one band of an item in a block

struct Overlap {
  // An item 100 pixels wide at column -3 of a block 50 pixels wide is used from its column 3 up
  // to, but not including, min(100, 50 + 3) = 53. If the two do not overlap, an end is not above
  // its start and the loops over the item do nothing. The 64-bit differences cannot overflow for
  // negative positions.
  Overlap(const PixelBlock& item, std::int32_t column, std::int32_t row, const PixelBlock& block)
      : firstColumn(std::max(0, -column)),
        endColumn(
            static_cast<std::int32_t>(std::min<std::int64_t>(item.Width(), std::int64_t{block.Width()} - column))),
        firstRow(std::max(0, -row)),
        endRow(static_cast<std::int32_t>(std::min<std::int64_t>(item.Height(), std::int64_t{block.Height()} - row))) {}
  std::int32_t firstColumn, endColumn, firstRow, endRow;  // in the item
};

// Copies pixels of the item to invalid pixels of the block, and calls combine(pixel of the item, pixel of the block,
// count) for each run of pixels that are valid in both.
template <class T, class Combine>
void ComposePixels(const PixelBlock& item, std::int32_t column, std::int32_t row, PixelBlock& block, std::int32_t band,
                   Combine&& combine) {
  const Overlap overlap(item, column, row, block);
  const BitMask itemMask = item.Mask(band);
  BitMask blockMask = block.Mask(band);
  const T* const source = item.Pixels<T>(band);
  T* const target = block.Pixels<T>(band);
  for (std::int32_t r = overlap.firstRow; r < overlap.endRow; ++r) {
    const std::int64_t itemRow = std::int64_t{r} * item.Width();
    // With a negative column this lies before the row of the block, but c begins at -column or
    // later, so blockRow + c is in the block.
    const std::int64_t blockRow = std::int64_t{row + r} * block.Width() + column;
    for (std::int64_t c = overlap.firstColumn; c < overlap.endColumn; c += wordPixels) {
      const std::int64_t from = itemRow + c, to = blockRow + c, count = std::min(wordPixels, overlap.endColumn - c);
      const std::uint64_t validInItem = LoadBits(itemMask, from, count);
      // An item pixel that is invalid never changes anything, so the mask of the block need not be
      // loaded.
      if (!validInItem) continue;
      const std::uint64_t validInBlock = LoadBits(blockMask, to, count), added = validInItem & ~validInBlock;
      // Processes existing pixels first, because the operator must not get those that are added now.
      ForEachRun(validInItem & validInBlock,
                 [&](int first, int end) { combine(from + first, to + first, end - first); });
      if (!added) continue;
      ForEachRun(added, [&](int first, int end) {
        std::memcpy(target + to + first, source + from + first, static_cast<std::size_t>(end - first) * sizeof(T));
      });
      // Marks the copied pixels as valid, so the next item meets them as existing pixels.
      AddBits(blockMask, to, count, added);
    }
  }
}

// Puts the item on top of the block, or below it. The weight is the item's share of the pixel, apart from opacity: a
// translucent pixel hides the one below in proportion to its opacity, as gdalwarp does it.
template <class T, class WeightOf>
void Overlay(const PixelBlock& item, std::int32_t column, std::int32_t row, PixelBlock& block, std::int32_t band,
             const OpacityBand& opacity, bool isBelow, const WeightOf& weightOf) {
  const T* const source = item.Pixels<T>(band);
  T* const target = block.Pixels<T>(band);
  const bool hasOpacity = opacity.band != noBand;
  const T* const ofItem = hasOpacity ? item.Pixels<T>(opacity.band) : nullptr;
  const T* const ofBlock = hasOpacity ? block.Pixels<T>(opacity.band) : nullptr;
  ComposePixels<T>(item, column, row, block, band, [&](std::int64_t from, std::int64_t to, int count) {
    for (int i = 0; i < count; ++i) {
      double weight = weightOf(from + i);
      if (hasOpacity) {
        // With full = 255, an item pixel of opacity 102 has the share 0.4 and a block pixel of
        // opacity 204 has 0.8. If the item is on top, the block keeps 0.8 * (1 - 0.4) = 0.48. The
        // new opacity is 0.88 * 255, stored as 224 in an integer type, and the item's weight in
        // the other bands is 0.4 / 0.88, about 0.45.
        double itemShare = weight * static_cast<double>(ofItem[from + i]) / opacity.full;
        double blockShare = static_cast<double>(ofBlock[to + i]) / opacity.full;
        if (isBelow) itemShare *= 1 - blockShare;
        else blockShare *= 1 - itemShare;
        if (band == opacity.band) {
          target[to + i] = StoreValue<T>((itemShare + blockShare) * opacity.full, Store::RoundClamp);
          continue;
        }
        // If the item contributes nothing, the block's pixel stays; this also avoids 0 / 0 where
        // both are fully transparent.
        weight = itemShare > 0 ? itemShare / (itemShare + blockShare) : 0;
      }
      // Only blended values are rounded. An item with weight 1 even replaces NaN.
      if (weight >= 1) target[to + i] = source[from + i];
      else if (weight > 0)
        target[to + i] = StoreValue<T>(
            weight * static_cast<double>(source[from + i]) + (1 - weight) * static_cast<double>(target[to + i]),
            Store::RoundClamp);
    }
  });
}

// For operators without a state.
template <class T>
void ComposeBand(const PixelBlock& item, std::int32_t column, std::int32_t row, PixelBlock& block, std::int32_t band,
                 rstMosaicOperatorType type, const OpacityBand& opacity) {
  // With opacity, even First has to look at pixels that exist already, because the item shows
  // through them from below. Last puts the item on top.
  if (opacity.band != noBand && (type == rstMosaicFirst || type == rstMosaicLast))
    return Overlay<T>(item, column, row, block, band, opacity, type == rstMosaicFirst,
                      [](std::int64_t) { return 1.0; });
  const T* const source = item.Pixels<T>(band);
  T* const target = block.Pixels<T>(band);
  const auto compose = [&](auto&& formula) {
    ComposePixels<T>(item, column, row, block, band, [&](std::int64_t from, std::int64_t to, int count) {
      for (int i = 0; i < count; ++i) target[to + i] = formula(source[from + i], target[to + i]);
    });
  };
  switch (type) {
    case rstMosaicFirst:
      // Nothing to combine: the call only fills pixels that are still invalid.
      return ComposePixels<T>(item, column, row, block, band, [](std::int64_t, std::int64_t, int) {});
    case rstMosaicLast: return compose([](T itemValue, T) { return itemValue; });
    // Comparisons with NaN are false, so for Min and Max the block's value stays if either of the
    // two is NaN.
    case rstMosaicMin:
      return compose([](T itemValue, T blockValue) { return itemValue < blockValue ? itemValue : blockValue; });
    case rstMosaicMax:
      return compose([](T itemValue, T blockValue) { return itemValue > blockValue ? itemValue : blockValue; });
    case rstMosaicSum: {
      // Sums are formed in double and then limited, so 200 + 100 becomes 255 in U8. Floating-point
      // types get infinite limits.
      const Store rule = Store::RoundClamp.Within(
          IsInteger(block.Type()) ? QueryMinMax(block.Type()) : PixelRange{-Store::infinity, Store::infinity});
      return compose([&](T itemValue, T blockValue) {
        return StoreValue<T>(static_cast<double>(itemValue) + static_cast<double>(blockValue), rule);
      });
    }
    default: return;
  }
}

// ---- the operators with a state

template <class... Interfaces>
class BlockOperator : public Object<IMosaicOperator, Interfaces...> {
 public:
  HRESULT SelectBand(std::int32_t band) override {
    m_band = band;
    return band >= 0 ? S_OK : E_INVALIDARG;
  }

 protected:
  std::int32_t m_band = 0;
};

// Keeps the total and the number of items for each pixel, while the block holds the rounded mean
// so far. The block is thus usable after any item, and rounding does not add up from item to item.
class MeanMosaicOperator final : public BlockOperator<> {
 public:
  HRESULT Init(std::int32_t bands, std::int32_t width, std::int32_t height) override {
    if (bands < 0 || width < 0 || height < 0) return E_INVALIDARG;
    return Guard([&] {
      m_width = width;
      m_height = height;
      // Drops the sums of an earlier block. New ones are allocated when a band is first composed.
      m_bands.assign(static_cast<std::size_t>(bands), {});
    });
  }

  HRESULT Compose(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block) override {
    // Totals are found by the pixel's index in the block, so each block must have the size given
    // to Init. Without Init there are no bands, and the call is refused.
    if (m_band >= std::ssize(m_bands) || block.Width() != m_width || block.Height() != m_height) return E_INVALIDARG;
    return Guard([&] {
      Sums& sums = m_bands[static_cast<std::size_t>(m_band)];
      const auto pixels = static_cast<std::size_t>(block.Count());
      if (sums.counts.empty()) sums = {std::vector<double>(pixels), std::vector<std::uint32_t>(pixels)};
      return VisitPixelType(block.Type(), [&](auto kind) { Add<decltype(kind)>(column, row, item, block, sums); })
                 ? S_OK
                 : E_INVALIDARG;
    });
  }

 private:
  struct Sums {
    std::vector<double> totals = {};  // of pixels with more than one item
    // 0 until a second item meets the pixel, then the number of all its items.
    std::vector<std::uint32_t> counts = {};
  };

  template <class T>
  void Add(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block, Sums& sums) const {
    const T* const source = item.Pixels<T>(m_band);
    T* const target = block.Pixels<T>(m_band);
    ComposePixels<T>(item, column, row, block, m_band, [&](std::int64_t from, std::int64_t to, int count) {
      for (int i = 0; i < count; ++i) {
        double& total = sums.totals[static_cast<std::size_t>(to + i)];
        std::uint32_t& items = sums.counts[static_cast<std::size_t>(to + i)];
        // For the values 10, 20 and 40, the second item starts with the total 10 and stores 30 / 2
        // = 15; the third stores 70 / 3, which is 23 in an integer type. Averaging the stored 15
        // with 40 would give 27.5 instead.
        if (items == 0) {  // so far, the block contains the only value
          total = static_cast<double>(target[to + i]);
          items = 1;
        }
        total += static_cast<double>(source[from + i]);
        target[to + i] = StoreValue<T>(total / ++items, Store::RoundClamp);
      }
    });
  }

  std::int32_t m_width = 0, m_height = 0;
  std::vector<Sums> m_bands;
};

// Lays each item over the block with weights that SetItem derives from the item's area. With
// weight 0.4, an item value of 200 over 100 gives 0.4 * 200 + 0.6 * 100 = 140. Weights matter only
// where the block already has a valid pixel; elsewhere the item is copied, even where its weight
// is 0.
class BlendMosaicOperator final : public BlockOperator<IMosaicBlend> {
 public:
  HRESULT Init(std::int32_t, std::int32_t, std::int32_t) override {
    // Only the weights belong to an item; seam width and outline keep their values.
    m_weights.clear();
    return S_OK;
  }
  HRESULT put_Width(std::int32_t pixels) override {
    if (pixels < 1) return E_INVALIDARG;
    m_seamWidth = pixels;
    return S_OK;
  }
  HRESULT put_Type(std::int32_t) override { return S_OK; }  // the area has already been changed accordingly
  HRESULT put_Outline(IEnvelope* outline) override { return SetMember(m_outline, CoordsOf(outline)); }
  HRESULT SetItem(std::int32_t width, std::int32_t height, IEnvelope* place, IGeometry* area) override {
    return Guard([&]() -> HRESULT {
      // Cleared before anything else, so an item without an area, or with a refused extent, does
      // not inherit the weights of the previous one.
      m_weights.clear();
      if (!area) return S_OK;
      const WKSEnvelope extent = CoordsOf(place);
      // Written as negated comparisons so that NaN is refused, too.
      if (width < 1 || height < 1 || !(extent.Width() > 0) || !(extent.Height() > 0)) return E_INVALIDARG;
      m_weights = SeamWeights({extent, width, height, nullptr}, area, m_seamWidth, m_outline);
      return S_OK;
    });
  }

  void PutBands(const RasterView& item) override {
    m_holdCodes.clear();
    for (const BandOf& band : item.bands) m_holdCodes.push_back(item.HoldsCodes(band));
  }
  void PutOpacity(const OpacityBand& opacity) override { m_opacity = opacity; }

  HRESULT Compose(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block) override {
    // The weights are looked up by the pixel's index in the item, so their number must match the
    // item given to Compose.
    if (!m_weights.empty() && std::ssize(m_weights) != item.Count()) return E_INVALIDARG;
    return VisitPixelType(block.Type(), [&](auto kind) { Mix<decltype(kind)>(column, row, item, block); })
               ? S_OK
               : E_INVALIDARG;
  }

 private:
  template <class T>
  void Mix(std::int32_t column, std::int32_t row, const PixelBlock& item, PixelBlock& block) const {
    const auto band = static_cast<std::size_t>(m_band);
    // Bands beyond those passed to PutBands count as ordinary values and are blended.
    const bool holdsCodes = band < m_holdCodes.size() && m_holdCodes[band], isBelow = false;
    Overlay<T>(item, column, row, block, m_band, m_opacity, isBelow, [&](std::int64_t pixel) {
      const double weight = m_weights.empty() ? 1 : m_weights[static_cast<std::size_t>(pixel)];
      // Codes get the weight 0 or 1, where 0.5 counts as 1, so the seam does not turn the codes 3
      // and 7 into 5.
      return !holdsCodes ? weight : weight < 0.5 ? 0 : 1;
    });
  }

  std::int32_t m_seamWidth = 10;
  WKSEnvelope m_outline;
  std::vector<double> m_weights;  // of the item's pixels; empty if all weights are 1
  std::vector<bool> m_holdCodes;  // by band
  OpacityBand m_opacity;
};

const ClassRegistration meanClass(CLSID_MeanMosaicOperator, u"MeanMosaicOperator", CreateObject<MeanMosaicOperator>);
const ClassRegistration blendClass(CLSID_BlendMosaicOperator, u"BlendMosaicOperator",
                                   CreateObject<BlendMosaicOperator>);

}  // namespace

rstMosaicOperatorType StringToMosaicOperatorType(TextView name) {
  const Choice* const known = FindChoice(mosaicOperators, name);
  // The values in mosaicOperators must be the numbers of rstMosaicOperatorType, because they are
  // cast without a check.
  return known ? static_cast<rstMosaicOperatorType>(known->value) : rstMosaicUnknown;
}

ComPtr<IMosaicOperator> MakeMosaicOperator(rstMosaicOperatorType type) {
  if (type == rstMosaicMean) return Make<MeanMosaicOperator>();
  if (type == rstMosaicBlend) return Make<BlendMosaicOperator>();
  return nullptr;
}

OpacityBand OpacityOf(const Raster& raster) {
  const std::int32_t band = FindOpacity(raster);
  if (band == noBand) return {};
  // The scale comes from the dataset of the opacity band, not from the pixel type of the view: 255
  // for U8 data, 1 for floating-point data.
  const rstPixelType type = raster.view.bands[static_cast<std::size_t>(band)].dataset->About().pixelType;
  return {band, IsInteger(type) ? QueryMinMax(type).high : 1};
}

HRESULT ComposeBlock(const PixelBlock& item, std::int32_t column, std::int32_t row, PixelBlock& block,
                     rstMosaicOperatorType type, IMosaicOperator* object, const OpacityBand& opacity) {
  // Both blocks are accessed through one pixel type T, so different types would misread the pixels
  // of one of them.
  if (item.Type() != block.Type() || !IsReal(block.Type())) return E_INVALIDARG;
  if (item.SeriesLength() != 1 || block.SeriesLength() != 1) return E_INVALIDARG;
  const bool usesObject = type == rstMosaicMean || type == rstMosaicBlend || type == rstMosaicCustom;
  if (usesObject && !object) return E_FAIL;
  const ComPtr<IMosaicPlacement> placement = usesObject ? Query<IMosaicPlacement>(object) : nullptr;
  // Set on each call, also to noBand, so that the operator does not keep the opacity band of an
  // earlier item.
  if (const auto blend = Query<IMosaicBlend>(object)) blend->PutOpacity(opacity);
  const auto compose = [&](std::int32_t band) -> HRESULT {
    if (!usesObject) {
      VisitPixelType(block.Type(),
                     [&](auto kind) { ComposeBand<decltype(kind)>(item, column, row, block, band, type, opacity); });
      return S_OK;
    }
    RETURN_IF_FAILED(object->SelectBand(band));
    // Place comes between SelectBand and Compose, so the object knows both the band and the blocks
    // before it composes. The cast is needed because the interface takes the item by non-const
    // pointer.
    if (placement) RETURN_IF_FAILED(placement->Place(column, row, const_cast<PixelBlock*>(&item), &block));
    return object->Compose(column, row, item, block);
  };
  // Only bands that both blocks have are composed. An opacity band must exist in both, because its
  // own call at the end is not limited by this loop.
  for (std::int32_t band = 0; band < std::min(item.Bands(), block.Bands()); ++band)
    if (band != opacity.band) RETURN_IF_FAILED(compose(band));
  // Last, because the other bands needed the original opacity.
  return opacity.band == noBand ? S_OK : compose(opacity.band);
}

bool PlaceItem(const WKSEnvelope& item, const WKSEnvelope& block, double cellWidth, double cellHeight,
               ItemWindow& out) {
  const WKSEnvelope common = Intersection(item, block);
  // Also refuses items that only touch the block's edge, and extents with NaN.
  if (!(common.Width() > 0) || !(common.Height() > 0)) return false;
  // Columns and rows at the sides of the item count if it covers at least about 0.4 of them.
  const double column = std::floor((common.xmin - block.xmin) / cellWidth + 0.4);
  // Rows count down from the block's upper edge. An item that begins 3.5 rows below it gets
  // floor(3.9) = 3 and so includes the half-covered row; one that begins at 3.7 gets row 4.
  const double row = std::floor((block.ymax - common.ymax) / cellHeight + 0.4);
  const double left = block.xmin + column * cellWidth, top = block.ymax - row * cellHeight;
  // Measured from the snapped left side. With cells of 30, a block from 1000 and an item from 1100
  // to 1255, the column is floor(3.33 + 0.4) = 3, left is 1090 and the width is trunc(5.5 + 0.6) =
  // 6.
  const double width = std::trunc((common.xmax - left) / cellWidth + 0.6);
  const double height = std::trunc((top - common.ymin) / cellHeight + 0.6);
  constexpr double most = std::numeric_limits<std::int32_t>::max();
  // Checked as doubles, because converting a value beyond the 32-bit range would be undefined. A
  // width or height below 1 means that the item covers too little of any column or row.
  if (!(width >= 1) || !(height >= 1) || !(column + width <= most) || !(row + height <= most)) return false;
  // The extent follows the snapped cells instead of the item's own sides: 1090 to 1270 in the
  // example above.
  out = {static_cast<std::int32_t>(column),
         static_cast<std::int32_t>(row),
         static_cast<std::int32_t>(width),
         static_cast<std::int32_t>(height),
         {left, top - height * cellHeight, left + width * cellWidth, top}};
  return true;
}

}  // namespace tovi
