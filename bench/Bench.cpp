// Times whole reads, file to file: ours, and the open tool that a user would otherwise take, in turn. Prints seconds
// and the ratio. Every row begins without an output file and with the inputs in the system's cache.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "platform/pelmora/chains/FunctionDataset.h"
#include "platform/runtime/ErrorInfo.h"

namespace {

struct Row {
  const char* what;
  std::string ours, theirs;  // commands; OUT stands for the output file
};

double Seconds(std::string command, const std::filesystem::path& out) {
  std::filesystem::remove(out);
  for (std::size_t at; (at = command.find("OUT")) != std::string::npos;) command.replace(at, 3, out.string());
  const auto start = std::chrono::steady_clock::now();
  if (std::system((command + " > /dev/null").c_str()) != 0) {
    std::fprintf(stderr, "failed: %s\n", command.c_str());
    std::exit(1);
  }
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double Median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

// Opening a file and binding a chain of ten functions over it.
double SecondsToBind(const std::string& file) {
  using namespace tovi;
  const auto start = std::chrono::steady_clock::now();
  Variant value(FromUtf8(file));
  for (int i = 0; i < 10; ++i) {
    GUID function, argumentsClass;
    CLSIDFromProgID(u"toviDataSourcesRaster.ArithmeticFunction", &function);
    CLSIDFromProgID(u"toviDataSourcesRaster.ArithmeticFunctionArguments", &argumentsClass);
    const auto arguments = Create<IRasterFunctionArguments>(argumentsClass);
    arguments->PutValue(u"Raster", value);
    arguments->PutValue(u"Raster2", Variant(i));
    ComPtr<BasicRasterDataset> dataset;
    if (Failed(MakeFunctionDataset(Create<IRasterFunction>(function), arguments, dataset))) {
      std::fprintf(stderr, "%s\n", ToUtf8(ErrorText()).c_str());
      std::exit(1);
    }
    value = Variant(static_cast<IRaster*>(dataset->FullRaster()));
  }
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main(int count, char** words) {
  const std::string render = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "render";
  const auto folder = std::filesystem::temp_directory_path() / "quarnel-bench";
  const std::string data = folder.string() + "/";
  const auto out = folder / ("out" + std::to_string(getpid()) + ".tif");  // others may time at the same time
  std::filesystem::create_directories(folder);
  if (!std::filesystem::exists(folder / "coast.shp") &&
      std::system(("/usr/bin/python3 " SOURCE_FOLDER "/bench/make-data.py " + folder.string()).c_str()) != 0)
    return 1;

  const std::string hillshade = render + " Hillshade DEM=" + data + "a.tif";
  const std::string copy = "gdal_translate -q -co TILED=YES " + data + "a.tif OUT";
  const std::string ndvi = render + " BandArithmetic Raster=" + data + "image.tif 'BandIndexes=2 1' -o OUT";
  const std::string sharpened =
      "'<VRTDataset rasterXSize=\"8000\" rasterYSize=\"8000\"><VRTRasterBand dataType=\"Float32\" band=\"1\">"
      "<KernelFilteredSource><SourceFilename>" +
      data +
      "a.tif</SourceFilename><Kernel><Size>3</Size><Coefs>0 -1 0 -1 5 -1 0 -1 0</Coefs></Kernel>"
      "</KernelFilteredSource></VRTRasterBand></VRTDataset>'";
  const Row rows[] = {
      {"Arithmetic, two rasters | copying one",
       render + " Arithmetic Raster=" + data + "a.tif Raster2=" + data + "b.tif -o OUT", copy},
      {"NDVI | copying one band like it", ndvi, copy},
      {"NDVI | gdal_calc", ndvi,
       "gdal_calc.py --quiet --co TILED=YES --type Float32 -A " + data + "image.tif --A_band 1 -B " + data +
           "image.tif --B_band 2 --calc '(B.astype(float)-A)/(B.astype(float)+A)' --outfile OUT"},
      {"A cached chain | its cache",
       render + " CachedRaster Raster=" + data + "image.tif CacheLocation=" + data + " CacheBaseName=a.tif -o OUT",
       render + " Identity Raster=" + data + "a.tif -o OUT"},
      {"Hillshade | gdaldem", hillshade + " -o OUT", "gdaldem hillshade -q " + data + "a.tif OUT"},
      {"Hillshade, six lights | one", hillshade + " HillshadeType=1 -o OUT", hillshade + " -o OUT"},
      {"Slope | gdaldem", render + " Slope DEM=" + data + "a.tif -o OUT", "gdaldem slope -q " + data + "a.tif OUT"},
      {"Convolution | a kernel of gdal_translate", render + " Convolution Raster=" + data + "a.tif -o OUT",
       "gdal_translate -q -co TILED=YES " + sharpened + " OUT"},
      {"Contour lines | gdal_contour", render + " Contour DEM=" + data + "a.tif -o OUT",
       "gdal_contour -q -i 100 -f GPKG " + data + "a.tif OUT 2> /dev/null"},
      {"Clip, 100000 vertices | gdalwarp -cutline",
       render + " Clip Raster=" + data + "a.tif ClippingGeometry=" + data + "coast.shp -o OUT",
       "gdalwarp -q -multi -wo NUM_THREADS=ALL_CPUS -dstnodata 0 -co TILED=YES -cutline " + data + "coast.shp " + data +
           "a.tif OUT"},
  };
  constexpr int runs = 5;
  std::printf("%-45s %8s %8s %8s\n", "8000 x 8000 pixels, median of 5", "ours", "theirs", "ratio");
  for (const Row& row : rows) {
    if (count > 1 && std::string(row.what).find(words[1]) == std::string::npos) continue;
    std::vector<double> ours, theirs, ratios;
    for (int run = 0; run <= runs; ++run) {
      const double a = Seconds(row.ours, out), b = Seconds(row.theirs, out);
      if (run == 0) continue;  // fills the caches
      ours.push_back(a), theirs.push_back(b), ratios.push_back(a / b);
    }
    std::printf("%-45s %7.2fs %7.2fs %8.2f\n", row.what, Median(ours), Median(theirs), Median(ratios));
  }
  std::filesystem::remove(out);
  if (count == 1 &&
      tovi::Succeeded(tovi::LoadClassLibrary(std::filesystem::path(render).replace_filename("libquarnel.so")))) {
    std::vector<double> times;
    for (int run = 0; run <= runs; ++run) times.push_back(SecondsToBind(data + "a.tif"));
    std::printf("%-45s %6.2fms, the first time %.2fms\n", "Open a file, bind ten functions", Median(times) * 1e3,
                times.front() * 1e3);
  }
}
