// Values for a whole image, interpolated linearly between the points of a coarse grid.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tovi {

class TiePointGrid {
 public:
  // The offsets are the position of the first point from the corner of the image, in pixels like the steps. `values`
  // are row by row. `gridHeight` and `gridWidth` count the points, `rows` and `columns` the pixels of the image.
  // Returns nothing if the grid has fewer than two points in a direction, or the wrong number of values.
  static std::optional<TiePointGrid> NewTiePointGrid(double columnOffset, double rowOffset, double columnStep,
                                                     double rowStep, std::uint64_t gridHeight, std::uint64_t gridWidth,
                                                     std::uint64_t rows, std::uint64_t columns, std::string name,
                                                     std::string unit, std::vector<double> values);

  std::int64_t GetRasterWidth() const { return m_across.pixels; }
  std::int64_t GetRasterHeight() const { return m_down.pixels; }
  const std::string& Name() const { return m_name; }
  const std::string& Unit() const { return m_unit; }

  double GetPixelValueAt(std::int64_t row, std::int64_t column) const;  // outside the image, that of the nearest pixel

 private:
  // One of the two directions.
  struct Axis {
    double offset, step;
    std::int64_t points, pixels;
    // Returns the point before a pixel. Sets `fraction` to the pixel's position between this point and the next one,
    // from 0 to 1.
    std::int64_t Locate(std::int64_t pixel, double& fraction) const;
  };

  Axis m_down{}, m_across{};
  std::string m_name, m_unit;
  std::vector<double> m_values;
};

}  // namespace tovi
