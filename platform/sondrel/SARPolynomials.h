// Polynomials in the documents of products.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi::RadarUtil {

// The numbers of a text like "1 2.5 -4e3". False when there are none, or something else.
bool ReadCoefficients(IJSONObject* json, const char16_t* name, std::vector<double>& out);

// Of two variables, by which some products give their calibration.
using PolynomialRows = std::vector<std::vector<double>>;  // rows[m][n] belongs to x1^m * x2^n

// {"order1": M, "order2": N, "coefficients": [{"exponent1": m, "exponent2": n, "value": v}, …]}; what is absent counts
// as 0. E_INVALIDARG for exponents above the orders, and orders above 20.
HRESULT GetTwoDimensionalPolynomialCoefs(IJSONObject* polynomial, PolynomialRows& rows);

// An empty polynomial leaves the value as it is.
void ComputeTwoDimensionalPolynomialValue(const PolynomialRows& rows, double x1, double x2, double& value);

// Metres from the middle of the scene, the variables of such polynomials.
void ComputeIndicesGlobalRowColToImgSpatialCoordXRowYCol(double columnSpacing, double rowSpacing, double& x1,
                                                         double& x2, std::uint32_t column, std::uint32_t row,
                                                         std::int64_t middleColumn, std::int64_t middleRow);

}  // namespace tovi::RadarUtil
