// Replaces the library of a thermal camera's maker in tests. The text "thermal:3 2 0" in a file is an image of 3 × 2
// pixels, whose counts begin at 0 and increase by 1. Each count is a tenth of a degree.
#include <cstdint>
#include <cstdio>
#include <string>

namespace {

struct Image {
  std::int32_t width = 0, height = 0, first = 0;
};

}  // namespace

extern "C" {

std::int32_t dirp_create_from_rjpeg(const std::uint8_t* bytes, std::int32_t size, void** out) {
  Image image;
  const std::string text(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(size));
  const std::size_t start = text.find("thermal:");  // somewhere in the image file
  if (start == std::string::npos ||
      std::sscanf(text.c_str() + start, "thermal:%d %d %d", &image.width, &image.height, &image.first) != 3)
    return -1;
  *out = new Image(image);
  return 0;
}
std::int32_t dirp_destroy(void* image) {
  delete static_cast<Image*>(image);
  return 0;
}
std::int32_t dirp_get_rjpeg_resolution(void* image, std::int32_t* out) {
  out[0] = static_cast<Image*>(image)->width;
  out[1] = static_cast<Image*>(image)->height;
  return 0;
}
std::int32_t dirp_get_original_raw(void* image, std::uint16_t* counts, std::int32_t bytes) {
  for (std::int32_t i = 0; i < bytes / 2; ++i)
    counts[i] = static_cast<std::uint16_t>(static_cast<Image*>(image)->first + i);
  return 0;
}
std::int32_t dirp_measure_ex(void* image, float* celsius, std::int32_t bytes) {
  for (std::int32_t i = 0; i < bytes / 4; ++i)
    celsius[i] = static_cast<float>(static_cast<Image*>(image)->first + i) / 10;
  return 0;
}
std::int32_t dirp_set_measurement_params(void*, const void*) { return 0; }
std::int32_t dirp_get_measurement_params(void*, void*) { return 0; }
}
