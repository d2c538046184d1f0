// A table of calibration or noise, such as "SAR_Calibration_CalibrationVectors". Each vector has values at some columns
// of the image, for one moment.
//
//   SARVectorList gains;
//   SARVectorList::Read(keys.ListOfBand(u"SAR_Calibration_CalibrationVectors", band), gains);
//   gains.InterpolateRow(gains.Find(u"sigmaNought"), lineTimes.At(row), column, /*step=*/1, values);
// SARVectorBlock is faster for many rows with the same columns.
#pragma once

#include "platform/host/products/SARVectorTable.h"
#include "platform/radar/S1Bursts.h"

namespace tovi {

class SARVectorList {
 public:
  using Vector = SARVector;  // its columns are ascending

  // Returns E_INVALIDARG for null, and E_FAIL if the list is empty or has a malformed vector. In an image that stacks
  // bursts, the times in the list jump back where the next burst begins. In other images, the vectors may be in any
  // order.
  static HRESULT Read(IJSONArray* list, SARVectorList& out, bool stacksBursts = true);

  const std::vector<String>& Names() const { return m_table.names; }
  std::int32_t Find(TextView name) const;  // returns the index of the name; -1 if a vector lacks its values
  const std::vector<Vector>& Vectors() const { return m_table.vectors; }

  // Returns the values of an image row, at `column` and every `step` columns. They are interpolated linearly along the
  // columns, then in time between two vectors, and constant before the first and after the last one.
  void InterpolateRow(std::int32_t nameIndex, const SARLineTimes::Moment& moment, double column, double step,
                      std::span<double> out) const;

  // The vectors before and after a moment, and its position between them, from 0 to 1.
  struct Place {
    const Vector *before, *after;
    double fraction;
  };
  Place Locate(const SARLineTimes::Moment& moment) const;

 private:
  SARVectorTable m_table;
  // The vectors of one burst. Bursts overlap in time: the next one begins where the times in the list jump back.
  struct BurstVectors {
    std::size_t begin, end;
    double middle;  // between the times of its first and last vector, in seconds
  };
  std::vector<BurstVectors> m_bursts;
};

// The values for the pixels of one block.
class SARVectorBlock {
 public:
  // The block begins at (column, row) of the image.
  SARVectorBlock(const SARVectorList& list, std::int32_t nameIndex, const SARLineTimes& times, std::int64_t column,
                 std::int64_t row, std::int32_t width, std::int32_t height);

  // Returns the values of a row, from this column of the block on.
  void InterpolateRow(std::int32_t row, std::int32_t column, std::span<double> out) const;

 private:
  struct Line {
    const double *before, *after;
    double fraction;
  };
  std::map<const SARVectorList::Vector*, std::vector<double>> m_valuesAtColumns;  // of the block
  std::vector<Line> m_lines;
};

}  // namespace tovi
