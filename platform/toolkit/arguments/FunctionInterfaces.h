// The interfaces of functions for hosts and for their datasets, and the converter that a host may assign to a dataset.
#pragma once

#include "platform/host/rasters/RasterInfo.h"

namespace tovi {

struct RasterView;

struct IRasterFunction : Interface<> {
  static constexpr GUID iid = "CF7B7F99-3698-4F1F-AFF8-E3430E106B1E"_guid;
  virtual HRESULT get_Name(BSTR* out) = 0;
  virtual HRESULT put_Name(const char16_t* text) = 0;
  virtual HRESULT get_Description(BSTR* out) = 0;
  virtual HRESULT put_Description(const char16_t* text) = 0;
  virtual HRESULT get_PixelType(rstPixelType* out) = 0;
  virtual HRESULT put_PixelType(rstPixelType type) = 0;  // requests a type for the output of the next Bind
  virtual HRESULT Bind(IUnknown* arguments) = 0;
  virtual HRESULT get_Valid(VARIANT_BOOL* out) = 0;        // whether it is bound
  virtual HRESULT Update() = 0;                            // binds the last arguments again
  virtual HRESULT get_RasterInfo(IRasterInfo3** out) = 0;  // describes the output
  // Computes a block of `output`, beginning at the pixel `topLeft`. S_FALSE is treated as success.
  virtual HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) = 0;
};

// Stored properties of a function's dataset that must not be used, because the function has made them invalid.
enum InvalidDatasetProperties : std::int32_t {
  InvalidTransform = 1,
  InvalidStatistics = 2,
  InvalidHistograms = 4,
  InvalidKeyProperties = 8,  // all except the stored raster info
};

// If a function has no cache, the methods for it succeed and do nothing.
struct IRasterFunction2 : Interface<> {
  static constexpr GUID iid = "CB7476D9-8621-4A5E-A693-ADBA10F25308"_guid;
  // Returns the outline of the first input, with this number of points on each side, or at least its corners.
  virtual HRESULT ComputeFootprint(std::int32_t pointsOfSide, IGeometry** footprint) = 0;
  virtual HRESULT RefreshCache() = 0;                   // writes what is missing or out of date
  virtual HRESULT ClearCache(IUnknown* arguments) = 0;  // for these arguments, or for the bound ones if null
  // Returns the function's own files for an area, or all if it is null; S_FALSE if there are none.
  virtual HRESULT GetFiles(IGeometry* area, IStringArray** out) = 0;
  virtual HRESULT get_ProcessingCost(double* out) = 0;  // per pixel, relative to an ordinary function
  virtual HRESULT get_IsCacheStale(VARIANT_BOOL* out) = 0;
  virtual HRESULT get_IsActive(VARIANT_BOOL* out) = 0;  // false if its output has the same pixels as its input
  virtual HRESULT get_InvalidDatasetProperties(std::int32_t* out) = 0;
  virtual HRESULT put_InvalidDatasetProperties(std::int32_t flags) = 0;
  // Returns the outline of the first input and its centre; either may be null.
  virtual HRESULT ComputeFootprintAndCenter(std::int32_t pointsOfSide, IGeometry** footprint, IMapPoint** center) = 0;
};

// The value of Resampling for a new function. VARIANT_TRUE and VARIANT_FALSE are explicit decisions.
inline constexpr std::int16_t resamplingUndecided = -2;

struct IRasterFunctionImpl : Interface<> {
  static constexpr GUID iid = "A596DD8E-A081-4F44-A0A1-29F9ED4055F2"_guid;
  // Whether a function that supports both computes on its reader's grid, instead of its own, after the next Bind.
  virtual HRESULT get_Resampling(std::int16_t* out) = 0;
  virtual HRESULT put_Resampling(std::int16_t value) = 0;
  // Computes the statistics of the input datasets: only missing ones, or all.
  virtual HRESULT ComputeStatsHistogram(VARIANT_BOOL anew) = 0;
  // Returns the columns and rows of the blocks that it computes most efficiently; 0 if it does not matter.
  virtual HRESULT get_WorkingBlockSize(IPnt** out) = 0;
  // Returns the datasets whose statistics must be computed before pixels are read; null if there are none.
  virtual HRESULT QueryDatasetsForPrecomputingStats(IArray** out) = 0;
  virtual HRESULT get_FileList(IStringArray** out) = 0;  // GetFiles without an area
};

// Implemented by the functions of this library.
struct ILibraryFunction : Interface<> {
  static constexpr GUID iid = "0B6E5A0C-5D0B-4C8F-9B57-7F0C3E0B1D62"_guid;
  virtual ComPtr<IUnknown> Arguments() const = 0;  // of the last Bind; null before
  // Call it if the function was created by another one, which passes on all of its own arguments: no warnings of
  // arguments without an effect are given.
  virtual void MarkAsInnerFunction() = 0;
  // Writes the class and the settings that, with the arguments, determine the pixels: functions that write the same are
  // equivalent. False if the function cannot be compared with others.
  virtual bool WriteIdentity(IStream* out) = 0;
};

struct IRasterFunction3 : Interface<> {
  static constexpr GUID iid = "1B2C9C83-514C-4E5C-B9CF-7EE517DE43AA"_guid;
  // If false, or if the result is not S_OK, the dataset does not mark NoData values as invalid after a read.
  virtual HRESULT get_NeedsNoDataMask(VARIANT_BOOL* out) = 0;
  virtual HRESULT Reserved() = 0;  // S_FALSE
};

// Marks a function whose datasets return the raw blocks (IRawBlocks) of its argument "Raster".
struct ILeafRasterFunction : Interface<> {
  static constexpr GUID iid = "7686FD51-6554-489E-8092-9C27AEB7474E"_guid;
};

// Marks a function that can compute pixels between the slices of its output. It gets the reader's slice definition.
struct IInterpolatesSlices : Interface<> {
  static constexpr GUID iid = "C2E235F2-7F9E-46A8-821D-E557F8B53CC8"_guid;
};

// Implemented by functions that compute many slices at once. Read then gets blocks with a series in each pixel.
struct ISeriesFunction : Interface<> {
  static constexpr GUID iid = "3DF6A8AB-861F-4B00-AE84-13F2FD0F67D3"_guid;
  // Whether it can compute the slices that the view selects at once; otherwise they are read one by one.
  virtual bool ReadsSeries(const RasterView& view) const = 0;
};

// Converts computed pixels to the type of another block.
struct IPixelConverter : Interface<> {
  static constexpr GUID iid = "8050B99F-C33C-4830-9471-46A5D25836CF"_guid;
  // If the result is not S_OK, the caller has to convert.
  virtual HRESULT Convert(IPixelBlock* source, IPixelBlock* target) = 0;
};
inline constexpr GUID CLSID_PixelConverter = "0753BA49-C44A-4821-B2E9-D5082336AC37"_guid;  // rounds and clamps

// Marks a converter that needs nearest-neighbour resampling.
struct INearestReadsConverter : Interface<> {
  static constexpr GUID iid = "4290BD49-4FBE-48BC-B58F-7379749A9BC0"_guid;
};

// Implemented by datasets that accept a converter.
struct IPixelConversion : Interface<> {
  static constexpr GUID iid = "A225E58E-9C52-4A35-9E51-CE11235C3F50"_guid;
  virtual HRESULT get_PixelConverter(IPixelConverter** out) = 0;
  virtual HRESULT putref_PixelConverter(IPixelConverter* converter) = 0;
};

}  // namespace tovi
