// Pixels of some bands in one window. Each band has a contiguous array, row by row from the top, and a mask with one
// validity bit per pixel: pixel p is bit 0x80 >> p % 8 of byte p / 8, continuing across rows, 1 = valid.
#pragma once

#include <memory>

#include "platform/host/pixels/PixelType.h"
#include "platform/runtime/Class.h"

namespace tovi {

struct IPixelBlockInit : Interface<> {
  static constexpr GUID iid = "019C1631-44DB-4687-BC0E-9328C6E55BBF"_guid;
  // The type word contains the pixel type and the number of values per pixel; see TypeOfWord.
  virtual HRESULT Init(std::int32_t bands, std::int32_t width, std::int32_t height, std::int32_t typeWord) = 0;
  virtual HRESULT Allocate() = 0;  // does nothing, because Init allocates the memory
};

struct IPixelBlock : Interface<> {
  static constexpr GUID iid = "169BAFE0-40F6-11D2-9CFA-00A0249480F0"_guid;
  virtual HRESULT get_Width(std::int32_t* out) = 0;
  virtual HRESULT get_Height(std::int32_t* out) = 0;
  virtual HRESULT get_Planes(std::int32_t* out) = 0;  // the number of bands
  virtual HRESULT get_PixelType(std::int32_t band, std::int32_t* out) = 0;
  virtual HRESULT get_BytesPerPixel(std::int32_t* out) = 0;
  // Empty if the pixel is invalid. Returns only the first value of a series, and the real part of a complex number.
  virtual HRESULT get_Value(std::int32_t band, std::int32_t column, std::int32_t row, VARIANT* out) = 0;
  virtual HRESULT get_HasData(VARIANT_BOOL* out) = 0;  // whether any pixel is valid
  virtual HRESULT Reset() = 0;                         // makes all pixels 0 and invalid
};

struct IPixelBlock3 : Interface<> {
  static constexpr GUID iid = "0ED55C8F-1EC2-4B40-A5D9-F3DA548F1F40"_guid;
  // Return arrays that share the block's memory: writing to them changes the block.
  virtual HRESULT get_PixelDataByRef(std::int32_t band, VARIANT* out) = 0;
  virtual HRESULT get_MaskByRef(std::int32_t band, VARIANT* out) = 0;
};

// A view of validity bits in memory that it does not own.
class BitMask {
 public:
  BitMask(std::uint8_t* bits, std::int32_t width, std::int32_t height) noexcept
      : m_bits(bits), m_width(width), m_height(height) {}

  std::int32_t GetWidth() const noexcept { return m_width; }
  std::int32_t GetHeight() const noexcept { return m_height; }
  std::uint8_t* GetBits() const noexcept { return m_bits; }  // masks of blocks end with a spare byte, for faster reads
  std::int64_t Count() const noexcept { return std::int64_t{m_width} * m_height; }

  bool IsValid(std::int64_t pixel) const noexcept { return m_bits[pixel >> 3] >> (7 - (pixel & 7)) & 1; }
  void SetValid(std::int64_t pixel) noexcept { m_bits[pixel >> 3] |= static_cast<std::uint8_t>(0x80 >> (pixel & 7)); }
  void SetInvalid(std::int64_t pixel) noexcept {
    m_bits[pixel >> 3] &= static_cast<std::uint8_t>(~(0x80 >> (pixel & 7)));
  }

  std::int64_t CountValidBits() const noexcept;
  bool AnyValid() const noexcept;
  bool AllValid() const noexcept { return AllValid(0, Count()); }
  bool AllValid(std::int64_t first, std::int64_t count) const noexcept;  // continuing across rows
  // Returns the number of valid pixels among the eight neighbours; 0 if the pixel itself is invalid. Pixels outside the
  // mask count as invalid.
  int CountValidAroundValidPixel(std::int64_t pixel) const noexcept;

  void SetAllValid() noexcept;
  void SetAllInvalid() noexcept;
  void Invert() noexcept;
  void SetValid(std::int32_t column, std::int32_t row, std::int32_t width, std::int32_t height) noexcept;
  // Copies a window of another mask, clipped to both masks.
  void Copy(const BitMask& source, std::int32_t column, std::int32_t row, std::int32_t sourceColumn,
            std::int32_t sourceRow, std::int32_t width, std::int32_t height) noexcept;
  void Intersect(const BitMask& sameSize) noexcept;
  void Union(const BitMask& sameSize) noexcept;

 private:
  std::uint8_t* m_bits;
  std::int32_t m_width, m_height;
};

inline std::size_t MaskBytes(std::int64_t pixels) { return static_cast<std::size_t>((pixels + 7) / 8); }

// A mask that owns its memory, initially all invalid.
class OwnMask : public BitMask {
 public:
  OwnMask(std::int32_t width, std::int32_t height)
      : BitMask(new std::uint8_t[MaskBytes(std::int64_t{width} * height) + 1](), width, height), m_memory(GetBits()) {}
  explicit OwnMask(const BitMask& copied) : OwnMask(copied.GetWidth(), copied.GetHeight()) { Union(copied); }

 private:
  std::unique_ptr<std::uint8_t[]> m_memory;
};

// A block of pixels, initially all zero and all valid.
class PixelBlock final : public Object<IPixelBlock, IPixelBlock3, IPixelBlockInit> {
 public:
  static constexpr GUID iid = "5C0E6B1B-9D1F-4A53-8E0C-6E4C1D5B7A21"_guid;
  static constexpr GUID clsid = "AB1B6868-B08C-443A-B7EF-F6B2FDEC434C"_guid;

  PixelBlock() = default;
  // Throws a ResultError if Init fails.
  static ComPtr<PixelBlock> Create(std::int32_t width, std::int32_t height, std::int32_t bands, rstPixelType type,
                                   std::int32_t seriesLength = 1);
  // Also all valid, but the pixels are uninitialised: for reads, which set every pixel. Clearing them first would take
  // as long as copying them.
  static ComPtr<PixelBlock> ForReading(std::int32_t width, std::int32_t height, std::int32_t bands, rstPixelType type,
                                       std::int32_t seriesLength = 1);

  std::int32_t Width() const noexcept { return m_width; }
  std::int32_t Height() const noexcept { return m_height; }
  std::int32_t Bands() const noexcept { return m_bands; }
  rstPixelType Type() const noexcept { return m_type; }
  std::int32_t SeriesLength() const noexcept { return m_seriesLength; }  // values per pixel
  std::int64_t Count() const noexcept { return std::int64_t{m_width} * m_height; }
  std::size_t BytesPerPixel() const noexcept { return PixelSize(m_type) * static_cast<std::size_t>(m_seriesLength); }
  std::size_t Bytes() const noexcept {  // all bands with their masks
    return (static_cast<std::size_t>(Count()) * BytesPerPixel() + MaskBytes(Count())) *
           static_cast<std::size_t>(m_bands);
  }

  template <class T = std::uint8_t>
  T* Pixels(std::int32_t band) const noexcept {
    return reinterpret_cast<T*>(m_memory.get() + static_cast<std::size_t>(band) * m_bandStride);
  }
  BitMask Mask(std::int32_t band) const noexcept {
    return {m_memory.get() + static_cast<std::size_t>(band + 1) * m_bandStride - m_maskBytes, m_width, m_height};
  }
  void SetAllValid() noexcept;
  void Clear() noexcept;  // all zero and all invalid

  HRESULT Init(std::int32_t bands, std::int32_t width, std::int32_t height, std::int32_t typeWord) override;
  HRESULT Allocate() override { return S_OK; }
  HRESULT get_Width(std::int32_t* out) override { return SetOut(m_width, out); }
  HRESULT get_Height(std::int32_t* out) override { return SetOut(m_height, out); }
  HRESULT get_Planes(std::int32_t* out) override { return SetOut(m_bands, out); }
  HRESULT get_PixelType(std::int32_t band, std::int32_t* out) override;
  HRESULT get_BytesPerPixel(std::int32_t* out) override;
  HRESULT get_Value(std::int32_t band, std::int32_t column, std::int32_t row, VARIANT* out) override;
  HRESULT get_HasData(VARIANT_BOOL* out) override;
  HRESULT Reset() override;
  HRESULT get_PixelDataByRef(std::int32_t band, VARIANT* out) override;
  HRESULT get_MaskByRef(std::int32_t band, VARIANT* out) override;
  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }

 protected:
  void* Find(const GUID& wanted) noexcept override { return wanted == iid ? this : Object::Find(wanted); }

 private:
  HRESULT AllocateMemory(std::int32_t bands, std::int32_t width, std::int32_t height, std::int32_t typeWord);

  struct Free {
    std::size_t bytes;
    void operator()(std::uint8_t* memory) const noexcept;
  };
  std::unique_ptr<std::uint8_t[], Free> m_memory;
  std::size_t m_bandStride = 0, m_maskBytes = 0;  // both with padding; a band includes its mask
  std::int32_t m_bands = 0, m_width = 0, m_height = 0, m_seriesLength = 1;
  rstPixelType m_type = rstU8;
};

// A type word contains the pixel type in its lowest byte, and the number of values per pixel above it. 0 means 1.
constexpr rstPixelType TypeOfWord(std::int32_t word) { return static_cast<rstPixelType>(word & 0xFF); }
constexpr std::int32_t SeriesOfWord(std::int32_t word) { return word >> 8 > 1 ? word >> 8 : 1; }

}  // namespace tovi
