// Polynomials in the metadata of products.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi::RadarUtil {

// Reads the numbers of a text like "1 2.5 -4e3". Returns false if there are none, or if it contains anything else.
bool ReadCoefficients(IJSONObject* json, const char16_t* name, std::vector<double>& out);

// Polynomials of two variables, with which some products state their calibration.
using PolynomialRows = std::vector<std::vector<double>>;  // rows[m][n] belongs to x1^m * x2^n

// Reads {"order1": M, "order2": N, "coefficients": [{"exponent1": m, "exponent2": n, "value": v}, …]}. Missing
// coefficients are 0. Returns E_INVALIDARG if an exponent is above its order, or an order above 20.
HRESULT GetTwoDimensionalPolynomialCoefs(IJSONObject* polynomial, PolynomialRows& rows);

// Does not change `value` if the polynomial is empty.
void ComputeTwoDimensionalPolynomialValue(const PolynomialRows& rows, double x1, double x2, double& value);

// Computes the variables of such polynomials: metres from the middle of the scene, x1 downwards and x2 to the right.
void ComputeIndicesGlobalRowColToImgSpatialCoordXRowYCol(double columnSpacing, double rowSpacing, double& x1,
                                                         double& x2, std::uint32_t column, std::uint32_t row,
                                                         std::int64_t middleColumn, std::int64_t middleRow);

}  // namespace tovi::RadarUtil
