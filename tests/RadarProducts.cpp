/*
 * Describes an artificial radar image in metadata and opens it as a raster. CircularProduct writes
 * the keys, RadarProductText wraps them in the XML of a virtual raster, and OpenRadarProduct
 * passes that XML in place of a path. Because the keys travel as a plain map, a caller can change
 * or remove some before opening.
 */
#include "tests/RadarProducts.h"

#include <sstream>

namespace tovi::test {

std::map<std::string, std::string> CircularProduct(double higher) {
  std::ostringstream vectors;
  // 17 digits restore a double exactly. The default of 6 would round positions near 7070 km to 10
  // m.
  vectors.precision(17);
  // Scales position and velocity alike, so the satellite keeps its angular speed and its times.
  // With higher = 7070, the factor is 1.001.
  const double factor = (orbitRadius + higher) / orbitRadius;
  const auto write = [&](const char* name, const Vector3& orbit) {
    const Vector3 v = factor * orbit;
    vectors << ", \"" << name << "\": {\"x\": " << v.x << ", \"y\": " << v.y << ", \"z\": " << v.z << "}";
  };
  // The image lasts from 0 to 19.998 s, so the nine states reach well beyond both of its ends.
  for (int time = -30; time <= 50; time += 10) {
    const StateVector state = CircularState(time);
    // Time 0 is 00:01:00. Thus -30 becomes second 30 of minute 0, and 50 becomes second 50 of
    // minute 1.
    const int second = (time + 60) % 60;
    vectors << (time == -30 ? "[" : ", ") << "{\"time\": \"2020-01-01T00:0" << (time < 0 ? 0 : 1) << ":"
            << (second < 10 ? "0" : "") << second << "\"";
    write("position", state.position);
    write("velocity", state.velocity);
    vectors << "}";
  }
  vectors << "]";
  return {{"ProductType", "SLC"},
          {"FirstLineUtcTime", "2020-01-01T00:01:00.000000"},
          {"LastLineUtcTime", "2020-01-01T00:01:19.998000"},
          {"AzimuthTimeInterval", "0.002"},
          {"SlantRangeTime", "0.005337025523170433"},  // 2 × 800 km / (299792458 m/s)
          {"RangeSamplingRate", "14989622.9"},
          {"RadarFrequency", "5405000000"},
          {"PassDirection", "ASCENDING"},
          {"OrbitStateVectors", vectors.str()}};
}

std::string RadarProductText(const std::map<std::string, std::string>& keys, int columns, int rows,
                             const std::string& pixels) {
  std::ostringstream text;
  text << "<VRTDataset rasterXSize='" << columns << "' rasterYSize='" << rows << "'><Metadata domain='SAR'>"
       << "<MDI key='SAR_Product_Cols'>" << columns << "</MDI><MDI key='SAR_Product_Rows'>" << rows << "</MDI>";
  // Values are inserted without escaping, so they must not contain < or &. The quotes in the
  // orbit's JSON are allowed in element text.
  for (const auto& [key, value] : keys) text << "<MDI key='SAR_Product_" << key << "'>" << value << "</MDI>";
  text << "</Metadata>" << pixels << "</VRTDataset>";
  return text.str();
}

ComPtr<Raster> OpenRadarProduct(const std::map<std::string, std::string>& keys, int columns, int rows,
                                const std::string& pixels) {
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(OpenRasterDataset(FromUtf8(RadarProductText(keys, columns, rows, pixels)), dataset)))
    throw std::runtime_error(ToUtf8(ErrorText()));
  return dataset->FullRaster();
}

}  // namespace tovi::test
