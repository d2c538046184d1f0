// Small interfaces that a function dataset asks of its function, and the converter that a host may give the dataset.
#pragma once

#include "platform/host/documents/PropertySet.h"  // IPersistProperties
#include "platform/host/pixels/PixelBlock.h"

namespace tovi {

struct RasterView;

struct IRasterFunction3 : Interface<> {
  static constexpr GUID iid = "1B2C9C83-514C-4E5C-B9CF-7EE517DE43AA"_guid;
  // False, or any other answer than S_OK, stops the dataset from marking NoData values invalid after a read.
  virtual HRESULT get_NeedsNoDataMask(VARIANT_BOOL* out) = 0;
  virtual HRESULT Reserved() = 0;  // S_FALSE
};

// Marks a function whose raw blocks are those of its argument "Raster".
struct ILeafRasterFunction : Interface<> {
  static constexpr GUID iid = "7686FD51-6554-489E-8092-9C27AEB7474E"_guid;
};

// Marks a function that has pixels between the slices that its output lists, and is asked for what its reader wants.
struct IInterpolatesSlices : Interface<> {
  static constexpr GUID iid = "C2E235F2-7F9E-46A8-821D-E557F8B53CC8"_guid;
};

// Answered by a function that computes many slices at once. Its Read then gets blocks with a series in each pixel.
struct ISeriesFunction : Interface<> {
  static constexpr GUID iid = "3DF6A8AB-861F-4B00-AE84-13F2FD0F67D3"_guid;
  virtual bool ReadsSeries(const RasterView& view) const = 0;  // those that the view selects; others come one by one
};

// Brings computed pixels into a block of another type.
struct IPixelConverter : Interface<> {
  static constexpr GUID iid = "8050B99F-C33C-4830-9471-46A5D25836CF"_guid;
  virtual HRESULT Convert(IPixelBlock* source, IPixelBlock* target) = 0;  // anything but S_OK leaves it to the caller
};
inline constexpr GUID CLSID_PixelConverter = "0753BA49-C44A-4821-B2E9-D5082336AC37"_guid;  // converts as Convert does

// Marks a converter that wants the nearest cells, not interpolated ones.
struct INearestReadsConverter : Interface<> {
  static constexpr GUID iid = "4290BD49-4FBE-48BC-B58F-7379749A9BC0"_guid;
};

// Answered by datasets that take a converter.
struct IPixelConversion : Interface<> {
  static constexpr GUID iid = "A225E58E-9C52-4A35-9E51-CE11235C3F50"_guid;
  virtual HRESULT get_PixelConverter(IPixelConverter** out) = 0;
  virtual HRESULT putref_PixelConverter(IPixelConverter* converter) = 0;
};

}  // namespace tovi
