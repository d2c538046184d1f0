// Computed pixels in files, which processes share. A cache is a folder. Each file in it is a packet of 4 × 4 tiles at
// one level, and of one slice if the source has slices. The cell size of level k is 2^k times that of the source.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct IPropertySet;

// Implemented by the dataset of a cache. If it reads through, missing pixels are read from the source.
// Otherwise, ReadPixels returns S_FALSE for them.
struct ITileCache : Interface<> {
  static constexpr GUID iid = "918D0A2C-A74B-446B-911D-0814E41B3EE1"_guid;
  virtual HRESULT put_ReadsThrough(VARIANT_BOOL value) = 0;
};

struct ITileCacheLevels : Interface<> {
  static constexpr GUID iid = "6FE312B6-1796-4AA2-BC1E-B3722BA1DCC8"_guid;
  virtual HRESULT GetLevel(double cellSize, std::int32_t* out) = 0;  // -1 if no level has this cell size
  virtual HRESULT GetCellSize(std::int32_t level, double* out) = 0;
};

// Tiles are given by row and column from the origin, and by level. If the source has slices, also by variable and by
// the slice's index in the variable.
struct ITileCacheTiles : Interface<> {
  static constexpr GUID iid = "DB23270E-3F73-4FFF-A094-F50E11B90387"_guid;
  virtual HRESULT get_Origin(IMapPoint** out) = 0;  // the upper left corner of the first tile
  // Returns the bytes of a TIFF file. S_FALSE if the tile is missing. A negative slice counts as 0.
  virtual HRESULT GetTile(const char16_t* variable, std::int32_t level, std::int32_t row, std::int32_t column,
                          std::int32_t slice, VARIANT* out) = 0;
  virtual HRESULT get_Description(IPropertySet** out) = 0;  // the format and the sizes of tiles and packets
};

// A slice of the source, as in the names of packet files.
struct TileSlice {
  String variable = {};  // empty if the source has no slices
  std::int32_t index = SliceDefinition::noIndex;
  SliceDefinition definition = {};
};

// The position of a block in the cache.
struct TilePlace {
  std::int32_t level;
  std::int64_t column, row;  // of its first cell, relative to the origin
  TileSlice slice = {};
};

class TileCache : public Extended<BasicRasterDataset, ITileCache, ITileCacheLevels, ITileCacheTiles> {
 public:
  static constexpr GUID iid = "0C9E7D3B-5E4D-4B7C-8A53-5B7C2F2E8C11"_guid;
  static constexpr std::int32_t tileSide = 256, packetTiles = 4;

  // Returns the position of a block, which must consist of whole tiles or end at the raster's edge; false if the cache
  // cannot contain it. Uses the first of the requested slices.
  virtual bool Locate(const Grid& grid, const SliceDefinition& slices, std::int64_t column, std::int64_t row,
                      const PixelBlock& block, TilePlace& out) const = 0;
  // Returns a slice by its index in the list of all slices; negative ones count as 0. E_INVALIDARG if it is too high; a
  // source without slices has only index 0.
  virtual HRESULT FindSlice(std::int32_t number, TileSlice& out) const = 0;
  // Fills the block from the packets. Missing ones are created from the source first, each by one process or thread
  // while the others wait.
  virtual HRESULT Read(const TilePlace& place, PixelBlock& block) = 0;
  // Creates the packet that contains this tile, if it is missing.
  virtual HRESULT FillTile(const TileSlice& slice, std::int32_t level, std::int32_t row, std::int32_t column) = 0;
};

// Opens the cache with this name in a folder for a source, and creates it with its first packet. It never returns
// pixels of another source, or of the same source before its data changed. E_INVALIDARG if the name is not a plain one.
HRESULT OpenTileCache(TextView folder, TextView name, const Raster& source, ComPtr<TileCache>& out);
// Deletes the source's pixels from the cache with this name, including those in other spatial references and from
// before its data changed. S_FALSE if there are none.
HRESULT DeleteTiles(TextView folder, TextView name, const Raster& source);

// Returns the path of the lock file that exists while a packet is created. It only contains the slice if there is a
// variable, and if the slice is not negative.
String FormatLockPath(TextView folder, TextView variable, std::int32_t level, std::int64_t tileRow,
                      std::int64_t tileColumn, std::int32_t slice);

// OpenTileCache for hosts. The properties are {"PacketSize": 4}.
struct ITileCacheFactory : Interface<> {
  static constexpr GUID iid = "87538C60-03BA-4380-890B-296B876DD7D8"_guid;
  virtual HRESULT OpenOrCreate(const char16_t* folder, const char16_t* name, IRaster* source, IPropertySet* properties,
                               IRasterDataset3** out) = 0;
};
inline constexpr GUID CLSID_TileCacheFactory = "92329886-0F0A-4330-8E3D-CEEE4A267C27"_guid;

}  // namespace tovi
