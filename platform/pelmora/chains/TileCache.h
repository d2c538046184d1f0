// Computed pixels kept in files, which processes share. A cache is a folder; each of its packets is a file of 4 × 4
// tiles at one level, of one slice where the source has slices. Level k has cells 2^k times those of the source.
#pragma once

#include "platform/host/rasters/Raster.h"

namespace tovi {

struct IPropertySet;

// Marks the dataset of a cache. While it reads through, a miss is read from the source.
struct ITileCache : Interface<> {
  static constexpr GUID iid = "918D0A2C-A74B-446B-911D-0814E41B3EE1"_guid;
  virtual HRESULT put_ReadsThrough(VARIANT_BOOL value) = 0;
};

struct ITileCacheLevels : Interface<> {
  static constexpr GUID iid = "6FE312B6-1796-4AA2-BC1E-B3722BA1DCC8"_guid;
  virtual HRESULT GetLevel(double cellSize, std::int32_t* out) = 0;  // -1 for cells of no level
  virtual HRESULT GetCellSize(std::int32_t level, double* out) = 0;
};

// Tiles by row and column from the origin, at a level. Of a source with slices each has a variable and the slice's
// number among those of the variable.
struct ITileCacheTiles : Interface<> {
  static constexpr GUID iid = "DB23270E-3F73-4FFF-A094-F50E11B90387"_guid;
  virtual HRESULT get_Origin(IMapPoint** out) = 0;  // the upper left corner of the first tile
  // The bytes of a TIFF file. S_FALSE when the tile is not there.
  virtual HRESULT GetTile(const char16_t* variable, std::int32_t level, std::int32_t row, std::int32_t column,
                          std::int32_t slice, VARIANT* out) = 0;
  virtual HRESULT get_Description(IPropertySet** out) = 0;
};

// A slice of the source, as the files of its packets are named.
struct TileSlice {
  String variable = {};  // none: the source has no slices
  std::int32_t index = SliceDefinition::noIndex;
  SliceDefinition definition = {};
};

// A block among the cells of a cache.
struct TilePlace {
  std::int32_t level;
  std::int64_t column, row;  // of its first cell, from the origin
  TileSlice slice = {};
};

class TileCache : public Extended<BasicRasterDataset, ITileCache, ITileCacheLevels, ITileCacheTiles> {
 public:
  static constexpr GUID iid = "0C9E7D3B-5E4D-4B7C-8A53-5B7C2F2E8C11"_guid;
  static constexpr std::int32_t tileSide = 256, packetTiles = 4;

  // Where the block lies, when it consists of whole tiles or ends with the raster; false when the cache cannot hold it.
  // It shows the first of the slices that are asked for.
  virtual bool Locate(const Grid& grid, const SliceDefinition& slices, std::int64_t column, std::int64_t row,
                      const PixelBlock& block, TilePlace& out) const = 0;
  // By its number in the list of all slices. E_INVALIDARG beyond the end; a source without slices has only number 0.
  virtual HRESULT FindSlice(std::int32_t number, TileSlice& out) const = 0;
  // Fills the block from the packets. Those that are missing are made from the source first, each by one process or
  // thread while the others wait.
  virtual HRESULT Read(const TilePlace& place, PixelBlock& block) = 0;
  virtual HRESULT FillTile(const TileSlice& slice, std::int32_t level, std::int32_t row, std::int32_t column) = 0;
};

// Opens the cache of that name in a folder for a source, or makes it with its first packet. Pixels of another source,
// or of the same one before its data changed, are never taken for this one's. E_INVALIDARG for a name that is no plain
// one.
HRESULT OpenTileCache(TextView folder, TextView name, const Raster& source, ComPtr<TileCache>& out);
// Removes what the cache of that name keeps of the source, also in other references and from before its data changed.
// S_FALSE when there is nothing.
HRESULT DeleteTiles(TextView folder, TextView name, const Raster& source);

// The file that stands while a packet is made: of a slice only with a variable and a slice from 0 on.
String FormatLockPath(TextView folder, TextView variable, std::int32_t level, std::int64_t tileRow,
                      std::int64_t tileColumn, std::int32_t slice);

// The same for hosts. The properties are {"PacketSize": 4}.
struct ITileCacheFactory : Interface<> {
  static constexpr GUID iid = "87538C60-03BA-4380-890B-296B876DD7D8"_guid;
  virtual HRESULT OpenOrCreate(const char16_t* folder, const char16_t* name, IRaster* source, IPropertySet* properties,
                               IRasterDataset3** out) = 0;
};
inline constexpr GUID CLSID_TileCacheFactory = "92329886-0F0A-4330-8E3D-CEEE4A267C27"_guid;

}  // namespace tovi
