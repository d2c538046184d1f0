// Values over a whole image, known at the points of a coarse grid and linear between them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tovi {

class TiePointGrid {
 public:
  // Offsets are those of the first point from the image's corner, in pixels like the steps; `values` are row by row.
  // None unless the grid has two points or more each way and a value for each.
  static std::optional<TiePointGrid> NewTiePointGrid(double columnOffset, double rowOffset, double columnStep,
                                                     double rowStep, std::uint64_t gridHeight, std::uint64_t gridWidth,
                                                     std::uint64_t rows, std::uint64_t columns, std::string name,
                                                     std::string unit, std::vector<double> values);

  std::int64_t GetRasterWidth() const { return m_across.pixels; }
  std::int64_t GetRasterHeight() const { return m_down.pixels; }
  const std::string& Name() const { return m_name; }
  const std::string& Unit() const { return m_unit; }

  double GetPixelValueAt(std::int64_t row, std::int64_t column) const;  // of the nearest pixel, outside the image

 private:
  // One of the two directions.
  struct Axis {
    double offset, step;
    std::int64_t points, pixels;
    // The point before a pixel, and how far the pixel lies on the way to the next.
    std::int64_t Locate(std::int64_t pixel, double& part) const;
  };

  Axis m_down{}, m_across{};
  std::string m_name, m_unit;
  std::vector<double> m_values;
};

}  // namespace tovi
