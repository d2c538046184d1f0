// Thermal images that only the library of the camera's maker can read. The library is not part of this project. It is
// loaded from the folder of the host's program, and gets the whole image file.
#include <dlfcn.h>

#include <filesystem>

#include "functions/radiometry/RadiometricModels.h"
#include "platform/parallel/Lazy.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

HRESULT Fail(TextView message) { return ChainError(E_FAIL, u"RadiometricFunction", {}, message); }

struct Resolution {
  std::int32_t width, height;
};

// The library's functions. Each returns 0 for success.
struct ThermalLibrary {
  std::int32_t (*createFromJpeg)(const std::uint8_t* bytes, std::int32_t size, void** image) = nullptr;
  std::int32_t (*destroy)(void* image) = nullptr;
  // Writes two numbers: the width, then the height.
  std::int32_t (*getResolution)(void* image, std::int32_t* widthAndHeight) = nullptr;
  // `bytes` is the size of the buffer, with 2 bytes for each pixel.
  std::int32_t (*getOriginalRaw)(void* image, std::uint16_t* counts, std::int32_t bytes) = nullptr;
  // `bytes` is the size of the buffer, with 4 bytes for each pixel.
  std::int32_t (*measure)(void* image, float* celsius, std::int32_t bytes) = nullptr;
  std::int32_t (*setParameters)(void* image, const void* parameters) = nullptr;  // must exist, but is not called
  std::int32_t (*getParameters)(void* image, void* parameters) = nullptr;

  // Null if the library or one of its functions is missing. It is loaded only once.
  static const ThermalLibrary* Find() {
    // C++ initialises a local static once, even if several threads arrive together. A failure is
    // kept too: if the library is installed later, the process must be restarted to find it.
    static const std::optional<ThermalLibrary> library = Load();
    return library ? &*library : nullptr;
  }

 private:
  // The library is not closed after success, because the returned pointers lead into its code.
  static std::optional<ThermalLibrary> Load() {
    std::error_code failure;
    // On Linux this link leads to the running program, so the folder does not depend on the
    // working directory.
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", failure);
    // With RTLD_NOW, unresolved functions make loading fail here and not in the middle of a later
    // call.
    void* const file = failure ? nullptr : dlopen((program.parent_path() / "libdirp.so").c_str(), RTLD_NOW);
    if (!file) return std::nullopt;
    ThermalLibrary library;
    // Takes the type of the pointer from the field that it fills. A missing name gives null and
    // thus false, which ends the chain of && below.
    const auto find = [file](const char* name, auto& function) {
      function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(file, name));
      return function != nullptr;
    };
    const bool isComplete =
        find("dirp_create_from_rjpeg", library.createFromJpeg) && find("dirp_destroy", library.destroy) &&
        find("dirp_get_rjpeg_resolution", library.getResolution) &&
        find("dirp_get_original_raw", library.getOriginalRaw) && find("dirp_measure_ex", library.measure) &&
        find("dirp_set_measurement_params", library.setParameters) &&
        find("dirp_get_measurement_params", library.getParameters);
    return isComplete ? std::optional(library) : std::nullopt;
  }
};

// Both vectors hold width * height values, row by row from the top, so one index serves both.
struct ThermalImage {
  Resolution size{};
  std::vector<std::uint16_t> counts;
  std::vector<float> celsius;
};

// Reads the whole file and lets the library decode it. The resolution must be known and checked
// before the vectors get their sizes, and these must exist before the library fills them. On
// failure, `out` may be partly filled.
HRESULT ReadImage(const ThermalLibrary& library, const String& path, ThermalImage& out) {
  // 2^28 pixels of 4 bytes are 1,073,741,824 bytes, below the limit of 2,147,483,647.
  constexpr std::int64_t maximumPixels = 1 << 28;  // the size of their temperatures in bytes must fit into 31 bits
  std::vector<char> bytes;
  if (Failed(ReadFile(path, bytes))) return Fail(u"Failed to open the file: " + path);
  // The library takes the size as a 32-bit number, so the cast below would change that of a larger
  // file.
  if (bytes.size() > static_cast<std::size_t>(std::numeric_limits<std::int32_t>::max()))
    return Fail(u"Failed to open the file: " + path);
  void* image = nullptr;
  if (library.createFromJpeg(reinterpret_cast<const std::uint8_t*>(bytes.data()),
                             static_cast<std::int32_t>(bytes.size()), &image) != 0)
    return Fail(u"Failed to create a dirp handle from the specified DJI thermal image.");
  // From here on, each return destroys the image, early ones after a failure included.
  const std::unique_ptr<void, std::int32_t (*)(void*)> owner(image, library.destroy);
  std::int32_t widthAndHeight[2] = {};
  if (library.getResolution(image, widthAndHeight) != 0) return Fail(u"Failed to get image resolution information.");
  out.size = {widthAndHeight[0], widthAndHeight[1]};
  // Multiplied in 64 bits: 65536 * 65536 would overflow 32 bits before the limit could be checked.
  const std::int64_t pixels = std::int64_t{out.size.width} * out.size.height;
  if (out.size.width < 1 || out.size.height < 1 || pixels > maximumPixels)
    return Fail(u"Failed to get image resolution information.");
  std::uint8_t parameters[20] = {};  // not used, but an image without them is refused
  if (library.getParameters(image, parameters) != 0)
    return Fail(u"Failed to get orignial temperature measurement parameters.");
  out.counts.resize(static_cast<std::size_t>(pixels));
  out.celsius.resize(out.counts.size());
  if (library.getOriginalRaw(image, out.counts.data(), static_cast<std::int32_t>(pixels * 2)) != 0)
    return Fail(u"Failed to get original RAW binary data from R-JPEG image.");
  if (library.measure(image, out.celsius.data(), static_cast<std::int32_t>(pixels * 4)) != 0)
    return Fail(u"Failed to measure temperature.");
  return S_OK;
}

// Init only finds the library and the path, so a broken file is not noticed there. The first
// Measure loads the image into `m_image`, and all runs take their values from it rather than from
// the pixels of the input.
class DIRPRadiometricModel final : public RadiometricModel {
 public:
  HRESULT Init(IPropertySet* properties) override {
    m_library = ThermalLibrary::Find();
    if (!m_library) return Fail(u"DJI thermal SDK not found.");
    const Variant path = PropertyOf(properties, u"FilePath");
    // Without a path there is nothing for the library to decode, so a missing, empty or non-text
    // property is refused at once.
    if (path.vt != VT_BSTR || View(path.bstrVal).empty()) return RefuseProperty(u"FilePath");
    m_path = View(path.bstrVal);
    SetSupported(u"DIRP", /*quantities=*/QuantityTemperature, /*chosen=*/QuantityTemperature);
    return S_OK;
  }
  // Makes CameraImage describe a single band and pass the first band of the input to the runs.
  bool ReadsTheFileItself() const override { return true; }

  // Finds the corresponding pixels of the thermal image, which may have another size. The request's coordinates are
  // x = column and y = -row at the centres of pixels.
  HRESULT Measure(const Request& request, const Run<double>& run) const override {
    const ThermalImage* image = nullptr;
    RETURN_IF_FAILED(m_image.Get(image, [&](ThermalImage& loaded) { return ReadImage(*m_library, m_path, loaded); }));
    const auto [width, height] = image->size;
    // Pixels of the thermal image per pixel of the request's grid: with widths of 640 and 1280,
    // the scale is 0.5.
    const double scaleX = width / request.grid.extent.Width(), scaleY = height / request.grid.extent.Height();
    BitMask mask = run.mask;
    for (std::int64_t i = 0; i < run.count; ++i) {
      const At at = run.PlaceOf(i);
      // Adding 0.5 turns the centre of a pixel into a distance from the image's edge, which can be
      // scaled; subtracting it afterwards leads back to centres. With a scale of 0.5, column 101
      // gives 101.5 * 0.5 - 0.5 = 50.25, thus 50.
      double column = std::round((request.X(at.column + 0.5) + 0.5) * scaleX - 0.5);
      // The sign changes because y is -row.
      double row = std::round((-request.Y(at.row + 0.5) + 0.5) * scaleY - 0.5);
      const bool isInside = column >= 0 && column < width && row >= 0 && row < height;
      // A place outside the thermal image has no temperature and becomes invalid. For raw counts,
      // the nearest pixel at the edge is taken instead.
      if (m_quantity & QuantityTemperature && !isInside) {
        mask.SetInvalid(run.first + i);
        continue;
      }
      // Changes only places outside, which get this far for raw counts alone. Without it, the
      // index could lie beyond the vector.
      column = std::clamp(column, 0.0, width - 1.0);
      row = std::clamp(row, 0.0, height - 1.0);
      // Computed in std::size_t. In an image 640 wide, row 2 and column 3 give 2 * 640 + 3 = 1283.
      const std::size_t place =
          static_cast<std::size_t>(row) * static_cast<std::size_t>(width) + static_cast<std::size_t>(column);
      // Temperatures are converted from Celsius to the chosen unit; counts have no unit and stay
      // as they are.
      run.Out()[i] =
          m_quantity & QuantityTemperature ? InUnit(image->celsius[place], m_temperatureUnit) : image->counts[place];
    }
    return S_OK;
  }

 private:
  const ThermalLibrary* m_library = nullptr;
  String m_path;
  // Keeps the decoded image between runs, so that the file need not be decoded for each of them.
  Lazy<ThermalImage> m_image;
};

}  // namespace

std::unique_ptr<RadiometricModel> MakeDIRPRadiometricModel() { return std::make_unique<DIRPRadiometricModel>(); }

}  // namespace tovi
