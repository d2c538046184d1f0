#include "platform/host/gdal/GdalSetup.h"

#include <cpl_conv.h>
#include <cpl_error.h>
#include <gdal_priv.h>
#include <hdf5/serial/hdf5.h>
#include <pthread.h>

#include <bit>
#include <chrono>
#include <mutex>
#include <thread>

#include "platform/host/gdal/TruncatedFiles.h"
#include "platform/host/gdal/WritingFormats.h"
#include "platform/parallel/ThreadPool.h"

namespace tovi {
namespace {

// The first error since ForgetGdalError. A plain array, because GDAL also reports errors while threads and the process
// end.
struct KeptError {
  char text[500] = "";
  CPLErrorNum number = CPLE_None;
};
thread_local KeptError keptError;

// JPEG decoders only warn if the data end too early, and fill the rest with grey. For grey WebP tiles, whose three
// bands differ slightly after decoding, GDAL reports an error, although it reads them correctly.
bool IsFailure(CPLErr severity, const char* text) {
  if (severity < CE_Failure) return severity == CE_Warning && strcasestr(text, "premature end");
  return !std::strstr(text, "Inconsistent dataset and tiles band characteristics");
}

void CPL_STDCALL HandleGdalMessage(CPLErr severity, CPLErrorNum number, const char* text) {
  if (IsFailure(severity, text)) NoteGdalError(text, number);
  // GDAL would now terminate the process, which may belong to a host. Fatal means that a small allocation failed.
  if (severity == CE_Fatal) throw std::bad_alloc();
}

// HDF5, which netCDF uses, prints an error whenever it does not find something, on each thread that has not disabled
// this. If HDF5 is not thread-safe, netCDF has disabled it for all threads.
void SilenceHdf5() {
  hbool_t hasThreads = false;
  if (H5is_library_threadsafe(&hasThreads) >= 0 && hasThreads) H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);
}

// The library of the PCRaster driver keeps a list of its open files, which is not thread-safe.
void LockPcrasterDriver() {
  static GDALDataset* (*open)(GDALOpenInfo*) = nullptr;
  GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("PCRaster");
  if (!driver) return;
  open = std::exchange(driver->pfnOpen, [](GDALOpenInfo* info) -> GDALDataset* {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    return open(info);
  });
}

bool IsFolderOpenedByUs(const GDALOpenInfo& info) { return info.bIsDirectory && GdalUse::IsOnThisThread(); }

// To find out whether a folder contains timetables, the VDV driver opens the first file in it, and would block on a
// pipe. Single files are still detected.
void LimitVdvDriver() {
  static int (*identify)(GDALOpenInfo*) = nullptr;
  static GDALDataset* (*open)(GDALOpenInfo*) = nullptr;
  GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName("VDV");
  if (!driver || !driver->pfnIdentify) return;
  identify = std::exchange(driver->pfnIdentify, [](GDALOpenInfo* info) -> int {
    return IsFolderOpenedByUs(*info) ? FALSE : identify(info);
  });
  open = std::exchange(driver->pfnOpen, [](GDALOpenInfo* info) -> GDALDataset* {
    return IsFolderOpenedByUs(*info) ? nullptr : open(info);
  });
}

// Frequent error messages of GDAL's drivers and their libraries, and what they mean. The first match counts.
constexpr struct {
  TextView gdalText, ourText;
} translations[] = {
    {u"File too large regarding tile size",
     u"A TIFF file cannot have so many pixels. Reduce them with --size or --window."},
    {u"Maximum supported image dimension", u"The format does not support images of this width or height."},
    {u"maximum image dimensions", u"The format does not support images of this width or height."},
    {u"only supports datasets up to", u"The format does not support images of this width or height."},
    {u"driver doesn't support data type", u"The format does not support this pixel type. Select another with --type."},
    {u" bands. ", u"The format does not support so many bands. Select some with ExtractBand."},
    {u" bytes, expected ", u"The file is cut short."},
    {u"libpng: Read Error", u"The file is cut short."},
    {u"Decoding error", u"The file is damaged."},
    {u"Using code not yet in table", u"The file is damaged."},
};

String Translated(String message) {
  for (const auto& [gdalText, ourText] : translations)
    if (message.find(gdalText) != String::npos) return String(ourText);
  return message;
}

// Applies to a thread while it uses GDAL.
struct Settings {
  const CPLErrorStateBackuper lastErrorOfHost{};
  const CPLErrorHandlerPusher errors{HandleGdalMessage};
  // Errors on GDAL's own threads would go to the host, and truncated tiles would pass as complete.
  const CPLConfigOptionSetter startsNoThreads{"GDAL_NUM_THREADS", "1", /*bSetOnlyIfUndefined=*/false};
  // When opening a file, GDAL would list its whole folder, several times. Now it checks for each side file by name.
  const CPLConfigOptionSetter listsNoFolders{"GDAL_DISABLE_READDIR_ON_OPEN", "YES", /*bSetOnlyIfUndefined=*/true};
  // Some values in GRIB files would be converted from kelvins to degrees Celsius, others would only get that unit, and
  // some logarithms would be undone. GDAL checks this option whenever it reads pixels.
  const CPLConfigOptionSetter keepsUnits{"GRIB_NORMALIZE_UNITS", "NO", /*bSetOnlyIfUndefined=*/false};
};
thread_local std::optional<Settings> settings;
thread_local int depth = 0;  // number of GdalUse objects on this thread

// ---- the end of the process

std::atomic<int> threadsAtWork{0};
std::atomic<bool> isEnding{false};
thread_local bool endsProcess = false;  // this thread runs the exit handlers

// When the process ends, GDAL closes all files and destroys its objects. No thread may be reading then.
void WaitForThreads(int, void*) {
  constexpr std::chrono::milliseconds longest{5000}, step{1};
  if (isEnding.exchange(true)) return;
  endsProcess = true;
  CancelAll();
  const int thisThread = depth > 0;  // 1 if this thread is one of those at work
  for (auto waited = step; threadsAtWork > thisThread && waited < longest; waited += step)
    std::this_thread::sleep_for(step);
}

bool BeginWork() {
  ++threadsAtWork;
  if (isEnding && !endsProcess) {
    --threadsAtWork;
    return false;
  }
  // Exit handlers run in reverse order. So this one is registered again at the second use of GDAL, the fourth, the
  // eighth …, to run before objects that GDAL has created since then are destroyed.
  static std::atomic<std::uint32_t> uses{0};
  if (std::has_single_bit(++uses)) on_exit(WaitForThreads, nullptr);
  return true;
}

// A new process that was created by fork only has the thread that called fork.
const int forkHandler = pthread_atfork(nullptr, nullptr, [] { threadsAtWork = depth > 0; });

// Helper threads always use GDAL. They are not counted in threadsAtWork, because they work only for a counted thread.
const FunctionProvider forPool(prepareThreadForGdal, [] {
  thread_local const GdalUse always;
  --threadsAtWork;
});

// Returns whether GDAL can be used.
bool Begin() {
  if (depth > 0) {
    ++depth;
    return true;
  }
  if (!BeginWork()) return false;
  ++depth;
  static const bool isReady = [] {
    GDALAllRegister();
    GuardWritingFormats();
    RefuseTruncatedFiles();
    LockPcrasterDriver();
    LimitVdvDriver();
    return true;
  }();
  thread_local const bool isThreadReady = [] {
    SilenceHdf5();
    return true;
  }();
  (void)isReady;
  (void)isThreadReady;
  settings.emplace();
  return true;
}

}  // namespace

GdalUse::GdalUse() : m_isAvailable(Begin()) {
  while (!m_isAvailable) std::this_thread::sleep_for(std::chrono::hours(1));
}
GdalUse::GdalUse(IfStillRunning) : m_isAvailable(Begin()) {
  constexpr std::chrono::milliseconds moment{300};  // by then, a process that does not wait for its threads has ended
  if (!m_isAvailable) std::this_thread::sleep_for(moment);
}

GdalUse::~GdalUse() {
  if (!m_isAvailable || --depth > 0) return;
  settings.reset();
  --threadsAtWork;
}

bool GdalUse::IsOnThisThread() noexcept { return depth > 0; }

void NoteGdalError(const char* text, int number) noexcept {
  if (keptError.text[0]) return;  // the first error is the reason, and the later ones its consequences
  std::strncpy(keptError.text, text, sizeof keptError.text - 1);
  keptError.number = number;
}
void ForgetGdalError() noexcept { keptError = {}; }
bool HasGdalError() noexcept { return keptError.text[0] != 0; }

HRESULT ChainGdalError(TextView context, HRESULT fallback) {
  const HRESULT code = keptError.number == CPLE_OutOfMemory     ? E_OUTOFMEMORY
                       : keptError.number == CPLE_UserInterrupt ? E_CANCELLED
                                                                : fallback;
  const String message = Translated(FromUtf8(keptError.text));
  ForgetGdalError();
  const TextView notFoundSuffix = u": No such file or directory";
  if (!message.ends_with(notFoundSuffix)) return ChainError(code, context, {}, message);
  const String missing = message.substr(0, message.size() - notFoundSuffix.size());
  ChainError({.code = E_FILE_NOT_FOUND, .context = String(context), .file = missing == context ? String() : missing});
  return code;
}

}  // namespace tovi
