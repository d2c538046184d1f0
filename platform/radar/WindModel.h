// The backscatter of wind over the sea in C band: the model CMOD5.N by Hersbach, "Comparison of C-band scatterometer
// CMOD5.N equivalent neutral winds with ECMWF", 2010.
#pragma once

namespace tovi {

// The model for one incidence angle, in degrees. It was made for 18 to 58.
class WindModel {
 public:
  explicit WindModel(double incidence);

  // Returns sigma nought in VV, as power, for a wind speed in metres per second. `cosine` is that of the angle between
  // the direction to which the wind blows and the direction to the radar: 1 if it blows towards the radar.
  double SigmaNoughtOf(double speed, double cosine) const;
  // Returns the lowest speed with this sigma nought, from 0.2 to 50 m/s. NaN if there is none.
  double SpeedOf(double sigmaNought, double cosine) const;

 private:
  double LogarithmOf(double speed, double cosine) const;  // of sigma nought

  // The terms of the paper that only depend on the angle.
  double m_x, m_a0, m_a1, m_a2, m_gamma, m_s0, m_exponentBelowS0, m_v0, m_d1, m_d2;
};

}  // namespace tovi
