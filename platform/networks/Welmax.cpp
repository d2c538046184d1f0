/*
 * Offers image classification through C functions that refer to a network by a handle. The handle
 * leads through the map in Contexts to a Context, whose mutex lets one call at a time use its
 * network. Loading has two steps: another program gets the file as standard input and answers with
 * a text, and only if this holds the measured properties is the network created here. Succeeds
 * turns exceptions into a result and keeps the reason per thread for Welmax_GetReason. A caller
 * creates a context, loads a model, asks for the dimensions, classifies tiles and deletes the
 * context.
 */
#include "platform/networks/Welmax.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>

#include "platform/networks/Network.h"
#include "platform/networks/OnnxFile.h"

namespace tovi::welmax {
namespace {

// OpenCV trusts a network's file, and a wrong one can crash the process. So each network is first loaded and run once
// in a separate process. If it cannot be used, throws an exception with the reason.
MeasuredProperties TryInOtherProcess(std::string_view file);

// Owns a file descriptor and closes it at the end of the scope, also when an exception is thrown.
// It cannot be copied, because two owners would close the same number twice. A negative number
// means that it owns nothing.
class Descriptor {
 public:
  explicit Descriptor(int opened = -1) : number(opened) {}
  ~Descriptor() { Close(); }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;
  void Close() {
    if (number >= 0) close(number);
    // Makes a second Close, or the destructor after it, do nothing. Otherwise it could close a
    // descriptor that has been given the same number since.
    number = -1;
  }
  int number;
};

// Returns the path of the program, which is next to this library.
std::string TrialProgram() {
  Dl_info about{};
  dladdr(reinterpret_cast<const void*>(&TryInOtherProcess), &about);
  const std::string library = about.dli_fname ? about.dli_fname : "";
  // "/a/b/library.so" gives "/a/b/network_trial". Without a slash, rfind returns npos, and adding
  // 1 wraps to 0, which leaves only the program's name.
  return library.substr(0, library.rfind('/') + 1) + "network_trial";
}

bool WriteAll(int target, std::string_view bytes) {
  while (!bytes.empty()) {
    // One call may write only a part, so the loop goes on with the rest.
    const ssize_t written = write(target, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(written));
  }
  return true;
}

std::string ReadAll(int source) {
  std::string text;
  char piece[512];
  for (;;) {
    const ssize_t count = read(source, piece, sizeof(piece));
    if (count < 0 && errno == EINTR) continue;
    // A count of 0 means that no process holds the writing end any more. After an error, the text
    // read so far is returned.
    if (count <= 0) return text;
    text.append(piece, static_cast<std::size_t>(count));
  }
}

// Used for both writing and reading, so a new property must be added here, in ReadProperties with
// its number of fields, and in TextOf, in the same order.
constexpr const char* propertiesFormat = "works %d %d %d %d %d %d %d";

bool ReadProperties(const std::string& text, MeasuredProperties& out) {
  constexpr int fields = 7;
  // Any other text, such as a reason for failure, matches fewer than seven fields and gives false.
  // `out` may then be partly filled.
  return std::sscanf(text.c_str(), propertiesFormat, &out.batch, &out.classes, &out.outputSize.width,
                     &out.outputSize.height, &out.pixelsPerScore, &out.reach.width, &out.reach.height) == fields;
}

// Encodes the properties as the answer of the separate process.
std::string TextOf(const MeasuredProperties& measured) {
  // The longest text fits: 5 characters for "works" and 7 times a space with up to 11 characters
  // make 89, plus the final zero.
  char text[100];
  const auto& [batch, classes, outputSize, spacing, reach] = measured;
  std::snprintf(text, sizeof(text), propertiesFormat, batch, classes, outputSize.width, outputSize.height, spacing,
                reach.width, reach.height);
  return text;
}

MeasuredProperties TryInOtherProcess(std::string_view file) {
  // Writing leaves the file position at the end, and the other process shares it through its
  // standard input. It must therefore map the file or go back to the start.
  const Descriptor model(memfd_create("network", MFD_CLOEXEC));
  int ends[2];  // of the pipe: for reading and for writing
  if (model.number < 0 || !WriteAll(model.number, file) || pipe2(ends, O_CLOEXEC) != 0)
    throw std::runtime_error("There is not enough memory to try the network, or too many files are open.");
  const Descriptor answer(ends[0]);
  Descriptor writeEnd(ends[1]);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  // The copies made by dup2 stay open in the new program, while the originals are closed there by
  // their CLOEXEC flags.
  posix_spawn_file_actions_adddup2(&actions, writeEnd.number, STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&actions, model.number, STDIN_FILENO);
  posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
  std::string program = TrialProgram(), threads = std::to_string(cv::getNumThreads());
  char* const arguments[] = {program.data(), threads.data(), nullptr};
  pid_t child = 0;
  const int result = posix_spawn(&child, program.c_str(), &actions, nullptr, arguments, environ);
  posix_spawn_file_actions_destroy(&actions);
  if (result != 0) throw std::runtime_error("The program " + program + " does not start.");
  // Must come before ReadAll: while this process itself holds the writing end, reading would never
  // reach the end.
  writeEnd.Close();
  // Read before waiting, because a process that fills the pipe would block and never exit.
  const std::string text = ReadAll(answer.number);
  int status = 0;
  while (waitpid(child, &status, 0) < 0 && errno == EINTR) {}
  // A process that was killed prints nothing.
  if (text.empty() && WIFSIGNALED(status) && (WTERMSIG(status) == SIGXCPU || WTERMSIG(status) == SIGALRM))
    throw std::runtime_error("The network is damaged, or takes minutes for one window.");
  if (text.empty()) throw std::runtime_error("The network is damaged: running it fails.");
  MeasuredProperties found;
  // A text that is not a list of properties is the reason why the network cannot be used, so it
  // becomes the message.
  if (!ReadProperties(text, found)) throw std::runtime_error(text);
  return found;
}

constexpr std::int32_t success = 0, failure = 1;
constexpr std::int32_t processor = -1;  // the only device

// One for each thread, so a caller must ask for the reason on the thread whose call failed.
thread_local std::string lastReason;

// Runs `body` and stores the reason if it fails. OpenCV throws exceptions for everything that it cannot do.
template <class Body>
bool Succeeds(const Body& body) noexcept {
  // Removes the reason of an earlier call. If `body` returns false without an exception, the
  // reason stays empty.
  lastReason.clear();
  try {
    return body();
  } catch (const cv::Exception& exception) {
    // This handler must stand before the one for std::exception, which is the base class. `err` is
    // only the description, whereas what() adds the place in OpenCV's source.
    lastReason = exception.err;
    std::ranges::replace(lastReason, '\n', ' ');
  } catch (const std::exception& exception) {
    lastReason = exception.what();
  } catch (...) {}
  if (lastReason.empty()) lastReason = "The network fails.";
  return false;
}

// `network` is null until a model has been loaded, and again after loading has failed.
struct Context {
  std::mutex mutex;
  std::unique_ptr<Network> network;
};

// The mutex guards the map and `lastHandle`, but not the networks, which have the locks of their
// contexts.
struct Contexts {
  std::mutex mutex;
  std::map<std::uint64_t, std::shared_ptr<Context>> all;  // by handle
  std::uint64_t lastHandle = 0;

  static Contexts& OfProcess() {
    static Contexts contexts;
    return contexts;
  }
};

// Runs `body` with the context, which is locked during that time.
template <class Body>
std::int32_t WithContext(std::uint64_t handle, const Body& body) noexcept {
  const bool isDone = Succeeds([&] {
    std::shared_ptr<Context> context;
    {
      Contexts& contexts = Contexts::OfProcess();
      // Held only for the lookup, so that a long classification does not block calls for other
      // contexts. The copied pointer keeps the context alive if it is deleted meanwhile.
      const std::lock_guard lock(contexts.mutex);
      if (const auto found = contexts.all.find(handle); found != contexts.all.end()) context = found->second;
    }
    if (!context) return false;
    // Declared after `context`, so it unlocks the mutex before the last pointer can destroy it.
    const std::lock_guard lock(context->mutex);
    return body(*context);
  });
  return isDone ? success : failure;
}

}  // namespace
}  // namespace tovi::welmax

#define WELMAX_EXPORT extern "C" __attribute__((visibility("default")))
using namespace tovi::welmax;

WELMAX_EXPORT std::int32_t Welmax_FindBestComputeDeviceId(std::int32_t* device, std::int32_t, std::int32_t,
                                                          std::int32_t) {
  if (!device) return failure;
  *device = processor;
  return success;
}

WELMAX_EXPORT std::int32_t Welmax_CreateContext(std::uint64_t* handle) {
  if (!handle) return failure;
  *handle = 0;
  try {
    Contexts& contexts = Contexts::OfProcess();
    const std::lock_guard lock(contexts.mutex);
    // The number is increased only after the context is stored, so a failure uses up no handle.
    // The first handle is 1, which leaves 0 for "no context".
    contexts.all.emplace(contexts.lastHandle + 1, std::make_shared<Context>());
    *handle = ++contexts.lastHandle;
    return success;
  } catch (...) {
    return failure;
  }
}

WELMAX_EXPORT std::int32_t Welmax_DeleteContext(std::uint64_t* handle) {
  if (!handle) return failure;
  Contexts& contexts = Contexts::OfProcess();
  const std::lock_guard lock(contexts.mutex);
  // An unknown handle erases nothing and still counts as success. A call that is running keeps its
  // own pointer and finishes normally.
  contexts.all.erase(*handle);
  *handle = 0;
  return success;
}

WELMAX_EXPORT std::int32_t Welmax_LoadModel(std::uint64_t handle, const void* bytes, std::int64_t count,
                                            std::int32_t device) {
  return WithContext(handle, [&](Context& context) {
    // Frees the old network before the new one needs memory. If loading fails, the context has no
    // network.
    context.network = nullptr;
    if (!bytes || count < 1 || device != processor) return false;
    const std::string_view file(static_cast<const char*>(bytes), static_cast<std::size_t>(count));
    // Must come before the network is created here, since a file that crashes OpenCV then only
    // ends the other process. An exception skips the next line.
    const MeasuredProperties measured = TryInOtherProcess(file);
    context.network = std::make_unique<Network>(ReadNetwork(file), measured);
    return true;
  });
}

WELMAX_EXPORT const char* Welmax_TryModel(const void* bytes, std::int64_t count) {
  // Keeps the text alive after the return, until the next call on the same thread.
  thread_local std::string answer;
  const bool works = Succeeds([&] {
    answer =
        TextOf(Network(ReadNetwork({static_cast<const char*>(bytes), static_cast<std::size_t>(count)})).Measured());
    return true;
  });
  return works ? answer.c_str() : lastReason.c_str();
}

WELMAX_EXPORT const char* Welmax_GetReason() { return lastReason.c_str(); }

WELMAX_EXPORT void Welmax_SetThreadCount(std::int32_t count) {
  // The number applies to the whole process, and TryInOtherProcess passes it on to the other
  // program.
  if (count > 0 && count != cv::getNumThreads()) cv::setNumThreads(count);
}

WELMAX_EXPORT std::int32_t Welmax_GetDimensionsAndPaddingFromModel(std::uint64_t handle, std::int32_t* inputWidth,
                                                                   std::int32_t* inputHeight, std::int32_t* bands,
                                                                   std::int32_t* outputWidth,
                                                                   std::int32_t* outputHeight, std::int32_t* classes,
                                                                   std::int32_t* paddingX, std::int32_t* paddingY) {
  return WithContext(handle, [&](Context& context) {
    // Returns before anything is written, so the caller's variables stay unchanged without a
    // network.
    if (!context.network) return false;
    const Network& network = *context.network;
    *inputWidth = network.input.width;
    *inputHeight = network.input.height;
    *bands = network.bands;
    *outputWidth = network.output.width;
    *outputHeight = network.output.height;
    *classes = network.Measured().classes;
    *paddingX = network.PaddingX();
    *paddingY = network.PaddingY();
    return true;
  });
}

WELMAX_EXPORT std::int32_t Welmax_ClassifyTile(std::uint64_t handle, std::int32_t device, std::int32_t batch,
                                               const float* tile, std::int32_t tileWidth, std::int32_t tileHeight,
                                               std::int32_t bands, float* result, std::int32_t resultWidth,
                                               std::int32_t resultHeight, std::int32_t resultBands,
                                               std::int32_t paddingX, std::int32_t paddingY) {
  return WithContext(handle, [&](Context& context) {
    if (!context.network || !tile || !result || device != processor || resultBands != 1) return false;
    Network& network = *context.network;
    const auto hasPadding = [](std::int32_t tileSide, std::int32_t resultSide, std::int32_t input,
                               std::int32_t output) {
      // The tile must exceed the input by at least as much as the result exceeds the output. With
      // input 256, output 200 and result 400, the tile needs 256 + 200 = 456, which is the result
      // plus a padding of 28 on both sides. Comparing differences avoids sums that could overflow.
      return resultSide >= output && tileSide >= input && tileSide - input >= resultSide - output;
    };
    // The paddings must be exactly those that Welmax_GetDimensionsAndPaddingFromModel returned; a
    // larger one is refused, too.
    if (bands != network.bands || paddingX != network.PaddingX() || paddingY != network.PaddingY() ||
        !hasPadding(tileWidth, resultWidth, network.input.width, network.output.width) ||
        !hasPadding(tileHeight, resultHeight, network.input.height, network.output.height))
      return false;
    network.Classify(tile, {tileWidth, tileHeight}, result, {resultWidth, resultHeight}, batch);
    return true;
  });
}
