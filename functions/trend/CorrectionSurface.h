// A plane or a curve that is added to an image, so that one side is no longer brighter than the other.
#pragma once

#include "platform/pelmora/function/RasterFunction.h"

namespace tovi {

class CorrectionSurface {
 public:
  enum class Shape { Plane, Curve };

  CorrectionSurface() = default;
  // The coefficients of all bands, one band after the other; missing ones are 0. `columns` is the image's width.
  CorrectionSurface(Shape shape, std::vector<double> coefficients, std::int32_t bands, std::int32_t columns);

  HRESULT AddTo(const Input& image, const Request& request, PixelBlock& out) const;

 private:
  Shape m_shape = Shape::Plane;
  std::vector<double> m_coefficients;
  double m_columns = 1;
};

}  // namespace tovi
