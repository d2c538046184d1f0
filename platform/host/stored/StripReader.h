// Reads files that are compressed in strips of whole rows. Reading a part of a strip decodes all of it, so adjacent
// windows would decode the same strips again, and every thread would keep its own copy. Here a strip is decoded once,
// and kept for all threads while its rows are being read.
#pragma once

#include <map>

#include "platform/host/stored/HandlePool.h"

namespace tovi {

// A window of a file, and the memory that its pixels go to.
struct StripWindow {
  int column, row, columns, rows;
  GDALDataType type;
  std::uint8_t* pixels;
  GSpacing lineBytes, bandBytes;
};

class StripStream;

class StripReader {
 public:
  // Null for a file whose windows GDAL itself reads well. The pool must outlive the reader.
  static std::unique_ptr<StripReader> For(GDALDataset& dataset, const HandlePool& handles);
  // Only called by For, which checks whether the file needs this reader.
  StripReader(GDALDataset& dataset, const HandlePool& handles);
  ~StripReader();

  // Whether the strips for so many rows of so many bands fit into memory.
  bool HasRoomFor(int rows, std::size_t bands) const;
  // Bands count from 1. After a failure, GDAL's last error has the reason.
  CPLErr Read(std::span<const int> bands, const StripWindow& window) const;
  // Later reads decode the strips again. Reads that are in progress keep theirs.
  void DropStrips() const;

  struct Layout {
    int columns, rows, stripRows, bandCount;
    GDALDataType type;
    bool hasStripsPerBand;
    bool isSequential;  // rows can only be decoded in order, from the top

    std::size_t RowBytes() const {
      return static_cast<std::size_t>(columns) * static_cast<std::size_t>(GDALGetDataTypeSizeBytes(type));
    }
  };

 private:
  std::shared_ptr<StripStream> StreamOf(std::span<const int> bands) const;

  const HandlePool& m_handles;
  Layout m_layout;
  mutable std::mutex m_mutex;
  mutable std::map<std::vector<int>, std::shared_ptr<StripStream>> m_streams;
};

}  // namespace tovi
