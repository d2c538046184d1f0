// How likely a test statistic is when there is nothing to find.
#pragma once

namespace tovi {

// That a value of the distribution lies at least as far from 0 as the given one, on either side. A NaN gives NaN.
double BothTailsOfNormal(double z);
double BothTailsOfStudent(double t, double degreesOfFreedom);  // more than 0 degrees

}  // namespace tovi
