// A table of calibration or noise, such as "SAR_Calibration_CalibrationVectors": each vector has values at some columns
// of the image, and holds for one moment.
//
//   SARVectorList gains;
//   SARVectorList::Read(keys.ListOfBand(u"SAR_Calibration_CalibrationVectors", band), gains);
//   gains.Row(gains.Find(u"sigmaNought"), lineTimes.At(row), column, 1, values);
// Where many rows are wanted over the same columns, SARVectorBlock is faster.
#pragma once

#include "platform/host/products/SARVectorTable.h"
#include "platform/sondrel/S1Bursts.h"

namespace tovi {

class SARVectorList {
 public:
  using Vector = SARVector;  // its columns are ascending

  // E_INVALIDARG for null, E_FAIL for a list that is empty or has a malformed vector. In an image that stacks bursts
  // the times of the list fall back where the next burst begins; in any other the vectors may come in any order.
  static HRESULT Read(IJSONArray* list, SARVectorList& out, bool stacksBursts = true);

  const std::vector<String>& Names() const { return m_table.names; }
  std::int32_t Find(TextView name) const;  // -1 unless all vectors have such values
  const std::vector<Vector>& Vectors() const { return m_table.vectors; }

  // The values of one image row, at `column` and every `step` columns: linear along the columns, then in time between
  // two vectors. Beyond the first and last of either the value stays.
  void Row(std::int32_t name, const SARLineTimes::Moment& moment, double column, double step,
           std::span<double> out) const;

  // Between which vectors a moment lies, and how far on the way to the second.
  struct Place {
    const Vector *before, *after;
    double way;
  };
  Place Locate(const SARLineTimes::Moment& moment) const;

 private:
  SARVectorTable m_table;
  // Vectors of bursts overlap in time: where the times of the list fall back, the next burst begins.
  struct Run {
    std::size_t begin, end;
    double middle;
  };
  std::vector<Run> m_runs;
};

// The values that belong to the pixels of one block.
class SARVectorBlock {
 public:
  // The block begins at (column, row) of the image.
  SARVectorBlock(const SARVectorList& list, std::int32_t name, const SARLineTimes& times, std::int64_t column,
                 std::int64_t row, std::int32_t width, std::int32_t height);

  // From a pixel of the block on.
  void Row(std::int32_t row, std::int32_t column, std::span<double> out) const;

 private:
  struct Line {
    const double *before, *after;
    double way;
  };
  std::map<const SARVectorList::Vector*, std::vector<double>> m_spread;  // over the columns of the block
  std::vector<Line> m_lines;
};

}  // namespace tovi
