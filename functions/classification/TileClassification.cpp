// Classification by a trained network, which looks at a pixel together with those around it.
#include <dlfcn.h>

#include <mutex>

#include "functions/classification/Classifier.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/welmax/Welmax.h"

namespace tovi {
namespace {

constexpr std::int32_t noDevice = -2;  // has been chosen yet

HRESULT Fail(TextView reason) { return ChainError(E_FAIL, u"ClassifyFunction", {}, reason); }

struct Model {
  std::span<const std::uint8_t> bytes;
  String digest;
  std::int32_t batchSize;
};

struct Dimensions {
  std::int32_t inputWidth, inputHeight, bands, outputWidth, outputHeight, classes, paddingX, paddingY;
};

// An image for a network: band after band, values from 0 to 1, and 0 where there is none.
struct Tile {
  std::int32_t width, height, bands;
  std::vector<float> values;
};
struct Result {
  std::int32_t width, height;
  std::vector<float> values = std::vector<float>(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
};

// The run time of networks, which lies beside the layer and stays until the process ends. The process has one context,
// with the network that was used last; calls take turns.
class NetworkRunner {
 public:
  static NetworkRunner* OfProcess() {
    static NetworkRunner runner(dlopen(ToFileName(JoinPath(InstallFolder(), u"libwelmax.so")).c_str(), RTLD_NOW));
    return runner.IsWhole() ? &runner : nullptr;
  }

  HRESULT GetDimensions(const Model& model, Dimensions& out) {
    const std::lock_guard lock(m_mutex);
    // Threads that read share the host's limit, so only a Bind knows it.
    m_threads = std::max(m_threads, AllowedThreads(GetProcessorCount()));
    RETURN_IF_FAILED(Use(model));
    const std::int32_t result =
        getDimensions(m_context, &out.inputWidth, &out.inputHeight, &out.bands, &out.outputWidth, &out.outputHeight,
                      &out.classes, &out.paddingX, &out.paddingY);
    return result == 0 ? S_OK : Fail(u"The network has no dimensions.");
  }

  HRESULT Classify(const Model& model, const Dimensions& dimensions, const Tile& tile, Result& out) {
    const std::lock_guard lock(m_mutex);
    RETURN_IF_FAILED(Use(model));
    setThreadCount(m_threads);
    const std::int32_t result =
        classifyTile(m_context, m_device, model.batchSize, tile.values.data(), tile.width, tile.height, tile.bands,
                     out.values.data(), out.width, out.height, 1, dimensions.paddingX, dimensions.paddingY);
    return result == 0 ? S_OK : Fail(u"The network cannot classify the raster. " + FromUtf8(getReason()));
  }

 private:
  explicit NetworkRunner(void* library) : m_library(library) {}

  template <class Function>
  Function* Find(const char* name) const {
    return m_library ? reinterpret_cast<Function*>(dlsym(m_library, name)) : nullptr;
  }
  bool IsWhole() const {
    return findDevice && createContext && deleteContext && loadModel && getDimensions && classifyTile && getReason &&
           setThreadCount;
  }

  // Models are told apart by their content: another one may have as many bytes.
  HRESULT Use(const Model& model) {
    if (m_device <= noDevice && findDevice(&m_device, 512, 2048, 5) != 0) return Fail(u"No device runs networks.");
    if (m_context != 0 && m_loaded == model.digest) return S_OK;
    m_loaded.clear();
    if (m_context != 0) deleteContext(&m_context);
    createContext(&m_context);
    if (m_context == 0) return Fail(u"There is no room for a network.");
    setThreadCount(m_threads);
    if (loadModel(m_context, model.bytes.data(), std::ssize(model.bytes), m_device) != 0)
      return Fail(u"The model is no network that can be used here. " + FromUtf8(getReason()));
    m_loaded = model.digest;
    return S_OK;
  }

  void* const m_library;
#define ENTRY(name, function) decltype(function)* const name = Find<decltype(function)>(#function)
  ENTRY(findDevice, Welmax_FindBestComputeDeviceId);
  ENTRY(createContext, Welmax_CreateContext);
  ENTRY(deleteContext, Welmax_DeleteContext);
  ENTRY(loadModel, Welmax_LoadModel);
  ENTRY(getDimensions, Welmax_GetDimensionsAndPaddingFromModel);
  ENTRY(classifyTile, Welmax_ClassifyTile);
  ENTRY(getReason, Welmax_GetReason);
  ENTRY(setThreadCount, Welmax_SetThreadCount);
#undef ENTRY

  std::mutex m_mutex;
  std::int32_t m_device = noDevice, m_threads = 1;
  std::uint64_t m_context = 0;
  String m_loaded;  // the digest of the context's model
};

// The values that become 0 and 1. Networks are trained with those of 16 bits for wider integers too.
bool GetRange(rstPixelType type, PixelRange& out) {
  switch (type) {
    case rstU8: out = {0, 255}; return true;
    case rstS8: out = {-128, 127}; return true;
    case rstU16:
    case rstU32: out = {0, 65535}; return true;
    case rstS16:
    case rstS32: out = {-32768, 32767}; return true;
    case rstF32:
    case rstF64: out = {0, 1}; return true;
    default: return false;
  }
}

// Adds the block's bands to the tile. Pixels that lack a band become invalid in the mask.
void AddBands(const PixelBlock& block, PixelRange range, Tile& tile, BitMask valid) {
  const double scale = 1 / (range.high - range.low);
  const std::size_t before = tile.values.size();
  tile.values.resize(before + static_cast<std::size_t>(block.Count() * block.Bands()));
  float* next = tile.values.data() + before;
  std::vector<double> row(static_cast<std::size_t>(tile.width));
  for (std::int32_t band = 0; band < block.Bands(); ++band)
    for (std::int64_t first = 0; first < block.Count(); first += tile.width) {
      LoadPixelsOrNaN(block, band, first, tile.width, row.data());
      std::int64_t missing = 0;
      for (const double value : row) {
        const double scaled = (value - range.low) * scale;
        *next++ = static_cast<float>(scaled > 0 ? std::min(scaled, 1.0) : 0);  // also for NaN
        missing += value != value;
      }
      for (std::int32_t column = 0; missing > 0 && column < tile.width; ++column)
        if (std::isnan(row[static_cast<std::size_t>(column)])) valid.SetInvalid(first + column);
    }
  tile.bands += block.Bands();
}

class TileClassification final : public Classification {
 public:
  TileClassification(NetworkRunner& runner, const ClassifiedRasters& rasters, const ClassifierDefinition& definition)
      : m_runner(runner),
        m_inputs{rasters.first},
        m_model{definition.modelBytes,
                GetDigest({reinterpret_cast<const char*>(definition.modelBytes.data()), definition.modelBytes.size()}),
                definition.miniBatchSize},
        m_classCount(std::ssize(definition.classes)) {
    if (rasters.second.raster) m_inputs.push_back(rasters.second);
  }

  HRESULT Bind() {
    RETURN_IF_FAILED(m_runner.GetDimensions(m_model, m_dimensions));
    if (m_dimensions.classes > m_classCount) return Fail(u"The network has more classes than its definition.");
    std::int32_t bands = 0;
    for (const Input& input : m_inputs) bands += input.BandCount();
    return bands == m_dimensions.bands ? S_OK : Fail(u"The network takes another number of bands.");
  }

  // Whole outputs of the network: windows at the same places for all readers, none of them twice.
  PointPair TileSize() const override {
    constexpr std::int32_t usual = 512;
    const auto side = [](std::int32_t output) { return std::max(usual / output, 1) * output; };
    return {static_cast<double>(side(m_dimensions.outputWidth)), static_cast<double>(side(m_dimensions.outputHeight))};
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const auto [inputWidth, inputHeight, bands, outputWidth, outputHeight, classes, x, y] = m_dimensions;
    const auto whole = [](std::int32_t side, std::int32_t output) { return (side + output - 1) / output * output; };
    Result result{whole(out.Width(), outputWidth), whole(out.Height(), outputHeight)};
    Tile tile{result.width + 2 * x, result.height + 2 * y, 0, {}};
    const auto validity = PixelBlock::Create(tile.width, tile.height, 1, rstU8);
    BitMask valid = validity->Mask(0);
    RETURN_IF_FAILED(ReadTile(request.Grown(x, y), tile, valid));
    if (!valid.AnyValid()) return S_FALSE;

    RETURN_IF_FAILED(m_runner.Classify(m_model, m_dimensions, tile, result));
    BitMask mask = out.Mask(0);
    mask.SetAllValid();
    for (std::int32_t row = 0; row < out.Height(); ++row) {
      float* const values = result.values.data() + std::int64_t{row} * result.width;
      for (std::int32_t column = 0; column < out.Width(); ++column) {
        const std::int64_t pixel = std::int64_t{row + y} * tile.width + column + x;
        if (valid.IsValid(pixel) && IsClass(values[column])) continue;
        valid.SetInvalid(pixel);
        values[column] = 0;
      }
      StorePixels(values, out, 0, std::int64_t{row} * out.Width(), out.Width(), Store::RoundWrap);
    }
    mask.Copy(valid, 0, 0, x, y, out.Width(), out.Height());
    return S_OK;
  }

 private:
  // A network that chooses classes itself may know more of them than its definition. False for NaN.
  bool IsClass(float value) const { return value >= -0.5f && value < static_cast<float>(m_classCount) - 0.5f; }

  HRESULT ReadTile(const Request& request, Tile& tile, BitMask valid) const {
    for (const Input& input : m_inputs) {
      PixelRange range;
      if (!GetRange(input.PixelType(), range)) return E_NOTIMPL;
      const auto block = PixelBlock::Create(tile.width, tile.height, input.BandCount(), input.PixelType());
      RETURN_IF_FAILED(input.Read(request, *block));
      AddBands(*block, range, tile, valid);
    }
    return S_OK;
  }

  NetworkRunner& m_runner;
  std::vector<Input> m_inputs;
  const Model m_model;
  const std::ptrdiff_t m_classCount;
  Dimensions m_dimensions{};
};

}  // namespace

HRESULT ClassifyTiles(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                      std::unique_ptr<Classification>& out) {
  PixelRange range;
  for (const Input* input : {&rasters.first, &rasters.second})
    if (input->raster && !GetRange(input->PixelType(), range)) return binding.Refuse(input->argument, E_NOTIMPL);
  NetworkRunner* const runner = NetworkRunner::OfProcess();
  if (!runner) return binding.Refuse(nullptr, E_DEEP_LEARNING_LIBRARY);
  auto classification = std::make_unique<TileClassification>(*runner, rasters, definition);
  RETURN_IF_FAILED(classification->Bind());
  out = std::move(classification);
  return S_OK;
}

}  // namespace tovi
