// What a radar in C band sees of the wind over the sea: the model CMOD5.N, by Hersbach, "Comparison of C-band
// scatterometer CMOD5.N equivalent neutral winds with ECMWF", 2010.
#pragma once

namespace tovi {

// For one incidence angle, in degrees. The model was made for 18 to 58.
class WindModel {
 public:
  explicit WindModel(double incidence);

  // Sigma nought in VV, as power, of a wind of so many metres a second. `cosine` is that of the angle between the
  // directions in which the wind blows and in which the radar stands: 1 when it blows towards the radar.
  double SigmaNoughtOf(double speed, double cosine) const;
  // The lowest speed with that sigma nought, from 0.2 to 50 m/s; NaN when there is none.
  double SpeedOf(double sigmaNought, double cosine) const;

 private:
  double LogarithmOf(double speed, double cosine) const;  // of sigma nought

  // The terms of the paper that only depend on the angle.
  double m_x, m_a0, m_a1, m_a2, m_gamma, m_s0, m_belowS0, m_v0, m_d1, m_d2;
};

}  // namespace tovi
