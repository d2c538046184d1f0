// Colours are sRGB (IEC 61966-2-1); CIELab follows CIE 15:2004, with the white point D65.
#include "platform/host/colour/Blend.h"

#include <array>
#include <numbers>

namespace tovi {

using Triple = std::array<double, 3>;
using Matrix = std::array<Triple, 3>;

// Each row sums, to six decimals, to the matching part of whitePoint, such as 0.4124564 +
// 0.3575761 + 0.1804375 = 0.95047. So white gets lightness 100 and practically no tint.
constexpr Matrix xyzOfRgb = {
    {{0.4124564, 0.3575761, 0.1804375}, {0.2126729, 0.7151522, 0.0721750}, {0.0193339, 0.1191920, 0.9503041}}};
// The inverse of xyzOfRgb; the two must change together, or a round trip shifts the colours.
constexpr Matrix rgbOfXyz = {
    {{3.2404542, -1.5371385, -0.4985314}, {-0.9692660, 1.8760108, 0.0415560}, {0.0556434, -0.2040259, 1.0572252}}};
constexpr Triple whitePoint = {0.95047, 1, 1.08883};
constexpr double knee = 6.0 / 29;  // below it, lightness is linear instead of a cube root

static Triple Times(const Matrix& matrix, const Triple& v) {
  Triple product;
  for (std::size_t i = 0; i < 3; ++i) product[i] = matrix[i][0] * v[0] + matrix[i][1] * v[1] + matrix[i][2] * v[2];
  return product;
}

static Triple LabOfRgb(Triple rgb) {
  for (double& part : rgb) {
    part /= 255;
    // Undoes the sRGB transfer curve, since the matrix needs linear light.
    part = part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
  }
  Triple f = Times(xyzOfRgb, rgb);
  for (std::size_t i = 0; i < 3; ++i) {
    const double share = f[i] / whitePoint[i];
    // Both branches meet at the knee: a share of (6/29)³ gives 6/29 by the cube root, and 2/29 +
    // 4/29 by the line.
    f[i] = share > knee * knee * knee ? std::cbrt(share) : share / (3 * knee * knee) + 4.0 / 29;
  }
  return {116 * f[1] - 16, 500 * (f[0] - f[1]), 200 * (f[1] - f[2])};
}

static Triple RgbOfLab(const Triple& lab) {
  const double fy = (lab[0] + 16) / 116;
  Triple xyz = {fy + lab[1] / 500, fy, fy - lab[2] / 200};
  for (std::size_t i = 0; i < 3; ++i) {
    const double f = xyz[i];
    // Inverts the step in LabOfRgb; here the knee is compared with f itself, not with its cube.
    xyz[i] = whitePoint[i] * (f > knee ? f * f * f : 3 * knee * knee * (f - 4.0 / 29));
  }
  Triple rgb = Times(rgbOfXyz, xyz);
  // Negative parts, which arise outside the range of sRGB, take the linear branch; std::pow would
  // return NaN for them.
  for (double& part : rgb) part = 255 * (part <= 0.0031308 ? 12.92 * part : 1.055 * std::pow(part, 1 / 2.4) - 0.055);
  return rgb;
}

static double Between(double from, double to, double t) { return from + (to - from) * t; }

static Triple Between(const Triple& from, const Triple& to, double t) {
  return {Between(from[0], to[0], t), Between(from[1], to[1], t), Between(from[2], to[2], t)};
}

// Interpolates in CIELCh, which goes around the grey axis instead of across it.
static Triple AroundGrey(const Triple& from, const Triple& to, double t) {
  constexpr double leastChroma = 0.01;  // below it, a colour is grey and has no hue: the other end's hue is used
  const double fromChroma = std::hypot(from[1], from[2]), toChroma = std::hypot(to[1], to[2]);
  const auto hueOf = [](const Triple& lab) { return std::atan2(lab[2], lab[1]); };
  const double fromHue = hueOf(fromChroma < leastChroma ? to : from), toHue = hueOf(toChroma < leastChroma ? from : to);
  // The remainder brings the difference between -π and π: from 170° to -170° it turns -340° into
  // 20°, the short way.
  const double hue = fromHue + std::remainder(toHue - fromHue, 2 * std::numbers::pi) * t;
  const double chroma = Between(fromChroma, toChroma, t);
  return {Between(from[0], to[0], t), chroma * std::cos(hue), chroma * std::sin(hue)};
}

static Triple RgbOf(ColourEntry entry) { return {1.0 * RedOf(entry), 1.0 * GreenOf(entry), 1.0 * BlueOf(entry)}; }

static Triple RgbAt(const RampPart& part, double t) {
  const Triple from = RgbOf(part.from), to = RgbOf(part.to);
  switch (part.algorithm) {
    case toviCIELabAlgorithm: return RgbOfLab(Between(LabOfRgb(from), LabOfRgb(to), t));
    case toviLabLChAlgorithm: return RgbOfLab(AroundGrey(LabOfRgb(from), LabOfRgb(to), t));
    // Plain RGB, also for an algorithm value that is not listed.
    default: return Between(from, to, t);
  }
}

// Colours interpolated in CIELab may be outside the range of sRGB.
static std::uint32_t ToByte(double part) { return static_cast<std::uint32_t>(std::clamp(part + 0.5, 0.0, 255.0)); }

// A count of zero or less adds nothing, which lets MultipartRamp pass parts that are too short for
// a colour.
void AppendBlend(const RampPart& part, std::int32_t count, std::vector<ColourEntry>& colours) {
  for (std::int32_t i = 0; i < count; ++i) {
    // With 3 colours, t is 0, 0.5 and 1. A single colour needs its own case, as 0 / 0 would give
    // NaN.
    const double t = count == 1 ? 0 : static_cast<double>(i) / (count - 1);
    const auto [red, green, blue] = RgbAt(part, t);
    // Alpha is blended linearly, whatever the algorithm.
    const double alpha = Between(AlphaOf(part.from), AlphaOf(part.to), t);
    colours.push_back(MakeEntry(ToByte(red), ToByte(green), ToByte(blue), ToByte(alpha)));
  }
}

}  // namespace tovi
