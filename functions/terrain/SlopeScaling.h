// Settings that slope, hillshade and their relatives share: what the slope is measured in, and a vertical scale that
// grows with the cells, so that coarse views of a terrain keep their relief.
#pragma once

#include <cmath>

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

enum toviSlopeType : std::int32_t {
  toviSlopeDegrees = 1,
  toviSlopePercentRise = 2,
  toviSlopeScaled = 3,  // degrees, with the vertical scale z + PSZFactor × cell size ^ PSPower
};

struct ISlopeScalingArguments : Interface<> {
  static constexpr GUID iid = "B2A1643A-41CD-4B9D-A568-6CA85B7E7031"_guid;
  virtual HRESULT get_PSPower(double* out) = 0;
  virtual HRESULT put_PSPower(double power) = 0;
  virtual HRESULT get_PSZFactor(double* out) = 0;
  virtual HRESULT put_PSZFactor(double factor) = 0;
  virtual HRESULT get_SlopeType(std::int32_t* out) = 0;
  virtual HRESULT put_SlopeType(std::int32_t type) = 0;
  virtual HRESULT get_RemoveEdgeEffect(VARIANT_BOOL* out) = 0;
  virtual HRESULT put_RemoveEdgeEffect(VARIANT_BOOL value) = 0;
};

inline constexpr ArgumentRow psPowerRow{.name = u"PSPower", .kind = ArgumentKind::Double, .fallback = 0.664, .low = 0};
inline constexpr ArgumentRow psZFactorRow{
    .name = u"PSZFactor", .kind = ArgumentKind::Double, .fallback = 0.024, .low = 0};
inline constexpr ArgumentRow slopeTypeRow{
    .name = u"SlopeType", .kind = ArgumentKind::Long, .fallback = toviSlopeDegrees};
inline constexpr ArgumentRow removeEdgeEffectRow{.name = u"RemoveEdgeEffect", .kind = ArgumentKind::Boolean};

// The interface for a class of arguments whose table holds these rows.
template <class Arguments>
class ScalesSlope : public Arguments {
 public:
  using Arguments::Arguments;
  HRESULT get_PSPower(double* out) override { return this->Get(u"PSPower", out); }
  HRESULT put_PSPower(double power) override { return this->PutInRange(u"PSPower", power); }
  HRESULT get_PSZFactor(double* out) override { return this->Get(u"PSZFactor", out); }
  HRESULT put_PSZFactor(double factor) override { return this->PutInRange(u"PSZFactor", factor); }
  HRESULT get_SlopeType(std::int32_t* out) override { return out ? this->Get(u"SlopeType", out), S_OK : E_POINTER; }
  HRESULT put_SlopeType(std::int32_t type) override { return this->Put(u"SlopeType", type); }
  HRESULT get_RemoveEdgeEffect(VARIANT_BOOL* out) override { return this->Get(u"RemoveEdgeEffect", out); }
  HRESULT put_RemoveEdgeEffect(VARIANT_BOOL value) override { return this->Put(u"RemoveEdgeEffect", value != 0); }
};

// The settings as a function reads them.
struct SlopeScaling {
  explicit SlopeScaling(const BasicFunctionArguments& arguments)
      : type(arguments.Get<std::int32_t>(u"SlopeType")),
        zFactor(arguments.Get<double>(u"ZFactor")),
        psZFactor(arguments.Get<double>(u"PSZFactor")),
        psPower(arguments.Get<double>(u"PSPower")) {}

  // Turns Horn's sum over 8 cells into a slope, for toviSlopeScaled.
  double Scaled(double cellSize, double z) const {
    return (std::pow(cellSize, psPower) * psZFactor + z) / (8 * cellSize);
  }

  std::int32_t type;
  double zFactor, psZFactor, psPower;
};

}  // namespace tovi
