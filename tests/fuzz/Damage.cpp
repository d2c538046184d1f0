// Damages small files of each format that GDAL can write, and reads each one in its own process. The reader may reject
// a file or return pixels. Faults are crashes, endless reads, and pixels that GDAL itself reports as unreadable.
//
//   quarnel_damage SECONDS [SEED]    keeps the files that cause faults, and prints their paths
//   quarnel_damage FILE              reads the file in this process
#include <gdal_priv.h>
#include <ogrsf_frmts.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <numeric>
#include <random>

#include "platform/host/tables/Table.h"
#include "platform/runtime/Class.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi::fuzz {
namespace {

namespace fs = std::filesystem;

std::mt19937 randomness;
std::size_t Below(std::size_t count) { return std::uniform_int_distribution<std::size_t>(0, count - 1)(randomness); }

// ---- undamaged files, each in its own folder

struct Sample {
  fs::path folder, file;
  bool hasPixels;
};

GDALDatasetUniquePtr MakeImage(int bands, GDALDataType type) {
  constexpr int columns = 70, rows = 50;
  GDALDatasetUniquePtr image(
      GetGDALDriverManager()->GetDriverByName("MEM")->Create("", columns, rows, bands, type, nullptr));
  double place[] = {6, 0.1, 0, 49, 0, -0.1};
  OGRSpatialReference degrees;
  degrees.importFromEPSG(4326);
  degrees.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
  image->SetGeoTransform(place);
  image->SetSpatialRef(&degrees);
  std::vector<int> values(std::size_t{columns} * rows);
  std::iota(values.begin(), values.end(), 0);
  for (int& value : values) value = value * 7 % 251 + 1;
  for (int band = 1; band <= bands; ++band)
    if (image->GetRasterBand(band)->RasterIO(GF_Write, 0, 0, columns, rows, values.data(), columns, rows, GDT_Int32, 0,
                                             0, nullptr) != CE_None)
      return nullptr;
  return image;
}

bool WriteTable(GDALDriver& driver, const fs::path& file) {
  const GDALDatasetUniquePtr table(driver.Create(file.c_str(), 0, 0, 0, GDT_Unknown, nullptr));
  OGRLayer* const layer = table ? table->CreateLayer("points", nullptr, wkbPoint) : nullptr;
  if (!layer) return false;
  OGRFieldDefn name("name", OFTString), height("height", OFTReal);
  layer->CreateField(&name);
  layer->CreateField(&height);
  for (int i = 0; i < 5; ++i) {
    OGRFeature row(layer->GetLayerDefn());
    OGRPoint point(i, 2 * i);
    row.SetGeometry(&point);
    row.SetField("name", "somewhere");
    row.SetField("height", 1.5 * i);
    if (layer->CreateFeature(&row) != OGRERR_NONE) return false;
  }
  return true;
}

bool WriteCube(GDALDriver& driver, const fs::path& file, const char* formatOption) {
  const char* const options[] = {formatOption, nullptr};
  const GDALDatasetUniquePtr cube(driver.CreateMultiDimensional(file.c_str(), nullptr, options));
  const auto root = cube ? cube->GetRootGroup() : nullptr;
  if (!root) return false;
  std::vector<std::shared_ptr<GDALDimension>> dimensions;
  for (const auto& [name, kind, unit] : {std::tuple("time", GDAL_DIM_TYPE_TEMPORAL, "days since 2000-01-01"),
                                         std::tuple("lat", GDAL_DIM_TYPE_HORIZONTAL_Y, "degrees_north"),
                                         std::tuple("lon", GDAL_DIM_TYPE_HORIZONTAL_X, "degrees_east")}) {
    dimensions.push_back(root->CreateDimension(name, kind, "", 4));
    if (!dimensions.back()) return false;
    const auto places = root->CreateMDArray(name, {dimensions.back()}, GDALExtendedDataType::Create(GDT_Float64));
    const double numbers[] = {1, 2, 3, 4};
    const GUInt64 start = 0;
    const std::size_t count = 4;
    if (!places || !places->Write(&start, &count, nullptr, nullptr, places->GetDataType(), numbers)) return false;
    const auto attribute = places->CreateAttribute("units", {}, GDALExtendedDataType::CreateString());
    if (!attribute || !attribute->Write(unit)) return false;
  }
  const auto rain = root->CreateMDArray("rain", dimensions, GDALExtendedDataType::Create(GDT_Int16));
  std::vector<std::int16_t> numbers(64, 5);
  const GUInt64 start[] = {0, 0, 0};
  const std::size_t count[] = {4, 4, 4};
  return rain && rain->Write(start, count, nullptr, nullptr, rain->GetDataType(), numbers.data());
}

// The metadata of GDAL's drivers say what they can write. Web services and databases have no extension.
std::vector<Sample> WriteSamples(const fs::path& parent) {
  std::vector<Sample> samples;
  const auto add = [&](GDALDriver& driver, const std::string& kind, bool hasPixels, const auto& write) {
    const char* const ending = driver.GetMetadataItem(GDAL_DMD_EXTENSION);
    if (!ending || !*ending) return;
    const fs::path folder = parent / (std::string(driver.GetDescription()) + kind);
    const fs::path file = folder / ("sample." + std::string(ending));
    fs::create_directories(folder);
    if (write(file) && fs::exists(file)) samples.push_back({folder, file, hasPixels});
  };
  GDALDriverManager& drivers = *GetGDALDriverManager();
  for (int i = 0; i < drivers.GetDriverCount(); ++i) {
    GDALDriver& driver = *drivers.GetDriver(i);
    const auto can = [&](const char* what) { return driver.GetMetadataItem(what) != nullptr; };
    if (can(GDAL_DCAP_RASTER) && can(GDAL_DCAP_CREATECOPY))
      for (const auto& [bands, type] : {std::pair(1, GDT_Float32), std::pair(1, GDT_Byte), std::pair(3, GDT_Byte)})
        add(driver, std::to_string(bands) + GDALGetDataTypeName(type), /*hasPixels=*/true,
            [&, bands = bands, type = type](const fs::path& file) {
              const GDALDatasetUniquePtr image = MakeImage(bands, type);
              return GDALDatasetUniquePtr(
                         driver.CreateCopy(file.c_str(), image.get(), TRUE, nullptr, nullptr, nullptr)) != nullptr;
            });
    if (can(GDAL_DCAP_VECTOR) && can(GDAL_DCAP_CREATE))
      add(driver, "Table", /*hasPixels=*/false, [&](const fs::path& file) { return WriteTable(driver, file); });
    if (can(GDAL_DCAP_CREATE_MULTIDIMENSIONAL) && can(GDAL_DCAP_RASTER))
      for (const char* formatOption : {"FORMAT=NC", "FORMAT=NC4", "FORMAT=ZARR_V2"})
        add(driver, formatOption, /*hasPixels=*/true,
            [&](const fs::path& file) { return WriteCube(driver, file, formatOption); });
  }
  return samples;
}

// ---- damage

void Damage(const fs::path& file) {
  std::ifstream whole(file, std::ios::binary);
  std::string bytes(std::istreambuf_iterator<char>(whole), {});
  if (bytes.empty()) return;
  for (std::size_t count = 1 + Below(4); count > 0 && !bytes.empty(); --count) {
    // Half of the damage is in the first bytes, which describe most of the file.
    const std::size_t place = Below(Below(2) ? bytes.size() : std::min<std::size_t>(bytes.size(), 1000));
    const std::size_t length = 1 + Below(std::min<std::size_t>(bytes.size() - place, 64));
    switch (Below(5)) {
      case 0: bytes[place] = static_cast<char>(Below(256)); break;
      case 1: bytes[place] = static_cast<char>(bytes[place] ^ (1 << Below(8))); break;
      case 2: std::fill_n(bytes.begin() + static_cast<std::ptrdiff_t>(place), length, Below(2) ? '\0' : '\xff'); break;
      case 3: bytes.insert(place, bytes.substr(Below(bytes.size()), length)); break;
      default: Below(2) ? bytes.resize(place) : static_cast<void>(bytes.erase(place, length));
    }
  }
  std::ofstream(file, std::ios::binary | std::ios::trunc) << bytes;
}

// ---- reading

bool hasComplained = false;

// Returns whether GDAL reads the whole first band without an error. Also true if it cannot open the file, or if the
// image is too large for this check.
bool IsReadByGdal(const fs::path& file) {
  const GDALDatasetUniquePtr image(GDALDataset::Open(file.c_str(), GDAL_OF_RASTER));
  constexpr int most = 1000;
  if (!image || image->GetRasterCount() == 0 || image->GetRasterXSize() > most || image->GetRasterYSize() > most)
    return true;
  std::vector<double> pixels(std::size_t{most} * most);
  hasComplained = false;
  const int columns = image->GetRasterXSize(), rows = image->GetRasterYSize();
  return image->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, columns, rows, pixels.data(), columns, rows, GDT_Float64, 0,
                                           0, nullptr) == CE_None &&
         !hasComplained;
}

// Returns whether any pixel of the file is valid.
bool ReadPixels(const String& path) {
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(OpenRasterDataset(path, dataset))) return false;
  const ComPtr<Raster> raster = dataset->FullRaster();
  const Grid& grid = raster->view.grid;
  constexpr std::int32_t most = 1000;
  if (raster->BandCount() > 16) return false;
  const auto block =
      PixelBlock::Create(std::min(grid.columns, most), std::min(grid.rows, most), raster->BandCount(), rstF64);
  if (Failed(raster->Read(0, 0, *block))) return false;
  for (std::int64_t pixel = 0; pixel < block->Count(); ++pixel)
    if (block->Mask(0).IsValid(pixel)) return true;
  return false;
}

void ReadRows(const String& path) {
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  if (Failed(OpenTable(Variant(path), table)) ||
      Failed(table->Search(/*filter=*/nullptr, /*recycling=*/VARIANT_TRUE, &cursor)))
    return;
  constexpr int most = 1000;
  ComPtr<IRow> row;
  for (int i = 0; i < most && cursor->Next(&row) == S_OK; ++i) {
    Variant value;
    row->get_Value(0, &value);
  }
}

// Exit codes of the process that reads a file. After a report of a sanitizer, the code is also 1.
enum Outcome { Fine, Crashes, MakesUpPixels = 3 };

// Calls `read` in its own process.
template <class Read>
Outcome Try(const Read& read) {
  constexpr rlimit longest{60, 60};  // seconds of CPU time, since a busy machine may take longer
  const pid_t child = fork();
  if (child == 0) {
    setrlimit(RLIMIT_CPU, &longest);
    _exit(read());
  }
  int status = 0;
  waitpid(child, &status, 0);
  if (!WIFEXITED(status)) return Crashes;
  return static_cast<Outcome>(WEXITSTATUS(status));
}

Outcome Examine(const Sample& sample) {
  const String path = FromFileName(sample.file.string());
  return Try([&]() -> Outcome {
    if (!sample.hasPixels) {
      ReadRows(path);
      return Fine;
    }
    if (!ReadPixels(path)) return Fine;
    CPLPushErrorHandler([](CPLErr severity, CPLErrorNum, const char*) { hasComplained |= severity >= CE_Failure; });
    return IsReadByGdal(sample.file) ? Fine : MakesUpPixels;
  });
}

// Returns whether GDAL alone fails too, so that the fault is not in this library.
bool CrashesGdal(const Sample& sample) {
  return Try([&] {
           const unsigned kinds = sample.hasPixels ? GDAL_OF_RASTER | GDAL_OF_MULTIDIM_RASTER : GDAL_OF_VECTOR;
           for (const unsigned kind :
                std::initializer_list<unsigned>{GDAL_OF_RASTER, GDAL_OF_MULTIDIM_RASTER, GDAL_OF_VECTOR}) {
             const GDALDatasetUniquePtr file((kind & kinds) ? GDALDataset::Open(sample.file.c_str(), kind) : nullptr);
             for (int i = 0; file && i < file->GetLayerCount(); ++i)
               for (const auto& row : *file->GetLayer(i)) static_cast<void>(row->GetFID());
             if (const auto root = file ? file->GetRootGroup() : nullptr)
               for (const std::string& name : root->GetMDArrayNames()) root->OpenMDArray(name);
           }
           IsReadByGdal(sample.file);
           return Fine;
         }) != Fine;
}

int ReadOne(const char* file) {
  const bool isRead = ReadPixels(FromFileName(file));
  std::printf("%s\n", isRead ? "The file has valid pixels." : ToUtf8(ErrorText()).c_str());
  ReadRows(FromFileName(file));
  return !isRead;
}

int Run(int seconds, unsigned seed) {
  randomness.seed(seed);
  CPLSetConfigOption("OGR_SQLITE_SYNCHRONOUS", "OFF");
  const fs::path folder = fs::temp_directory_path() / ("quarnel-damage-" + std::to_string(getpid()));
  const std::vector<Sample> samples = WriteSamples(folder / "whole");
  if (samples.empty()) return 2;
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  int count = 0, ofGdal = 0, faults = 0;  // files, faults of GDAL alone, and those of the library
  for (; std::chrono::steady_clock::now() < end; ++count) {
    const Sample& whole = samples[Below(samples.size())];
    const fs::path place = folder / std::to_string(count);
    const Sample damaged{place, place / whole.file.filename(), whole.hasPixels};
    fs::copy(whole.folder, place, fs::copy_options::recursive);
    std::vector<fs::path> files;
    for (const auto& entry : fs::recursive_directory_iterator(place))
      if (entry.is_regular_file()) files.push_back(entry.path());
    std::ranges::sort(files);
    Damage(files[Below(files.size())]);
    const Outcome outcome = Examine(damaged);
    if (outcome == Fine || (outcome != MakesUpPixels && CrashesGdal(damaged))) {
      if (outcome != Fine) std::printf("GDAL alone: %s\n", whole.folder.filename().c_str());
      ofGdal += outcome != Fine;
      fs::remove_all(place);
      continue;
    }
    ++faults;
    std::printf("%s %s\n", outcome == MakesUpPixels ? "made-up pixels:" : "crash:", damaged.file.c_str());
    std::rename(place.c_str(), (place.string() + "-" + whole.folder.filename().string()).c_str());
  }
  std::printf("%d damaged files of %zu samples: %d faults, and %d of GDAL alone\n", count, samples.size(), faults,
              ofGdal);
  fs::remove_all(folder / "whole");
  if (faults == 0) fs::remove_all(folder);
  return faults > 0;
}

}  // namespace
}  // namespace tovi::fuzz

int main(int count, char** words) {
  if (count < 2) {
    std::fprintf(stderr, "quarnel_damage SECONDS [SEED], or quarnel_damage FILE\n");
    return 2;
  }
  if (tovi::Failed(tovi::LoadClassLibrary(QUARNEL_LIBRARY))) return 2;
  tovi::ComPtr<tovi::BasicRasterDataset> none;
  tovi::OpenRasterDataset(u"/", none);  // registers GDAL's drivers
  if (std::filesystem::exists(words[1])) return tovi::fuzz::ReadOne(words[1]);
  return tovi::fuzz::Run(std::atoi(words[1]), count > 2 ? static_cast<unsigned>(std::atoi(words[2])) : 1);
}
