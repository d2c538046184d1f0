// A plane or a curve that is added to an image, so that one side is no longer brighter than the other.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

class CorrectionSurface {
 public:
  enum class Shape { Plane, Curve };

  CorrectionSurface() = default;
  // The coefficients of all bands, one band after the other; missing ones are 0.
  CorrectionSurface(Shape shape, std::vector<double> coefficients, std::int32_t bands);

  // To the image's pixels, by their places among its own columns and rows.
  HRESULT AddTo(const Input& image, const Request& request, PixelBlock& out) const;

 private:
  Shape m_shape = Shape::Plane;
  std::vector<double> m_coefficients;
};

}  // namespace tovi
