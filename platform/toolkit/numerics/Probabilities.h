// Probabilities of test statistics if the null hypothesis is true.
#pragma once

namespace tovi {

// Returns the probability that a value is at least as far from 0 as this one, on either side. NaN for NaN.
double BothTailsOfNormal(double z);
double BothTailsOfStudent(double t, double degreesOfFreedom);  // the degrees must be positive

}  // namespace tovi
