// Classifies pixels with a neural network, which also uses the pixels around them.
#include "functions/classification/Classifier.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/networks/Welmax.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/LateLibrary.h"

namespace tovi {
namespace {

constexpr std::int32_t noDevice = -2;  // no device has been chosen yet; -1 is the processor

HRESULT Fail(TextView reason) { return ChainError(E_FAIL, u"ClassifyFunction", {}, reason); }

// The padding is added on each side of the output, because the network also uses the pixels around it.
struct Dimensions {
  std::int32_t inputWidth, inputHeight, bands, outputWidth, outputHeight, classes, paddingX, paddingY;
};

// An image for a network: band after band, with values from 0 to 1. Missing values are 0.
struct Tile {
  std::int32_t width, height, bands;
  std::vector<float> values;
};
struct Result {
  std::int32_t width, height;
  std::vector<float> values = std::vector<float>(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
};

// The library that runs networks. Its file is next to the file of this library. It stays loaded until the process ends.
class NetworkRunner {
 public:
  static NetworkRunner* Shared() {
    // Never deleted, because the library's own static data may be destroyed first.
    static NetworkRunner* const runner = new NetworkRunner;
    return runner->HasAllFunctions() ? runner : nullptr;
  }

  // A network with its own context. Calls run one after another.
  class Network : NotCopied {
   public:
    explicit Network(const NetworkRunner& runner) : m_runner(runner) { m_runner.createContext(&m_context); }
    ~Network() { m_runner.deleteContext(&m_context); }

    Dimensions dimensions{};
    // Whether the only number for each pixel is a score instead of a class.
    bool returnsScores = false;

    HRESULT Load(std::span<const std::uint8_t> model) {
      if (m_context == 0) return Fail(u"There is no room for a network.");
      if (m_runner.loadModel(m_context, model.data(), std::ssize(model), m_runner.m_device) != 0)
        return Fail(u"The model is not a supported network. " + FromUtf8(m_runner.getReason()));
      auto& [inputWidth, inputHeight, bands, outputWidth, outputHeight, classes, paddingX, paddingY] = dimensions;
      const std::int32_t result = m_runner.getDimensions(m_context, &inputWidth, &inputHeight, &bands, &outputWidth,
                                                         &outputHeight, &classes, &paddingX, &paddingY);
      if (result != 0) return Fail(u"The network has no dimensions.");
      if (classes == 1) DetectScores();  // there is one number per pixel
      return S_OK;
    }

    HRESULT Classify(std::int32_t batchSize, const Tile& tile, Result& out) const {
      constexpr std::int32_t outputBands = 1;
      m_runner.setThreadCount(m_runner.m_threads);
      const std::int32_t result = m_runner.classifyTile(
          m_context, m_runner.m_device, batchSize, tile.values.data(), tile.width, tile.height, tile.bands,
          out.values.data(), out.width, out.height, outputBands, dimensions.paddingX, dimensions.paddingY);
      return result == 0 ? S_OK : Fail(u"The network cannot classify the raster. " + FromUtf8(m_runner.getReason()));
    }

   private:
    // Classifies noise to find out whether the network returns scores instead of classes.
    void DetectScores() {
      Tile noise{dimensions.inputWidth, dimensions.inputHeight, dimensions.bands, {}};
      noise.values.resize(static_cast<std::size_t>(noise.width) * static_cast<std::size_t>(noise.height) *
                          static_cast<std::size_t>(noise.bands));
      std::uint64_t random = 1;
      for (float& value : noise.values) {
        random = random * 6364136223846793005U + 1442695040888963407U;
        value = static_cast<float>(random >> 40) * 0x1p-24f;
      }
      Result result{dimensions.outputWidth, dimensions.outputHeight};
      constexpr std::int32_t batchSize = 1;
      returnsScores = Succeeded(Classify(batchSize, noise, result)) &&
                      std::ranges::any_of(result.values, [](float value) { return value != std::rint(value); });
    }

    const NetworkRunner& m_runner;
    std::uint64_t m_context = 0;
  };

  // Functions share loaded networks, because loading takes as long as classifying a window. The last network stays
  // loaded for the next Bind. Models are identified by their content, because different ones may have the same size.
  HRESULT Open(std::span<const std::uint8_t> model, std::shared_ptr<const Network>& out) {
    const String digest = GetDigest({reinterpret_cast<const char*>(model.data()), model.size()});
    const std::lock_guard lock(m_mutex);
    // Reading threads have only a share of the host's limit, so the limit is taken in Bind.
    m_threads = std::max(m_threads.load(), AllowedThreads(GetProcessorCount()));
    // The numbers are hints about memory and speed, which the library ignores.
    if (m_device <= noDevice && findDevice(&m_device, 512, 2048, 5) != 0)
      return Fail(u"No device can run neural networks.");
    out = m_loaded[digest].lock();
    if (!out) {
      m_lastNetwork = nullptr;  // frees its memory for the new network
      std::erase_if(m_loaded, [](const auto& entry) { return entry.second.expired(); });
      setThreadCount(m_threads);
      const auto network = std::make_shared<Network>(*this);
      RETURN_IF_FAILED(network->Load(model));
      m_loaded[digest] = out = network;
    }
    m_lastNetwork = out;
    return S_OK;
  }

 private:
  NetworkRunner() = default;
  bool HasAllFunctions() const {
    return findDevice && createContext && deleteContext && loadModel && getDimensions && classifyTile && getReason &&
           setThreadCount;
  }

#define ENTRY(name, function) \
  decltype(function)* const name = LoadSymbol<decltype(function)>(u"libwelmax.so", #function)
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
  std::int32_t m_device = noDevice;
  std::atomic<std::int32_t> m_threads = 1;
  std::map<String, std::weak_ptr<const Network>> m_loaded;  // by the digests of their models
  std::shared_ptr<const Network> m_lastNetwork;
};

// Returns the values that become 0 and 1. Wider integers have the range of 16 bits, like in the training of networks.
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

// Adds the block's bands to the tile. Pixels that are missing in a band become invalid in `valid`.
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
        *next++ = static_cast<float>(scaled > 0 ? std::min(scaled, 1.0) : 0);  // NaN becomes 0, too
        missing += value != value;
      }
      for (std::int32_t column = 0; missing > 0 && column < tile.width; ++column)
        if (std::isnan(row[static_cast<std::size_t>(column)])) valid.SetInvalid(first + column);
    }
  tile.bands += block.Bands();
}

class TileClassification final : public Classification {
 public:
  TileClassification(const ClassifiedRasters& rasters, const ClassifierDefinition& definition)
      : m_inputs{rasters.first}, m_batchSize(definition.miniBatchSize), m_classCount(std::ssize(definition.classes)) {
    if (rasters.second.raster) m_inputs.push_back(rasters.second);
  }

  HRESULT Bind(NetworkRunner& runner, std::span<const std::uint8_t> model) {
    RETURN_IF_FAILED(runner.Open(model, m_network));
    m_dimensions = m_network->dimensions;
    if (m_dimensions.classes > m_classCount) return Fail(u"The network has more classes than its definition.");
    if (m_network->returnsScores)
      return Fail(
          FormatString(u"The network returns one score per pixel. It must return one for each of the %lld classes, or "
                       u"the classes themselves: 0, 1 and so on.",
                       static_cast<std::int64_t>(m_classCount)));
    std::int32_t bands = 0;
    for (const Input& input : m_inputs) bands += input.BandCount();
    return bands == m_dimensions.bands ? S_OK : Fail(u"The network needs another number of bands.");
  }

  // A multiple of the network's output, so that no window is computed twice, and results do not depend on the reader.
  NumberPair TileSize() const override {
    constexpr std::int32_t preferredSide = 512;
    const auto side = [](std::int32_t output) { return std::max(preferredSide / output, 1) * output; };
    return {static_cast<double>(side(m_dimensions.outputWidth)), static_cast<double>(side(m_dimensions.outputHeight))};
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const auto [inputWidth, inputHeight, bands, outputWidth, outputHeight, classes, paddingX, paddingY] = m_dimensions;
    const auto roundUp = [](std::int32_t side, std::int32_t output) { return (side + output - 1) / output * output; };
    Result result{roundUp(out.Width(), outputWidth), roundUp(out.Height(), outputHeight)};
    Tile tile{.width = result.width + 2 * paddingX, .height = result.height + 2 * paddingY, .bands = 0, .values = {}};
    const auto validity = PixelBlock::Create(tile.width, tile.height, /*bands=*/1, rstU8);
    BitMask valid = validity->Mask(0);
    RETURN_IF_FAILED(ReadTile(request.WithBorder(paddingX, paddingY), tile, valid));
    if (!valid.AnyValid()) return S_FALSE;

    RETURN_IF_FAILED(m_network->Classify(m_batchSize, tile, result));
    BitMask mask = out.Mask(0);
    mask.SetAllValid();
    for (std::int32_t row = 0; row < out.Height(); ++row) {
      float* const values = result.values.data() + std::int64_t{row} * result.width;
      for (std::int32_t column = 0; column < out.Width(); ++column) {
        const std::int64_t pixel = std::int64_t{row + paddingY} * tile.width + column + paddingX;
        if (valid.IsValid(pixel) && IsClass(values[column])) continue;
        valid.SetInvalid(pixel);
        values[column] = 0;
      }
      StorePixels(values, out, /*band=*/0, std::int64_t{row} * out.Width(), out.Width(), Store::RoundWrap);
    }
    mask.Copy(valid, 0, 0, paddingX, paddingY, out.Width(), out.Height());
    return S_OK;
  }

 private:
  // A network that returns classes may return one that its definition lacks. Returns false for NaN, too.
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

  std::vector<Input> m_inputs;
  const std::int32_t m_batchSize;
  const std::ptrdiff_t m_classCount;
  std::shared_ptr<const NetworkRunner::Network> m_network;
  Dimensions m_dimensions{};
};

}  // namespace

HRESULT ClassifyTiles(const Binding& binding, const ClassifiedRasters& rasters, const ClassifierDefinition& definition,
                      std::unique_ptr<Classification>& out) {
  PixelRange range;
  for (const Input* input : {&rasters.first, &rasters.second})
    if (input->raster && !GetRange(input->PixelType(), range)) return binding.Refuse(input->argument, E_NOTIMPL);
  NetworkRunner* const runner = NetworkRunner::Shared();
  if (!runner) return binding.Refuse(/*argument=*/nullptr, E_DEEP_LEARNING_LIBRARY);
  auto classification = std::make_unique<TileClassification>(rasters, definition);
  RETURN_IF_FAILED(classification->Bind(*runner, definition.modelBytes));
  out = std::move(classification);
  return S_OK;
}

}  // namespace tovi
