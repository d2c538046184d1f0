#include "platform/toolkit/log/RasterLog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <mutex>
#include <thread>

#include "platform/runtime/Files.h"

namespace tovi {
namespace {

// Reads the path of the log from this file, which is in a folder to which all users can write. Only the user's own file
// is accepted, because its content decides which file this process writes.
bool ReadSwitchFile(String& path) {
  const std::string name = ToNative(JoinPath(TempFolder(), u"enable_log.txt"));
  const int file = open(name.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) return false;
  struct stat status {};
  const bool isAccepted = fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
                          // a second link may belong to another user, and refer to another file of this user
                          status.st_nlink == 1;
  char text[4096];
  const ssize_t length = isAccepted ? read(file, text, sizeof text) : 0;
  close(file);
  if (length > 0) path = Trim(FromUtf8({text, static_cast<std::size_t>(length)}));
  return isAccepted;
}

// Returns an empty path if the log is off.
std::string ChoosePath() {
  String path;
  const char* named = std::getenv("RASTER_LOG_FILE");
  if (named && *named && std::char_traits<char>::length(named) < 4096) path = FromUtf8(named);
  else if (!ReadSwitchFile(path)) return {};
  if (path.empty()) path = JoinPath(TempFolder(), u"raster_log.log");
  const String extension(ExtensionOf(path));
  return ToNative(WithExtension(path, /*extension=*/{}) + u"_" + NumberToText(std::int64_t{getpid()}) +
                  (extension.empty() ? extension : u"." + extension));
}

struct Log {
  std::mutex mutex;
  bool isConfigured = false;
  std::string path;

  // The caller must hold the mutex.
  bool IsEnabled() {
    if (!isConfigured) path = ChoosePath();
    isConfigured = true;
    return !path.empty();
  }
};
Log& TheLog() {
  static Log log;
  return log;
}

std::string LocalTime() {
  const std::time_t now = std::time(nullptr);
  std::tm fields{};
  localtime_r(&now, &fields);
  char text[32];
  return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &fields)};
}

}  // namespace

void RasterLogWrite(const std::string& message, const std::string& context) try {
  Log& log = TheLog();
  const std::lock_guard lock(log.mutex);
  if (!log.IsEnabled()) return;
  // Closes the file after each line, so that other programs can read or delete it at any time.
  int file = -1;
  for (int attempt = 0; attempt < 8 && file < 0; ++attempt) {
    file = open(log.path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666);
    if (file < 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  if (file < 0) return;
  const std::string line = "[" + LocalTime() + (context.empty() ? "" : "][" + context) + "]: " + message + "\n";
  [[maybe_unused]] const ssize_t written = write(file, line.data(), line.size());
  close(file);
} catch (const std::exception&) {  // perhaps out of memory; the logged work must continue
}

void RasterLogMessage(const std::string& message) { RasterLogWrite(message, /*context=*/{}); }
void RasterLogLazyMessage(const std::function<std::string()>& build) { RasterLogMessage(build()); }
bool RasterLogIsEnabled() {
  Log& log = TheLog();
  const std::lock_guard lock(log.mutex);
  return log.IsEnabled();
}

std::string WideToNarrow(const char16_t* text) {
  if (!text) return {};
  const std::string narrow = ToUtf8(text);
  return narrow.empty() ? "<empty>" : narrow;
}

}  // namespace tovi
